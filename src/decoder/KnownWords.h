#pragma once

#include "decoder/StateHash.h"
#include "fsm/Fsm.h"

namespace QEL {

/// Sums up the arcs that a word has in a state.
struct WordArcs {
    bool exists = false;
    ModelScore cost = WORSTSCORE;  ///< The cost of the cheapest arc.
    /// The state that the arc leads to; none when there are several arcs.
    unsigned long long target = FSMSTATENULL;
};

/// A cache of words and where they lead in a machine, since a search asks for the same ones in
/// frame after frame.
class KnownWords {
public:
    /// Clears the cache, since costs may have changed. `wordN` limits its size.
    void start(int wordN) {
        wordN_ = wordN;
        fsm_ = nullptr;
    }

    /// Takes another machine, and asks it whether its costs are fixed. They may be for one search
    /// and not for the next. If they aren't, nothing is cached.
    bool startWith(const Fsm& fsm);

    WordArcs find(const Fsm& fsm, unsigned long long state, unsigned int word) {
        if (fsm_.get() != &fsm) startWith(fsm);
        if (!hasFixedCosts_) return findIn(fsm, state, word);
        const int place = static_cast<int>(hashOfState(state, word) >> 16) & (words_.size() - 1);
        Word& known = words_[place];
        if (known.state != state || known.word != word) {
            known = {state, word, findIn(fsm, state, word)};
        }
        return known.arcs;
    }

private:
    struct Word {
        unsigned long long state = FSMSTATENULL;
        unsigned int word = VOCABINDEXNULL;
        WordArcs arcs;
    };

    static WordArcs findIn(const Fsm& fsm, unsigned long long state, unsigned int word);

    int wordN_ = 0;
    Array<Word> words_;  // Indexed by a hash of state and word. The size is a power of two.
    Ref<const Fsm> fsm_;
    bool hasFixedCosts_ = false;
};

}  // namespace QEL
