#pragma once

#include <algorithm>
#include <cstdlib>

namespace ORV {

/// How loud some sound is, for hints about the microphone.
class SoundLevel {
public:
    void add(const short* samples, int count) {
        constexpr int kFull = 32767;
        int peak = peak_;
        int clippedN = 0;
        for (int i = 0; i < count; ++i) {
            const int size = std::abs(static_cast<int>(samples[i]));
            peak = std::max(peak, size);
            clippedN += size >= kFull;
        }
        peak_ = peak;
        clippedN_ += clippedN;
        sampleN_ += count;
    }

    /// The loudest sample, up to 32768.
    int getPeak() const { return peak_; }
    /// Whether more than 1 % of the samples are as loud as can be. Single ones do no harm.
    bool isClipped() const { return 100 * clippedN_ > sampleN_; }
    /// Whether it is quieter than the noise of a quiet room.
    bool isSilent() const { return sampleN_ > 0 && peak_ < 100; }

private:
    int peak_ = 0;
    long long clippedN_ = 0;
    long long sampleN_ = 0;
};

}  // namespace ORV
