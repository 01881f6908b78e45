#pragma once

#include <algorithm>
#include <cmath>
#include <mutex>

#include "base/FixedPointNumber.h"

namespace ORV {

/// Returns 4096 * log(x), from 0 to 32767. For a volume, x is 1 + 8192 * energy.
inline int volumeOf(double x) {
    return std::clamp(QEL::saturate<int>(std::log(x) * 4096), 0, 32767);
}

/// The magnitude of a sample, 32767 at most.
inline int magnitudeOf(int sample) { return std::min(std::abs(sample), 32767); }

/// Counts the samples that are nearly as loud as the loudest one, since these may be clipped. When
/// a louder one comes, the old count is lowered by the cube of the ratio of both.
class ClipMeter {
public:
    /// Samples below the threshold never count as clipped. Call it before adding samples.
    void setThreshold(int threshold) {
        fixed_ = false;
        threshold_ = threshold;
        updateLevel();
    }
    /// Counts all samples from this level on, whatever the loudest one is.
    void setFixedLevel(int level) {
        fixed_ = true;
        level_ = noticed_ = level;
    }

    void add(int magnitude) {
        if (magnitude >= noticed_) [[unlikely]]
            notice(magnitude);
    }

    void clearCount() { count_ = 0; }
    void halvePeak() { peak_ /= 2; }
    float count() const { return count_; }
    bool isTooLoud(int samplesPerSec) const {
        return count_ * 320 > static_cast<float>(samplesPerSec);
    }

private:
    void updateLevel() {
        level_ = peak_ - peak_ / 32;
        if (level_ < threshold_) level_ = 32000;
        noticed_ = std::min(level_, peak_ + 1);
    }

    void notice(int magnitude) {
        if (magnitude >= level_) count_ += 1;
        if (fixed_ || magnitude <= peak_) return;
        const auto p = static_cast<float>(peak_);
        const auto m = static_cast<float>(magnitude);
        count_ *= p * (p * (p / m) / m) / m;
        peak_ = magnitude;
        updateLevel();
    }

    float count_ = 0;
    int peak_ = 0;
    int threshold_ = 0;
    bool fixed_ = false;
    int level_ = 32000;
    int noticed_ = 1;  ///< Lower samples don't change anything.
};

/// A mean of energies. All older values together count as much as `maxCount` values at most.
struct EnergyMean {
    double mean = 0;
    int count = 0;

    void add(double energy, int maxCount) {
        mean = (energy + mean * count) / (count + 1.0);
        if (count < maxCount) ++count;
    }
};

/// The levels of a segmenter that other threads can ask for while it gets audio.
struct SegmenterLevels {
    int volume = 0;
    int threshold = 0;
    int attackThreshold = 0;
    int outThreshold = 0;
    int mvThreshold = 0;
    double speechEnergy = 0;
    double noiseEnergy = 0;
    float clipCount = 0;

    /// See `ISegmenter::getSNR`.
    int getSNR(int kind) const;
};

/// Passes the levels from the segmenter's thread to others and to the listener. They are set before
/// the listener is told what they have led to, and again when they have adapted. The lock is never
/// held while other functions are called.
class PublishedLevels {
public:
    void set(const SegmenterLevels& levels) {
        const std::lock_guard lock(mutex_);
        levels_ = levels;
    }
    SegmenterLevels get() const {
        const std::lock_guard lock(mutex_);
        return levels_;
    }

private:
    mutable std::mutex mutex_;
    SegmenterLevels levels_;
};

}  // namespace ORV
