#include "feature/FeatFilter.h"

#include <algorithm>
#include <cmath>

namespace QEL {

FeatFilter::FeatFilter(Feature* source, const Array<float>& coefficients, int offset,
                       bool dropMissing)
    : SingleSourceFeature(source),
      dimN_(source->getDimN()),
      coefficients_(coefficients),
      offset_(offset),
      dropMissing_(dropMissing) {
    if (offset > coefficients.size() || offset < -coefficients.size()) {
        QEL_THROW(IllegalArgumentException, "Offset out of bounds");
    }
    lastTap_ = offset + coefficients.size() - 1;
    float energy = 0.0f;
    for (float c : coefficients) energy += c * c;
    const float scale =
        energy > 0.0f ? static_cast<float>(1.0 / std::sqrt(static_cast<double>(energy))) : 1.0f;
    for (float c : coefficients) {
        fixedCoefficients_.pushBack(saturate<int>(c * (scale * 65536.0f)));
    }
    source->requestCacheSize(this, getReqCacheN(), getLookaheadN());
}

unsigned int FeatFilter::getReqCacheN() const {
    // A filter may only need earlier frames, but still waits for the frame itself.
    return static_cast<unsigned>(std::max(framesAhead() - offset_ + 1, coefficients_.size()));
}

unsigned int FeatFilter::getLookaheadN() const {
    return static_cast<unsigned>(std::max(0, offset_ + coefficients_.size()));
}

int FeatFilter::getLastAvailableFrameX(bool& ended) {
    return getLastAvailableFrameX_(ended, framesAhead());
}

bool FeatFilter::nextFrame() {
    const int t = wantedFrameX();
    pull(source_.get(), t + framesAhead());
    const int last = source_->getCurrentFrameX();
    if (last == FrameIndexNULL || last < t) return false;

    const unsigned int dimN = dimN_;
    int* out = nextOutput(dimN);
    std::fill(out, out + dimN, 0);
    long long energy = 0;
    bool isMissing = false;
    for (int k = 0; k < fixedCoefficients_.size(); ++k) {
        const int at = t + offset_ + k;
        const int used = std::clamp(at, 0, last);
        if (dropMissing_ && used != at) {
            isMissing = true;
            continue;
        }
        const std::int64_t c = fixedCoefficients_[k];
        if (c == 0) continue;
        energy += c * c >> 16;
        const int* x = frameOf(source_.get(), used).values();
        for (unsigned int j = 0; j < dimN; ++j) {
            out[j] = static_cast<int>(static_cast<std::uint32_t>(out[j]) +
                                      static_cast<std::uint32_t>(c * x[j] >> 16));
        }
    }
    if (isMissing && energy > 0) {
        const auto factor =
            static_cast<float>(1.0 / std::sqrt(static_cast<double>(energy) / 65536.0));
        const std::int64_t f = toValue(factor);
        for (unsigned int j = 0; j < dimN; ++j) out[j] = static_cast<int>(out[j] * f >> 16);
    }
    return true;
}

// source, coefficients, offset, whether to drop missing frames, name
void FeatFilter::write(ObjectOutputStream* out) const {
    out->writeReference(source_);
    QEL::write(out, coefficients_);
    out->write(offset_);
    out->write(dropMissing_);
    out->write(name_);
}

Ref<Feature> FeatFilter::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    Array<float> coefficients;
    read(in, coefficients);
    const int offset = in->readInt();
    const bool dropMissing = in->readBoolean();
    const Ref<FeatFilter> filter(new FeatFilter(source.get(), coefficients, offset, dropMissing));
    filter->name_ = in->readString();
    return filter;
}

}  // namespace QEL
