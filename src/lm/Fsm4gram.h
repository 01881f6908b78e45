/*
 * Declares a language model machine whose state is made of three words, while FsmNgramTemplate
 * does most of the work.
 */
#pragma once

#include "lm/FsmNgram.h"

namespace QEL {

class Fsm4gram : public FsmNgramTemplate<FourGramState> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/Fsm4gram", FsmNgram)

public:
    /// Throws for a vocabulary with more words than fit into a state.
    explicit Fsm4gram(LanguageModel* lm);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization() { registerReader<Fsm4gram>(); }

    using FsmNgramTemplate::setInitialState;
    // Needs the using declaration above, as this overload would otherwise hide the inherited ones.
    void setInitialState(unsigned int oldest, unsigned int middle, unsigned int newest) {
        setInitialWords(FourGramState(oldest, middle, newest));
    }
    void write(ObjectOutputStream* out) const override;

private:
    static constexpr int kVersion = 1;
};

}  // namespace QEL
