#pragma once

#include "audio/SpeechModifierWSOLA.h"

namespace QEL {

/// A stream whose time runs at another speed than that of its source.
class ISampleStreamScaled : public ISampleStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/ISampleStreamScaled", ISampleStream)

public:
    /// The time in the source, in milliseconds.
    virtual long long getCurrentTime() = 0;
    virtual long long outputTime2inputTime(long long outputMs) const = 0;
};

/// Plays a source at a speed that changes with the time.
class SampleStreamScaled : public ISampleStreamScaled {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SampleStreamScaled", ISampleStreamScaled)

public:
    /// From times[i] on, in milliseconds of the source, the speed is speeds[i] * factor.
    SampleStreamScaled(ISampleStream* source, const Array<long long>& times,
                       const Array<float>& speeds, float factor);
    static Ref<SampleStreamScaled> construct(ISampleStream* source, const Array<long long>& times,
                                             const Array<float>& speeds, float factor);

    unsigned int available() const override { return output_->available(); }
    bool isActive() const override { return output_->isActive(); }
    long long getStartTime() const override { return output_->getStartTime(); }
    unsigned int getFrameRate() const override { return output_->getFrameRate(); }
    /// After this, reads return nothing.
    void close() override;
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;

    long long getCurrentTime() override { return modifier_->getCurrentInputTime(); }
    long long outputTime2inputTime(long long outputMs) const override {
        return modifier_->outputTime2inputTime(outputMs);
    }

    /// The speed for the next frame.
    float getSpeed();
    /// Goes on with the first frame that ends at this time or later.
    void skipToTime(long long inputMs);

private:
    Ref<ISampleStream> source_;
    Ref<ISampleStream> output_;
    Ref<SpeechModifierWSOLA> modifier_;
    Array<long long> times_;
    Array<float> speeds_;
    int current_ = 0;
    float factor_;
    bool isClosed_ = false;
};

/// Changes the pitch of a source, but not its duration.
class SampleStreamWarped : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SampleStreamWarped", RefObject)

public:
    explicit SampleStreamWarped(int windowSize) : modifier_(new SpeechModifierWSOLA(windowSize)) {}

    /// Begins with a new source. Returns the stream of the result, into which `process` writes.
    Ref<ISampleStream> reset(ISampleStream* source);
    /// Makes a frame whose pitch is multiplied by the factor. False at the end of the source.
    bool process(float factor);
    void processAll(float factor);
    /// The time in the source, in milliseconds.
    long long getCurrentInputTime() const;

private:
    Ref<SampleStreamBuffer> output_;
    Ref<SpeechModifierWSOLA> modifier_;
    Ref<ISampleStream> modified_;
    Array<short> stretched_;
    Array<short> warped_;
    bool isActive_ = false;
};

}  // namespace QEL
