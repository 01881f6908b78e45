#include "feature/FeatFft.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "feature/RealFft.h"

namespace QEL {

FeatFft::FeatFft(Feature* source, unsigned int fftN) : SingleSourceFeature(source), fftN_(fftN) {
    if (fastlog2(static_cast<int>(fftN)) == 0) {
        QEL_THROW(IllegalArgumentException, "fftN must be power of 2");
    }
    buffer_.resize(fftN);
}

void FeatFft::resizeHamming(unsigned int n) {
    if (n > fftN_) {
        QEL_THROW(IllegalArgumentException, "Sample size must be smaller than FFT frame size");
    }
    hamming_.resize(n);
    for (unsigned int i = 0; i < n; ++i) {
        const double phase = n > 1 ? 2.0 * std::numbers::pi * i / (n - 1) : 0.0;
        hamming_[i] = 0.54 - 0.46 * std::cos(phase);
    }
}

bool FeatFft::nextFrame() {
    const FeatureFrame* frame = nextSourceFrame();
    if (!frame) return false;
    const unsigned int n = frame->getValueN();
    if (n != hamming_.size()) resizeHamming(n);
    const int* x = frame->values();
    double* b = buffer_.data();
    for (unsigned int i = 0; i < n; ++i) b[i] = hamming_[i] * static_cast<double>(toReal(x[i]));
    std::fill(b + n, b + fftN_, 0.0);
    if (!FAST(b, static_cast<int>(fftN_))) {
        QEL_THROW(IllegalArgumentException, "FeatFft: Error trying to compute FFT");
    }
    int* out = nextOutput(getDimN());
    const auto power = [](double re, double im) {
        return toValue(static_cast<float>(re * re + im * im));
    };
    out[0] = power(b[0], 0.0);
    for (unsigned int k = 1; k < fftN_ / 2; ++k) out[k] = power(b[2 * k], b[2 * k + 1]);
    out[fftN_ / 2] = power(b[1], 0.0);
    return true;
}

// source, transform length, name
void FeatFft::write(ObjectOutputStream* out) const {
    out->writeReference(source_);
    out->write(fftN_);
    out->write(name_);
}

Ref<Feature> FeatFft::readAndConstruct(ObjectInputStream*) {
    QEL_THROW(Exception,
              "FeatFft deserialization is disabled because of CONFIG_FeatureValue_as_int.");
}

}  // namespace QEL
