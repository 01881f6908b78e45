#pragma once

#include "lm/LmInterpol.h"
#include "recognition/MergeableProperty.h"

namespace QEL {

/// How a speaker words things: a language model of his own, and what he said lately. A group's
/// model joins it in an interpolation that has a slot free, inside one of the two models.
class PropertyLm : public MergeableProperty {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/PropertyLm", MergeableProperty)

public:
    using MergeableProperty::MergeableProperty;
    static Ref<PropertyLm> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<PropertyLm>(); }
    /// Without the parent's model.
    void write(ObjectOutputStream* out) const override;
    /// All but the name.
    void read(ObjectInputStream* in);

    /// His own model, or null.
    const Ref<LanguageModel>& getLm() const { return lm_; }
    /// Leaves a model that is combined as it is.
    void setLm(LanguageModel* lm);
    /// The share of the recognizer's model when both are mixed.
    float getLmInterpolationWeight() const;
    /// Takes the parent's model in. Without a free slot nothing happens.
    void combine(Property* parent) override;
    void undoCombine() override;
    void reset();

    String toString() const override;
    /// Whether both have the very same model, its weight and the same words.
    bool equal(const Property* other) const override;
    Ref<Property> copy() const override;

    float interpolationWeight = 1.0f;
    Array<String> cacheData;  ///< Pairs of words, one after the other.

private:
    static constexpr signed char kVersion = 2;

    static constexpr float kNoWeight = -1.0f;

    void emptySlot() const;
    bool isCombinedWith(const PropertyLm& parent) const;
    /// Puts the model into the first free slot of `host`, which undoes it later.
    static bool fillSlot(PropertyLm& host, LanguageModel* model, float lambda, const char* role);

    Ref<LanguageModel> lm_;
    Ref<LmInterpol> combinedLm_;  // The one whose slot is filled.
    float savedDefaultLambda_ = 1.0f;
    float effectiveInterpolationWeight_ = kNoWeight;
};

}  // namespace QEL
