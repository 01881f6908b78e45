#pragma once

#include "base/BitSet.h"
#include "modeler/Modeler.h"

namespace QEL {

/// Scores all models in every second frame, but in those between only the models that fit a
/// neighbour. The others get costs between those of the neighbours, whoever asks for them and when.
class SparseScores {
public:
    static constexpr int kStep = 2;  // With 3, a twentieth more words are misheard.

    /// Has room for the models from 0 to `modelN` - 1.
    SparseScores(ModelerFeature* modeler, int modelN);

    void clear();
    /// Takes `kStep` + 1 frames from frame t on. The first and the last are scored with all models,
    /// those between only with some. A frame's level is about what it costs in a sound that fits.
    void begin(int t, const Array<Ref<FeatureFrame>>& frames, const Array<ModelScore>& levels);
    /// Whether there are costs for the frame.
    bool covers(int t) const { return t >= firstX_ && t < firstX_ + kStep; }
    /// Gives these models costs in all frames that `begin` has taken. The set has a bit for the
    /// wildcard, too. `listed` holds the same models as a list, without the wildcard, which saves
    /// time.
    void score(const BitSet& models, const Array<int>& listed, unsigned short* nearestGauss);
    /// The costs of a frame by model, with room for the wildcard's. Callers may write the costs of
    /// models that were not scored here.
    ModelScore* getCosts(int t) const { return costs_[t - firstX_]; }

private:
    static void forgetModels(BitSet& known);

    Ref<ModelerFeature> modeler_;
    int firstX_;
    Array<Ref<ModelerFeature::PreparedFeature>> frames_;
    Array<ModelScore> levels_;
    Array<ModelScore> rows_[kStep + 1];
    Array<ModelScore*> costs_;  // By frame and model.
    BitSet inFirst_;            // The models with a cost in the first frame.
    BitSet inAll_;              // The models with a cost in all frames.
    bool isNew_ = true;         // Whether no model has costs in all frames yet.
    // Models to be scored now: in the first frame only, and in all frames.
    Array<int> newInFirst_;
    Array<int> newInAll_;
};

}  // namespace QEL
