/*
 * Turns a spectrum into band values, each a weighted sum over a run of neighbouring spectrum
 * values. The weights depend on the spectrum's length, which is taken from the frame, so nextFrame
 * has updateParameters build them at the first frame and again when the length changes. Then it
 * walks the bands in order, one output per band.
 */
#include "feature/FeatMel.h"

#include "feature/MelBank.h"

namespace QEL {

FeatMel::FeatMel(Feature* source, unsigned int dimN, double fmax, double fLow, double fHigh)
    : SingleSourceFeature(source), fmax_(fmax), dimN_(dimN), fLow_(fLow), fHigh_(fHigh) {
    // Written as a negation so that NaN is refused too.
    if (!(fmax > 0.0)) QEL_THROW(IllegalArgumentException, "FeatMel: fmax must be positive");
    if (dimN == 0) QEL_THROW(IllegalArgumentException, "FeatMel: dimN must be positive");
}

void FeatMel::updateParameters(unsigned int n) {
    if (n == spectrumN_ && !bands_.empty()) return;
    spectrumN_ = n;
    bands_.assign(dimN_, Band());
    // The spacing passed on is fmax_ / n, such as 8000 / 256 = 31.25 Hz. Weights are appended as
    // the calls come, so those for a band must arrive in rising order of spectrum value, as
    // nextFrame applies them from first onward.
    forEachMelArea(static_cast<int>(dimN_), static_cast<int>(n), fmax_ / n, fLow_, fHigh_ - fLow_,
                   [&](int band, int first, int, double area) {
                       Band& b = bands_[static_cast<std::size_t>(band)];
                       b.first = first;
                       b.weights.push_back(static_cast<float>(area));
                   });
}

bool FeatMel::nextFrame() {
    const FeatureFrame* frame = nextSourceFrame();
    if (!frame) return false;
    updateParameters(frame->getValueN());
    int* out = nextOutput(dimN_);
    for (const Band& band : bands_) {
        const int* x = frame->values() + band.first;
        long long sum = 0;
        // Limits each product to int and adds in 64 bits, so that the sum can exceed an int until
        // it is clamped. A band without weights gives 0.
        for (float weight : band.weights) sum += saturate<int>(weight * static_cast<float>(*x++));
        // The weights add up to about 1, so the sum may just exceed the limit when a spectrum lies
        // at it.
        *out++ = static_cast<int>(std::clamp<long long>(sum, INT_MIN, INT_MAX));
    }
    return true;
}

// source, bands, upper end of the spectrum, lower and upper edge of the bands, name
void FeatMel::write(ObjectOutputStream* out) const {
    out->writeReference(source_);
    out->write(dimN_);
    out->write(fmax_);
    out->write(fLow_);
    out->write(fHigh_);
    out->write(name_);
}

Ref<Feature> FeatMel::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    const int dimN = in->readSize(kMaxMelBandN);
    const double fmax = in->readDouble();
    const double fLow = in->readDouble();
    const double fHigh = in->readDouble();
    const Ref<FeatMel> mel(
        new FeatMel(source.get(), static_cast<unsigned>(dimN), fmax, fLow, fHigh));
    // The constructor checks just fmax and dimN. The bands are built at the first frame, so this
    // test still comes before the limits are used.
    if (!areMelLimits(fmax, fLow, fHigh)) QEL_THROW(IOException, "FeatMel: impossible bands");
    mel->name_ = in->readString();
    return mel;
}

}  // namespace QEL
