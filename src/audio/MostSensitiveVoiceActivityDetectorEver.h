/*
 * Hands over the audio source unchanged as a single segment, without looking at its samples.
 * setAudioSource() stores the source and getNextSegment() moves it out, after which the detector
 * is finished until another source is set. The setters for sensitivity and timeout do nothing, and
 * their getters return constants.
 */
#pragma once

#include "audio/IVoiceActivityDetector.h"
#include "base/ObjectInputStream.h"

namespace QEL {

/// Takes the whole source for one segment.
class MostSensitiveVoiceActivityDetectorEver : public IVoiceActivityDetector {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/MostSensitiveVoiceActivityDetectorEver",
               IVoiceActivityDetector)

public:
    // Reads nothing from the stream, which matches write() below. Both must change together.
    static Ref<MostSensitiveVoiceActivityDetectorEver> readAndConstruct(ObjectInputStream*) {
        return new MostSensitiveVoiceActivityDetectorEver;
    }
    static void registerClassForDeserialization() {
        registerReader<MostSensitiveVoiceActivityDetectorEver>();
    }

    void setSensitivity(float) override {}
    float getSensitivity() const override { return 1; }
    float getThresholdForSensitivity(float) const override { return 1; }
    void setTimeout(int) override {}
    int getTimeout() const override { return 0; }
    void setAudioSource(IAudioStream* source) override {
        source_ = checkedCast<ISampleStream>(source);
    }
    Ref<IAudioStream> getAudioSource() const override { return source_; }
    /// Returns the source itself, and null after that.
    Ref<ISampleStream> getNextSegment() override { return std::move(source_); }
    // The argument has no effect, as nothing here waits.
    Ref<ISampleStream> getNextSegment(int) override { return getNextSegment(); }
    bool wasCurrentSegmentDrained() const override { return true; }
    bool isFinished() const override { return !source_; }
    float getCurrentAudioLevel() const override { return 1; }
    // Needs a source, so it throws after getNextSegment() has given it away.
    long long getEndTimeOfFinalizedAudio() const override;
    void write(ObjectOutputStream*) const override {}

private:
    Ref<ISampleStream> source_;
};

}  // namespace QEL
