/*
 * Converts positions of hybrid machines to state numbers of 64 bits and back. One kind of layout
 * holds the words themselves in the lowest bits, then the inner grammar's state, then the outer
 * one's. The other puts a number from the mapper at the top in place of the words, so such a state
 * can only be unpacked with the mapper that packed it. Helpers reserve the highest values of a
 * field for missing parts, and both directions must agree on these.
 */
#include "lm/HybridState.h"

#include "base/Exception.h"
#include "fsm/Fsm.h"

namespace QEL {

namespace {

constexpr unsigned long long ones(int bits) { return (1ULL << bits) - 1; }

/// Stands in the mapper for a state without any words.
constexpr unsigned long long kNoWords = ~0ULL;

// "No word" becomes a field full of ones, which is 65535 with 16 bits. A number too wide for the
// field throws, since its upper bits would run into the next field.
unsigned long long packWord(unsigned int word, int bits) {
    if (word == VOCABINDEXNULL) return ones(bits);
    if (word > ones(bits)) {
        QEL_THROW(IllegalArgumentException,
                  bits == 16
                      ? "Vocab index exceeds 16bit range, needs to be within 16bit range for "
                        "FsmHybrid"
                      : "Vocab index exceeds bit range, needs to be within bit range for "
                        "FsmHybrid");
    }
    return word;
}

// Masks off everything above the field, so callers only have to shift it down.
unsigned int unpackWord(unsigned long long id, int bits) {
    const unsigned long long field = id & ones(bits);
    return field == ones(bits) ? VOCABINDEXNULL : static_cast<unsigned int>(field);
}

/// Packs a grammar's state. The highest values have a special meaning: no grammar and, where that
/// is possible, no state.
unsigned long long packGrammar(unsigned long long state, unsigned long long noGrammar, int bits,
                               bool hasNoState) {
    // The flag counts as 1 here. With 22 bits and the flag, 4194303 means no state, 4194302 no
    // grammar, and 4194301 is the highest real state. With 18 bits and no flag, 262143 means no
    // grammar.
    const unsigned long long nullMark = ones(bits) - hasNoState;
    // The marks are handled before the range test, since `kNoGrammar` itself is wider than these
    // fields and would throw.
    if (state == noGrammar) return nullMark;
    if (hasNoState && state == FSMSTATENULL) return ones(bits);
    if (state >= nullMark) {
        QEL_THROW(IllegalArgumentException,
                  "grammar state index exceeds bit range, needs to be within bit range for "
                  "FsmHybrid");
    }
    return state;
}

unsigned long long unpackGrammar(unsigned long long id, unsigned long long noGrammar, int bits,
                                 bool hasNoState) {
    const unsigned long long field = id & ones(bits);
    if (field == ones(bits) - hasNoState) return noGrammar;
    return hasNoState && field == ones(bits) ? FSMSTATENULL : field;
}

String grammarText(unsigned long long state, unsigned long long noGrammar) {
    return state == noGrammar ? String("null") : String::valueOf(static_cast<long long>(state));
}

}  // namespace

template <int N, HybridBits kFieldBits>
unsigned long long HybridState<N, kFieldBits>::pack(HybridStateMapper& mapper) const {
    constexpr auto none = HybridPosition<N>::kNoGrammar;
    const unsigned long long grammar =
        packGrammar(this->grammarState, none, kBits.grammar, kBits.hasNoState);
    const unsigned long long outer =
        kBits.outer == 0 ? 0 : packGrammar(this->outerGrammarState, none, kBits.outer, false);
    if constexpr (kBits.countsWords) {
        const FourGramState history(this->words[0], this->words[1], this->words[2]);
        // The empty history is compared after a trip through `FourGramState`, so that both sides
        // have the form which `id()` gives. It is then stored under the one key `kNoWords`.
        const bool hasWords = history.id() != FourGramState(kNoWords).id();
        const unsigned long long number = mapper.put(hasWords ? history.id() : kNoWords);
        // Number 5 with grammar state 7 and outer state 9 becomes 5 << 32 | 7 << 16 | 9.
        return number << (kBits.grammar + kBits.outer) | grammar << kBits.outer | outer;
    } else {
        unsigned long long id = 0;
        for (int i = 0; i < N; ++i) {
            // The oldest word lands lowest. With 16 bits, words 5 and 9 give 5 | 9 << 16, and the
            // grammar's state starts at bit 32.
            id |= packWord(this->words[i], kBits.word) << (i * kBits.word);
        }
        constexpr int wordBits = N * kBits.word;
        id |= grammar << wordBits;
        // Without outer grammars the other fields already fill 64 bits, and a shift by 64 would be
        // undefined.
        if constexpr (kBits.outer != 0) id |= outer << (wordBits + kBits.grammar);
        return id;
    }
}

template <int N, HybridBits kFieldBits>
HybridState<N, kFieldBits> HybridState<N, kFieldBits>::unpack(unsigned long long id,
                                                              const HybridStateMapper& mapper) {
    constexpr auto none = HybridPosition<N>::kNoGrammar;
    HybridState state;
    if constexpr (kBits.countsWords) {
        const auto number = static_cast<unsigned int>(id >> (kBits.grammar + kBits.outer));
        state.words = FourGramState(mapper.set().getKey(number)).words;
        state.grammarState = unpackGrammar(id >> kBits.outer, none, kBits.grammar, false);
        state.outerGrammarState = unpackGrammar(id, none, kBits.outer, false);
    } else {
        for (int i = 0; i < N; ++i) {
            state.words[i] = unpackWord(id >> (i * kBits.word), kBits.word);
        }
        constexpr int wordBits = N * kBits.word;
        state.grammarState = unpackGrammar(id >> wordBits, none, kBits.grammar, kBits.hasNoState);
        // Otherwise the outer state keeps its default, `kNoGrammar`, whatever it was before
        // packing.
        if constexpr (kBits.outer != 0) {
            state.outerGrammarState =
                unpackGrammar(id >> (wordBits + kBits.grammar), none, kBits.outer, false);
        }
    }
    return state;
}

// Each word is followed by "::", so the grammar's state comes last, or the outer one where the
// layout has it. A missing grammar shows as "null".
template <int N, HybridBits kFieldBits>
String HybridState<N, kFieldBits>::toString(const Vocab* vocab) const {
    constexpr auto none = HybridPosition<N>::kNoGrammar;
    String text("(");
    for (unsigned int word : this->words) text = text + vocab->toString(word) + "::";
    text = text + grammarText(this->grammarState, none);
    if constexpr (kBits.outer != 0) {
        text = text + "::" + grammarText(this->outerGrammarState, none);
    }
    return text + ")";
}

// These must match the `extern template` declarations in the header, which keep other files from
// generating the members themselves.
template struct HybridState<2, HybridBits{21, 22, 0, true, false}>;
template struct HybridState<2, HybridBits{16, 18, 14, false, false}>;
template struct HybridState<3, HybridBits{16, 16, 0, false, false}>;
template struct HybridState<3, HybridBits{21, 16, 16, false, true}>;

}  // namespace QEL
