#include "feature/FeatFixedFft.h"

#include <algorithm>

#include "base/VectorVariants.h"

namespace QEL {

namespace {

QEL_VECTOR_VARIANTS void applyWindow(const int* __restrict values, const short* __restrict window,
                                     int n, short* __restrict out) {
#pragma GCC unroll 8
    for (int i = 0; i < n; ++i) {
        const int x = static_cast<short>(values[i] >> 16) * window[i];
        // A division by 32768, without the branch that compilers make of it.
        out[i] = static_cast<short>((x + ((x >> 31) & 32767)) >> 15);
    }
}

}  // namespace

FeatFixedFft::FeatFixedFft(Feature* source, unsigned int fftN)
    : SingleSourceFeature(source), fftN_(fftN), binN_(fftN / 2 + 1) {
    source->requestCacheSize(this, 1, 0);
}

int FeatFixedFft::transform(const FeatureFrame& frame) {
    const int n = static_cast<int>(frame.getValueN());
    if (n != hamming_.size()) {
        if (static_cast<unsigned>(n) > fftN_) {
            QEL_THROW(IllegalArgumentException, "Sample size must be smaller than FFT frame size");
        }
        hamming_ = FixedFft::hamming(n);
    }
    if (fftN_ > 512 || !FixedFft::isSupported(static_cast<int>(fftN_))) {
        QEL_THROW(IllegalArgumentException, "Integer fft only defined for 64, 256 and 512 points");
    }
    fftInput_.resize(static_cast<int>(fftN_));
    spectrum_.resize(static_cast<int>(binN_));
    short* input = fftInput_.data();
    applyWindow(frame.values(), hamming_.data(), n, input);
    std::fill(input + n, input + fftN_, short{0});
    std::int8_t exponent = 0;
    FixedFft::transform(input, spectrum_.data(), exponent, static_cast<int>(fftN_));
    return exponent;
}

bool FeatFixedFft::nextFrame() {
    const FeatureFrame* frame = nextSourceFrame();
    if (!frame) return false;
    const int exponent = transform(*frame);
    int* out = nextOutput(binN_);
    const auto factor = static_cast<float>(1 << 2 * exponent);
    for (unsigned int k = 0; k < fftN_ / 2; ++k) {
        const auto re = static_cast<std::int32_t>(spectrum_[k].re);
        const auto im = static_cast<std::int32_t>(spectrum_[k].im);
        const auto power =
            static_cast<std::uint32_t>(re * re) + static_cast<std::uint32_t>(im * im);
        out[k] = saturate<int>(static_cast<float>(power) * factor * 65536.0f);
    }
    out[fftN_ / 2] = 0;
    return true;
}

// source, transform length, name
void FeatFixedFft::write(ObjectOutputStream* out) const {
    out->writeReference(source_);
    out->write(fftN_);
    out->write(name_);
}

Ref<Feature> FeatFixedFft::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    const int fftN = in->readSize(kMaxFeatureSize);
    const Ref<FeatFixedFft> fft(new FeatFixedFft(source.get(), static_cast<unsigned>(fftN)));
    fft->name_ = in->readString();
    return fft;
}

}  // namespace QEL
