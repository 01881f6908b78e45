/*
 * Changes the tempo of speech by turning overlapping frames into spectra and adding them up again
 * at another spacing. `reset` takes the source and hands back the stream for the result. Each
 * `process` call then reads one hop of input and appends one step of output, until the source runs
 * out. Phases and unfinished output carry over from call to call, so a new source needs another
 * `reset`.
 */
#include "audio/SpeechModifierVocoder.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/Exception.h"
#include "base/FixedPointNumber.h"

namespace QEL {

namespace {

constexpr double kTwoPi = 6.28318530718;

/// The same angle between -pi and pi.
float wrapped(float angle) {
    while (static_cast<double>(angle) < -3.14159265359) angle += 6.2831855f;
    while (static_cast<double>(angle) > 3.14159265359) angle -= 6.2831855f;
    return angle;
}

}  // namespace

SpeechModifierVocoder::SpeechModifierVocoder(int windowSize, int hop)
    : size_(windowSize), hop_(hop) {
    // With a hop below half the window, `size_ / hop_` is at least 2, which `phaseVocoder` relies
    // on for its fades. The smallest pair that passes all three checks is a window of 4 with a hop
    // of 1.
    if (hop >= windowSize / 2) {
        QEL_THROW(IllegalArgumentException, "hop size too big for given window size\n");
    }
    if (windowSize < 2 || !std::has_single_bit(static_cast<unsigned>(windowSize))) {
        QEL_THROW(IllegalArgumentException, "window size needs to be power of 2");
    }
    if (hop < 1) QEL_THROW(IllegalArgumentException, "hop size needs to be at least 1");
    input_.resize(size_);
    // At the lowest speed a step is about three hops, so about 1.5 windows at most. A frame of up
    // to one window is added behind it, which makes 2.5 windows.
    accumulator_.resize(3 * size_);
    previousPhase_.resize(size_);
    synthesisPhase_.resize(size_);
    spectrum_.resize(2 * size_);
    for (int i = 0; i < size_; ++i) {
        // This window never falls below 0.08, so `phaseVocoder` can divide by it later.
        window_.pushBack(static_cast<float>(0.54 - 0.46 * std::cos(kTwoPi * i / (size_ - 1))));
    }
}

Ref<ISampleStream> SpeechModifierVocoder::reset(ISampleStream* source) {
    const unsigned int rate = source->getFrameRate();
    if (rate == 0) QEL_THROW(IllegalArgumentException, "source without a sampling rate");
    source_ = source;
    frameRate_ = rate;
    output_ = new SampleStreamBuffer(rate, source->getStartTime());
    // Zero also marks the object as ready, since `process` refuses negative times. Both times
    // count from the start of the source, without its start time.
    inputMs_ = outputMs_ = 0;
    std::fill(accumulator_.begin(), accumulator_.end(), 0.0f);
    std::fill(previousPhase_.begin(), previousPhase_.end(), 0.0f);
    std::fill(synthesisPhase_.begin(), synthesisPhase_.end(), 0.0f);
    isStarted_ = false;
    return output_;
}

long long SpeechModifierVocoder::outputTime2inputTime(long long) const {
    QEL_THROW(NotImplementedException, "SpeechModifierVocoder::outputTime2inputTime");
}

void SpeechModifierVocoder::initInputBufferOnDemand() {
    if (isStarted_) return;
    const auto n = static_cast<unsigned>(size_);
    // A source shorter than one window can't be processed at all and ends in an exception.
    if (source_->read(input_.data(), n) < n) {
        QEL_THROW(IllegalArgumentException, "Reached premature end of stream");
    }
    isStarted_ = true;
}

bool SpeechModifierVocoder::process(float speed) {
    if (inputMs_ < 0) {
        QEL_THROW(IllegalArgumentException, "SpeechModifierVocoder needs to be reset first");
    }
    // Written as a negated comparison so that NaN is refused too.
    if (!(static_cast<double>(speed) >= 0.3333)) {
        QEL_THROW(IllegalArgumentException, "Speed value is too small");
    }
    if (speed > 3) QEL_THROW(IllegalArgumentException, "Speed value is too big");
    initInputBufferOnDemand();

    std::copy(input_.begin() + hop_, input_.end(), input_.begin());
    const auto hop = static_cast<unsigned>(hop_);
    // Fewer samples than a hop count as the end. The times become -1, so the next call throws
    // until there is a `reset`.
    if (source_->read(input_.end() - hop_, hop) < hop) {
        inputMs_ = outputMs_ = -1;
        output_->deactivate();
        return false;
    }
    // The fraction is cut off: a hop of 80 gives 40 samples at speed 2, and 53 at speed 1.5.
    const int synthesisHop = static_cast<int>(static_cast<float>(hop_) / speed);
    // Adds the new frame behind the first `synthesisHop` values, so the samples written below come
    // from earlier frames only. The first call after a `reset` therefore writes silence.
    phaseVocoder(synthesisHop);

    Array<short> samples(static_cast<unsigned>(synthesisHop));
    for (int i = 0; i < synthesisHop; ++i) samples[i] = saturate<short>(accumulator_[i]);
    output_->writeResizing(samples.data(), static_cast<unsigned>(synthesisHop));
    // Moves the unfinished output to the front. Clearing the rest keeps the next frame from being
    // added to old values.
    std::copy_n(accumulator_.begin() + synthesisHop, size_, accumulator_.begin());
    std::fill(accumulator_.begin() + size_, accumulator_.end(), 0.0f);

    inputMs_ = static_cast<long long>(hop_ * 1000.0 / frameRate_ + static_cast<double>(inputMs_));
    outputMs_ =
        static_cast<long long>(synthesisHop * 1000.0 / frameRate_ + static_cast<double>(outputMs_));
    return true;
}

void SpeechModifierVocoder::phaseVocoder(int synthesisHop) {
    for (int i = 0; i < size_; ++i) {
        spectrum_[2 * i] = input_[i] * window_[i];
        spectrum_[2 * i + 1] = 0;
    }
    fft(spectrum_, size_, false);
    for (int k = 0; k < size_; ++k) {
        float& re = spectrum_[2 * k];
        float& im = spectrum_[2 * k + 1];
        const float magnitude = std::sqrt(re * re + im * im);
        const float phase = std::atan2(im, re);
        float newPhase = phase;
        if (synthesisHop >= 1) {
            const float change = wrapped(phase - previousPhase_[k]);
            // The forward transform turns with a positive angle, so the phase of a steady tone in
            // bin k falls by 2 pi k / size per sample. This term replaces the fall over the input
            // hop by that over the output step. With size 1024, hop 128, step 64 and k = 4 it is a
            // quarter turn; at speed 1 it is 0.
            const double expected = kTwoPi * k * (hop_ - synthesisHop) / size_;
            newPhase = wrapped(static_cast<float>(
                expected + static_cast<double>(synthesisPhase_[k]) + static_cast<double>(change)));
        }
        previousPhase_[k] = phase;
        synthesisPhase_[k] = newPhase;
        re = magnitude * std::cos(newPhase);
        im = magnitude * std::sin(newPhase);
    }
    fft(spectrum_, size_, true);

    const int overlaps = size_ / hop_;
    // Shorter steps get shorter frames, so that the number of overlapping frames stays the same.
    // With size 1024 and hop 128, a step of 64 gives 512 samples, while a step of 256 is limited
    // to 1024.
    const int length = std::min(synthesisHop * overlaps, size_);
    for (int i = 0; i < length; ++i) {
        const auto fade = static_cast<float>((1 - std::cos(kTwoPi * i / (length - 1))) * 0.5);
        const auto share = static_cast<float>(2.0 / overlaps);
        // Dividing by the window undoes the weighting from before the transform. The fade averages
        // one half, so `overlaps` frames times 2 / `overlaps` add up to about 1.
        accumulator_[synthesisHop + i] += fade * share * (spectrum_[2 * i] / window_[i]);
    }
}

void SpeechModifierVocoder::fft(Array<float>& data, int n, bool inverse) {
    for (int i = 0, j = 0; i < n; ++i) {
        // Puts the numbers into bit-reversed order, with j counting from the highest bit down: 0,
        // 4, 2, 6 and so on for n = 8. The test i < j swaps each pair just once. This needs n to
        // be a power of two.
        if (i < j) std::swap_ranges(&data[2 * i], &data[2 * i] + 2, &data[2 * j]);
        int bit = n >> 1;
        for (; bit > 0 && (j & bit); bit >>= 1) j ^= bit;
        j |= bit;
    }
    for (int half = 1; half < n; half *= 2) {
        const double angle = (inverse ? -kTwoPi : kTwoPi) / (2 * half);
        const double s = std::sin(angle / 2);
        // Equals cos(angle) - 1, but keeps its precision for small angles, where the subtraction
        // would lose digits.
        const double stepRe = -2 * s * s;
        const double stepIm = std::sin(angle);
        double re = 1;
        double im = 0;
        for (int k = 0; k < half; ++k) {
            for (int i = k; i < n; i += 2 * half) {
                float* const a = &data[2 * i];
                float* const b = &data[2 * (i + half)];
                const double bRe = static_cast<double>(b[0]);
                const double bIm = static_cast<double>(b[1]);
                const auto tRe = static_cast<float>(re * bRe - im * bIm);
                const auto tIm = static_cast<float>(re * bIm + im * bRe);
                b[0] = a[0] - tRe;
                b[1] = a[1] - tIm;
                a[0] += tRe;
                a[1] += tIm;
            }
            // Both updates need the old real part.
            const double oldRe = re;
            re += oldRe * stepRe - im * stepIm;
            im += im * stepRe + oldRe * stepIm;
        }
    }
    if (!inverse) return;
    for (int i = 0; i < 2 * n; ++i) data[i] /= static_cast<float>(n);
}

}  // namespace QEL
