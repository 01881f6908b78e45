#include "client/features/FeatureFrameProducer.h"

#include <cmath>
#include <numbers>

#include "base/FixedPointNumber.h"

namespace ORV {

FeatureFrameProducer::Parameters FeatureFrameProducer::parametersFor(int samplesPerSec) {
    switch (samplesPerSec) {
        case 8000:
            return {80, 160, 256, 4000, 125, 3750};
        case 11025:
            return {110, 220, 256, 5500, 125, 5200};
        case 12000:
            return {120, 240, 256, 6000, 300, 5500};
        case 22050:
            return {220, 440, 512, 11025, 125, 7500};
        case 32000:
            return {320, 640, 1024, 16000, 125, 7500};
        case 44100:
            return {441, 882, 1024, 22050, 125, 7500};
        case 48000:
            return {480, 960, 1024, 24000, 125, 7500};
        default:
            return {160, 320, 512, 8000, 125, 7500};
    }
}

FeatureFrameProducer::FeatureFrameProducer(int samplesPerSec, bool removeDc,
                                           bool spectralSubtraction)
    : FeatureFrameProducer(samplesPerSec, parametersFor(samplesPerSec)) {
    removesDc_ = removeDc;
    subtractsNoise_ = spectralSubtraction;
    initSpectralSubtraction();
}

FeatureFrameProducer::FeatureFrameProducer(int samplesPerSec, const Parameters& p)
    : samplesPerSec_(samplesPerSec),
      shift_(p.shift),
      windowLength_(p.windowLength),
      fftSize_(p.fftSize),
      binCount_(p.fftSize / 2 + 1),
      bandCount_(p.bandCount),
      cepstrumCount_(p.cepstrumCount),
      maxFrequency_(p.maxFrequency),
      lowerLimit_(p.lowerLimit),
      upperLimit_(p.upperLimit),
      window_(static_cast<std::size_t>(p.windowLength)),
      power_(static_cast<std::size_t>(binCount_) + 1),
      bandEnergies_(static_cast<std::size_t>(p.bandCount)),
      cepstrum_(static_cast<std::size_t>(p.cepstrumCount)),
      pitchTracker_(samplesPerSec, p.shift, 0),
      compressor_(samplesPerSec, p.cepstrumCount),
      settings_{p.shift, p.maxFrequency, p.lowerLimit, p.upperLimit},
      transformInput_(static_cast<std::size_t>(p.fftSize)),
      transformed_(static_cast<std::size_t>(binCount_)),
      logs_(static_cast<std::size_t>(p.bandCount)) {
    prepareRing();
    initHamm();
    initMel();
    initCep();
    pitchTracker_.lookAheadMs = 250;
    pitchTracker_.exactSearch = true;
}

// Settings

void FeatureFrameProducer::setShiftN(int shift) {
    if (shift < 1 || shift > samplesPerSec_) return;
    const std::lock_guard lock(settingsMutex_);
    settings_.shift = shift;
}

void FeatureFrameProducer::setMelParameters(int maxFrequency, int lowerLimit, int upperLimit) {
    const std::lock_guard lock(settingsMutex_);
    Settings& s = settings_;
    if (maxFrequency > 0 && s.maxFrequency <= 8000) s.maxFrequency = maxFrequency;
    const int lower = lowerLimit == -1 ? s.lowerLimit : lowerLimit;
    const int upper = upperLimit == -1 ? s.upperLimit : upperLimit;
    if (lower < 0 || lower >= upper) return;
    s.lowerLimit = lower;
    s.upperLimit = upper;
}

void FeatureFrameProducer::setMelParameters(int maxFrequency, int lowerLimit, int upperLimit,
                                            int firstCandidate, int candidateCount) {
    setMelParameters(-1, lowerLimit, upperLimit);
    const std::lock_guard lock(settingsMutex_);
    if (maxFrequency > 0) settings_.maxFrequency = maxFrequency;
    pitchTracker_.setCandidates(firstCandidate, candidateCount);
}

void FeatureFrameProducer::applySettings() {
    const std::lock_guard lock(settingsMutex_);
    const Settings& s = settings_;
    if (s.shift != shift_) {
        shift_ = s.shift;
        prepareRing();
        pitchTracker_.shift = shift_;
        pitchTracker_.needsInit = true;
    }
    if (s.maxFrequency != maxFrequency_ || s.lowerLimit != lowerLimit_ ||
        s.upperLimit != upperLimit_) {
        maxFrequency_ = s.maxFrequency;
        lowerLimit_ = s.lowerLimit;
        upperLimit_ = s.upperLimit;
        initMel();
    }
}

void FeatureFrameProducer::prepareRing() {
    const int shiftCount = (shift_ + windowLength_ - 1) / shift_;
    ring_.assign(static_cast<std::size_t>(shiftCount * shift_), 0);
    pending_.assign(static_cast<std::size_t>(shift_), 0);
}

void FeatureFrameProducer::initHamm() {
    const QEL::Array<short> table = QEL::FixedFft::hamming(windowLength_);
    hamming_.clear();
    for (int i = 0; i < windowLength_; ++i) hamming_.push_back(table[i]);
}

void FeatureFrameProducer::initMel() {
    melBank_.emplace(bandCount_, binCount_, static_cast<double>(maxFrequency_) / binCount_,
                     lowerLimit_, upperLimit_ - lowerLimit_);
}

void FeatureFrameProducer::initCep() {
    cosines_.clear();
    for (int k = 0; k < cepstrumCount_; ++k) {
        for (int j = 0; j < bandCount_; ++j) {
            const double angle = (j + 0.5) * k * std::numbers::pi / bandCount_;
            cosines_.push_back(static_cast<short>(512 * std::cos(angle) + 0.5));
        }
    }
}

void FeatureFrameProducer::initSpectralSubtraction() {
    noiseHistograms_.clear();
    noise_.assign(static_cast<std::size_t>(bandCount_), 0);
    if (subtractsNoise_) noiseHistograms_.assign(noise_.size(), Histogram<int>(200, 99));
}

// Frames

void FeatureFrameProducer::resetFrames() {
    applySettings();
    // The first frame needs exactly one window of samples.
    std::fill(pending_.begin(), pending_.end(), 0);
    pendingCount_ = windowOffset();
    ringPosition_ = 0;
    ringIsFull_ = false;
    pitchTracker_.resetFrames();
}

void FeatureFrameProducer::resetFrames(bool withPitch, int compressionMode) {
    resetFrames();
    withPitch_ = withPitch;
    compressor_.initialize(withPitch, compressionMode);
}

int FeatureFrameProducer::nextFrames(const short* samples, int count, char* out) {
    int size = 0;
    forEachShift(samples, count, [&](const short* shift) { size += nextFrame(shift, out + size); });
    return size;
}

int FeatureFrameProducer::nextFrame(const short* shiftSamples, char* out) {
    if (!produceFrame(shiftSamples)) return 0;
    return compressor_.compress(cepstrum_.data(), pitch_, out);
}

bool FeatureFrameProducer::produceFrame(const short* shiftSamples) {
    const bool hasCepstrum = nextFrameForCep(shiftSamples);
    if (!withPitch_) return hasCepstrum;
    const bool isCovered = hasCepstrum && shift_ <= windowLength_;
    return nextFrameForPitch(isCovered ? window_.data() : shiftSamples) || hasCepstrum;
}

bool FeatureFrameProducer::takeWindow(const short* shiftSamples) {
    std::copy_n(shiftSamples, shift_, ring_.begin() + ringPosition_);
    ringPosition_ += shift_;
    const int size = static_cast<int>(ring_.size());
    if (ringPosition_ == size) {
        ringPosition_ = 0;
        ringIsFull_ = true;
    }
    if (!ringIsFull_) return false;
    copyWindow(window_.data());
    return true;
}

void FeatureFrameProducer::copyWindow(short* out) const {
    const int size = static_cast<int>(ring_.size());
    const int start = (ringPosition_ + windowOffset()) % size;
    const int n = std::min(windowLength_, size - start);
    std::copy_n(ring_.begin() + start, n, out);
    std::copy_n(ring_.begin(), windowLength_ - n, out + n);
}

void FeatureFrameProducer::removeMean() {
    int sum = 0;
    for (const short x : window_) sum += x;
    const int mean = sum / windowLength_;
    for (short& x : window_) x = QEL::FixedFft::narrow(x - mean);
}

void FeatureFrameProducer::addDither() {
    const int amplitude = dither_;
    if (amplitude <= 0) return;
    for (short& x : window_) {
        x = QEL::FixedFft::narrow(x - static_cast<short>(getUniformRandomizedNumber(amplitude)));
    }
}

std::int8_t FeatureFrameProducer::computePower() {
    for (std::size_t i = 0; i < window_.size(); ++i) {
        transformInput_[i] = static_cast<short>(window_[i] * hamming_[i] / 32768);
    }
    std::fill(transformInput_.begin() + windowLength_, transformInput_.end(), 0);
    std::int8_t exponent = 0;
    FIXP_FFT_NEW(transformInput_.data(), transformed_.data(), &exponent,
                 static_cast<unsigned>(fftSize_));
    transformed_[static_cast<std::size_t>(binCount_ - 1)] =
        transformed_[static_cast<std::size_t>(binCount_ - 2)];
    for (std::size_t k = 0; k < transformed_.size(); ++k) {
        const auto [re, im] = transformed_[k];
        const auto power =
            static_cast<std::uint32_t>(re * re) + static_cast<std::uint32_t>(im * im);
        power_[k] = static_cast<int>(std::min<std::uint32_t>(power, 0x7FFFFFFF));
    }
    return exponent;
}

void FeatureFrameProducer::computeBands() {
    for (int b = 0; b < bandCount_; ++b) {
        const QEL::MelBank::Band& band = (*melBank_)[b];
        const int* const power = power_.data() + (band.weights.empty() ? 0 : band.first);
        std::uint32_t energy = 0;
        for (std::size_t k = 0; k < band.weights.size(); ++k) {
            energy += static_cast<std::uint32_t>(power[k] / 32) *
                      static_cast<std::uint32_t>(band.weights[k]);
        }
        bandEnergies_[static_cast<std::size_t>(b)] = static_cast<int>(energy);
    }
}

/// Subtracts the estimated noise from the energies, which get another scale for that.
void FeatureFrameProducer::subtractNoise(int exponent) {
    constexpr int kScale = 16384;
    const int scale = 1 << 2 * exponent;
    for (std::size_t b = 0; b < bandEnergies_.size(); ++b) {
        const auto energy = static_cast<std::uint32_t>(bandEnergies_[b]);
        const std::uint32_t scaled = scale <= kScale
                                         ? energy / static_cast<std::uint32_t>(kScale / scale)
                                         : energy * static_cast<std::uint32_t>(scale / kScale);
        const int noise = noise_[b];
        bandEnergies_[b] = scaled < 1.8 * noise
                               ? static_cast<int>(0.8 * noise)
                               : static_cast<int>(scaled - static_cast<std::uint32_t>(noise));
    }
}

void FeatureFrameProducer::computeCepstrum(int exponent) {
    const int offset = logInt12(1u << 2 * exponent);
    for (std::size_t b = 0; b < logs_.size(); ++b) {
        logs_[b] = offset + logInt12(static_cast<std::uint32_t>(bandEnergies_[b]) + 1);
    }
    // Even coefficients are the same in both halves of the bands, odd ones change the sign.
    const int half = bandCount_ / 2;
    for (int j = 0; j < half; ++j) {
        int& low = logs_[static_cast<std::size_t>(j)];
        int& high = logs_[static_cast<std::size_t>(bandCount_ - 1 - j)];
        const int sum = low + high;
        high = low - high;
        low = sum;
    }
    const short* cosines = cosines_.data();
    for (int k = 0; k < cepstrumCount_; ++k, cosines += bandCount_) {
        std::int64_t sum = 0;
        for (int j = 0; j < half; ++j) {
            const int log = logs_[static_cast<std::size_t>(k % 2 ? bandCount_ - 1 - j : j)];
            sum += std::int64_t{cosines[j]} * log;
        }
        cepstrum_[static_cast<std::size_t>(k)] =
            static_cast<float>(sum) * (1.0f / static_cast<float>(1 << 21));
    }
}

bool FeatureFrameProducer::nextFrameForCep(const short* shiftSamples) {
    if (!takeWindow(shiftSamples)) return false;
    if (removesDc_) removeMean();
    addDither();
    const int exponent = computePower();
    scaleShift_ = subtractsNoise_ ? 14 : 2 * exponent;
    computeBands();
    if (subtractsNoise_) subtractNoise(exponent);
    if (estimatesNoise_) estimateNoiseForSS(bandEnergies_.data());
    computeCepstrum(exponent);
    return true;
}

bool FeatureFrameProducer::nextFrameForPitch(const short* samples) {
    switch (pitchMode_) {
        case -1:
            pitch_ = 0;
            break;
        case 1:
            pitch_ = pitchTracker_.nextFrame_LX(samples);
            break;
        case 2:
            pitch_ = pitchTracker_.nextFrame_LX_half(samples);
            break;
        default:
            pitch_ = pitchTracker_.nextFrame(samples);
    }
    const float correlation = pitchTracker_.getCorrelation();
    const int index = pitchTracker_.getPeakIndex();
    if (correlation > 1e30f) {
        pitchQuality_ = -128;
    } else if (correlation > pitchTracker_.autoCorrUpperLimit ||
               index < pitchTracker_.roughPitchLowerLimit ||
               index > pitchTracker_.roughPitchUpperLimit) {
        pitchQuality_ = 0;
    } else {
        pitchQuality_ = static_cast<std::int8_t>(QEL::saturate<int>(correlation * 100));
    }
    return pitch_ >= 0;
}

int FeatureFrameProducer::getUniformRandomizedInt() {
    const std::int32_t s = randomState_;
    const std::uint32_t t = static_cast<std::uint32_t>(s / 2) * 3716661081u +
                            static_cast<std::uint32_t>(s % 2) * 784588716u;
    randomState_ = static_cast<std::int32_t>(t) % 2147483647;
    return randomState_;
}

/// Estimates each band's noise as a low quantile of its energies.
void FeatureFrameProducer::estimateNoiseForSS(const int* bandEnergies) {
    if (noiseHistograms_.empty()) return;
    if (std::any_of(bandEnergies, bandEnergies + bandCount_, [](int e) { return e < 0; })) return;
    for (std::size_t b = 0; b < noiseHistograms_.size(); ++b) {
        Histogram<int>& histogram = noiseHistograms_[b];
        histogram.add(bandEnergies[b]);
        if (histogram.getTotal() <= 99 || histogram.getTotal() % 100 != 0) continue;
        if (histogram.getTotal() >= 500) histogram.scaleTo(400);
        const int total = histogram.getTotal();
        noise_[b] = total >= 99 ? histogram.getQuantile(static_cast<int>(0.1 * total)) : 0;
    }
}

}  // namespace ORV
