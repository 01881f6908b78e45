#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "audio/SampleStreamLogger.h"
#include "client/facade/AudioFile.h"
#include "client/facade/AudioLogName.h"
#include "client/facade/DatFiles.h"
#include "client/facade/MessageLog.h"

namespace ORV {

/// The logs of what was heard: one audio file for each utterance (segmented), and one for each
/// recording with the results beside it in a ".dat" file.
///
/// Settings, names and ".dat" files may be used by any thread. The segmented log belongs to the
/// thread that recognizes, the recording to the one that delivers audio.
class AudioLogs {
public:
    enum Kind { Segmented, Recording };

    explicit AudioLogs(const MessageLog& log);

    // What the host sets. Null and "" mean no log; getters then answer null.
    void setPathName(Kind kind, const char* directory);
    /// Of patterns see `AudioLogTarget`.
    void setFileName(Kind kind, const char* pattern);
    /// 0: samples alone, 1: WAV, 2: Speex.
    void setFormat(Kind kind, int format);
    const char* getPathName(Kind kind);
    const char* getFileName(Kind kind);
    int getFormat(Kind kind) const;
    bool hasFileName(Kind kind) const;
    /// As `OrvFileTools` has it.
    int deleteFiles(Kind kind, int days, int sizeMB) const;
    /// The latest file; "" without one.
    const char* getLatestFileName(Kind kind);

    // The log of an utterance.

    /// Chooses its name. False when no log is wanted. 0 for an utterance without samples.
    bool prepareSegmentedAudioLogFile(int samplesPerSec);
    /// "" when the utterance has none.
    std::string getSegmentedAudioLogFileName() const;
    /// To be called now and then while the utterance is read, so that little is left at its end.
    void followUtterance(QEL::SampleStreamLogger& utterance);
    bool saveSegmentedAudioLogFile(QEL::SampleStreamLogger& utterance);
    /// In place of saving, when something went wrong.
    void dropSegmentedAudioLogFile();
    /// Writes the samples that the speaker recognizer listens to beside the utterance's log.
    bool saveSpeakerRecognizerAudioLogFile(const short* samples, int count, int samplesPerSec);

    // The log of a recording.

    struct Source {
        int samplesPerSec;
        int channels = 1;
        bool hasSamples = true;  ///< No feature frames.
        bool hasSpeakerRecognizer = false;
    };
    /// What the host has set counts for the next recording.
    void updateRecordingAudioLogInfo();
    /// False when there is no log or no complete one.
    bool openRecordedAudioLogFile(const Source& source, const DatSettings& settings);
    int writeToRecordedAudioLogFile(const char* data, int byteCount);
    void closeRecordedAudioLogFile();

    // The text files beside a recording: see `DatFiles`.

    struct DatNames {
        std::string dat;
        std::string atDat;  ///< For the speaker recognizer.
    };
    /// Each utterance keeps those of its start.
    DatNames getDatNames() const;
    void writeToDatFile(const std::string& datName, const DatSettings& settings) {
        datFiles_.writeToDatFile(datName, settings);
    }
    void writeToDatFile(const std::string& datName, int startMs, int endMs,
                        const std::string& text) {
        datFiles_.writeToDatFile(datName, startMs, endMs, text);
    }

private:
    static constexpr int kSpeexComplexity = 1;

    std::unique_ptr<AudioLogName> generateAudioLogFileName(Kind kind, const AudioLogTarget& target,
                                                           int samplesPerSec) const;
    bool openSegmented();
    bool writeSegmented(QEL::SampleStreamLogger& utterance);
    bool makeDirectories(const std::string& name) const;

    const MessageLog& log_;
    DatFiles datFiles_;
    const std::string producerName_;

    mutable std::mutex mutex_;  ///< Guards what follows.
    AudioLogTarget settings_[2];
    AudioLogTarget recordingTarget_;  ///< As it was when the recording was asked for.
    std::string names_[2];            ///< Of the latest files.
    std::string pathAnswer_[2], fileAnswer_[2], nameAnswer_[2];
    DatNames datNames_;
    /// They never begin anew with a recording: utterances would get the names of earlier ones.
    int counts_[2] = {0, 0};

    // Of the thread that recognizes.
    std::unique_ptr<AudioLogName> segmentedName_;  ///< Until its file is complete.
    AudioFile segmentedFile_;
    int segmentedRate_ = 0;
    int segmentedCount_ = 0;  ///< Of the samples that were written.
    bool isWrittenEarly_ = false;

    AudioFile recordingFile_;  ///< Of the thread that delivers audio.
};

}  // namespace ORV
