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

/// Lets one of the engine's detectors find the utterances. The detector pulls its samples on a
/// thread of its own; the listener hears of what it found inside `addData` and `suspend`.
class SegmenterQEL : public ORV::SegmenterBase, public ORV::Thread {
public:
    /// The type is "Thresh" or "Gsm". With any other one all later uses only log an error.
    SegmenterQEL(int samplesPerSec, int dataType, const char* type, const char* properties,
                 ORV::LogWriter* log);
    ~SegmenterQEL() override;

    /// False for good once none could be made.
    bool hasDetector() const { return detector() != nullptr; }

    void setSamplesPerSec(int samplesPerSec) override { samplesPerSec_ = samplesPerSec; }
    void setDataType(int dataType) override { dataType_ = dataType; }
    void setPrePostMinTime(int, int, int, int, int) override {}
    void setMaxTime(int) override {}
    void setMaxOutputTime(int) override {}
    int getMaxOutputTime() override { return 0; }
    void setThreshold(int) override {}
    /// Returns how many settings changed.
    int setProperties(const char* text) override;
    const char* getProperties() override;
    void resume() override;
    /// Returns when the detector has seen all samples and all its segments were handed out.
    void suspend() override;
    void addData(const char* data, int byteCount) override;
    int getVolume() const override;
    int getSNR(int) const override { return -2; }

private:
    using SegmenterBase::mutex_;  // Not the thread's.
    using Samples = QEL::Ref<QEL::SampleStreamBuffer>;

    /// A segment starts, or without samples the latest one ends.
    struct Event {
        Samples segment;
    };

    struct Settings {
        float sensitivity = 0.5f;
        float threshold = 0.1f;
        int attackT = 200;  ///< Milliseconds, as the next ones.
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
    std::vector<unsigned char> bytes_;  ///< What fills no whole sample waits for the next call.
    std::vector<short> converted_;
    Samples current_;  ///< The segment that is being handed out.
    long long providedCount_ = 0;
    long long partStart_ = 0;  ///< Of the utterance, when the segment was too long for one.

    mutable std::mutex queueMutex_;  ///< Guards what the threads share. Held for moments only.
    std::condition_variable changed_;
    QEL::Ref<QEL::IVoiceActivityDetector> detector_;
    Samples input_;
    std::deque<Event> events_;
    bool processing_ = false;
    bool stopRequested_ = false;
};
