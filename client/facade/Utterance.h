#pragma once

#include <atomic>
#include <memory>

#include "audio/DsrStreamLogger.h"
#include "audio/SampleStreamLogger.h"
#include "client/facade/UtteranceBuffers.h"

namespace ORV {

/// An utterance on its way from the segmenter, or from a host that feeds, to the recognizer.
struct Utterance {
    QEL::Ref<SampleStreamBufferEx> samples;  ///< Or:
    QEL::Ref<DsrStreamBufferEx> frames;
    unsigned int rate;  ///< In samples a second, also for frames.
    int startTime;      ///< In milliseconds.
    std::atomic<unsigned int> sampleCount{0};
    long long frameBytes = 0;

    QEL::IAudioStream* stream() const {
        return samples ? static_cast<QEL::IAudioStream*>(samples.get()) : frames.get();
    }
    /// Marks its end: the recognizer waits for more until then.
    void deactivate() { samples ? samples->deactivate() : frames->deactivate(); }
    /// Reads to the end, and waits for it.
    void consume() const;
};

/// An utterance as the recognizer reads it.
class UtteranceAudio {
public:
    /// Samples come at the given rate; frames must have it already.
    UtteranceAudio(const std::shared_ptr<Utterance>& utterance, int rate);

    QEL::IAudioStream* stream() const {
        return samples ? static_cast<QEL::IAudioStream*>(samples.get()) : frames.get();
    }
    int startTime() const { return utterance_->startTime; }
    /// Of what was read, in milliseconds.
    int length() const;
    /// In milliseconds; 0 while the end is still to come.
    long long completeLength() const;
    /// Reads to the end, and waits for it.
    void consume() const;

    QEL::Ref<QEL::SampleStreamLogger> samples;  ///< Or:
    QEL::Ref<QEL::DsrStreamLogger> frames;

private:
    const std::shared_ptr<Utterance> utterance_;
    const int rate_;
};

}  // namespace ORV
