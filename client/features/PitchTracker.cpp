#include "client/features/PitchTracker.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/FixedPointNumber.h"

namespace ORV {

namespace {

constexpr int kMaxLookAhead = 126;
constexpr float kNoCorrelation = 2e38f;

/// Shifts so that values up to this magnitude fill 15 bits.
int shiftFor(int magnitude) { return 14 - QEL::floorLog2(static_cast<unsigned>(magnitude)); }

int shifted(int x, int shift) { return shift > 0 ? x * (1 << shift) : x >> -shift; }

}  // namespace

void CalcGaussWindow(short* window, int size) {
    for (int i = 0; i < size; ++i) {
        const double x = 2.0 * i / (size - 1) - 1;
        const double bell = 2 * std::exp(-2 * x * x) / 2.5066282746310002 - 0.10798193302637613;
        window[i] = QEL::saturate<short>(32767 * bell / 0.6899026277764893);
    }
}

PitchTracker::PitchTracker(int samplesPerSec, int frameShift, int startOffset)
    : shift(frameShift), samplesPerSec_(std::max(samplesPerSec, 1000)), startOffset_(startOffset) {}

int PitchTracker::getLookAheadFrames() const {
    const long long frames = 1LL * lookAheadMs * samplesPerSec_ / 1000 / std::max(shift, 1);
    return static_cast<int>(std::clamp<long long>(frames, exactSearch ? 1 : 0, kMaxLookAhead));
}

void PitchTracker::_init() {
    minPeriod_ = samplesPerSec_ / maxF0;
    maxPeriod_ = samplesPerSec_ / minF0;
    windowLength_ = 2 * maxPeriod_;
    lookAhead_ = getLookAheadFrames();
    sumLength_ = samplesPerSec_ / 900 | 1;

    const int targetRate = std::min(samplesPerSec_, 1600);
    const int decimation = samplesPerSec_ / targetRate;
    spectrumSize_ =
        static_cast<int>(std::bit_floor(static_cast<unsigned>(windowLength_ / decimation)));
    unit_ = static_cast<float>(maxPeriod_) / static_cast<float>(spectrumSize_ / 2);
    if (static_cast<float>(samplesPerSec_) / unit_ < static_cast<float>(targetRate) && unit_ >= 2) {
        spectrumSize_ *= 2;
        unit_ /= 2;
    }
    candidateCount_ = spectrumSize_ / 2;
    firstCandidate_ = std::max(1, static_cast<int>(static_cast<float>(minPeriod_) / unit_));
    searchRange_ = std::max(2, static_cast<int>(unit_ / 2));
    searchStep_ = std::max(samplesPerSec_ / 1800, 1);
    makePath();

    const auto n = static_cast<std::size_t>(spectrumSize_);
    gauss_.resize(n);
    CalcGaussWindow(gauss_.data(), spectrumSize_);
    decimated_.assign(n, 0);
    transformInput_.assign(n, 0);
    transformed_.assign(n / 2 + 1, {});
    scores_.assign(n / 2, 0);
    segment_.assign(static_cast<std::size_t>(windowLength_), 0);
    history_.assign(static_cast<std::size_t>(sumLength_), 0);
    const int reach = shift * (lookAhead_ + 4) + windowLength_ + sumLength_;
    ring_.assign(std::bit_ceil(static_cast<unsigned>(reach) + 1), 0);
    latest_.assign(static_cast<std::size_t>(windowLength_), 0);
    fadingSums_.assign(static_cast<std::size_t>(maxPeriod_), {});
    latestCount_ = 0;
    needsInit = false;
}

void PitchTracker::makePath() {
    path_.emplace(candidateCount_, firstCandidate_, shift * 1000.0 / samplesPerSec_, lookAhead_);
    needsRestart_ = true;
}

void PitchTracker::setCandidates(int first, int count) {
    if (needsInit) return;
    candidateCount_ = std::clamp(count, 2, spectrumSize_ / 2);
    firstCandidate_ = std::clamp(first, 1, candidateCount_ - 1);
    makePath();
}

void PitchTracker::resetFrames() {
    needsRestart_ = true;
    correlation_ = 0;
    latestCount_ = 0;
    std::fill(fadingSums_.begin(), fadingSums_.end(), Sums{});
}

void PitchTracker::restart() {
    needsRestart_ = false;
    std::fill(ring_.begin(), ring_.end(), 0);
    std::fill(history_.begin(), history_.end(), 0);
    historyIndex_ = 0;
    sum_ = 0;
    consumed_ = 0;
    nextCenter_ = startOffset_;
    pendingCount_ = 0;
    path_->restart();
}

/// Notes that the frame has no result, which it returns.
short PitchTracker::noResult() {
    correlation_ = kNoCorrelation;
    return static_cast<short>(exactSearch ? static_cast<int>(-128 * unit_) : -128);
}

short PitchTracker::nextFrame(const short* samples) {
    if (needsInit) _init();
    if (needsRestart_) restart();
    filter(samples);
    const int halfSum = sumLength_ / 2;
    if (consumed_ < nextCenter_ + windowLength_ / 2 + halfSum) return noResult();

    analyse(nextCenter_);
    nextCenter_ += shift;
    if (++pendingCount_ <= lookAhead_) return noResult();

    // Only the oldest of the frames that wait is final.
    const int candidate = path_->getCandidate(--pendingCount_);
    measure();
    if (!exactSearch) return static_cast<short>(candidate * static_cast<int>(unit_));
    const int guess = static_cast<int>(static_cast<float>(candidate) * unit_);
    const long long center = nextCenter_ - 1LL * shift * (pendingCount_ + 1);
    copyFiltered(center - maxPeriod_, windowLength_, segment_.data());
    return static_cast<short>(QEL::searchPeriod(segment_.data(), windowLength_, searchStep_, guess,
                                                std::max(guess - searchRange_, minPeriod_),
                                                std::min(guess + searchRange_, maxPeriod_ - 1),
                                                voicingThreshold));
}

/// Stores the moving sums around all samples that have enough neighbours.
void PitchTracker::filter(const short* samples) {
    const std::size_t mask = ring_.size() - 1;
    const int halfSum = sumLength_ / 2;
    for (int i = 0; i < shift; ++i) {
        sum_ += samples[i] - history_[historyIndex_];
        history_[historyIndex_] = samples[i];
        if (++historyIndex_ == history_.size()) historyIndex_ = 0;
        ring_[static_cast<std::size_t>(consumed_ + i - halfSum) & mask] = sum_;
    }
    consumed_ += shift;
}

void PitchTracker::copyFiltered(long long start, int count, int* out) const {
    const std::size_t mask = ring_.size() - 1;
    for (int i = 0; i < count; ++i) out[i] = ring_[static_cast<std::size_t>(start + i) & mask];
}

/// Scores the candidates of a frame by the spectrum of its spectrum's magnitudes.
void PitchTracker::analyse(long long center) {
    const int n = spectrumSize_;
    copyFiltered(center - windowLength_ / 2, windowLength_, segment_.data());
    long long total = 0;
    for (int i = 0; i < n; ++i) {
        decimated_[static_cast<std::size_t>(i)] =
            segment_[static_cast<std::size_t>(1LL * i * windowLength_ / n)];
        total += decimated_[static_cast<std::size_t>(i)];
    }
    if (offsetCorrection) {
        for (int& v : decimated_) v -= static_cast<int>(total / n);
    }
    int highest = 0;
    for (const int v : decimated_) highest = std::max(highest, std::abs(v));
    int scale = shiftFor(highest);
    for (std::size_t i = 0; i < decimated_.size(); ++i) {
        transformInput_[i] = static_cast<short>(gauss_[i] * shifted(decimated_[i], scale) >> 15);
    }

    std::int8_t exponent = 0;
    const auto size = static_cast<unsigned>(n);
    FIXP_FFT_NEW(transformInput_.data(), transformed_.data(), &exponent, size);
    std::vector<int>& magnitudes = segment_;
    highest = 0;
    for (std::size_t k = 0; k <= size / 2; ++k) {
        const double re = transformed_[k].re;
        const double im = transformed_[k].im;
        magnitudes[k] = static_cast<int>(std::sqrt(re * re + im * im));
        highest = std::max(highest, magnitudes[k]);
    }
    scale = shiftFor(highest);
    for (std::size_t k = 0; k <= size / 2; ++k) {
        const auto magnitude = static_cast<short>(shifted(magnitudes[k], scale));
        transformInput_[k] = magnitude;
        if (k > 0) transformInput_[size - k] = magnitude;
    }
    FIXP_FFT_NEW(transformInput_.data(), transformed_.data(), &exponent, size);
    for (std::size_t i = 0; i < scores_.size(); ++i) scores_[i] = transformed_[i].re;
    path_->add(scores_.data());
}

/// Measures how well the latest frame repeats itself at its own best period.
void PitchTracker::measure() {
    const int last = candidateCount_ - 1;
    const float* const scores = scores_.data();
    int start = firstCandidate_;
    while (start <= last && scores[start] > 0) ++start;
    peakIndex_ =
        start > last
            ? firstCandidate_
            : static_cast<int>(std::max_element(scores + start, scores + last + 1) - scores);
    const int p = peakIndex_;
    float prominence = 0;
    if (p > firstCandidate_) prominence = scores[p] - scores[p - 1];
    if (p < last) {
        const float right = scores[p] - scores[p + 1];
        prominence = p > firstCandidate_ ? std::max(prominence, right) : right;
    }
    correlation_ = 0;
    if (prominence <= static_cast<float>(validCorrDiff)) return;
    float a = 0, b = 0, c = 0;
    for (int i = 0; i < p; ++i) {
        const auto x = static_cast<float>(decimated_[static_cast<std::size_t>(i)]);
        const auto y = static_cast<float>(decimated_[static_cast<std::size_t>(i + p)]);
        a += x * x;
        b += y * y;
        c += x * y;
    }
    const float root = std::sqrt(a * b);
    if (root != 0) correlation_ = c / root;
}

// The alternative analysers

/// Keeps the latest samples, scaled down so that the sums stay small. False until they fill a
/// window.
bool PitchTracker::keepLatest(const short* samples) {
    if (needsInit) _init();
    const int divisor = static_cast<int>(std::ceil(std::sqrt(std::max(acSampleN, 1))));
    const int length = windowLength_;
    const int count = std::min(shift, length);
    std::copy(latest_.begin() + count, latest_.end(), latest_.begin());
    for (int i = 0; i < count; ++i) {
        latest_[static_cast<std::size_t>(length - count + i)] =
            static_cast<short>(samples[shift - count + i] / divisor);
    }
    latestCount_ = std::min(latestCount_ + count, length);
    return latestCount_ == length;
}

PitchTracker::Sums PitchTracker::autoCorr(int lag) const {
    Sums sums;
    const int step = std::max(1, lag / std::max(acSampleN, 1));
    const int end = static_cast<int>(
        std::min<long long>(windowLength_ - lag, 1LL * std::max(acSampleN, 1) * step));
    for (int i = 0; i < end; i += step) {
        const auto x = static_cast<float>(latest_[static_cast<std::size_t>(i)]);
        const auto y = static_cast<float>(latest_[static_cast<std::size_t>(i + lag)]);
        sums.product += x * y;
        sums.energy += x * x;
        sums.laggedEnergy += y * y;
    }
    return sums;
}

template <class Correlate>
short PitchTracker::searchLags(Correlate correlate) {
    int best = 0;
    int period = 0;
    for (int lag = minPeriod_; lag < maxPeriod_; ++lag) {
        const Sums sums = correlate(lag);
        const float root = std::sqrt(sums.energy * sums.laggedEnergy);
        const int value = root > 0 ? static_cast<int>(100 * sums.product / root) : 0;
        if (value < 0) {
            lag += std::min(std::max(negativeACSkipN, 0), maxPeriod_);
        } else if (value > best) {
            best = value;
            period = lag;
        }
    }
    correlation_ = static_cast<float>(best) / 100;
    peakIndex_ = static_cast<int>(static_cast<float>(period) / unit_);
    return static_cast<short>(exactSearch ? period : peakIndex_);
}

short PitchTracker::nextFrame_LX(const short* samples) {
    if (!keepLatest(samples)) return noResult();
    return searchLags([this](int lag) { return autoCorr(lag); });
}

short PitchTracker::nextFrame_LX_half(const short* samples) {
    if (!keepLatest(samples)) return noResult();
    return searchLags([this](int lag) {
        Sums& fading = fadingSums_[static_cast<std::size_t>(lag)];
        const Sums sums = autoCorr(lag);
        fading = {fading.product / 2 + sums.product, fading.energy / 2 + sums.energy,
                  fading.laggedEnergy / 2 + sums.laggedEnergy};
        return fading;
    });
}

}  // namespace ORV
