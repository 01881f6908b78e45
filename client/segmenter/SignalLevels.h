#pragma once

#include <algorithm>
#include <cmath>
#include <mutex>

#include "base/FixedPointNumber.h"

namespace ORV {

/// 4096 times the natural logarithm, from 0 to 32767. Volumes are taken of 1 + 8192 * energy.
inline int volumeOf(double x) {
    return std::clamp(QEL::saturate<int>(std::log(x) * 4096), 0, 32767);
}

/// The magnitude of a sample, at most 32767.
inline int magnitudeOf(int sample) { return std::min(std::abs(sample), 32767); }

/// Counts the samples close to the loudest one. When a louder one comes, older counts fade by the
/// cube of the ratio.
class ClipMeter {
public:
    /// To be called before samples are added: speech can't clip below the threshold.
    void setThreshold(int threshold) {
        fixed_ = false;
        threshold_ = threshold;
        updateLevel();
    }
    /// Counts from this level on instead.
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
    int noticed_ = 1;  ///< Lower samples change nothing.
};

/// A mean of energies in which the past counts for at most a number of values.
struct EnergyMean {
    double mean = 0;
    int count = 0;

    void add(double energy, int maxCount) {
        mean = (energy + mean * count) / (count + 1.0);
        if (count < maxCount) ++count;
    }
};

/// What a segmenter shows of itself while another thread feeds it.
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

/// Hands levels from one thread to the others, and to the listener: they are set before it hears of
/// what they led to, and again once they have adapted. Its lock is never held during other calls.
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
