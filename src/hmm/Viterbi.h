#pragma once

#include "base/Array.h"
#include "base/Ref.h"
#include "hmm/HmmSet.h"
#include "hmm/TrellisToken.h"

namespace QEL {

class HmmDict;
class Label;
class ScoreCache;

/// One HMM of an aligner, with a column of tokens for each frame in which it was active. A column
/// has a token for each state and one for leaving the HMM. The next column begins in its place.
struct ViterbiTrellis {
    unsigned short unit = InstIndexNULL;
    Ref<Hmm> hmm;
    int hmmIndex = INDEXNULL;
    unsigned short stateN = 0;
    /// The frame in which the HMM was last active. It is active when that is the aligner's frame.
    int frame = INDEXNULL;
    ModelScore bestScore = WORSTSCORE;
    Array<TrellisToken> tokens;
    Array<int> frames;  ///< The frame of each column.
};

/// Finds the frames of each state when it is known which HMMs were spoken in which frames:
///
///     for (int t = first; t <= last; ++t) viterbi.process(t, cache);
///     viterbi.backtrace(last, label);
class Viterbi : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/Viterbi", RefObject)

public:
    Viterbi(const Array<int>& hmms, HmmSet* hmmSet, int startFrame);
    Viterbi(const Array<unsigned short>& units, const Array<int>& hmms, HmmSet* hmmSet,
            int startFrame);
    /// Aligns a word between two units.
    Viterbi(unsigned short left, int entry, unsigned short right, HmmDict* dict, int startFrame);
    /// Aligns a word between two others, which may be `INDEXNULL`.
    Viterbi(int left, int entry, int right, HmmDict* dict, int startFrame);

    /// Takes the next frame, which the cache must have.
    void process(int frame, ScoreCache* cache);
    void process(int frame, FeatureFrame* feature, ScoreCache* cache);
    /// The cost of the best path that ends in the frame.
    ModelScore score(int frame) const;
    /// Writes units, HMMs and states of the best path into the label, each at its first frame.
    /// Writes nothing and returns `WORSTSCORE` when no path ends in the frame.
    ModelScore backtrace(int frame, Label* label) const;

    // The steps of a frame.
    void registerModels(ScoreCache* cache);
    ModelScore evaluate(ScoreCache* cache);
    void propagate(ScoreCache* cache);
    void nextFrame();

    int size() const { return trellises_.size(); }
    Array<ViterbiTrellis>& getTrellisArray() { return trellises_; }
    const Ref<HmmSet>& getHmmSet() const { return hmmSet_; }

    /// HMMs whose cost is above the best one's by more than this are given up.
    ModelScore beam = ModelScore(100);

private:
    /// Starts a search through a row of HMMs. `units` has the unit of each.
    void init(const Array<unsigned short>& units, const Array<int>& hmms, int startFrame);
    bool isActive(const ViterbiTrellis& trellis) const { return trellis.frame == frame_; }
    /// The tokens of an HMM in the current frame.
    TrellisToken* columnOf(ViterbiTrellis& trellis) const;

    Ref<HmmSet> hmmSet_;
    int frame_ = 0;
    ModelScore bestScore_{0};
    // The raw cost from which on HMMs are given up. A sum of two scores, each up to `WORSTSCORE`.
    long long threshold_ = 0;
    Array<ViterbiTrellis> trellises_;
};

}  // namespace QEL
