#pragma once

#include "decoder/TrellisHmm.h"
#include "decoder/WordEndPaths.h"

namespace QEL {

/// Collects the models that the paths of a frame need, each once. Most models are needed by many
/// paths, and asking the score cache each time would take longer.
class WantedModels {
public:
    using Wanted = TrellisHmm::Wanted;

    /// Begins a new collection, for `modelN` models and `itemN` items of the multiplexer.
    void start(int modelN, int itemN, Wanted wanted) {
        wanted_ = wanted;
        models_.resize(modelN);
        models_.clearAll();
        // Clear only the items that were used: these are few of thousands.
        for (int item : listedItems_) listedStates_[item] = 0;
        listedItems_.resize(0);
        listedStates_.resize_(itemN, 0);
    }
    const BitSet& getModels() const { return models_; }
    /// Whether the models are also enough for the next frame, if no path enters or leaves a sound
    /// in between.
    bool serveNextFrame() const { return wanted_ != Wanted::Reached; }

    /// Adds the models that a row needs. Returns whether all models of the HMM are there now, so
    /// that its other rows add none.
    bool add(const TrellisHmm& hmm, const TrellisToken* row) {
        return hmm.markModels(models_, row, wanted_);
    }
    /// Adds the models for a wildcard, whose paths have HMMs of their own.
    void add(const WordEndPaths& paths, const TrellisToken* tokens) {
        paths.markModels(models_, tokens, wanted_);
    }
    /// Adds the models for a search through the last sound of a word. `item` is its item of the
    /// multiplexer. Most words share it with others, and most of their paths have reached all
    /// states, so that there is often nothing to add.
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
    // For each item the states whose models are there.
    Array<WordEndPaths::OpenStates> listedStates_;
    Array<int> listedItems_;  // The items that have such states.
};

}  // namespace QEL
