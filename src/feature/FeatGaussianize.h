#pragma once

#include "base/Matrix.h"
#include "feature/Feature.h"
#include "util/InterpolatedArray.h"

namespace QEL {

/// Gives each value of its source a normal distribution, by its rank among the latest ones.
class FeatGaussianize : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatGaussianize", Feature)

public:
    /// Ranks among the last historyN values, which reach lookaheadN frames ahead. The second source
    /// and the parameter change nothing; the latter is only stored again.
    FeatGaussianize(Feature* source, Feature* secondSource, float parameter, unsigned int historyN,
                    unsigned int lookaheadN);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatGaussianize>(); }

    bool nextFrame() override;
    unsigned int getDimN() const override { return dimN; }
    void write(ObjectOutputStream* out) const override;
    unsigned int getReqCacheN() const override { return lookaheadN + 1; }
    unsigned int getLookaheadN() const override { return lookaheadN; }
    /// With the flag the latest values are forgotten too.
    bool resetFeature(IAudioStream* stream, bool flag) override;

private:
    void remember(const FeatureFrame& frame);

    unsigned int dimN;
    float parameter;
    unsigned int historyN;
    unsigned int lookaheadN;
    SimpleMatrix<float> history;  // A ring in each row, which belongs to one value.
    bool full = false;
    unsigned int position = 0;
    InterpolatedArray quantileTable;
};

}  // namespace QEL
