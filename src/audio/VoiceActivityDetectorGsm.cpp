/*
 * Splits audio into 20 ms frames and marks those that hold speech, using saturating integer
 * arithmetic up to the threshold and floating point for the decision. For each frame,
 * continueSegmentation turns cleaned samples into correlations, the correlations into energies and
 * sums over four frames, and the older sums into a predictor of the noise. The steps pass their
 * results on through members, so their order matters: the energy is measured with the filter
 * chosen on earlier frames, before a new one may replace it. beginSegmentation has to come first,
 * because it sizes the buffers; what was learned about the noise survives until the sampling rate
 * changes.
 */
#include "audio/VoiceActivityDetectorGsm.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cmath>

#include "base/Exception.h"
#include "base/FixedPointNumber.h"
#include "base/ObjectOutputStream.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

constexpr int kGsmVersion = 1;
constexpr int kFrameMs = 20;
// So many stationary, aperiodic frames in a row are needed before the threshold moves: the ninth
// one, after 180 ms, is the first to change it.
constexpr int kAdaptFrames = 9;
constexpr float kFloorPower = 800000;

// The basic operations of the ETSI standards. Results of 16 or 32 bits stop at the limits.

std::int16_t sat16(int x) { return static_cast<std::int16_t>(std::clamp(x, -32768, 32767)); }

// Takes 64 bits, so callers have to widen their operands before they add or multiply, or the
// overflow happens before it can be caught.
std::int32_t sat32(std::int64_t x) {
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(x, INT32_MIN, INT32_MAX));
}

std::int32_t add32(std::int32_t a, std::int32_t b) { return sat32(std::int64_t{a} + b); }
// The doubling turns the product of two 15-bit fractions into a 31-bit fraction. With 16-bit
// operands, only -32768 times itself reaches the limit.
std::int32_t mult32(int a, int b) { return sat32(std::int64_t{2} * a * b); }
// 0x4000 is half of the last bit kept: 16384 * 3 stands for 1.5 and gives 2.
std::int16_t multRounded(int a, int b) { return sat16((a * b + 0x4000) >> 15); }
std::int32_t shl32(std::int32_t x, int n) {
    return sat32(std::int64_t{x} * (std::int64_t{1} << n));
}
std::int16_t high16(std::int32_t x) { return static_cast<std::int16_t>(x >> 16); }

/// By how many bits a value can be shifted left.
int norm(std::int32_t x) {
    if (x == 0) QEL_THROW(IllegalArgumentException, "argument to norm is zero");
    // A negative number has as many spare bits as its complement. So 1 gives 30, and -1 gives 31,
    // because -1 shifted by 31 is exactly the lowest value.
    return 31 - std::bit_width(static_cast<std::uint32_t>(x < 0 ? ~x : x));
}

/// Divides two numbers whose quotient lies between 0 and 1.
std::int16_t divide(int numerator, int denominator) {
    if (numerator < 0 || numerator > denominator) {
        QEL_THROW(IllegalArgumentException, "bad arguments to div");
    }
    if (numerator == 0) return 0;
    // The quotient is a 15-bit fraction: 1 / 2 gives 16384. Equal arguments would give 32768,
    // which stops at 32767. The check for 0 above also keeps 0 / 0 from dividing.
    return sat16((numerator << 15) / denominator);
}

/// Shifts to the right. An amount out of range leaves only the sign.
std::int32_t shiftRight(std::int32_t x, int n) {
    // A negative amount is out of range too; it doesn't shift to the left.
    if (n < 0 || n > 31) return x < 0 ? -1 : 0;
    return x >> n;
}

}  // namespace

float AdcSegmenterGsmVad::Power::toFloat() const {
    // For example, exponent 20 and mantissa 31250 give 31250 * 2^5 = 1000000, which is
    // kFirstThreshold.
    return static_cast<float>(std::ldexp(static_cast<double>(mantissa), exponent - 15));
}

// The divisions drop the remainder, so 50 ms become 2 frames, and toString then reports 40 ms.
AdcSegmenterGsmVad::AdcSegmenterGsmVad(int attackT, int delayT, int timeoutT, bool pitchEnabled)
    : attack_(attackT / kFrameMs),
      delay_(delayT / kFrameMs),
      hangoverLength_(static_cast<std::int16_t>(timeoutT / kFrameMs)),
      pitchEnabled_(pitchEnabled) {}

// version, attack, hangover and delay in frames, pitch, sensitivity
void AdcSegmenterGsmVad::write(ObjectOutputStream* out) const {
    out->write(kGsmVersion);
    out->write(attack_);
    // Widened from 16 bits, because readAndConstruct fetches it with readInt.
    out->write(int{hangoverLength_});
    out->write(delay_);
    out->write(pitchEnabled_);
    out->write(sensitivity_);
}

Ref<AdcSegmenterGsmVad> AdcSegmenterGsmVad::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != 0 && version != kGsmVersion) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    if (version == 0) in->readInt();  // Older versions had a further setting here.
    const Ref<AdcSegmenterGsmVad> segmenter = new AdcSegmenterGsmVad(0, 0, 0, false);
    segmenter->attack_ = in->readInt();
    segmenter->hangoverLength_ = static_cast<std::int16_t>(in->readInt());
    segmenter->delay_ = in->readInt();
    // Version 0 holds no such flag, so the false given to the constructor stays.
    if (version != 0) segmenter->pitchEnabled_ = in->readBoolean();
    segmenter->sensitivity_ = in->readFloat();
    for (const int frames : {segmenter->attack_, segmenter->delay_}) {
        // The limit keeps the multiplication by kFrameMs in toString within an int. The absolute
        // value is taken in 64 bits because that of INT_MIN has no int.
        if (std::abs(std::int64_t{frames}) > INT_MAX / kFrameMs) {
            QEL_THROW(IOException, "AdcSegmenterGsmVad: impossible duration");
        }
    }
    return segmenter;
}

String AdcSegmenterGsmVad::toString() const {
    StringBuffer text;
    text->append_(
        "<AdcSegmenterGsmVad sensitivity=\"%f\" attackT=\"%d\" delayT=\"%d\" "
        "timeoutT=\"%d\" pitchEnabled=\"%c\"/>",
        static_cast<double>(sensitivity_), attack_ * kFrameMs, delay_ * kFrameMs, getTimeout(),
        pitchEnabled_ ? 'T' : 'F');
    return text;
}

void AdcSegmenterGsmVad::initialize(int sampleRate) {
    // 8000 Hz give 160 samples. The remainder is dropped, so 11025 Hz give 220.
    const int frameLength = sampleRate / 50;
    if (frameLength < 1) {
        QEL_THROW(IllegalArgumentException, "Frames without samples at this sampling rate");
    }
    // Set at the end, when all memory is allocated. Else an exception would leave half a state.
    sampleRate_ = 0;
    frameLength_ = frameLength;
    // 9 coefficients at 8000 Hz and never fewer than 5, so the three starting values of filter_
    // always have room.
    coefficientCount_ = static_cast<std::size_t>(sampleRate / 2000 + 5);
    const std::size_t n = coefficientCount_;
    const auto length = static_cast<std::size_t>(frameLength);
    lastSample_ = emphasisMemory_ = 0;
    offsetMemory_ = 0;
    frame_.assign(length, 0);
    scaledFrame_.assign(length, 0);
    // Two frames long, because findLags looks back from this frame into the previous one.
    residual_.assign(2 * length, 0);
    lattice_.assign(n, 0);
    correlation_.assign(n, 0);
    scaling_ = 0;
    for (auto& entry : history_) entry.assign(n, 0);
    for (auto& entry : averages_) entry.assign(n, 0);
    frameCount_ = 0;
    average_.assign(n, 0);
    oldAverage_.assign(n, 0);
    reflections_.assign(n, 0);
    // A filter that predicts nothing.
    predictor_.assign(n, 0);
    // This is what computePredictor makes of the single coefficient 1024: 2 * 1024 * 1024 is 2^21,
    // its norm is 9, and the upper half of 2^30 is 16384.
    predictor_[0] = 16384;
    predictorNorm_ = 9;
    filter_.assign(n, 0);
    // The autocorrelation of the filter 1, -2, 1 in the same form: 6, -4 and 1, scaled so that 6
    // becomes 24576. This filter suppresses a constant level and weakens low frequencies until a
    // learned one replaces it.
    filter_[0] = 24576;
    filter_[1] = -16384;
    filter_[2] = 4096;
    filterNorm_ = 7;
    threshold_ = {20, 31250};
    filteredEnergy_ = energy_ = {};
    filteredEnergyFloat_ = 0;
    thresholdFloat_ = kFirstThreshold;
    lags_ = {sampleRate / 200, 40, 40, 40, 40};
    lagCount_ = 0;
    distance_ = 20000;
    previousDecision_ = false;
    level_ = 0;
    levelCount_ = 0;
    sampleRate_ = sampleRate;
}

void AdcSegmenterGsmVad::beginSegmentation(VoiceActivityDetectorContext& context) {
    const int sampleRate = static_cast<int>(context.getSampleRate());
    // At an unchanged rate the filter, the threshold and the correlation history carry over to the
    // new source. After a failed allocation sampleRate_ is 0, so the next source with a usable
    // rate sets everything up again.
    if (sampleRate != sampleRate_) initialize(sampleRate);
    isStationary_ = isPeriodic_ = false;
    decision_ = false;
    adaptCount_ = burstCount_ = 0;
    // -1 means that no hangover is running; 0 would still make decide report one frame of speech.
    hangoverCount_ = -1;
    postRoll_ = 0;
}

void AdcSegmenterGsmVad::continueSegmentation(VoiceActivityDetectorContext& context) {
    context.readChunk(static_cast<unsigned>(frameLength_));
    // At the end of the source nothing may change, as an empty chunk would otherwise be analysed
    // as a frame of zeros.
    if (context.getChunkSize() == 0) return;
    preprocess(context.getChunkBegin(), context.getChunkSize());
    computeAutocorrelation();
    computeEnergy();
    average();
    computePredictor();
    // Without this, isPeriodic_ keeps the false from beginSegmentation, and adaptThreshold goes by
    // stationarity alone.
    if (pitchEnabled_) {
        findLags();
        detectPeriodicity();
    }
    compareSpectra();
    if (adaptThreshold()) {
        // computeEnergy has already run, so the new filter counts from the next frame on. Its norm
        // must be copied with it, since computeEnergy corrects the exponent by it.
        filter_ = predictor_;
        filterNorm_ = predictorNorm_;
    }
    decide();
    sendLevel(context);
    markSamples(context);
}

// Analysis

/// Scales the samples, removes their offset and raises high frequencies, as in GSM 06.10.
void AdcSegmenterGsmVad::preprocess(const short* samples, unsigned int count) {
    constexpr int kAlpha = 32735;
    constexpr int kBeta = -28180;
    for (std::size_t k = 0; k < frame_.size(); ++k) {
        // Drops the three lowest bits and halves the value: 1000 becomes 125, then 500. A short
        // last chunk is filled up with zeros.
        const int x = k < count ? samples[k] >> 3 << 2 : 0;
        const int difference = sat16(x - lastSample_);
        lastSample_ = static_cast<std::int16_t>(x);
        // The memory is split into high * 2^15 + low, so that the multiplication by kAlpha works
        // with 32-bit products. Since kAlpha / 2^15 is just below 1, a constant input, whose
        // difference is 0, slowly fades from the memory.
        const int high = offsetMemory_ >> 15;
        const int low = offsetMemory_ - (high << 15);
        const std::int32_t sum = add32(difference * 32768, multRounded(low, kAlpha));
        offsetMemory_ = add32(high * kAlpha, sum);
        const std::int16_t y = sat16(add32(offsetMemory_, 16384) >> 15);
        // Takes away about 0.86 of the previous y: if two values in a row are 1000, the second
        // becomes 1000 - 860 = 140, while quick changes pass.
        frame_[k] = sat16(y + multRounded(emphasisMemory_, kBeta));
        emphasisMemory_ = y;
    }
}

void AdcSegmenterGsmVad::computeAutocorrelation() {
    int highest = 0;
    // The absolute value of -32768 is cut to 32767, as 32768 * 65536 wouldn't fit into an int.
    for (const std::int16_t x : frame_) highest = std::max(highest, std::min(std::abs(x), 32767));
    scaling_ = 0;
    if (highest > 0) {
        const int room = 16 - std::bit_width(static_cast<unsigned>(frameLength_ / 2));
        scaling_ = room - norm(highest * 65536);
    }
    scaledFrame_ = frame_;
    if (scaling_ > 0) {
        const int factor = 16384 >> scaling_;
        for (std::int16_t& x : scaledFrame_) x = sat16(x * factor >> 15);
    }
    const std::int16_t* const a = scaledFrame_.data();
    const std::int16_t* const b = frame_.data();
    const int length = frameLength_;
    for (std::size_t k = 0; k < coefficientCount_; ++k) {
        const int lag = static_cast<int>(k);
        // Unsigned, because a sum beyond the range then wraps, where a signed one would be
        // undefined.
        std::uint32_t sum = 0;
        for (int i = 0; i < length - lag; ++i) sum += static_cast<std::uint32_t>(a[i + lag] * b[i]);
        correlation_[k] = static_cast<std::int32_t>(sum);
    }
}

/// Computes the energy of the frame, and the part of it that passes the filter.
void AdcSegmenterGsmVad::computeEnergy() {
    energy_ = filteredEnergy_ = {};
    // Both powers keep their lowest exponent here and so compare below any threshold. norm would
    // throw on 0.
    if (correlation_[0] == 0) return;
    const int shift = norm(correlation_[0]);
    // After the shift the first correlation fills 31 bits, so scaled(0) lies between 2048 and
    // 4095, and 8 times that is a valid mantissa. 1000000 is shifted by 11 and gives 3906, hence
    // the mantissa 31248.
    const auto scaled = [&](std::size_t i) { return shl32(correlation_[i], shift) >> 19; };
    const int exponent = 32 + 2 * std::max(scaling_, 0) - shift;
    energy_ = {sat16(exponent), static_cast<std::int16_t>(scaled(0) * 8)};
    std::int32_t sum = 0;
    for (std::size_t i = 1; i < coefficientCount_; ++i) {
        // The energy behind a filter is the sum of the products of both autocorrelations over
        // positive and negative lags. mult32 doubles, which covers both signs; lag 0 occurs once
        // and is therefore multiplied plainly below.
        sum = add32(sum, mult32(scaled(i), filter_[i]));
    }
    // Rounding may bring the sum to 0 or below, where norm would throw or the mantissa would be
    // negative.
    sum = std::max(add32(scaled(0) * filter_[0], sum), 1);
    const int sumShift = norm(sum);
    filteredEnergy_ = {sat16(exponent + 14 - filterNorm_ - sumShift), high16(shl32(sum, sumShift))};
}

/// Adds up the correlations of the latest four frames, and of the four before.
void AdcSegmenterGsmVad::average() {
    auto& oldest = history_[frameCount_ % history_.size()];
    auto& slot = averages_[frameCount_ % averages_.size()];
    const int shift = 10 - 2 * std::max(scaling_, 0);
    for (std::size_t i = 0; i < coefficientCount_; ++i) {
        const std::int32_t scaled = shiftRight(correlation_[i], shift);
        std::int32_t sum = scaled;
        // All three entries are still from earlier frames, as this frame's value replaces the
        // oldest only afterwards.
        for (const auto& entry : history_) sum = add32(sum, entry[i]);
        oldest[i] = scaled;
        average_[i] = sum;
        // The slot was written four frames ago, so its sum ends just before the frames in average_
        // begin. For the first four frames it is 0, and computePredictor then gets a filter
        // without prediction.
        oldAverage_[i] = slot[i];
        slot[i] = sum;
    }
    ++frameCount_;
}

/// Computes reflection coefficients by the Schur recursion. When that fails, returns false and sets
/// them to 0.
bool AdcSegmenterGsmVad::computeReflections(const std::vector<std::int32_t>& correlation) {
    const std::size_t n = coefficientCount_;
    std::fill(reflections_.begin(), reflections_.end(), 0);
    if (correlation[0] == 0) return false;
    const int shift = norm(correlation[0]);
    std::vector<std::int16_t> p(n), k(n);
    for (std::size_t i = 0; i < n; ++i) p[i] = k[i] = high16(shl32(correlation[i], shift));
    for (std::size_t step = 1; step < n; ++step) {
        const int magnitude = std::min(std::abs(p[1]), 32767);
        // A quotient above 1 belongs to no stable filter, and divide would throw. Coefficients
        // found so far are cleared as well, so callers never see a partial set.
        if (p[0] < magnitude) {
            std::fill(reflections_.begin(), reflections_.end(), 0);
            return false;
        }
        const int quotient = divide(magnitude, p[0]);
        const int r = p[1] > 0 ? -quotient : quotient;
        reflections_[step] = static_cast<std::int16_t>(r);
        if (step == n - 1) break;
        // What is left to predict shrinks with each step: p[0] = 20000 and p[1] = 10000 give r =
        // -16384, and p[0] becomes 15000.
        p[0] = sat16(p[0] + multRounded(p[1], r));
        for (std::size_t m = 1; m < n - step; ++m) {
            const std::int16_t next = p[m + 1];
            // Has to come before the update of k[m], whose old value it needs.
            p[m] = sat16(next + multRounded(k[m], r));
            k[m] = sat16(k[m] + multRounded(next, r));
        }
    }
    return true;
}

/// Computes the autocorrelation of a new filter. Keeps the old one when the frame gives no usable
/// filter.
void AdcSegmenterGsmVad::computePredictor() {
    const std::size_t n = coefficientCount_;
    if (!computeReflections(oldAverage_)) {
        // Silence clears the prediction, while an unstable result leaves the whole old filter in
        // place.
        if (oldAverage_[0] == 0) std::fill(predictor_.begin() + 1, predictor_.end(), 0);
        return;
    }
    std::vector<std::int32_t> coefficients(n), next(n);
    // 2^29 stands for 1 here, and the reflection coefficients are brought to the same scale by the
    // factor 16384.
    coefficients[0] = 16384 << 15;
    coefficients[1] = reflections_[1] * 16384;
    for (std::size_t m = 2; m < n; ++m) {
        for (std::size_t i = 1; i < m; ++i) {
            // The results go to next because coefficients[m - i] is still needed unchanged for the
            // mirrored entry.
            next[i] = add32(coefficients[i], mult32(reflections_[m], high16(coefficients[m - i])));
        }
        std::copy(next.begin() + 1, next.begin() + static_cast<std::ptrdiff_t>(m),
                  coefficients.begin() + 1);
        coefficients[m] = reflections_[m] * 16384;
    }
    // 1 becomes 1024, which leaves room for the sums of products below.
    for (std::int32_t& c : coefficients) c >>= 19;
    std::vector<std::int32_t>& sums = next;
    for (std::size_t i = 0; i < n; ++i) {
        sums[i] = 0;
        for (std::size_t k = 0; k + i < n; ++k) {
            // With the autocorrelation of the coefficients, computeEnergy can work on correlations
            // alone and never has to filter samples.
            sums[i] = add32(sums[i], mult32(coefficients[k], coefficients[k + i]));
        }
    }
    predictorNorm_ = sums[0] == 0 ? 0 : norm(sums[0]);
    for (std::size_t i = 0; i < n; ++i) predictor_[i] = high16(shl32(sums[i], predictorNorm_));
}

/// For each quarter of the frame, finds the lag at which the part that can't be predicted repeats
/// itself.
void AdcSegmenterGsmVad::findLags() {
    const int length = frameLength_;
    // Overwrites the coefficients that computePredictor has finished with. If it fails they are
    // all 0, and the residual is simply the frame.
    computeReflections(correlation_);
    std::copy(residual_.begin() + length, residual_.end(), residual_.begin());
    for (int k = 0; k < length; ++k) {
        int d = frame_[static_cast<std::size_t>(k)];
        int saved = d;
        for (std::size_t i = 1; i < coefficientCount_; ++i) {
            const int r = reflections_[i];
            const int old = lattice_[i - 1];
            lattice_[i - 1] = static_cast<std::int16_t>(saved);
            // Has to precede the update of d, because both results need the d that entered this
            // stage. lattice_ carries the delayed values across frames, so there is no jump at the
            // border.
            saved = sat16(old + multRounded(r, d));
            d = sat16(d + multRounded(r, old));
        }
        residual_[static_cast<std::size_t>(length + k)] = static_cast<std::int16_t>(d);
    }

    lags_[0] = lags_[4];
    int start = length;
    for (int part = 0; part < 4; ++part) {
        // The first quarters take the samples left over: 441 are split into 111, 110, 110 and 110.
        const int size = length / 4 + (part < length % 4 ? 1 : 0);
        const std::int16_t* const x = residual_.data() + start;
        int best = 0;
        int lag = size;
        // At 8000 Hz the lags run from 40 to 119. The bound by start keeps the reads inside
        // residual_: in a frame of one sample, lag 2 would reach before its beginning.
        for (int l = size; l < 3 * size && l <= start; ++l) {
            std::uint32_t sum = 0;
            for (int i = 0; i < size; ++i) sum += static_cast<std::uint32_t>(x[i] * x[i - l]);
            // On a tie the shorter lag wins. If no sum is positive, the lag stays at size.
            if (static_cast<std::int32_t>(sum) <= best) continue;
            best = static_cast<std::int32_t>(sum);
            lag = l;
        }
        lags_[static_cast<std::size_t>(part + 1)] = lag;
        start += size;
    }
}

void AdcSegmenterGsmVad::detectPeriodicity() {
    const int tolerance = sampleRate_ / 4000;
    int count = 0;
    for (std::size_t i = 0; i < 4; ++i) {
        const auto [smaller, larger] = std::minmax(lags_[i], lags_[i + 1]);
        const int rest = smaller > 0 ? larger % smaller : 0;
        // Measures the distance to the nearest multiple, so a doubled lag still matches: 40 and 81
        // differ by 1, as do 40 and 79, and the tolerance at 8000 Hz is 2.
        count += std::min(rest, smaller - rest) < tolerance;
    }
    // A frame has at most 4 matches, so the previous frame must contribute too.
    isPeriodic_ = lagCount_ + count > 4;
    lagCount_ = count;
}

/// Finds out whether the latest frames sound like those before.
void AdcSegmenterGsmVad::compareSpectra() {
    std::vector<std::int16_t> scaled(coefficientCount_, 4095);
    if (average_[0] != 0) {
        // Three bits of headroom keep scaled[0] between 2048 and 4095. For large sums the shift is
        // negative and goes to the right.
        const int shift = norm(average_[0]) - 3;
        for (std::size_t i = 0; i < coefficientCount_; ++i) {
            scaled[i] = high16(shift < 0 ? average_[i] >> -shift : shl32(average_[i], shift));
        }
    }
    std::int32_t sum = 0;
    for (std::size_t i = 1; i < coefficientCount_; ++i) {
        sum = add32(sum, mult32(scaled[i], predictor_[i]));
    }
    std::int32_t distance = 0;
    int shift = 0;
    if (sum != 0) {
        const std::int32_t magnitude = sat32(std::abs(std::int64_t{sum}));
        const int whole = sat16(scaled[0] * 8);
        shift = norm(magnitude);
        const int part = high16(shl32(magnitude, shift));
        // Both values have their top bit in the same place, so the quotient is below 2, but divide
        // only takes quotients up to 1. For part 25000 and whole 20000 the result is 32768 + 8192,
        // which stands for 1.25.
        distance = whole >= part ? divide(part, whole) : 32768 + divide(part - whole, whole);
        distance *= sum < 0 ? -2 : 2;
    }
    distance = sat32(std::int64_t{distance} * 16384) >> shift;
    distance = add32(distance, predictor_[0] * 2048) >> predictorNorm_;
    // Compared with the frame just before, not with a fixed value. The difference is taken in 64
    // bits, as that of two 32-bit numbers may overflow.
    isStationary_ = std::abs(std::int64_t{distance_} - distance) <= 3276;
    distance_ = distance;
}

/// Adapts the threshold to the noise. Returns whether it has changed.
bool AdcSegmenterGsmVad::adaptThreshold() {
    constexpr Power kQuiet{20, 18750};
    constexpr Power kFloor{20, 25000};
    // Below 18750 * 2^5 = 600000 the threshold goes straight to 800000, the value of kFloorPower.
    // Such a frame returns before the countdown, so it doesn't use up any of the start.
    if (energy_ < kQuiet) {
        threshold_ = kFloor;
        if (startUpCountdown_ < 0) adaptCount_ = 0;
        return false;
    }
    // The first 15 frames that get here adapt whatever they contain, leaving 14 down to 0. The
    // next one leaves -1, where the count stays, and takes the normal path.
    if (startUpCountdown_ >= 0 && --startUpCountdown_ >= 0) {
        adaptThreshold(2);
        return true;
    }
    if (isPeriodic_ || !isStationary_) {
        adaptCount_ = 0;
        return false;
    }
    if (++adaptCount_ < kAdaptFrames) return false;
    adaptThreshold(4);
    return true;
}

void AdcSegmenterGsmVad::adaptThreshold(int shift) {
    constexpr int kMarginExponent = 27;
    constexpr int kMarginMantissa = 19531;
    adaptCount_ = kAdaptFrames;
    const auto make = [](int exponent, int mantissa) {
        // Restores the range of the mantissa, without which powers couldn't be compared: 20000
        // less a quarter is 15000, which becomes 30000 with the exponent lowered by 1.
        if (mantissa < 16384) {
            mantissa *= 2;
            --exponent;
        } else if (mantissa > 32767) {
            mantissa /= 2;
            ++exponent;
        }
        return Power{sat16(exponent), sat16(mantissa)};
    };
    const Power doubled{sat16(filteredEnergy_.exponent + 1), filteredEnergy_.mantissa};
    const int mantissa = threshold_.mantissa;
    const int step = mantissa >> shift;
    if (filteredEnergy_ < threshold_) {
        // Never ends below twice the filtered energy, so it can even rise here: a threshold of
        // 1000000 and an energy of 600000 give 1200000, not the 937500 of a step by a sixteenth.
        threshold_ = std::max(make(threshold_.exponent, mantissa - step), doubled);
        return;
    }
    const Power raised = std::min(make(threshold_.exponent, mantissa + step), doubled);
    const int exponent = std::max<int>(filteredEnergy_.exponent, kMarginExponent);
    // Both mantissas are brought to the larger exponent before they are added. The limit is the
    // filtered energy plus 19531 * 2^12, about 80 million, and matters only for loud noise.
    const int limit = shiftRight(filteredEnergy_.mantissa, exponent - filteredEnergy_.exponent) +
                      shiftRight(kMarginMantissa, exponent - kMarginExponent);
    threshold_ = std::min(
        raised, limit > 32767 ? make(exponent, limit) : Power{sat16(exponent), sat16(limit)});
}

void AdcSegmenterGsmVad::decide() {
    constexpr int kBurst = 3;
    // The floating-point energy isn't updated either, so the reported level stays 0 during this
    // time.
    if (startUpCountdown_ > 0) {
        decision_ = false;
        return;
    }
    filteredEnergyFloat_ = filteredEnergy_.toFloat();
    thresholdFloat_ = threshold_.toFloat();
    const bool isLoud = filteredEnergyFloat_ > transformThreshold(sensitivity_, thresholdFloat_);
    burstCount_ = isLoud ? burstCount_ + 1 : 0;
    // Three loud frames in a row count as speech, but only a fourth starts the hangover, so short
    // noises don't get one. With a length of 2, two quiet frames after the last loud one still
    // count as speech.
    if (burstCount_ > kBurst) {
        burstCount_ = kBurst;
        hangoverCount_ = hangoverLength_;
    }
    decision_ = burstCount_ == kBurst || hangoverCount_ >= 0;
    if (hangoverCount_ >= 0) --hangoverCount_;
}

float AdcSegmenterGsmVad::transformThreshold(float sensitivity, float threshold) const {
    // Sensitivity 0.5 gives a factor of 1 and leaves the threshold as it is; 1 lowers it to base.
    // The tiny summand prevents a division by 0.
    const float factor = (1 - sensitivity) / (sensitivity + 1e-15f);
    // With a threshold of 1000000 base is 400000, and a sensitivity of 0.25 gives 400000 + 600000
    // * 9 = 5800000.
    const float base = kFloorPower * 0.5f > threshold ? threshold * 0.5f : kFloorPower * 0.5f;
    return base + (threshold - base) * (factor * factor);
}

/// Maps a power to a scale from 0 to 1.
float AdcSegmenterGsmVad::powerTranslation(float power) const {
    const float threshold = thresholdFloat_;
    // The three terms level off at 0.01, 0.1 and 1, each at a higher power, so quiet and loud
    // sounds both show. Together they can pass 1, which is why sendLevel clamps. A power equal to
    // a threshold of 1000000 gives about 0.07.
    return power / ((power + kFloorPower * 0.01f) * 100) + power / ((power + threshold) * 10) +
           power / (power + threshold * 100);
}

float AdcSegmenterGsmVad::getThresholdForSensitivity(float value) const {
    // On the same scale as the level from sendLevel, so the two can be compared. It moves as the
    // threshold follows the noise.
    return powerTranslation(transformThreshold(value, thresholdFloat_));
}

// Results

void AdcSegmenterGsmVad::sendLevel(VoiceActivityDetectorContext& context) {
    // One tenth comes from this frame and nine tenths from the past. The level is smoothed on
    // every frame but sent only on every tenth, each 200 ms.
    level_ = (powerTranslation(filteredEnergyFloat_) + 9 * level_) * 0.1f;
    levelCount_ = (levelCount_ + 1) % 10;
    if (levelCount_ == 0) {
        context.sendAudioLevel(std::clamp(level_, 0.0f, 1.0f),
                               static_cast<int>(context.getChunkStartTime()));
    }
}

void AdcSegmenterGsmVad::markSamples(VoiceActivityDetectorContext& context) {
    const auto start = static_cast<std::int64_t>(context.getChunkStartTime());
    const auto end = static_cast<std::int64_t>(context.getChunkEndTime());
    const auto historyStart = static_cast<std::int64_t>(context.getHistoryStartTime());
    const std::int64_t attack = std::int64_t{attack_} * context.getChunkSize();
    if (decision_) {
        // Only the first frame of speech reaches back. Times are signed here because start -
        // attack may be negative near the beginning; the clamp then moves it to the oldest sample
        // still held.
        const std::int64_t first = previousDecision_ ? start : start - attack;
        context.emitSamples(static_cast<std::uint64_t>(std::clamp(first, historyStart, end)),
                            static_cast<std::uint64_t>(end));
        // The hangover has already been marked as speech and counts towards the delay: a delay of
        // 10 and a hangover of 4 leave 6 frames. A result of 0 or less adds none.
        postRoll_ = delay_ - hangoverLength_;
    } else if (postRoll_ > 0) {
        context.emitSamples(static_cast<std::uint64_t>(start), static_cast<std::uint64_t>(end));
        --postRoll_;
    } else if (start > attack) {
        // Speech in the next frame would reach back only to end - attack, so nothing before this
        // time can still be needed.
        context.discardSamplesBefore(static_cast<std::uint64_t>(std::min(start - attack, end)));
    }
    previousDecision_ = decision_;
}

}  // namespace QEL
