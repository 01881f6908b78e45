#pragma once

#include "base/Matrix.h"
#include "feature/Feature.h"
#include "util/InterpolatedArray.h"

namespace QEL {

/// Gives each value of its source a normal distribution, by its rank among the latest ones.
class FeatGaussianize : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatGaussianize", Feature)

public:
    /// Each value's rank is that among the latest `historyN` values, up to `lookaheadN` frames
    /// ahead. The second source and the parameter have no effect; the parameter is only kept for
    /// storing.
    FeatGaussianize(Feature* source, Feature* secondSource, float parameter, unsigned int historyN,
                    unsigned int lookaheadN);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatGaussianize>(); }

    bool nextFrame() override;
    unsigned int getDimN() const override { return dimN_; }
    void write(ObjectOutputStream* out) const override;
    unsigned int getReqCacheN() const override { return lookaheadN_ + 1; }
    unsigned int getLookaheadN() const override { return lookaheadN_; }
    /// With the flag, also forgets the latest values.
    bool resetFeature(IAudioStream* stream, bool flag) override;

private:
    static constexpr int kVersion = 1;

    void remember(const FeatureFrame& frame);

    unsigned int dimN_;
    float parameter_;
    unsigned int historyN_;
    unsigned int lookaheadN_;
    SimpleMatrix<float> history_;  // Each row holds the latest values of one dimension, as a ring.
    bool full_ = false;
    unsigned int position_ = 0;
    InterpolatedArray quantileTable_;
};

}  // namespace QEL
