#pragma once

#include "grammar/FsmGrammarSet.h"
#include "parser/RobustFsmParser.h"

namespace QEL {

/// Turns alignments with a grammar set into parses. An annotated parse has tags that show the
/// edits: "<inserted/>", "<substituted> word </substituted>" and "<deleted> words </deleted>".
class RobustFsmGrammarSetParser : public RobustFsmParser {
    QEL_OBJECT("com/velmorantigrix/tessaron/parser/RobustFsmGrammarSetParser", RobustFsmParser)

public:
    explicit RobustFsmGrammarSetParser(FsmGrammarSet* grammar)
        : RobustFsmParser(grammar), grammarFsm_(grammar) {}
    static Ref<RobustFsmGrammarSetParser> construct(FsmGrammarSet* grammar) {
        return new RobustFsmGrammarSetParser(grammar);
    }

    /// The parse for a pair of paths. Null when there is none.
    Ref<IRuleParse> getRuleParse(const FsmPath* grammar, const FsmPath* input, bool annotate) const;
    Ref<IRuleParse> parse(const Array<String>& words, bool annotate) const;
    Ref<IRuleParse> parse(const String& text, bool annotate) const {
        return parse(tokenize(text), annotate);
    }
    /// The parses of up to n alignments. Null for an alignment without a parse.
    Array<Ref<IRuleParse>> parse(Fsm* input, bool annotate, int n) const;
    Ref<IRuleParse> parse(Fsm* input, bool annotate) const;
    /// Replaces wildcards in a parse. When the n-th token is a wildcard, it becomes the n-th word.
    void replaceWildcards(const Ref<IRuleParse>& parse, const Array<String>& words) const;

private:
    Ref<FsmGrammarSet> grammarFsm_;
};

}  // namespace QEL
