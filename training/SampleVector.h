/*
 * Hands out samples held in memory through the stream interface, so that a vector can stand in for
 * live audio; a position moves forward with every read.
 */
#pragma once

#include <algorithm>
#include <vector>

#include "audio/IAudioStream.h"

namespace training {

/// A stream that reads the samples of a vector.
class SampleVector : public QEL::ISampleStream {
public:
    SampleVector(std::vector<short> samples, unsigned int rate)
        : samples_(std::move(samples)), rate_(rate) {}

    unsigned int available() const override {
        return static_cast<unsigned>(samples_.size() - position_);
    }
    bool isActive() const override { return false; }
    long long getStartTime() const override { return 0; }
    unsigned int getFrameRate() const override { return rate_; }
    using QEL::ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override {
        // A read near the end is cut short: of 10 samples, reads of 8 return 8, 2 and then 0.
        n = std::min(n, available());
        std::copy_n(samples_.begin() + static_cast<std::ptrdiff_t>(position_), n, buffer);
        position_ += n;
        return n;
    }

private:
    std::vector<short> samples_;
    std::size_t position_ = 0;
    unsigned int rate_;
};

}  // namespace training
