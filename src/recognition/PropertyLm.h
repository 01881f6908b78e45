#pragma once

#include "lm/LmInterpol.h"
#include "recognition/MergeableProperty.h"

namespace QEL {

/// What was learnt from a speaker's texts: a language model of his own, and what he said lately.
/// The model of his group is added to it, if one of the two models has a free place for another
/// one.
class PropertyLm : public MergeableProperty {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/PropertyLm", MergeableProperty)

public:
    using MergeableProperty::MergeableProperty;
    static Ref<PropertyLm> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<PropertyLm>(); }
    /// Writes the property without the parent's model.
    void write(ObjectOutputStream* out) const override;
    /// Reads everything but the name.
    void read(ObjectInputStream* in);

    /// The speaker's own model, or null.
    const Ref<LanguageModel>& getLm() const { return lm_; }
    /// Sets the speaker's model. A model that is combined with a parent's stays as it is.
    void setLm(LanguageModel* lm);
    /// The weight of the recognizer's model when it is mixed with the speaker's.
    float getLmInterpolationWeight() const;
    /// Adds the parent's model. Nothing happens when neither model has a free place.
    void combine(Property* parent) override;
    void undoCombine() override;
    void reset();

    String toString() const override;
    /// Whether both have the same model object, weight and words.
    bool equal(const Property* other) const override;
    Ref<Property> copy() const override;

    float interpolationWeight = 1.0f;
    Array<String> cacheData;  ///< Pairs of words, one after the other.

private:
    static constexpr signed char kVersion = 2;

    static constexpr float kNoWeight = -1.0f;

    void emptySlot() const;
    bool isCombinedWith(const PropertyLm& parent) const;
    /// Puts the model into the first free place of `host`, which can take it out again.
    static bool fillSlot(PropertyLm& host, LanguageModel* model, float lambda, const char* role);

    Ref<LanguageModel> lm_;
    Ref<LmInterpol> combinedLm_;  // The model whose free place was filled.
    float savedDefaultLambda_ = 1.0f;
    float effectiveInterpolationWeight_ = kNoWeight;
};

}  // namespace QEL
