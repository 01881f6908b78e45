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

    /// The parse of a pair of paths, or null.
    Ref<IRuleParse> getRuleParse(const FsmPath* grammar, const FsmPath* input, bool annotate) const;
    Ref<IRuleParse> parse(const Array<String>& words, bool annotate) const;
    Ref<IRuleParse> parse(const String& text, bool annotate) const {
        return parse(tokenize(text), annotate);
    }
    /// One entry for each of up to n alignments. An alignment without a parse gives null.
    Array<Ref<IRuleParse>> parse(Fsm* input, bool annotate, int n) const;
    Ref<IRuleParse> parse(Fsm* input, bool annotate) const;
    /// Puts the n-th word in place of a wildcard that is the n-th token.
    void replaceWildcards(const Ref<IRuleParse>& parse, const Array<String>& words) const;

private:
    Ref<FsmGrammarSet> grammarFsm_;
};

}  // namespace QEL
