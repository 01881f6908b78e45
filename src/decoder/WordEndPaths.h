#pragma once

#include <bit>
#include <climits>

#include "decoder/TrellisHmm.h"
#include "hmm/HmmMultiplexerItem.h"
#include "hmm/HmmSet.h"
#include "hmm/Topo.h"

namespace QEL {

/// The last sound of a word, whose HMM hangs on the word behind: there is a path for each kind of
/// neighbour. HMMs that begin with the same models are the same up to there, so their paths share
/// these tokens.
///
/// The tokens of a search through the sound are an array: first those of the states, in which paths
/// may begin together, then those that leave it, by path.
class WordEndPaths : public RefObject {
public:
    struct Scores {
        ModelScore best = WORSTSCORE;
        ModelScore exit = WORSTSCORE;
    };
    /// A token with the costs of the frame in a state.
    using Scratch = Array<TrellisToken>;
    /// A bit for each state that an open path goes through, or all bits.
    using OpenStates = std::uint64_t;
    static constexpr OpenStates kAllOpen = ~OpenStates{0};

    /// With a path for each of the item's HMMs.
    WordEndPaths(const HmmMultiplexerItem& item, const HmmSet& set);
    /// All paths have the same HMM.
    WordEndPaths(const HmmMultiplexerItem& item, const Hmm& hmm);

    int getPathN() const { return pathN_; }
    int getStateN() const { return stateN_; }
    int getTokenN() const { return states_.size() + pathN_; }
    /// Of them those of states.
    int getStateTokenN() const { return states_.size(); }
    const TrellisToken* exitsOf(const TrellisToken* tokens) const {
        return tokens + states_.size();
    }
    /// The tokens of one path, as its HMM has them.
    void copyPath(const TrellisToken* tokens, int path, TrellisToken* row) const;

    /// Starts all paths, or those with a mark, whose states it returns. The others stay closed.
    void enter(TrellisToken* tokens, TrellisToken entered) const;
    OpenStates enter(TrellisToken* tokens, TrellisToken entered, const Array<bool>& marks) const;
    /// Enters where the token is better than the one there. Closed paths stay closed.
    void improve(TrellisToken* tokens, TrellisToken entered, bool revives) const;
    using Wanted = TrellisHmm::Wanted;
    /// Marks the models of states that were reached, and more on open paths.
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
    /// Goes on by a frame. The path that only an unknown neighbour takes counts when no other is
    /// open. `areAllReached` goes from frame to frame, at first as false: whether all open states
    /// are, so that the next frame is quick.
    Scores evaluate(const ScoreCache& cache, TrellisToken* tokens, bool& areAllReached,
                    Scratch& scratch, OpenStates open = kAllOpen) const;

private:
    struct State {
        int before;  // None for the first one.
        int model;
    };
    /// Models of one word of a `BitSet`.
    struct ModelBits {
        int word;
        std::uint32_t bits;
    };
    /// An unreachable token of a path that can't be taken.
    static constexpr std::uint32_t kClosed = 0xFFFFFFFF;
    /// What the scratch has for a state that was not reached before the frame.
    static constexpr ModelScore kUnreached = ModelScore::fromRaw(INT_MAX);

    void build(const Array<const Hmm*>& hmms, int unknown);
    int lastStateOf(int path) const { return states_.size() - pathN_ + path; }
    /// Those from one state up to another.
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
    int unknownPath_;    // Or -1. Shares no states.
    int firstN_ = 0;     // The first states that paths share.
    int sharedN_ = 0;    // All states before those of the unknown path and the last ones.
    int lastInner_ = 0;  // Where those begin from which the last ones are reached.
    Array<int> firsts_;
    Array<State> states_;  // Each behind the one before it. The last ones of all paths are last.
    Array<ModelBits> models_;
    // Of a kind whose paths can share states; else null, and each path has its own.
    const TopoFwd* topo_ = nullptr;
    Array<const Hmm*> hmms_;
};

}  // namespace QEL
