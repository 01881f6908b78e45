/*
 * Turns samples that arrive in pieces of any size into pitch periods spaced blockSize apart.
 * Samples pass through a moving sum into a ring; once the window around the next frame is full,
 * its candidate periods are scored and handed to path_. A frame gets its final period when
 * lookAhead_ later ones are scored or the signal ends. consumed_, nextCenter_ and resultPosition_
 * are positions in samples from the start of the signal. beginSignal needs the buffers and path_
 * that _init makes, so needsInit is checked before needsRestart_.
 */
#include "feature/CPitchTracker.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/Exception.h"
#include "base/FixedPointNumber.h"
#include "base/Log.h"
#include "feature/RealFft.h"

namespace QEL {

namespace {

/// How many results may wait before they are delivered.
constexpr int kMaxWaiting = 99;
// Caps the sampling rate and the look-ahead in samples, and at an eighth of it blockSize, so that
// the reach of the ring in _init fits an int.
constexpr long long kMaxSamples = 1 << 26;

}  // namespace

// Subtracting 0.7978845608 * exp(-2) = 0.1079819330 brings the ends at x = -1 and 1 down to 0, and
// the last factor lifts the peak to 1. A size of 1 would divide by zero.
void CalcGaussWindow(float* window, int size) {
    if (size < 2) QEL_THROW(IllegalArgumentException, "CalcGaussWindow WindowSize");
    for (int i = 0; i < size; ++i) {
        const double x = -1.0 + i * 2.0 / (size - 1);
        const double bell = 0.7978845608 * std::exp(-2.0 * x * x) - 0.1079819330;
        window[i] = static_cast<float>(bell * 1.4494799);
    }
}

// With the default settings this gives periods of 18 to 200 samples, a window of 400, and 32
// candidates 6.25 samples apart. needsInit is cleared at the end, so after a throw the next call
// tries again.
void CPitchTracker::_init() {
    if (minF0 < 1 || maxF0 < minF0 || lowPass < 1 || analysisRate < 1 || targetRate < 1 ||
        blockSize < 1 || samplesPerSec < minF0 || lookAheadMs < 0 || blockSize > kMaxSamples / 8 ||
        1LL * lookAheadMs * samplesPerSec / 1000 > kMaxSamples || samplesPerSec > kMaxSamples) {
        QEL_THROW(IllegalArgumentException, "CPitchTracker: impossible settings");
    }
    maxPeriod_ = samplesPerSec / minF0;
    minPeriod_ = samplesPerSec / maxF0;
    windowLength_ = 2 * maxPeriod_;
    // A whole number of blocks, and at least one, so that results stay blockSize apart: 10000 / 37
    // is 270, which holds 2 blocks of 128 and gives 256.
    shift_ = std::max(samplesPerSec / analysisRate / blockSize, 1) * blockSize;
    interleave_ = shift_ / blockSize - 1;
    lookAhead_ = static_cast<int>(1LL * lookAheadMs * samplesPerSec / 1000 / shift_);
    // Interpolation needs the candidate and the samples of the next frame, so a frame has to wait
    // for at least one more.
    if (interleave_ > 0) lookAhead_ = std::max(lookAhead_, 1);
    const int rate = std::min(targetRate, samplesPerSec);
    decimation_ = samplesPerSec / rate;

    spectrumSize_ =
        static_cast<int>(std::bit_floor(static_cast<unsigned>(windowLength_ / decimation_)));
    // Has to come before unit_, which would divide by zero for a smaller size. It also ensures
    // that the autocorrelation has at least one candidate.
    if (spectrumSize_ < 2) QEL_THROW(IllegalArgumentException, "CalcGaussWindow WindowSize");
    unit_ = static_cast<float>(maxPeriod_) / static_cast<float>(spectrumSize_ / 2);
    // Rounding down to a power of two can leave the candidates too far apart for the target rate.
    // With minF0 = 60, a size of 32 gives a unit of 10.375 samples, or 964 Hz, so the size becomes
    // 64 and the unit 5.1875.
    if (static_cast<float>(samplesPerSec) / unit_ < static_cast<float>(rate) && unit_ >= 2) {
        spectrumSize_ *= 2;
        unit_ /= 2;
    }
    candidateCount_ = spectrumSize_ / 2;
    if (usesAutoCorrelation) {
        unit_ = static_cast<float>(decimation_);
        candidateCount_ = maxPeriod_ / decimation_;
    }
    // Candidate i stands for a period of i * unit_ samples, so 18 / 6.25 makes 2 the first one.
    // The next line keeps the index inside scores_ when there are few candidates.
    firstCandidate_ = std::max(1, static_cast<int>(static_cast<float>(minPeriod_) / unit_));
    firstCandidate_ = std::min(firstCandidate_, candidateCount_ - 1);
    searchRange_ = std::max(2, static_cast<int>(unit_ / 2));
    searchStep_ = std::max(samplesPerSec / 2 / lowPass, 1);
    // The length is made odd so that the sum has a middle sample, whose position it is stored at.
    sumLength_ = samplesPerSec / lowPass | 1;

    const auto n = static_cast<std::size_t>(spectrumSize_);
    gauss_.resize(n);
    CalcGaussWindow(gauss_.data(), spectrumSize_);
    spectrum_.assign(n, 0.0);
    scores_.assign(static_cast<std::size_t>(candidateCount_), 0.0f);
    segment_.assign(static_cast<std::size_t>(windowLength_), 0.0f);
    history_.assign(static_cast<std::size_t>(sumLength_), 0);
    // Covers the frames that wait for their result, some spare shifts and a window: 256 * 13 + 400
    // = 3728 by default. The ring gets 4096, a power of two, because positions are wrapped with a
    // mask.
    const unsigned reach = static_cast<unsigned>(shift_ * (lookAhead_ + 4) + windowLength_);
    ring_.assign(std::bit_ceil(reach + 1), 0.0f);
    path_.emplace(candidateCount_, firstCandidate_, shift_ * 1000.0 / samplesPerSec, lookAhead_);
    needsInit = false;
    needsRestart_ = true;
}

// Only sets flags. The buffers are reset when the next samples come, and results that weren't
// flushed by then are dropped.
void CPitchTracker::restart() {
    needsRestart_ = true;
    isComplete_ = false;
}

void CPitchTracker::beginSignal() {
    needsRestart_ = isComplete_ = false;
    // Windows near the start can reach back before sample 0, and have to find silence there.
    std::fill(ring_.begin(), ring_.end(), 0.0f);
    std::fill(history_.begin(), history_.end(), 0);
    historyIndex_ = 0;
    sum_ = 0;
    consumed_ = 0;
    nextCenter_ = resultPosition_ = startOffset;
    pendingCount_ = 0;
    results_.clear();
    smoothingCount_ = 0;
    path_->restart();
}

void CPitchTracker::ProcessSampleData(const short* samples, int count) {
    if (needsInit) _init();
    if (needsRestart_) beginSignal();
    // In pieces, so that samples in the ring aren't overwritten before they are analysed.
    while (count > 0) {
        // A frame needs half a window after its centre, and half a sum more because the filter
        // lags by that much. By default the first one needs 200 + 200 + 5 = 405 samples.
        const long long end = nextCenter_ + windowLength_ / 2 + sumLength_ / 2;
        const int n = static_cast<int>(std::clamp<long long>(end - consumed_, 0, count));
        filter(samples, n);
        samples += n;
        count -= n;
        if (consumed_ < end) break;
        analyse();
        if (pendingCount_ > lookAhead_) finalise();
    }
    if (!isComplete_) return;
    // When results are interpolated, the last frame has no next one to do that with.
    while (pendingCount_ > (interleave_ > 0 ? 1 : 0)) finalise();
}

void CPitchTracker::CompleteSampleData() {
    if (needsInit) _init();
    if (needsRestart_) beginSignal();
    // Has to be set before the empty call, which then finalises the frames that still wait for
    // later ones.
    isComplete_ = true;
    ProcessSampleData(nullptr, 0);
    Flush();
}

/// Stores the moving sums around all samples that have enough neighbours.
void CPitchTracker::filter(const short* samples, int count) {
    const std::size_t mask = ring_.size() - 1;
    // A sum belongs to the middle of its samples, 5 back for a length of 11. So the first
    // positions are negative, and the mask puts -5 at 4091 in a ring of 4096.
    const long long first = consumed_ - sumLength_ / 2;
    for (int i = 0; i < count; ++i) {
        // The slot still holds the sample from sumLength_ steps ago, which leaves the sum, so it
        // must be read before it is overwritten.
        sum_ += samples[i] - history_[historyIndex_];
        history_[historyIndex_] = samples[i];
        if (++historyIndex_ == history_.size()) historyIndex_ = 0;
        ring_[static_cast<std::size_t>(first + i) & mask] = static_cast<float>(sum_);
    }
    consumed_ += count;
}

/// Filtered samples in a row, until the next call.
const float* CPitchTracker::filtered(long long start, int count) {
    const std::size_t begin = static_cast<std::size_t>(start) & (ring_.size() - 1);
    const std::size_t n = static_cast<std::size_t>(count);
    if (begin + n <= ring_.size()) return &ring_[begin];
    // Joins a stretch that runs over the end of the ring: 400 samples from 4000 on are 96 from the
    // end and 304 from the beginning. segment_ has room for windowLength_ samples, so count must
    // not be higher.
    const auto wrap = ring_.begin() + static_cast<std::ptrdiff_t>(begin);
    std::copy_n(ring_.begin(), n - static_cast<std::size_t>(ring_.end() - wrap),
                std::copy(wrap, ring_.end(), segment_.begin()));
    return segment_.data();
}

void CPitchTracker::analyse() {
    if (usesAutoCorrelation) {
        scoreByAutoCorrelation();
    } else {
        scoreByCepstrum();
    }
    path_->add(scores_.data());
    ++pendingCount_;
    nextCenter_ += shift_;
}

void CPitchTracker::scoreByCepstrum() {
    const int n = spectrumSize_;
    const float* const window = filtered(nextCenter_ - windowLength_ / 2, windowLength_);
    const float* const gauss = gauss_.data();
    double* const b = spectrum_.data();
    for (int i = 0; i < n; ++i) {
        // Picks n samples spread over the window: 0, 6, 12, 18, 25 and so on for 400 samples and n
        // = 64.
        b[i] = static_cast<double>(window[1LL * i * windowLength_ / n] * gauss[i]);
    }
    FAST(b, n);
    // The magnitudes are as symmetric as those of any real signal.
    const double middle = std::abs(b[1]);
    // FAST leaves the first and the middle frequency in b[0] and b[1], then pairs of real and
    // imaginary parts. b[1] is saved first because k = 1 overwrites it; each k writes below the
    // pair it reads, so the loop works in place.
    b[0] = std::abs(b[0]);
    for (int k = 1; k < n / 2; ++k)
        b[k] = std::sqrt(b[2 * k] * b[2 * k] + b[2 * k + 1] * b[2 * k + 1]);
    b[n / 2] = middle;
    for (int k = 1; k < n / 2; ++k) b[n - k] = b[k];
    FAST(b, n);

    float* const scores = scores_.data();
    for (int i = 0; i < candidateCount_; ++i) scores[i] = static_cast<float>(b[2 * i]);
    // This is the sum of the magnitudes. Dividing by it makes the scores independent of loudness;
    // for silence it is 0 and nothing is divided.
    const float first = scores[0];
    // The peak at 0 says nothing about periods.
    int start = 0;
    while (start < candidateCount_ && scores[start] > 0) ++start;
    start = std::min(std::max(start, firstCandidate_), candidateCount_);
    std::fill_n(scores, start, 0.0f);
    if (!(first > 0)) return;
    for (int i = start; i < candidateCount_; ++i) scores[i] *= 1 / first;
}

// Compares the start of the window with stretches that begin i steps later. By default there are
// 34 terms and lags up to 32, so the last sample read is 65 * 6 = 390 of 400.
void CPitchTracker::scoreByAutoCorrelation() {
    const int n = candidateCount_;
    const int length = (maxPeriod_ + decimation_ - 1) / decimation_;
    const float* const window = filtered(nextCenter_ - windowLength_ / 2, windowLength_);
    const auto v = [&](int k) { return static_cast<double>(window[k * decimation_]); };
    float* const scores = scores_.data();
    // Sums of squares of whole numbers, and so exact.
    double energy = 0;
    for (int k = 0; k < length; ++k) energy += v(k) * v(k);
    scores[0] = 1;
    for (int i = 1; i < n; ++i) {
        double r = 0;
        for (int k = 0; k < length; ++k) r += v(k) * v(k + i);
        // Moves the energy on to the stretch at lag i: one square comes in at its end and one goes
        // out at its start.
        energy += v(i + length - 1) * v(i + length - 1) - v(i - 1) * v(i - 1);
        // Squaring r alone would lose its sign, and opposite stretches would pass for similar
        // ones.
        scores[i] = energy > 0 ? static_cast<float>(r * std::abs(r) / energy) : 0.0f;
    }
    int start = 1;
    while (start < n / 2 && scores[start] > 0) ++start;
    start = std::min(start, n / 2);
    std::fill_n(scores, start, 0.0f);
    // Of equal scores the later one wins. If best is 10, the candidates from 16 on are halved
    // below, 20 among them.
    int best = start;
    for (int i = start; i < n; ++i) {
        if (scores[i] >= scores[best]) best = i;
    }
    // Halves the scores of longer periods, since a multiple of the period fits just as well.
    for (int i = 3 * best / 2 + 1; i < n; ++i) scores[i] /= 2;
}

/// Refines the period of the oldest frame, and interpolates those between it and the next one.
void CPitchTracker::finalise() {
    // path_ counts back from the latest frame, so the oldest one is at pendingCount_ - 1.
    const int candidate = path_->getCandidate(pendingCount_ - 1);
    const int next = pendingCount_ > 1 ? path_->getCandidate(pendingCount_ - 2) : candidate;
    for (int k = 0; k <= interleave_; ++k) {
        // With one result in between, candidates 16 and 19 give 16 and 17, and so guesses of 100
        // and 106 samples. The second is searched from 103 to 109.
        const int between = candidate + k * (next - candidate) / (interleave_ + 1);
        const int guess = static_cast<int>(static_cast<float>(between) * unit_);
        addResult(searchPeriod(filtered(resultPosition_ - maxPeriod_, windowLength_), windowLength_,
                               searchStep_, guess, std::max(guess - searchRange_, minPeriod_),
                               std::min(guess + searchRange_, maxPeriod_ - 1), voicingThreshold));
        // The steps of one call add up to shift_, which keeps the results in line with the
        // analysed frames.
        resultPosition_ += blockSize;
    }
    --pendingCount_;
    if (static_cast<int>(results_.size()) > kMaxWaiting) Flush();
}

// With smoothing, a period waits for the one after it: 100, 104 and 111 add nothing, then 100,
// then (100 + 104 + 111) / 3 = 105.
void CPitchTracker::addResult(int period) {
    if (!smooths) {
        results_.push_back(period);
        return;
    }
    // The first result has no neighbour before it, so it isn't smoothed.
    if (smoothingCount_ == 1) results_.push_back(smoothingRow_[1]);
    if (smoothingCount_ > 1) {
        results_.push_back((smoothingRow_[0] + smoothingRow_[1] + period) / 3);
    }
    smoothingRow_[0] = smoothingRow_[1];
    smoothingRow_[1] = period;
    ++smoothingCount_;
}

void CPitchTracker::Flush() {
    if (!callback) {
        *Log::getInfo() << "CPitchTracker::Flush - warning: callback==0 => results wasted\n";
    } else if (!results_.empty()) {
        // The row is cleared right after the call, so the callback has to copy what it wants to
        // keep.
        callback->ProcessPitchData(results_.data(), static_cast<int>(results_.size()));
    }
    results_.clear();
}

void CPitchTracker::PrintDebugInfo() {
    // The derived values are needed here. If this runs _init, the next samples begin a new signal.
    if (needsInit) _init();
    const auto rate = static_cast<float>(samplesPerSec);
    *Log::getInfo() << "Pitchtracker\n"
                    << "T0-range: " << minPeriod_ << "-" << maxPeriod_ << " samples\n"
                    << "low pass mean filter\n filter size = " << sumLength_ << " samples\n"
                    << " filter buffer size = " << static_cast<int>(ring_.size()) - 1
                    << " samples\n"
                    << "short time analysis\n frame shift=" << shift_
                    << " samples (=" << samplesPerSec / shift_ << " Hz)\n"
                    << " => interleaved result frames=" << interleave_;
    if (usesAutoCorrelation) {
        *Log::getInfo() << " autocorr";
    } else {
        *Log::getInfo() << " normalized root cepstrum\n specSize=" << spectrumSize_;
    }
    *Log::getInfo() << " downsampling factor=" << unit_ << " => new sample freq=" << rate / unit_
                    << "\nDP\n dOctave="
                    << static_cast<float>(PitchPath::octaveCost(shift_ * 1000.0 / samplesPerSec))
                    << " look ahead=" << lookAhead_ << " short time analysis frames\n"
                    << "exact search\n search range=" << searchRange_
                    << "\n down sampling factor=" << searchStep_ << " ("
                    << samplesPerSec / searchStep_ << " Hz)\n";
}

}  // namespace QEL
