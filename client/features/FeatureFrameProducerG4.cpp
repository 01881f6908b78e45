#include "client/features/FeatureFrameProducerG4.h"

#include <algorithm>

namespace ORV {

FeatureFrameProducerG4::FeatureFrameProducerG4(int samplesPerSec, int shift, int window,
                                               int fftSize, int bands, int maxFrequency,
                                               int lowerLimit, int upperLimit, int cepstra,
                                               int deltaCount, int featureMode)
    : FeatureFrameProducer(samplesPerSec, {shift, window, fftSize, maxFrequency, lowerLimit,
                                           upperLimit, bands, cepstra}),
      featureMode_(featureMode) {
    for (auto& cepstrum : cepstra_) cepstrum = cepstrum_;
    for (auto& spectrum : spectra_) spectrum = power_;
    updateTables(deltaCount);
    resetFrames();
}

/// Static values, first and second differences come by turns, so that a shorter vector still has
/// the first of each.
void FeatureFrameProducerG4::updateTables(int deltaCount) {
    const auto size = static_cast<std::size_t>(deltaCount);
    const std::size_t coefficientCount = cepstrum_.size();
    std::size_t next[3] = {};
    constexpr std::size_t kRound[3] = {4, 2, 1};
    while (layout_.size() < size && next[2] < coefficientCount) {
        for (std::size_t kind = 0; kind < 3; ++kind) {
            for (std::size_t i = 0; i < kRound[kind] && next[kind] < coefficientCount; ++i) {
                layout_.push_back({static_cast<Kind>(kind), next[kind]++});
            }
        }
    }
    layout_.resize(std::min(layout_.size(), size));
    deltas_.assign(size, 0);
}

void FeatureFrameProducerG4::resetFrames() {
    FeatureFrameProducer::resetFrames();
    writtenSpectra_ = writtenCepstra_ = cepstrumCenter_ = spectrumIndex_ = 0;
}

int FeatureFrameProducerG4::nextFramesG4(const short* samples, int count) {
    int sum = 0;
    forEachShift(samples, count, [&](const short* shift) { sum += nextFrameG4_(shift); });
    return sum;
}

int FeatureFrameProducerG4::nextFrameG4_(const short* shiftSamples) {
    if (!takeWindow(shiftSamples)) return 0;
    removeMean();
    const int exponent = computePower();
    power_.back() = exponent;
    spectra_[static_cast<std::size_t>(writtenSpectra_++ % kRingSize)] = power_;
    if (featureMode_ != 0) {
        computeBands();
        computeCepstrum(exponent);
        cepstra_[static_cast<std::size_t>(writtenCepstra_++ % kRingSize)] = cepstrum_;
    }

    int size = 0;
    if (featureMode_ == 0) {
        size = binCount_;
    } else if (featureMode_ == 2) {
        size = cepstrumCount_;
    } else if (nextFrameG4ForDelta() && featureMode_ == 3) {
        size = getDeltaN();
    }
    if (size > 0) featSuccess();
    return size;
}

/// The differences around the center; false while too few frames follow it.
bool FeatureFrameProducerG4::nextFrameG4ForDelta() {
    if (writtenCepstra_ <= 2 * kDistance) return false;
    const int c = cepstrumCenter_;
    const auto frame = [this](int position) {
        return cepstra_[static_cast<std::size_t>(position % kRingSize)].data();
    };
    // At the start a nearer frame stands for those that are missing.
    const int before = c < kDistance ? c : c - kDistance;
    const int farBefore = c < 2 * kDistance ? before : c - 2 * kDistance;
    const float* const x[5] = {frame(farBefore), frame(before), frame(c), frame(c + kDistance),
                               frame(c + 2 * kDistance)};
    for (std::size_t i = 0; i < layout_.size(); ++i) {
        const std::size_t k = layout_[i].coefficient;
        switch (layout_[i].kind) {
            case Kind::Static:
                deltas_[i] = x[2][k];
                break;
            case Kind::FirstDifference:
                deltas_[i] = x[1][k] - x[3][k];
                break;
            case Kind::SecondDifference:
                deltas_[i] = x[0][k] - 2 * x[2][k] + x[4][k];
                break;
        }
    }
    return true;
}

void FeatureFrameProducerG4::featSuccess() {
    if (listener_) listener_->featureCreated();
    if (featureMode_ == 2 || featureMode_ == 3) ++cepstrumCenter_;
    if (featureMode_ != 1) ++spectrumIndex_;
}

void FeatureFrameProducerG4::getCurrentFFT(int* out) const {
    const auto& spectrum = spectra_[static_cast<std::size_t>(spectrumIndex_ % kRingSize)];
    std::copy(spectrum.begin(), spectrum.end(), out);
}

void FeatureFrameProducerG4::getCurrentCep(float* out) const {
    const auto& cepstrum = cepstra_[static_cast<std::size_t>(cepstrumCenter_ % kRingSize)];
    std::copy(cepstrum.begin(), cepstrum.end(), out);
}

void FeatureFrameProducerG4::getCurrentDelta(float* out) const {
    std::copy(deltas_.begin(), deltas_.end(), out);
}

}  // namespace ORV
