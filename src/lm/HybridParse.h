#pragma once

#include <functional>

#include "grammar/FsmGrammarSetBase.h"

namespace QEL {

/// What the state after a word says about where the word came from.
struct HybridStep {
    unsigned int newestWord;  ///< `VOCABINDEXNULL` in an outer grammar.
    bool hasSameWords;        ///< As the state before.
    unsigned long long grammarState;
    unsigned long long outerGrammarState;
};

/// The steps of an utterance and its words, one for each.
struct HybridPath {
    Array<HybridStep> steps;
    Array<String> words;
};

/// Finds the parse of a path through a hybrid machine.
class HybridParse {
public:
    /// A piece of dictated text within an outer grammar, seen from there.
    struct OuterPiece {
        unsigned long long grammarTarget;  ///< Where the grammar goes on.
        String token;                      ///< Stands for the text.
    };
    using FindPiece = std::function<OuterPiece(unsigned long long outerState)>;

    /// Without a grammar machine all words are dictated.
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
    /// Where the outer grammars stand after the path.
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
