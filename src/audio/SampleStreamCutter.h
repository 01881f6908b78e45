#pragma once

#include "audio/IAudioStream.h"

namespace QEL {

/// A part of another stream.
class SampleStreamCutter : public ISampleStream {
public:
    /// Skips the samples before the start at once. An end of 0 means the end of the source.
    SampleStreamCutter(ISampleStream* source, unsigned int startSample, unsigned int endSample);

    unsigned int available() const override;
    bool isActive() const override { return left_ > 0 && source_->isActive(); }
    long long getStartTime() const override { return startTime_; }
    unsigned int getFrameRate() const override { return source_->getFrameRate(); }
    unsigned int skipFrames(unsigned int n) override;
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;

private:
    static constexpr unsigned int kUnlimited = 0xFFFFFFFF;

    unsigned int took(unsigned int n);

    Ref<ISampleStream> source_;
    long long startTime_;
    unsigned int left_;
};

}  // namespace QEL
