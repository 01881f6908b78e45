#pragma once

#include <functional>

#include "grammar/FsmGrammarSetBase.h"

namespace QEL {

/// The part of a state that tells where the word before it came from.
struct HybridStep {
    unsigned int newestWord;  ///< `VOCABINDEXNULL` in an outer grammar.
    bool hasSameWords;        ///< Whether the state before has the same words.
    unsigned long long grammarState;
    unsigned long long outerGrammarState;
};

/// A path through a hybrid machine: the words of an utterance, and a step for each.
struct HybridPath {
    Array<HybridStep> steps;
    Array<String> words;
};

/// Finds the parse of a path through a hybrid machine.
class HybridParse {
public:
    /// A piece of dictated text inside an outer grammar, as the grammar sees it.
    struct OuterPiece {
        unsigned long long grammarTarget;  ///< The state in which the grammar goes on.
        String token;                      ///< The grammar's token that stands for the text.
    };
    using FindPiece = std::function<OuterPiece(unsigned long long outerState)>;

    /// Without a grammar machine, all words count as dictated.
    HybridParse(const Vocab* vocab, const FsmGrammarSetBase* grammarFsm,
                const IndexSet<unsigned int, unsigned int>* ruleTokens)
        : vocab_(vocab), grammarFsm_(grammarFsm), ruleTokens_(ruleTokens) {}

    /// The parse of dictated text: the words, and the parses of the embedded rules among them.
    Ref<IRuleParse> parseText(const HybridPath& path) const {
        return parseText(path, 0, path.words.size());
    }
    /// The parse by the outer grammars, with the parse of each piece of dictated text in its place.
    Ref<IRuleParse> parseOuter(const HybridPath& path, unsigned long long start,
                               const FsmGrammarSetBase& outerFsm, const FindPiece& findPiece) const;
    /// The state of the outer grammars at the end of a path.
    static unsigned long long findOuterState(const HybridPath& path, const FindPiece& findPiece);

private:
    Ref<IRuleParse> parseText(const HybridPath& path, int first, int end) const;
    int findRunEnd(const HybridPath& path, int first, int end) const;
    bool hasArc(unsigned long long from, const String& word, unsigned long long to) const;

    const Vocab* vocab_;
    const FsmGrammarSetBase* grammarFsm_;
    const IndexSet<unsigned int, unsigned int>* ruleTokens_;
};

}  // namespace QEL
