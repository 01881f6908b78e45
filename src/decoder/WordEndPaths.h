#pragma once

#include <bit>
#include <climits>

#include "decoder/TrellisHmm.h"
#include "hmm/HmmMultiplexerItem.h"
#include "hmm/HmmSet.h"
#include "hmm/Topo.h"

namespace QEL {

/// The last sound of a word. Its HMM depends on the next word, so there is a path for each class of
/// next sounds. HMMs whose first models are the same share the tokens of these states.
///
/// The tokens of a search through the sound are an array: first one for each state, then for each
/// path the token that leaves the sound.
class WordEndPaths : public RefObject {
public:
    struct Scores {
        ModelScore best = WORSTSCORE;
        ModelScore exit = WORSTSCORE;
    };
    /// Working memory for `evaluate`: each state's token with the costs of the frame.
    using Scratch = Array<TrellisToken>;
    /// A set of states as bits: those that open paths go through. `kAllOpen` when all paths are
    /// open.
    using OpenStates = std::uint64_t;
    static constexpr OpenStates kAllOpen = ~OpenStates{0};

    /// Makes a path for each HMM of the item.
    WordEndPaths(const HmmMultiplexerItem& item, const HmmSet& set);
    /// Gives all paths of the item the same HMM.
    WordEndPaths(const HmmMultiplexerItem& item, const Hmm& hmm);

    int getPathN() const { return pathN_; }
    int getStateN() const { return stateN_; }
    int getTokenN() const { return states_.size() + pathN_; }
    /// How many of the tokens belong to states.
    int getStateTokenN() const { return states_.size(); }
    const TrellisToken* exitsOf(const TrellisToken* tokens) const {
        return tokens + states_.size();
    }
    /// Copies the tokens of one path into a row, as its HMM has them.
    void copyPath(const TrellisToken* tokens, int path, TrellisToken* row) const;

    /// Lets a path of the search enter all paths of the sound. With `marks`, it only opens the
    /// marked ones and returns their states; the others stay closed.
    void enter(TrellisToken* tokens, TrellisToken entered) const;
    OpenStates enter(TrellisToken* tokens, TrellisToken entered, const Array<bool>& marks) const;
    /// Lets a path enter where it is better than the one there. Closed paths stay closed.
    void improve(TrellisToken* tokens, TrellisToken entered, bool revives) const;
    using Wanted = TrellisHmm::Wanted;
    /// Marks the models of the states that were reached, and those that `wanted` asks for on open
    /// paths.
    void markModels(BitSet& marked, const TrellisToken* tokens, Wanted wanted,
                    OpenStates open = kAllOpen) const;
    /// Marks the models of all states on open paths.
    void markOpenModels(BitSet& marked, OpenStates open) const {
        if (open == kAllOpen) {
            std::uint32_t* const words = marked.words().data();
            for (const ModelBits& models : models_) words[models.word] |= models.bits;
        } else {
            forEachOpen(open, 0, states_.size(), [&](int s) { marked.set(states_[s].model); });
        }
    }
    /// Takes the tokens through a frame. The path for an unknown neighbour only counts when no
    /// other one is open. `areAllReached` is kept from frame to frame, and false at first. It
    /// becomes true when all open states are reached; from then on frames take less time.
    Scores evaluate(const ScoreCache& cache, TrellisToken* tokens, bool& areAllReached,
                    Scratch& scratch, OpenStates open = kAllOpen) const;

private:
    struct State {
        int before;  // The state before it; none for the first one.
        int model;
    };
    /// Bits for one word (of 32 bits) of a `BitSet` of models.
    struct ModelBits {
        int word;
        std::uint32_t bits;
    };
    /// Marks the token of a path that is closed.
    static constexpr std::uint32_t kClosed = 0xFFFFFFFF;
    /// The score in the working memory of a state that wasn't reached before the frame.
    static constexpr ModelScore kUnreached = ModelScore::fromRaw(INT_MAX);

    void build(const Array<const Hmm*>& hmms, int unknown);
    int lastStateOf(int path) const { return states_.size() - pathN_ + path; }
    /// Calls f(state) for the open states from `first` to `end`.
    template <class F>
    void forEachOpen(OpenStates open, int first, int end, F f) const {
        if (open == kAllOpen) {
            for (int s = first; s < end; ++s) f(s);
            return;
        }
        if (first >= end) return;
        open = (open >> first << first) & kAllOpen >> (64 - end);
        for (; open != 0; open &= open - 1) f(std::countr_zero(open));
    }
    template <class F>
    void forEachState(int path, F f) const {
        for (int s = lastStateOf(path); s != INDEXNULL; s = states_[s].before) f(s);
    }
    Scores evaluateReached(const ModelScore* costs, TrellisToken* tokens, bool& areAllReached,
                           TrellisToken* spoken, OpenStates open) const;
    Scores evaluateOpen(const ModelScore* costs, TrellisToken* tokens, bool& areAllReached,
                        TrellisToken* spoken, OpenStates open) const;
    Scores evaluatePaths(const ScoreCache& cache, TrellisToken* tokens, Scratch& row) const;

    int pathN_ = 0;
    int stateN_ = 0;
    int unknownPath_;    // The path for an unknown neighbour, or -1. It shares no states.
    int firstN_ = 0;     // How many of the shared states are first ones.
    int sharedN_ = 0;    // How many states come before those of the unknown path and the last ones.
    int lastInner_ = 0;  // The first of the states that lead to last ones.
    Array<int> firsts_;
    // Each state comes after the one before it in time. The last states of all paths are at the
    // end.
    Array<State> states_;
    Array<ModelBits> models_;
    // The topology, if paths can share states; else null, and each path has its own states.
    const TopoFwd* topo_ = nullptr;
    Array<const Hmm*> hmms_;
};

}  // namespace QEL
