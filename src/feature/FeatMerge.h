#pragma once

#include "feature/Feature.h"

namespace QEL {

/// Joins the first values of several sources into one frame.
class FeatMerge : public Feature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatMerge", Feature)

public:
    /// Joins all values of the sources.
    explicit FeatMerge(const Array<Ref<Feature>>& sources);
    /// Joins the first cuts[i] values of each source i.
    FeatMerge(const Array<Ref<Feature>>& sources, const Array<int>& cuts);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatMerge>(); }

    bool nextFrame() override;
    unsigned int getDimN() const override { return dimN_; }
    Array<Ref<Feature>> getSourceFeatures() const override { return sources_; }
    float getFramesPerSecond() const override {
        return sources_.empty() ? 0.0f : sources_[0]->getFramesPerSecond();
    }
    void write(ObjectOutputStream* out) const override;

private:
    Array<Ref<Feature>> sources_;
    Array<int> cuts_;
    unsigned int dimN_ = 0;
};

}  // namespace QEL
