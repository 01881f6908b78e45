/*
 * Declares the parser that applications reach through IParser, and the factory that creates it. A
 * grammar set and penalties are given first; activation builds the inner parser from them, and the
 * parse() methods delegate to it. Whether that inner parser exists is the whole active state, and
 * it decides which setters are allowed.
 */
#pragma once

#include "base/IndexMap.h"
#include "base/Pair.h"
#include "parser/IParser.h"
#include "parser/RobustFsmGrammarSetParser.h"

namespace QEL {

/// The engine's parser. Compiles and locks its grammar set while it is active.
class RobustGraphParser : public IParser {
    QEL_OBJECT("com/velmorantigrix/tessaron/parser/RobustGraphParser", IParser)

public:
    static Ref<RobustGraphParser> construct() { return new RobustGraphParser; }
    ~RobustGraphParser() override;

    Ref<IGrammarSet> getGrammarSet() const override { return grammarSet_; }
    void setGrammarSet(IGrammarSet* set) override;
    void setActive(bool value) override;
    bool isActive() const override { return parser_ != nullptr; }
    void reset() override;
    void setInsertionPenalty(const String& word, ModelScore penalty) override;
    void setInsertionPenalty(ModelScore penalty) override;
    void setDeletionPenalty(const String& word, ModelScore penalty) override;
    void setDeletionPenalty(ModelScore penalty) override;
    void setSubstitutionPenalty(const String& word, const String& other,
                                ModelScore penalty) override;
    void setSubstitutionPenalty(ModelScore penalty) override;
    // Allowed at any time, since the flag is handed over with each parse and isn't built into the
    // inner parser.
    void setAnnotateParse(bool value) override { annotate_ = value; }
    bool isParseAnnotated() const override { return annotate_; }
    Ref<IRuleParse> parse(const IGraphIterator* graph) override;
    Array<Ref<IRuleParse>> parse(const IGraphIterator* graph, int n) override;
    Ref<IRuleParse> parse(const Array<String>& words) override;
    Ref<IRuleParse> parse(const String& text) override;

    Ref<IRuleParse> parse(Fsm* words);
    // These hold until the parser is no longer active.
    void setUseBackpointerReferenceCounting(bool value);
    void setUseAnchorPruning(bool value);
    void setAnchorPruningParameters(int length, int window);

private:
    void activate();
    void requireInactive(const char* refusal) const;
    // The reference is good only until the parser is deactivated.
    RobustFsmGrammarSetParser& requireActive(const char* refusal) const;

    template <class Key>
    using Penalties = IndexMap<unsigned int, Key, ModelScore>;

    // Can't be replaced while parser_ is set, so the set that gets unlocked is the one that was
    // locked.
    Ref<GrammarSet> grammarSet_;
    bool annotate_ = false;
    // WORSTSCORE rules an edit out, so a new parser allows none until a penalty is set.
    ModelScore insertion_ = WORSTSCORE;
    ModelScore deletion_ = WORSTSCORE;
    ModelScore substitution_ = WORSTSCORE;
    // Emptied whenever the general penalty of the same kind is set.
    Penalties<String> wordInsertions_;
    Penalties<String> wordDeletions_;
    Penalties<Pair<String, String>> wordSubstitutions_;
    Ref<RobustFsmGrammarSetParser> parser_;  ///< Null while the parser is not active.
};

class ParserFactory {
public:
    static Ref<IParser> construct() { return RobustGraphParser::construct(); }
};

}  // namespace QEL
