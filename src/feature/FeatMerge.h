#pragma once

#include "feature/Feature.h"

namespace QEL {

/// Joins the first values of several sources into one frame.
class FeatMerge : public Feature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatMerge", Feature)

public:
    /// Takes all values.
    explicit FeatMerge(const Array<Ref<Feature>>& sources);
    /// Takes as many values of each source as `cuts` says.
    FeatMerge(const Array<Ref<Feature>>& sources, const Array<int>& cuts);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatMerge>(); }

    bool nextFrame() override;
    unsigned int getDimN() const override { return dimN; }
    Array<Ref<Feature>> getSourceFeatures() const override { return sources; }
    float getFramesPerSecond() const override {
        return sources.empty() ? 0.0f : sources[0]->getFramesPerSecond();
    }
    void write(ObjectOutputStream* out) const override;

private:
    Array<Ref<Feature>> sources;
    Array<int> cuts;
    unsigned int dimN = 0;
};

}  // namespace QEL
