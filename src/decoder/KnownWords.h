#pragma once

#include "decoder/StateHash.h"
#include "fsm/Fsm.h"

namespace QEL {

/// The arcs of a word in a state, taken together.
struct WordArcs {
    bool exists = false;
    ModelScore cost = WORSTSCORE;              ///< The lowest.
    unsigned long long target = FSMSTATENULL;  ///< None when there are several.
};

/// Finds words in a machine, and remembers some: a search asks for the same ones in frame after
/// frame.
class KnownWords {
public:
    /// Forgets all, since costs may have changed. There are so many words at most.
    void start(int wordN) {
        wordN_ = wordN;
        fsm_ = nullptr;
    }

    /// Asks a machine whether its costs are fixed, which may change between two searches. There is
    /// nothing to remember where they aren't.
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
    Array<Word> words_;  // By a hash of state and word. A power of two.
    Ref<const Fsm> fsm_;
    bool hasFixedCosts_ = false;
};

}  // namespace QEL
