#pragma once

#include "feature/Feature.h"

namespace QEL {

/// Filters each value of its source along time.
class FeatFilter : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatFilter", Feature)

public:
    /// The coefficients are scaled to unit energy; the first belongs to the frame `offset` ahead.
    /// Where frames are missing at the edges the nearest one stands in, or the rest of the filter
    /// works alone when they are dropped.
    FeatFilter(Feature* source, const Array<float>& coefficients, int offset, bool dropMissing);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatFilter>(); }

    bool nextFrame() override;
    int getLastAvailableFrameX(bool& ended) override;
    unsigned int getDimN() const override { return dimN_; }
    void write(ObjectOutputStream* out) const override;
    unsigned int getReqCacheN() const override;
    unsigned int getLookaheadN() const override;

private:
    int framesAhead() const { return lastTap_ > 0 ? lastTap_ : 0; }

    unsigned int dimN_;
    Array<float> coefficients_;
    Array<int> fixedCoefficients_;
    int offset_;
    int lastTap_;  // How far ahead the last coefficient lies.
    bool dropMissing_;
};

}  // namespace QEL
