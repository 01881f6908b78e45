#pragma once

#include "feature/Feature.h"

namespace QEL {

/// Filters each value of its source along time.
class FeatFilter : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatFilter", Feature)

public:
    /// The coefficients are scaled to unit energy. The first one belongs to the frame that lies
    /// `offset` ahead. At the edges of the sound, the nearest frame stands in for missing ones.
    /// With `dropMissing`, only the coefficients for existing frames are used.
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
    int lastTap_;  // How far ahead the frame of the last coefficient lies.
    bool dropMissing_;
};

}  // namespace QEL
