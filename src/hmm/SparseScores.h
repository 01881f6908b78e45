#pragma once

#include "base/BitSet.h"
#include "modeler/Modeler.h"

namespace QEL {

/// Scores all models in every second frame, but in those between only the models that fit a
/// neighbour. The others get costs between those of the neighbours, whoever asks for them and when.
class SparseScores {
public:
    static constexpr int kStep = 2;  // With 3, a twentieth more words are misheard.

    /// For models below a number.
    SparseScores(ModelerFeature* modeler, int modelN);

    void clear();
    /// Takes a frame that is scored, the next one that is, and those between. A frame's level is
    /// about what it costs in a sound that fits.
    void begin(int t, const Array<Ref<FeatureFrame>>& frames, const Array<ModelScore>& levels);
    /// Whether it has costs for the frame.
    bool covers(int t) const { return t >= firstX_ && t < firstX_ + kStep; }
    /// Gives a set of models costs in all these frames. It has a bit for the wildcard, too. A list
    /// of the same models, but for the wildcard, saves time.
    void score(const BitSet& models, const Array<int>* listed, unsigned short* nearestGauss);
    /// By model, with room for the wildcard's. Callers may write the costs of models that were not
    /// scored here.
    ModelScore* getCosts(int t) const { return costs_[t - firstX_]; }
    const Ref<ModelerFeature::PreparedFeature>& getPreparedFrame(int t) const {
        return frames_[t - firstX_];
    }

private:
    static void forgetModels(BitSet& known);

    Ref<ModelerFeature> modeler_;
    int firstX_;
    Array<Ref<ModelerFeature::PreparedFeature>> frames_;
    Array<ModelScore> levels_;
    Array<ModelScore> rows_[kStep + 1];
    Array<ModelScore*> costs_;  // By frame and model.
    BitSet inFirst_;            // The models with a cost in the first frame,
    BitSet inAll_;              // and in all frames.
    bool isNew_ = true;         // No model has costs in all frames.
    // Those that lack costs.
    Array<int> newInFirst_;
    Array<int> newInAll_;
};

}  // namespace QEL
