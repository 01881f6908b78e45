#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

#include "audio/IVoiceActivityDetector.h"
#include "audio/SampleStreamBuffer.h"
#include "client/runtime/LogWriter.h"
#include "client/runtime/Thread.h"
#include "client/segmenter/SegmenterBase.h"

/// Finds utterances with one of the engine's detectors. The detector reads samples on a thread of
/// its own. The listener is told of the results inside `addData` and `suspend`.
class SegmenterQEL : public ORV::SegmenterBase, public ORV::Thread {
public:
    /// `type` is "Thresh" or "Gsm". With any other type, all functions only log an error.
    SegmenterQEL(int samplesPerSec, int dataType, const char* type, const char* properties,
                 ORV::LogWriter* log);
    ~SegmenterQEL() override;

    /// False if no detector could be made. Then there never will be one.
    bool hasDetector() const { return detector() != nullptr; }

    void setSamplesPerSec(int samplesPerSec) override { samplesPerSec_ = samplesPerSec; }
    void setDataType(int dataType) override { dataType_ = dataType; }
    void setPrePostMinTime(int, int, int, int, int) override {}
    void setMaxTime(int) override {}
    void setMaxOutputTime(int) override {}
    int getMaxOutputTime() override { return 0; }
    void setThreshold(int) override {}
    /// Returns how many settings have changed.
    int setProperties(const char* text) override;
    const char* getProperties() override;
    void resume() override;
    /// Waits until the detector has read all samples and the listener has got all segments.
    void suspend() override;
    void addData(const char* data, int byteCount) override;
    int getVolume() const override;
    int getSNR(int) const override { return -2; }

private:
    using SegmenterBase::mutex_;  // `Thread` has a member with this name, too.
    using Samples = QEL::Ref<QEL::SampleStreamBuffer>;

    /// The beginning of a segment, or, if `segment` is null, the end of the latest one.
    struct Event {
        Samples segment;
    };

    struct Settings {
        float sensitivity = 0.5f;
        float threshold = 0.1f;
        int attackT = 200;  ///< In milliseconds, like the next ones.
        int delayT = 100;
        int timeOut = 300;
        int chunkT = 100;
        int windowN = 512;
        std::string resourceFileNameTel;
    };

    void run() override;
    void process(QEL::IVoiceActivityDetector& detector, QEL::SampleStreamBuffer& input);
    int setProperties_(const char* text, bool force);
    QEL::Ref<QEL::IVoiceActivityDetector> createDetector() const;
    void giveUp(const std::string& reason);
    void stopThread();
    void checkEvents_();
    void provide();
    void split();
    int timeOfEnd() const;
    void push(const Samples& segment);
    void log(const std::string& line) const;
    void reportFailure() const noexcept;
    QEL::Ref<QEL::IVoiceActivityDetector> detector() const;

    QEL::Ref<ORV::LogWriter> log_;
    std::string type_;
    Settings settings_;
    /// Bytes of an incomplete sample, which wait for the next call.
    std::vector<unsigned char> bytes_;
    std::vector<short> converted_;
    Samples current_;  ///< The segment that the listener is getting.
    long long providedCount_ = 0;
    /// Where the present utterance begins in the segment. Above 0 when the segment was too long for
    /// one utterance.
    long long partStart_ = 0;

    /// Guards the data that both threads use. It is never held for long.
    mutable std::mutex queueMutex_;
    std::condition_variable changed_;
    QEL::Ref<QEL::IVoiceActivityDetector> detector_;
    Samples input_;
    std::deque<Event> events_;
    bool processing_ = false;
    bool stopRequested_ = false;
};
