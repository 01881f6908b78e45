/*
 * Turns a path through a hybrid machine into a tree of rule parses. Dictated words become tokens
 * in a sequence, and a stretch of words that an embedded rule accounts for becomes that rule's own
 * parse. With outer grammars, the path is split into grammar words and pieces of dictated text; a
 * piece passes through the grammar as one token, which its parse replaces afterwards. Words and
 * steps run in parallel, and a step holds the state after its word.
 */
#include "lm/HybridParse.h"

#include "grammar/Rule.h"
#include "lm/HybridState.h"

namespace QEL {

namespace {

constexpr unsigned long long kNoGrammar = HybridPosition<2>::kNoGrammar;

/// Where the piece of dictated text ends that begins with this word.
int findPieceEnd(const HybridPath& path, int first) {
    // The word at `first` is taken as dictated without a test, so the result is at least `first +
    // 1` and the loops that jump to it always move on.
    int end = first + 1;
    while (end < path.words.size() && path.steps[end].newestWord != VOCABINDEXNULL) ++end;
    return end;
}

}  // namespace

bool HybridParse::hasArc(unsigned long long from, const String& word, unsigned long long to) const {
    const Ref<FsmArcIterator> arcs = grammarFsm_->arcs(from);
    if (!arcs) return false;
    const unsigned int label = grammarFsm_->getInputVocab()->getIndex(word);
    // Several arcs may carry the same word, so all of them are tried until one leads to the wanted
    // state.
    for (bool more = arcs->seekLabel(label); more; more = arcs->nextArc(true)) {
        if (arcs->next == to) return true;
    }
    return false;
}

// Finds where the words of an embedded rule end. As long as they go on, the dictated words of the
// state stay the same. But they also do when another rule begins right where this one could end, so
// then the grammar must have an arc for the next word.
int HybridParse::findRunEnd(const HybridPath& path, int first, int end) const {
    int next = first + 1;
    for (; next < end; ++next) {
        const HybridStep& step = path.steps[next];
        const unsigned long long from = path.steps[next - 1].grammarState;
        // Comes before the cost test, which would otherwise carry the run on over a word outside
        // the grammar.
        if (step.grammarState == kNoGrammar) break;
        // The rule can't end in the state before this word, so the word must belong to it and
        // needs no further test.
        if (grammarFsm_->cost(from) >= WORSTSCORE) continue;
        if (!step.hasSameWords || !hasArc(from, path.words[next], step.grammarState)) break;
    }
    return next;
}

Ref<IRuleParse> HybridParse::parseText(const HybridPath& path, int first, int end) const {
    Array<Ref<IRule>> items;
    const auto addTokens = [&](int from, int to) {
        for (int i = from; i < to; ++i) items.pushBack(new RuleToken(path.words[i]));
    };
    for (int i = first; i < end;) {
        const unsigned int ruleToken = path.steps[i].newestWord;
        // The machine is tested first, so `ruleTokens_` isn't touched without one.
        if (!grammarFsm_ || !ruleTokens_->contains(ruleToken)) {
            addTokens(i, i + 1);
            ++i;
            continue;
        }
        const int runEnd = findRunEnd(path, i, end);
        const String token = vocab_->getWord(ruleToken);
        Array<unsigned long long> states;
        Array<String> words;
        // There is one state more than words: the rule's start state, then the state after each
        // word. Its name is the token without its first and last character, so "<city>" gives
        // "city".
        states.pushBack(grammarFsm_->initialRuleStateX(token.substring(1, token.length() - 1)));
        for (int k = i; k < runEnd; ++k) {
            states.pushBack(path.steps[k].grammarState);
            words.pushBack(path.words[k]);
        }
        if (const Ref<IRuleParse> parse = grammarFsm_->getRuleParse(states, words)) {
            items.pushBack(parse);
        } else {
            // Without a parse, the words of the run stay in the result as plain tokens.
            addTokens(i, runEnd);
        }
        i = runEnd;
    }
    return new RuleParse(Ref<RuleName>(new RuleName("dictation")).get(),
                         Ref<RuleSequence>(new RuleSequence(std::move(items))).get());
}

Ref<IRuleParse> HybridParse::parseOuter(const HybridPath& path, unsigned long long start,
                                        const FsmGrammarSetBase& outerFsm,
                                        const FindPiece& findPiece) const {
    Array<unsigned long long> states{start};
    Array<String> words;
    Array<Ref<IRuleParse>> pieces;
    Array<String> tokens;
    for (int i = 0; i < path.words.size();) {
        const HybridStep& step = path.steps[i];
        if (step.newestWord == VOCABINDEXNULL) {
            states.pushBack(step.outerGrammarState);
            words.pushBack(path.words[i]);
            ++i;
            continue;
        }
        const OuterPiece piece = findPiece(step.outerGrammarState);
        const int end = findPieceEnd(path, i);
        const Ref<IRuleParse> parse = parseText(path, i, end);
        parse->setRuleName(Ref<RuleName>(new RuleName(piece.token)).get());
        pieces.pushBack(parse);
        tokens.pushBack(piece.token);
        // A whole piece adds one state and one word, however long it is. With one grammar word and
        // then three dictated ones, the grammar sees two words and three states.
        states.pushBack(piece.grammarTarget);
        words.pushBack(piece.token);
        i = end;
    }
    const Ref<IRuleParse> parse = outerFsm.getRuleParse(states, words);
    int next = 0;
    rewriteTokens(parse, ParseWalk::TokensOnly, [&](const Ref<IRule>& rule) -> Ref<IRule> {
        const auto* token = dynamicCast<RuleToken>(rule);
        // The grammar's own words are tokens too, so only one with the text of the next piece is
        // replaced. Pieces are used up in the order of the path.
        if (next == tokens.size() || !(token->text == tokens[next])) return rule;
        return pieces[next++];
    });
    return parse;
}

// Walks the path as `parseOuter` does but keeps only the last state. An empty path gives
// `FSMSTATENULL`.
unsigned long long HybridParse::findOuterState(const HybridPath& path, const FindPiece& findPiece) {
    unsigned long long state = FSMSTATENULL;
    for (int i = 0; i < path.words.size();) {
        const HybridStep& step = path.steps[i];
        const bool isText = step.newestWord != VOCABINDEXNULL;
        state = isText ? findPiece(step.outerGrammarState).grammarTarget : step.outerGrammarState;
        i = isText ? findPieceEnd(path, i) : i + 1;
    }
    return state;
}

}  // namespace QEL
