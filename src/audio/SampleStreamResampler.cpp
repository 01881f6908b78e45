/*
 * Changes the sampling rate of a stream with a windowed sinc filter, mostly in integer arithmetic.
 * `read` hands out finished samples and, when they are used up, lets `convertChunk` fetch input
 * until the source returns less than was asked for; then `convertRest` flushes the remainder. Both
 * go through `convert`, which overwrites `output_` and so may run only after that was handed out.
 * Between conversions the integer part of `time_` is `reach_`, so that the filter finds input on
 * both sides. Other threads may look at the two atomic counters, but the buffers belong to the
 * reading thread.
 */
#include "audio/SampleStreamResampler.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/Exception.h"
#include "base/FixedPointNumber.h"

namespace QEL {

namespace {

// The low 15 bits of a time are its fraction: 1.5 input samples are 49152.
constexpr int kOne = 1 << 15;  // One input sample as a time.
constexpr int kEntriesPerCrossing = 256;
constexpr int kMinInputSize = 4096;
constexpr int kMaxReach = 2048;
constexpr int kMaxStoredPhases = 64;

/// The modified Bessel function of order 0.
double besselI0(double x) {
    double sum = 1;
    double term = 1;
    // Each term is the one before times (x / 2k)². The loop ends when a term is too small to
    // change the sum. For x = 0 that is at once, with the sum 1.
    for (int k = 1; term >= sum * 1e-21; ++k) {
        const double t = x / 2 / k;
        term *= t * t;
        sum += term;
    }
    return sum;
}

/// One half of a low-pass filter: a sinc under a Kaiser window.
std::vector<double> lowPass(int n, double edge, double beta) {
    std::vector<double> c(static_cast<std::size_t>(n));
    // The limit of sin(x * edge) / x at x = 0, where the formula below would divide by zero.
    c[0] = edge;
    const double scale = besselI0(beta);
    for (int i = 1; i < n; ++i) {
        const double x = 3.1415926535897922 * i / kEntriesPerCrossing;
        const double position = static_cast<double>(i) / n;
        c[static_cast<std::size_t>(i)] =
            std::sin(x * edge) / x * besselI0(beta * std::sqrt(1 - position * position)) / scale;
    }
    return c;
}

/// Applies taps to samples. Each product is rounded by itself, so that the sum is the same in any
/// order.
int filtered(const short* samples, const short* taps, int n) {
    // Can't overflow: a shifted product is at most 65536, and with at most 2 * 2047 taps the sum
    // stays below 269 million.
    int sum = 0;
    for (int i = 0; i < n; ++i) sum += (samples[i] * taps[i] + 8192) >> 14;
    return sum;
}

}  // namespace

SampleStreamResampler::Filter SampleStreamResampler::makeFilter(double rolloff, double beta) {
    // Tries the longest filter first and shortens it until the output scale fits into 16 bits.
    for (int zeroCrossings = 37; zeroCrossings >= 3; zeroCrossings -= 2) {
        const std::vector<double> c = lowPass(128 * (zeroCrossings + 1) + 129, rolloff, beta);
        double gain = 0;
        for (std::size_t i = kEntriesPerCrossing; i < c.size(); i += kEntriesPerCrossing) {
            gain += c[i];
        }
        // What a constant input is multiplied by: the taps at whole samples, where each but the
        // middle one occurs on both sides.
        gain = c[0] + 2 * gain;
        double highest = 0;
        for (const double x : c) highest = std::max(highest, std::abs(x));
        const double scale = 32767 / highest;
        // Undoes that gain. The 29 bits are those that `filtered` and `convert` shift out: 14 + 2
        // + 13.
        const double outputScale = std::abs((1 << 29) / (scale * gain));
        if (!(outputScale < 65536)) continue;

        Filter filter;
        for (const double x : c) {
            filter.coefficients.push_back(static_cast<short>(x * scale + 0.5));
        }
        for (std::size_t i = 0; i < c.size(); ++i) {
            const int next = i + 1 < c.size() ? filter.coefficients[i + 1] : 0;
            filter.differences.push_back(static_cast<short>(next - filter.coefficients[i]));
        }
        filter.outputScale = static_cast<unsigned>(outputScale);
        filter.zeroCrossings = zeroCrossings;
        return filter;
    }
    QEL_THROW(IllegalArgumentException, "resample: Unable to make filter");
}

SampleStreamResampler::SampleStreamResampler(ISampleStream* source, int outputRate, double rolloff,
                                             double beta)
    : source_(source), outputRate_(static_cast<unsigned>(outputRate)) {
    const unsigned int inputRate = source->getFrameRate();
    chunkSize_ = inputRate / 20;
    factor_ = static_cast<double>(outputRate_) / inputRate;
    // The negated comparison also catches NaN. A source with rate 0 gives infinity or NaN and ends
    // here.
    if (!(factor_ <= 8)) {
        QEL_THROW(IllegalArgumentException, "Maximum up-sampling factor exceeded.");
    }
    if (!(rolloff >= 0.01 && rolloff <= 1)) {
        QEL_THROW(IllegalArgumentException, "Rolloff needs to be in range [0.01, 1.0]");
    }
    if (!(beta >= 1)) QEL_THROW(IllegalArgumentException, "beta has to be >= 1.0");

    filter_ = makeFilter(rolloff, beta);
    // A stretched filter sums over more input samples. At half the rate there are twice as many
    // taps, so the scale is halved.
    if (factor_ < 1) {
        filter_.outputScale = static_cast<unsigned>(filter_.outputScale * factor_ + 0.5);
    }
    // The input needed on each side, with 10 samples to spare. With 37 zero crossings this is 29
    // for a higher rate and 48 for half the rate. An output rate of 0 makes it infinite and is
    // stopped below, before `timeStep_` is divided by the factor.
    const double reach = std::max(1.0, 1 / factor_) * 0.5 * (filter_.zeroCrossings + 1) + 10;
    if (!(reach < kMaxReach + 1)) {
        QEL_THROW(IllegalArgumentException, "IBUFFSIZE (or downsampling factor) is too small");
    }
    reach_ = static_cast<int>(reach);
    maskedN_ = static_cast<int>(reach_ * factor_);
    timeStep_ = static_cast<std::int64_t>(kOne / factor_ + 0.5);

    // For a lower rate than that of the source, the filter is stretched.
    tapStep_ = static_cast<int>(std::min(factor_ * kEntriesPerCrossing, 256.0) * 128 + 0.5);
    const int filterEnd = static_cast<int>(filter_.coefficients.size()) * 128;
    // A multiple of four, which is fastest. When the filter is stretched by more than 20, its last
    // coefficients are out of reach and left out.
    tapN_ = std::min((filterEnd / tapStep_ + 4) & ~3, reach_ - 1);
    // `time_` begins at phase 0 and moves by `timeStep_`, so its phases are multiples of this
    // divisor. From 8000 to 16000 Hz the step is 16384, with two phases. From 44100 to 16000 Hz it
    // is 90317, an odd number, with 32768 phases. Those are too many to store, so `phaseStep_`
    // becomes 0 and `convert` computes the taps for each sample.
    phaseStep_ = static_cast<int>(std::gcd(timeStep_, std::int64_t{kOne}));
    const int phaseN = kOne / phaseStep_;
    const auto rowSize = static_cast<std::size_t>(2 * tapN_);
    if (phaseN <= kMaxStoredPhases) {
        taps_.resize(rowSize * static_cast<std::size_t>(phaseN));
        for (int i = 0; i < phaseN; ++i) {
            setTaps(static_cast<unsigned>(i * phaseStep_),
                    taps_.data() + rowSize * static_cast<std::size_t>(i));
        }
    } else {
        taps_.resize(rowSize);
        phaseStep_ = 0;
    }

    const int chunk = static_cast<int>(std::min(chunkSize_, static_cast<unsigned>(kMinInputSize)));
    input_.resize(static_cast<std::size_t>(std::max(kMinInputSize, 4 * reach_ + chunk)));
    // The first `reach_` samples stay 0 and stand for the silence before the start.
    inputEnd_ = reach_;
    time_ = std::int64_t{reach_} * kOne;
}

Ref<ISampleStream> SampleStreamResampler::resample(ISampleStream* source, int outputRate,
                                                   double rolloff, double beta) {
    if (source->getFrameRate() == static_cast<unsigned>(outputRate)) return source;
    return new SampleStreamResampler(source, outputRate, rolloff, beta);
}

/// Puts the taps into the order of the input samples. `phase` tells how far the output sample lies
/// behind the last input sample of the left half.
void SampleStreamResampler::setTaps(unsigned int phase, short* taps) const {
    const auto tapAt = [this](std::int64_t position, int end) {
        // Positions count 1/128 of an entry: the high bits choose the entry, the low seven
        // interpolate towards the next.
        const auto i = static_cast<std::size_t>(position >> 7);
        if (static_cast<int>(i) >= end) return 0;
        const int fraction = static_cast<int>(position & 127);
        return filter_.coefficients[i] + (filter_.differences[i] * fraction >> 7);
    };
    const int end = static_cast<int>(filter_.coefficients.size());
    // When the rate goes up, `tapStep_` is 1 << 15, and this is the phase itself.
    std::int64_t left = std::int64_t{phase} * tapStep_ >> 15;
    // The distance to the first sample on the right: phase 8192 leaves 24576.
    const unsigned int rightPhase = (kOne - phase) & (kOne - 1);
    std::int64_t right = std::int64_t{rightPhase} * tapStep_ >> 15;
    if (rightPhase == 0) right += tapStep_;  // The sample in the middle belongs to the left half.
    for (int i = 0; i < tapN_; ++i, left += tapStep_, right += tapStep_) {
        taps[tapN_ - 1 - i] = static_cast<short>(tapAt(left, end));
        taps[tapN_ + i] = static_cast<short>(tapAt(right, end - 1));
    }
}

/// Computes all output samples that lie within the next n input samples. Drops the input that isn't
/// needed any more.
void SampleStreamResampler::convert(int inputN) {
    const std::int64_t end = time_ + std::int64_t{inputN} * kOne;
    // Rounded up, since the sample at `time_` itself counts. 371 input samples give 742 at a step
    // of 16384 and 186 at 65536.
    output_.resize(static_cast<std::size_t>((end - time_ + timeStep_ - 1) / timeStep_));
    const int width = 2 * tapN_;
    for (short& sample : output_) {
        const auto phase = static_cast<unsigned>(time_ & (kOne - 1));
        short* taps = taps_.data();
        if (phaseStep_ > 0) {
            taps += phase / static_cast<unsigned>(phaseStep_) * static_cast<unsigned>(width);
        } else {
            setTaps(phase, taps);
        }
        const std::int64_t sum =
            filtered(input_.data() + (time_ >> 15) + 1 - tapN_, taps, width) >> 2;
        // Needs 64 bits for the product. Loud input can overshoot, and without the clamp it would
        // wrap around.
        sample = static_cast<short>(
            std::clamp<std::int64_t>(sum * filter_.outputScale >> 13, -32768, 32767));
        time_ += timeStep_;
    }
    // Moves `time_` and the input back by the same whole samples, which leaves the phase as it
    // was.
    const int dropped = static_cast<int>(time_ >> 15) - reach_;
    time_ -= std::int64_t{dropped} * kOne;
    const int kept = std::max(inputEnd_ - dropped, 0);
    std::copy_n(input_.data() + inputEnd_ - kept, kept, input_.data());
    inputEnd_ = kept;

    // Masks the beginning only, possibly over several conversions. With factor 2 and a reach of
    // 29, the first 58 samples are zeros.
    const int zeros = std::min(maskedN_, static_cast<int>(output_.size()));
    maskedN_ -= zeros;
    outputPosition_ = static_cast<std::size_t>(zeros);
    zerosReady_.store(zeros, std::memory_order_relaxed);
    samplesReady_.store(static_cast<int>(output_.size()) - zeros, std::memory_order_relaxed);
}

void SampleStreamResampler::convertChunk() {
    // Leaves `reach_` places free for the zeros that `convertRest` appends.
    const int room = static_cast<int>(input_.size()) - reach_ - inputEnd_;
    const unsigned int wanted = std::min(static_cast<unsigned>(std::max(room, 0)), chunkSize_);
    if (wanted == 0) QEL_THROW(IllegalArgumentException, "Nx negative.");
    const unsigned int got = std::min(source_->read(input_.data() + inputEnd_, wanted), wanted);
    // A short read counts as the end, so a source must not return less while more is to come.
    ended_ = got < wanted;
    inputEnd_ += static_cast<int>(got);
    if (ended_ && static_cast<int>(got) <= reach_) return;
    // With less input than this, nothing is converted yet, and `read` calls again to collect more.
    if (inputEnd_ > 2 * reach_) convert(inputEnd_ - 2 * reach_);
}

void SampleStreamResampler::convertRest() {
    drained_ = true;
    std::fill_n(input_.begin() + inputEnd_, reach_, static_cast<short>(0));
    convert(inputEnd_ - reach_);
}

unsigned int SampleStreamResampler::read(short* buffer, unsigned int n) {
    unsigned int done = 0;
    for (;;) {
        const int zeros = zerosReady_.load(std::memory_order_relaxed);
        const int zerosNow = static_cast<int>(std::min(static_cast<unsigned>(zeros), n - done));
        std::fill_n(buffer + done, zerosNow, static_cast<short>(0));
        done += static_cast<unsigned>(zerosNow);
        zerosReady_.store(zeros - zerosNow, std::memory_order_relaxed);

        const int samples = samplesReady_.load(std::memory_order_relaxed);
        const int samplesNow = static_cast<int>(std::min(static_cast<unsigned>(samples), n - done));
        std::copy_n(output_.data() + outputPosition_, samplesNow, buffer + done);
        done += static_cast<unsigned>(samplesNow);
        outputPosition_ += static_cast<std::size_t>(samplesNow);
        samplesReady_.store(samples - samplesNow, std::memory_order_relaxed);

        // After `convertRest` the loop runs once more to hand out its samples. Later reads return
        // what is left, then 0.
        if (done == n || drained_) return done;
        if (ended_) {
            convertRest();
        } else {
            convertChunk();
        }
    }
}

unsigned int SampleStreamResampler::available() const {
    const unsigned int source = source_->available();
    double more = source * factor_;
    if (source_->isActive()) {
        // An active source counts in whole chunks, less 100 samples. With 1000 available, chunks
        // of 400 and factor 2, that is 1500.
        const unsigned int chunks = chunkSize_ > 0 ? source / chunkSize_ : 0;
        more = std::max(std::trunc(chunks * chunkSize_ * factor_) - 100, 0.0);
    }
    return saturate<unsigned>(more) +
           static_cast<unsigned>(zerosReady_.load(std::memory_order_relaxed) +
                                 samplesReady_.load(std::memory_order_relaxed));
}

}  // namespace QEL
