#pragma once

#include "lm/FsmHybridTemplate.h"

namespace QEL {

/// What the hybrid machines share: the stored form, and texts for debugging.
template <class Self, class State>
class FsmHybridVariant : public FsmHybridBase {
public:
    explicit FsmHybridVariant(LanguageModel* lm);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization() { registerReader<Self>(); }

    int getOrderN() const override { return State::kWordCount + 1; }
    void write(ObjectOutputStream* out) const override;
    /// The parse of states that are given as texts: the last words, the grammar state and, where
    /// there is one, the outer one, which may be "null".
    Ref<IRuleParse> getRuleParseDebug(const Array<String>& states,
                                      const Array<String>& words) const;

protected:
    State parseState(const String& text) const;
};

/// Remembers two words. Grammars may stand inside dictated text.
class FsmHybrid : public FsmHybridVariant<FsmHybrid, FsmHybridState> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/FsmHybrid", FsmHybridBase)

public:
    using FsmHybridVariant::FsmHybridVariant;
};

/// The same with fewer words, and with dictated text inside grammars.
class FsmHybrid3o : public FsmHybridVariant<FsmHybrid3o, FsmHybridState3o> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/FsmHybrid3o", FsmHybridBase)

public:
    using FsmHybridVariant::FsmHybridVariant;
};

/// Remembers three words.
class FsmHybrid4 : public FsmHybridVariant<FsmHybrid4, FsmHybridState4> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/FsmHybrid4", FsmHybridBase)

public:
    using FsmHybridVariant::FsmHybridVariant;
};

/// Remembers three words and supports all grammars. Its states are numbered as they are met.
class FsmHybrid4o : public FsmHybridVariant<FsmHybrid4o, FsmHybridState4o> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/FsmHybrid4o", FsmHybridBase)

public:
    using FsmHybridVariant::FsmHybridVariant;

    unsigned long long getState(String text) const;
    /// The text of the state that a text stands for.
    String testState(String text) const;
};

extern template class FsmHybridVariant<FsmHybrid, FsmHybridState>;
extern template class FsmHybridVariant<FsmHybrid3o, FsmHybridState3o>;
extern template class FsmHybridVariant<FsmHybrid4, FsmHybridState4>;
extern template class FsmHybridVariant<FsmHybrid4o, FsmHybridState4o>;

}  // namespace QEL
