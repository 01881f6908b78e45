#pragma once

#include <climits>

#include "base/Array.h"
#include "base/Matrix.h"
#include "modeler/Modeler.h"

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
    /// Takes the frame into the window. One that does not follow the last begins a new window.
    void process(FeatureFrame* frame, int t);

    /// The slot of a detailed model, or none.
    int slotOf(int model) const {
        return static_cast<unsigned>(model) < static_cast<unsigned>(modelToSlot_.size())
                   ? modelToSlot_[model]
                   : INDEXNULL;
    }
    /// The cost of a slot, 0 for none.
    ModelScore costOf(int slot) const {
        return static_cast<unsigned>(slot) < static_cast<unsigned>(lookAheadCosts_.size())
                   ? lookAheadCosts_[slot]
                   : ModelScore::fromRaw(0);
    }
    int getLookAheadN() const { return lookAheadN_; }
    int getSlotN() const { return slotModels_.size(); }
    /// What a frame of the present window costs in the small model that fits it best.
    ModelScore levelOf(int t) const { return levels_[t % lookAheadN_]; }

    // Large grammars look further, and from one sound into the next. Recognizers may have other
    // small models for that. Their names begin with this.

    static constexpr const char* kFurther = "/further/";

    static constexpr int kFurtherN = 4;    ///< Frames behind the window that large grammars want.
    static constexpr int kFurthestN = 8;   ///< For huge ones. `expect` keeps as many.
    static constexpr int kFollowingN = 5;  ///< Of the second sound, for them.
    static constexpr int kMaxSlotN = 64;   ///< For passages.
    static constexpr std::uint64_t kAnySlot = ~std::uint64_t{0};
    /// Takes the frame behind all that are known. It comes into the window later.
    void expect(FeatureFrame* frame, int t);
    /// Whether frames behind the window were expected since the last reset, for not too many slots.
    bool looksFurther() const { return lastExpected_ != INDEXNULL && getSlotN() <= kMaxSlotN; }
    /// For the costs below, in the frames behind the first one of the window, up to so many behind
    /// it. Any sounds may come after so many frames of the second one.
    void findPassages(int furtherN = kFurtherN, int followingN = INT_MAX);
    /// What the frames of the window cost beyond the best sounds when the slot's sound fills it.
    ModelScore costOfStay(int slot) const {
        const int n = anyPassages_.size();
        if (static_cast<unsigned>(slot) >= static_cast<unsigned>(n)) return ModelScore(0);
        const int frameN = std::min(lookAheadN_, passagePlaceN_);
        return ModelScore::fromRaw(passageScratch_[frameN * n + slot]);
    }
    /// What these frames cost beyond the best sounds when they begin in the slot's sound and go on
    /// in one of the followers, which are bits by slot.
    ModelScore costOfPassage(int slot, std::uint64_t followers) const {
        if (static_cast<unsigned>(slot) >= static_cast<unsigned>(anyPassages_.size())) {
            return ModelScore(0);
        }
        if (anyPassages_[slot] == kNotFound) findPassagesFrom(slot);
        return followers == kAnySlot ? ModelScore::fromRaw(anyPassages_[slot])
                                     : costOfPassageToSome(slot, followers);
    }

    String toString() const override { return "<FastMatch/>"; }
    void write(ObjectOutputStream* out) const;
    void saveWithoutModelers(ObjectOutputStream* out) const;

private:
    static constexpr int kVersion = 1;

    static constexpr int kMaxWindow = 1 << 20;

    void setLookAheadN(int n);
    int furtherModelOf(int model) const;
    /// Few sounds matter in most frames.
    void findPassagesFrom(int slot) const;
    ModelScore costOfPassageToSome(int slot, std::uint64_t followers) const;
    const ModelScore* knownScores(int t) const {
        return t > lastFrame_ || hasFurtherModels_ ? expected_[t % expected_.rows()]
                                                   : window_[t % lookAheadN_];
    }

    Array<int> modelToSlot_;  // The number of small models where there is none.
    Array<int> slotModels_;
    Array<ModelScore> slotScores_;
    int lookAheadN_ = 4;
    Array<ModelScore> lookAheadCosts_;
    Array<long long> windowSums_;
    SimpleMatrix<ModelScore> window_;  // Frame t in row t mod lookAheadN.
    Array<ModelScore> levels_;         // Likewise.
    int lastFrame_ = INDEXNULL;
    Array<int> furtherModels_;  // By slot.
    bool hasFurtherModels_ = false;
    SimpleMatrix<ModelScore> expected_;  // By frame modulo the rows, in these.
    int firstExpected_ = INDEXNULL;
    int lastExpected_ = INDEXNULL;
    static constexpr int kNotFound = -1;  // Costs are at least 0.
    mutable Array<int> passages_;         // By slot and follower.
    mutable Array<int> anyPassages_;      // By slot the lowest of these, or not found yet.
    Array<int> passageScratch_;
    Array<int> passageRest_;
    int passagePlaceN_ = 0;
    bool normalizeCosts_ = true;
    Ref<ModelerFeature> detailedModeler_;
    Ref<ModelerFeature> fastMatchModeler_;
};

}  // namespace QEL
