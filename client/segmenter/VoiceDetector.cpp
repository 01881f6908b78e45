/*
 * Measures how far a block of frames rises above the noise in each frequency bin. `checkVoice`
 * takes one frame at a time, replaces its levels by their rise over the bin's floor and sums up
 * the energy. When a block is full, it returns the scaled energy, and `adapt` moves the floors
 * towards the block's mean levels for the frames to come.
 */
#include "client/segmenter/VoiceDetector.h"

#include <algorithm>
#include <cstdint>

namespace ORV {

namespace {

/// For so many frames after a loud block, the noise level changes slowly.
constexpr int kFramesAfterLoud = 30;
constexpr int kManyFrames = 1 << 30;

// With 129 bins at 8000 samples per second, 600 gives bin 9 and 7000 gives bin 112. The result may
// equal `binCount`, which is fine for `highBin_`, as loops stop before it.
int binOf(std::int64_t frequency, int binCount, int samplesPerSec) {
    const std::int64_t bin = frequency * (binCount - 1) / std::max(samplesPerSec, 1);
    return static_cast<int>(std::clamp<std::int64_t>(bin, 0, binCount));
}

constexpr int cube(int x) { return x * x * x; }

}  // namespace

VoiceDetector::VoiceDetector(int samplesPerSec, int binCount)
    : samplesPerSec_(samplesPerSec),
      lowBin_(binOf(600, binCount, samplesPerSec)),
      highBin_(binOf(samplesPerSec / 2 * 2 - 1000, binCount, samplesPerSec)),
      sums_(static_cast<std::size_t>(binCount)),
      floors_(static_cast<std::size_t>(binCount)) {
    resetVoice();
}

void VoiceDetector::setAdaptationSensitivity(int sensitivity) {
    sensitivity_ = sensitivity;
    divisor_ = std::max(100 - sensitivity, 1);
}

void VoiceDetector::resetVoice() {
    // Begins with half a block, so that the mean is rounded.
    std::fill(sums_.begin(), sums_.end(), kBlockFrames / 2);
    std::fill(floors_.begin(), floors_.end(), 0);
    energy_ = 0;
    frameCount_ = 0;
    setAdaptationSensitivity(sensitivity_);
}

int VoiceDetector::checkVoice(int* levels) {
    for (std::size_t i = 0; i < floors_.size(); ++i) {
        const int x = levels[i];
        const int floor = floors_[i];
        sums_[i] += x;
        // Loud noise varies less, so its margin is smaller.
        const int margin = floor > 48 ? 12 - (floor - 48) / 6 : 12;
        // Floors are 0 before the first block is done, and stay so outside the adapted bins, which
        // thus add no energy. A floor of 60 has margin 10, so 71 is the lowest level that counts;
        // it becomes 47.
        if (floor < 1 || x <= floor + margin) {
            levels[i] = 0;
            continue;
        }
        const int rise = cube(x) - cube(floor);
        energy_ += rise;
        levels[i] = std::clamp(rise / 3000, 0, 127);
    }
    if (++frameCount_ % kBlockFrames != 0) return kNoResult;

    const long long bins = static_cast<long long>(floors_.size()) * kBlockFrames;
    const int voice =
        bins == 0 ? 0 : static_cast<int>(std::clamp<long long>(energy_ / 4 / bins, 0, 32767));
    energy_ = 0;
    adapt(voice);
    std::fill(sums_.begin(), sums_.end(), kBlockFrames / 2);
    return voice;
}

void VoiceDetector::adapt(int voice) {
    const bool isFirst = frameCount_ == kBlockFrames;
    if (!isFirst && voice > threshold_) {
        setAdaptationSensitivity(sensitivity_);
        frameCount_ = kBlockFrames - kFramesAfterLoud;
    } else if (frameCount_ > kBlockFrames) {
        divisor_ = std::max((100 - sensitivity_) / 5, 2);
        if (frameCount_ >= kManyFrames) frameCount_ = 2 * kBlockFrames;
    }
    for (int i = lowBin_; i < highBin_; ++i) {
        const auto k = static_cast<std::size_t>(i);
        const int mean = sums_[k] / kBlockFrames;
        int& floor = floors_[k];
        if (isFirst) {
            floor = mean;
        } else if (floor < mean) {
            // Floors rise slowly but fall by half the distance: with divisor 10, a floor of 40 and
            // a mean of 60 give 42, while 60 and 40 give 50.
            floor = ((divisor_ - 1) * floor + mean + divisor_ / 2) / divisor_;
        } else {
            floor = (floor + mean) / 2;
        }
    }
}

}  // namespace ORV
