#pragma once

#include <array>

#include "lm/HybridStateMapper.h"
#include "lm/NgramState.h"

namespace QEL {

/// Where a hybrid machine stands: the last words, and its place in the grammars inside and around
/// them.
template <int N>
struct HybridPosition {
    /// Stands for no state of a grammar.
    static constexpr unsigned long long kNoGrammar = 0x7FFFFFFF;

    /// The oldest comes first. `VOCABINDEXNULL` stands for no word.
    std::array<unsigned int, N> words;
    unsigned long long grammarState = kNoGrammar;
    unsigned long long outerGrammarState = kNoGrammar;

    unsigned int newestWord() const { return words[N - 1]; }
    void addWord(unsigned int word) {
        for (int i = 1; i < N; ++i) words[i - 1] = words[i];
        words[N - 1] = word;
    }
    void clearWords() { words.fill(VOCABINDEXNULL); }
    bool operator==(const HybridPosition&) const = default;
};

/// How many bits each part of a state's number has. The words are in the lowest bits.
struct HybridBits {
    int word;
    int grammar;
    int outer;         ///< 0 for machines without outer grammars.
    bool hasNoState;   ///< Whether the grammar's machine may be in no state at all.
    bool countsWords;  ///< Whether all words are replaced by a single number of 32 bits.
};

/// A position that can be packed into a state's number. A part whose bits are all set stands for
/// nothing.
template <int N, HybridBits kFieldBits>
struct HybridState : HybridPosition<N> {
    static constexpr int kWordCount = N;
    static constexpr HybridBits kBits = kFieldBits;
    using NgramState = std::conditional_t<N == 2, TrigramState, FourGramState>;

    /// Throws when something doesn't fit. The mapper has the words of states that have no room for
    /// them.
    unsigned long long pack(HybridStateMapper& mapper) const;
    static HybridState unpack(unsigned long long id, const HybridStateMapper& mapper);
    String toString(const Vocab* vocab) const;
};

using FsmHybridState = HybridState<2, HybridBits{21, 22, 0, true, false}>;
using FsmHybridState3o = HybridState<2, HybridBits{16, 18, 14, false, false}>;
using FsmHybridState4 = HybridState<3, HybridBits{16, 16, 0, false, false}>;
using FsmHybridState4o = HybridState<3, HybridBits{21, 16, 16, false, true}>;

extern template struct HybridState<2, HybridBits{21, 22, 0, true, false}>;
extern template struct HybridState<2, HybridBits{16, 18, 14, false, false}>;
extern template struct HybridState<3, HybridBits{16, 16, 0, false, false}>;
extern template struct HybridState<3, HybridBits{21, 16, 16, false, true}>;

}  // namespace QEL
