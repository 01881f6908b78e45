#pragma once

#include <climits>

#include "base/Array.h"
#include "base/Matrix.h"
#include "modeler/PassageMatch.h"

namespace QEL {

/// A look-ahead: how well the next frames fit the sound of a model, judged by a second, small set
/// of models. Each detailed model has a slot; several may share one.
class FastMatch : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/FastMatch", RefObject)

public:
    FastMatch(ModelerFeature* detailed, ModelerFeature* fastMatch);
    static Ref<FastMatch> readAndConstruct(ObjectInputStream* in);
    static Ref<FastMatch> loadWithoutModelers(ObjectInputStream* in, ModelerFeature* detailed,
                                              ModelerFeature* fastMatch);
    static void registerClassForDeserialization() { registerReader<FastMatch>(); }

    /// Assigns a small model to a detailed one. The next frame begins a new window.
    void map(const String& detailedName, const String& fastMatchName);
    void reset();
    /// Takes the next frame into the window. One that doesn't follow the last one begins a new
    /// window.
    void process(FeatureFrame* frame, int t);

    /// The slot of a detailed model, or `INDEXNULL`.
    int slotOf(int model) const {
        return static_cast<unsigned>(model) < static_cast<unsigned>(modelToSlot_.size())
                   ? modelToSlot_[model]
                   : INDEXNULL;
    }
    /// The cost of a slot; 0 for `INDEXNULL`.
    ModelScore costOf(int slot) const {
        return static_cast<unsigned>(slot) < static_cast<unsigned>(lookAheadCosts_.size())
                   ? lookAheadCosts_[slot]
                   : ModelScore::fromRaw(0);
    }
    int getLookAheadN() const { return lookAheadN_; }
    int getSlotN() const { return slotModels_.size(); }
    /// The cost of a frame of the window in the small model that fits it best.
    ModelScore levelOf(int t) const { return levels_[t % lookAheadN_]; }

    /// Takes the next frame that isn't known yet. It comes into the window later.
    void expect(FeatureFrame* frame, int t);
    /// Whether `findPassages` can be used: frames behind the window were expected since the last
    /// reset, and there aren't too many slots.
    bool looksFurther() const {
        return passages_.isExpecting() && getSlotN() <= PassageMatch::kMaxSlotN;
    }
    /// Finds out how well the frames from the window on fit passages between sounds, see
    /// `PassageMatch::find`. Valid until the next frame.
    const PassageMatch& findPassages(int furtherN = PassageMatch::kFurtherN,
                                     int followingN = INT_MAX);

    String toString() const override { return "<FastMatch/>"; }
    void write(ObjectOutputStream* out) const;
    void saveWithoutModelers(ObjectOutputStream* out) const;

private:
    static constexpr int kVersion = 1;

    static constexpr int kMaxWindow = 1 << 20;

    void setLookAheadN(int n);

    Array<int> modelToSlot_;  // The slot of each detailed model, `INDEXNULL` where there is none.
    Array<int> slotModels_;
    Array<ModelScore> slotScores_;
    int lookAheadN_ = 4;
    Array<ModelScore> lookAheadCosts_;
    Array<long long> windowSums_;
    // The costs of frame t by slot, in row t modulo `lookAheadN_`.
    SimpleMatrix<ModelScore> window_;
    Array<ModelScore> levels_;  // The lowest cost of frame t, in the same place.
    int lastFrame_ = INDEXNULL;
    PassageMatch passages_;
    bool normalizeCosts_ = true;
    Ref<ModelerFeature> detailedModeler_;
    Ref<ModelerFeature> fastMatchModeler_;
};

}  // namespace QEL
