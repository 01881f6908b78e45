#pragma once

#include <vector>

#include "audio/IAudioStream.h"

namespace QEL {

/// Subtracts the mean of the latest samples from each sample.
class OffsetCorrector : public ISampleStream {
public:
    OffsetCorrector(ISampleStream* source, int windowMs);

    unsigned int available() const override { return source_->available(); }
    bool isActive() const override { return source_->isActive(); }
    long long getStartTime() const override { return source_->getStartTime(); }
    unsigned int getFrameRate() const override { return source_->getFrameRate(); }
    unsigned int skipFrames(unsigned int n) override;
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;

private:
    Ref<ISampleStream> source_;
    std::vector<short> history_;  ///< The latest samples, as a ring.
    long long sum_ = 0;
    std::size_t cursor_ = 0;
};

}  // namespace QEL
