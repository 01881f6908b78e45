#pragma once

#include "decoder/TrellisHmm.h"
#include "decoder/WordEndPaths.h"

namespace QEL {

/// Collects the models that paths need in a frame. Most are needed by many: to ask the score cache
/// each time whether it knows of one would take longer.
class WantedModels {
public:
    using Wanted = TrellisHmm::Wanted;

    /// Begins anew, for so many models and items of the multiplexer.
    void start(int modelN, int itemN, Wanted wanted) {
        wanted_ = wanted;
        models_.resize(modelN);
        models_.clearAll();
        // There are thousands, of which few are in use.
        for (int item : listedItems_) listedStates_[item] = 0;
        listedItems_.resize(0);
        listedStates_.resize_(itemN, 0);
    }
    const BitSet& getModels() const { return models_; }
    /// Whether the next frame needs no others, as long as no path enters or leaves a sound.
    bool serveNextFrame() const { return wanted_ != Wanted::Reached; }

    /// Returns whether all models of the HMM are there, so that its other rows add none.
    bool add(const TrellisHmm& hmm, const TrellisToken* row) {
        return hmm.markModels(models_, row, wanted_);
    }
    /// Of a wildcard, whose paths have HMMs of their own.
    void add(const WordEndPaths& paths, const TrellisToken* tokens) {
        paths.markModels(models_, tokens, wanted_);
    }
    /// Of a search through the last sound of a word, with its item of the multiplexer. Most words
    /// end like others, and most of their paths have reached all states.
    template <class Search>
    void add(const WordEndPaths& paths, const TrellisToken* tokens, const Search& search,
             int item) {
        WordEndPaths::OpenStates& listed = listedStates_[item];
        const WordEndPaths::OpenStates open = search.open;
        if ((open & ~listed) == 0) return;
        if (!search.areAllReached) {
            paths.markModels(models_, tokens, wanted_, open);
            return;
        }
        paths.markOpenModels(models_, open == WordEndPaths::kAllOpen ? open : open & ~listed);
        if (listed == 0) listedItems_.pushBack(item);
        listed |= open;
    }

private:
    Wanted wanted_ = Wanted::Reached;
    BitSet models_;
    Array<WordEndPaths::OpenStates> listedStates_;  // By item those whose models are there.
    Array<int> listedItems_;                        // Those that have some.
};

}  // namespace QEL
