#pragma once

#include "base/IndexMap.h"
#include "modeler/Modeler.h"

namespace QEL {

/// The models of one name in several modelers.
class IntItem {
public:
    virtual ~IntItem() = default;

    Array<int> indices;  ///< The model's number in each modeler.
};

/// Combines modelers: a model costs the weighted sum of what the models of its name cost in each of
/// them.
class ModelerFeatureInt : public ModelerFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/ModelerFeatureInt", ModelerFeature)

public:
    /// Needs at least one modeler, and a weight for each.
    ModelerFeatureInt(const Array<Ref<ModelerFeature>>& modelers, const Array<double>& weights);

    bool hasNames() const override { return true; }
    int getModelN() const override { return intItems_.getSize(); }
    /// Makes the combined model when it is asked for first. Throws when a modeler lacks the name.
    int indexOf(const String& modelName) const override;
    const String& nameOf(int i) const override;

    using ModelerFeature::modelAccu;
    using ModelerFeature::modelScore;
    void modelScore(FeatureFrame* frame, int frameIndex, const int* models, ModelScore* costs,
                    unsigned int count) override;
    void modelAccu(FeatureFrame* frame, int frameIndex, int model, ModelScore weight) override;

    String toString() const override;
    /// Always throws: there is no stored form.
    void write(ObjectOutputStream* out) const override;

private:
    mutable IndexMap<int, String, IntItem> intItems_;  // Grows with the names that are asked for.
    Array<Ref<ModelerFeature>> subModelers_;
    Array<double> modelerWeights_;
};

}  // namespace QEL
