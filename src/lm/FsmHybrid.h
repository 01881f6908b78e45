#pragma once

#include "lm/FsmHybridTemplate.h"

namespace QEL {

/// The common part of the hybrid machines: their stored form, and texts for debugging.
template <class Self, class State>
class FsmHybridVariant : public FsmHybridBase {
public:
    explicit FsmHybridVariant(LanguageModel* lm);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization() { registerReader<Self>(); }

    int getOrderN() const override { return State::kWordCount + 1; }
    void write(ObjectOutputStream* out) const override;
    /// Parses a path whose states are given as texts. Each has the last words, the grammar's state
    /// and, where there is one, the outer grammar's state, which may be "null".
    Ref<IRuleParse> getRuleParseDebug(const Array<String>& states,
                                      const Array<String>& words) const;

protected:
    State parseState(const String& text) const;
};

/// A hybrid machine that remembers two words. Grammars may stand inside dictated text.
class FsmHybrid : public FsmHybridVariant<FsmHybrid, FsmHybridState> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/FsmHybrid", FsmHybridBase)

public:
    using FsmHybridVariant::FsmHybridVariant;
};

/// Remembers fewer words, but also allows dictated text inside grammars.
class FsmHybrid3o : public FsmHybridVariant<FsmHybrid3o, FsmHybridState3o> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/FsmHybrid3o", FsmHybridBase)

public:
    using FsmHybridVariant::FsmHybridVariant;
};

/// Like `FsmHybrid`, but remembers three words.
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
    /// Reads a state from a text and returns it as text again.
    String testState(String text) const;
};

extern template class FsmHybridVariant<FsmHybrid, FsmHybridState>;
extern template class FsmHybridVariant<FsmHybrid3o, FsmHybridState3o>;
extern template class FsmHybridVariant<FsmHybrid4, FsmHybridState4>;
extern template class FsmHybridVariant<FsmHybrid4o, FsmHybridState4o>;

}  // namespace QEL
