#pragma once

#include "feature/Feature.h"

namespace QEL {

/// Adds first and second differences in time to the values of its source.
class FeatDelta : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatDelta", Feature)

public:
    /// Differences reach over w frames, second differences over 2w. `dimN` is at most three times
    /// the source's.
    FeatDelta(Feature* source, int dimN, int w);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatDelta>(); }

    bool nextFrame() override;
    unsigned int getDimN() const override { return dimN_; }
    void write(ObjectOutputStream* out) const override;
    unsigned int getReqCacheN() const override { return static_cast<unsigned>(4 * w_ + 1); }
    unsigned int getLookaheadN() const override { return static_cast<unsigned>(2 * w_); }

private:
    enum Kind { Value = 0, First = 1, Second = 2 };

    void updateTables(unsigned int newSourceDimN);

    unsigned int dimN_;
    unsigned int sourceDimN_ = 0;
    // For each output value: whether it is a value or a difference, and of which source value.
    // Empty when none are left out.
    Array<int> kind_;
    Array<int> index_;
    int w_;
};

}  // namespace QEL
