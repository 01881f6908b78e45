#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "audio/SampleStreamLogger.h"
#include "client/facade/AudioFile.h"
#include "client/facade/MessageLog.h"

namespace ORV {

/// The settings in force, as a ".dat" file tells them.
struct DatSettings {
    std::string recognizerFileName;
    std::string speakerRecognizerFileName;
    std::string grammarFileNames;
    float speedVsAccuracy = 0;
    float confidenceLevel = 0;
    int completeTimeout = 0;
    float wildcardModelPenalty = 0;
    int mode = 0;
    int learning = 0;
    std::string profileId;
    int maxDecodingTime = 0;
    int maxResponseTime = 0;
    float maxDecodingRate = 0;
    int targetResponseTime = 0;
    float targetDecodingRate = 0;
    std::string segmenterType;
    std::string segmenterProperties;

    std::string toText() const;
};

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
    /// "%ymd%", "%hms%", "%rcnt%" and "%scnt%" stand for date, time and the counts of recordings
    /// and utterances, "%%" for '%'.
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
    /// Afterwards, since the name of a recording may tell the count before.
    void restartSegmentCount();
    int writeToRecordedAudioLogFile(const char* data, int byteCount);
    void closeRecordedAudioLogFile();

    // The text files beside a recording. An empty name stands for none.

    struct DatNames {
        std::string dat;
        std::string atDat;  ///< For the speaker recognizer.
    };
    /// Each utterance keeps those of its start.
    DatNames getDatNames() const;
    /// Writes nothing when the file has these settings already.
    void writeToDatFile(const std::string& datName, const DatSettings& settings);
    void writeToDatFile(const std::string& datName, int startMs, int endMs,
                        const std::string& text);

private:
    struct Target {
        std::string path;
        std::string fileName;
        int format = 0;
    };
    class NameClaim;

    bool generateAudioLogFileName(Kind kind, const Target& target, int samplesPerSec,
                                  std::string& name);
    bool openSegmented();
    bool writeSegmented(QEL::SampleStreamLogger& utterance);
    bool createDatFile(const std::string& name);
    void append(const std::string& datName, const std::string& text);
    bool makeDirectories(const std::string& name) const;

    const MessageLog& log_;
    const std::string producerName_;

    mutable std::mutex mutex_;  ///< Guards what follows.
    Target settings_[2];
    Target recordingTarget_;  ///< As it was when the recording was asked for.
    std::string names_[2];    ///< Of the latest files.
    std::string pathAnswer_[2], fileAnswer_[2], nameAnswer_[2];
    DatNames datNames_;
    int counts_[2] = {0, 0};

    std::mutex datMutex_;  ///< Keeps lines whole. Guards what was written last:
    std::string lastDatName_;
    std::string lastSettings_;

    std::shared_ptr<NameClaim> claim_[2];  ///< Each of the thread that writes such files.

    // Of the thread that recognizes.
    AudioFile segmentedFile_;
    int segmentedRate_ = 0;
    int segmentedCount_ = 0;  ///< Of the samples that were written.
    bool isWrittenEarly_ = false;

    AudioFile recordingFile_;  ///< Of the thread that delivers audio.
};

}  // namespace ORV
