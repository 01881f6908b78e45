/*
 * Puts four kinds of hybrid machine, which differ in their state type, behind one template that
 * hands the work to impl. It stores and reads them, and turns states written as text into packed
 * numbers for debugging.
 */
#include "lm/FsmHybrid.h"

#include "base/ObjectOutputStream.h"
#include "base/Tokenizer.h"

namespace QEL {

namespace {

constexpr int kHybridVersion = 5;
constexpr const char* kNoWord = "VOCABINDEXNULL";

}  // namespace

template <class Self, class State>
FsmHybridVariant<Self, State>::FsmHybridVariant(LanguageModel* lm) : FsmHybridBase(lm) {
    impl = new FsmHybridTemplate<State>(lm);
}

// version, model, and what the machine behind has
template <class Self, class State>
void FsmHybridVariant<Self, State>::write(ObjectOutputStream* out) const {
    out->write(kHybridVersion);
    out->writeReference(getLm(), false);
    impl->writePartial(out);
}

template <class Self, class State>
Ref<RefObject> FsmHybridVariant<Self, State>::readAndConstruct(ObjectInputStream* in, Vocab* input,
                                                               Vocab*) {
    const int version = in->readInt();
    // Older versions are let through, and readPartial gets the number so that it can tell the
    // layouts apart.
    if (version < 1 || version > kHybridVersion) {
        throwUnexpectedSerializedVersion(Self::classInfo()->name, version);
    }
    Ref<LanguageModel> lm;
    readNonNull<LanguageModel, Vocab*, const Array<Ref<LanguageModel>>&>(in, lm, input, {});
    // The constructor makes impl, which has to exist before readPartial can fill it.
    const Ref<Self> fsm(new Self(lm.get()));
    fsm->impl->readPartial(in, version);
    return fsm;
}

// Expects the words first, then the grammar state and, for types that have one, the outer grammar
// state. With three words and an outer grammar, "a b c 7 null" gives the words a, b, c, grammar
// state 7 and no outer one. Further parts are ignored.
template <class Self, class State>
State FsmHybridVariant<Self, State>::parseState(const String& text) const {
    const Array<String> tokens = Tokenizer::constructStringArray(text);
    constexpr int kGrammarCount = State::kBits.outer == 0 ? 1 : 2;
    if (tokens.size() < State::kWordCount + kGrammarCount) {
        QEL_THROW(IllegalArgumentException, "FsmHybrid: a state has too few parts: " + text);
    }
    const auto parseGrammar = [](const String& token) -> unsigned long long {
        if (token == "null") return State::kNoGrammar;
        int number;
        token.getInteger(number);
        // "-1" is no state at all.
        return static_cast<unsigned long long>(static_cast<long long>(number));
    };
    State state;
    for (int i = 0; i < State::kWordCount; ++i) {
        state.words[i] =
            tokens[i] == kNoWord ? VOCABINDEXNULL : getInputVocab()->getIndex(tokens[i]);
    }
    state.grammarState = parseGrammar(tokens[State::kWordCount]);
    // This is a plain if, compiled for each State, so even types without an outer grammar need the
    // field outerGrammarState.
    if (kGrammarCount == 2) state.outerGrammarState = parseGrammar(tokens[State::kWordCount + 1]);
    return state;
}

template <class Self, class State>
Ref<IRuleParse> FsmHybridVariant<Self, State>::getRuleParseDebug(const Array<String>& states,
                                                                 const Array<String>& words) const {
    Array<unsigned long long> ids;
    for (const String& text : states) {
        ids.pushBack(parseState(text).pack(*getHybridStateMapper()));
    }
    return getRuleParse(ids, words);
}

// The member bodies stand only in this source file, so a new variant has to be added here, or it
// won't link.
template class FsmHybridVariant<FsmHybrid, FsmHybridState>;
template class FsmHybridVariant<FsmHybrid3o, FsmHybridState3o>;
template class FsmHybridVariant<FsmHybrid4, FsmHybridState4>;
template class FsmHybridVariant<FsmHybrid4o, FsmHybridState4o>;

unsigned long long FsmHybrid4o::getState(String text) const {
    return parseState(text).pack(*getHybridStateMapper());
}

// Packs a state and unpacks it again, so the text returned shows what survives the packed form.
// The parts come in the order that parseState reads.
String FsmHybrid4o::testState(String text) const {
    const auto state = FsmHybridState4o::unpack(getState(text), *getHybridStateMapper());
    const Ref<Vocab> vocab = getInputVocab();
    const auto grammarText = [](unsigned long long number) {
        return number == FsmHybridState4o::kNoGrammar
                   ? String("null")
                   : String::valueOf(static_cast<long long>(number));
    };
    String result;
    for (unsigned int word : state.words) result = result + vocab->toString(word) + " ";
    return result + grammarText(state.grammarState) + " " + grammarText(state.outerGrammarState);
}

}  // namespace QEL
