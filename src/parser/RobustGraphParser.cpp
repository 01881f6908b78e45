/*
 * Turns a grammar set and edit penalties into a working parser and feeds it word graphs, word
 * lists and texts. Penalties are gathered while the parser is inactive; setActive(true) commits
 * and locks the set, then activate() compiles the grammar and copies the penalties over. The
 * parse() methods activate on demand and leave the parser active, so a later change of the set or
 * of a penalty needs setActive(false) first. Pruning and reference counting work the other way
 * round: they need an active parser and are lost with it.
 */
#include "parser/RobustGraphParser.h"

#include "base/Tokenizer.h"
#include "fsm/GraphIterator2Fsm.h"

namespace QEL {

RobustGraphParser::~RobustGraphParser() {
    // An active parser still holds the lock on its set, so it must be given back here.
    if (parser_) grammarSet_->unlock();
}

void RobustGraphParser::requireInactive(const char* refusal) const {
    if (isActive()) QEL_THROW(IllegalArgumentException, refusal);
}

RobustFsmGrammarSetParser& RobustGraphParser::requireActive(const char* refusal) const {
    if (!isActive()) QEL_THROW(IllegalArgumentException, refusal);
    return *parser_;
}

void RobustGraphParser::setGrammarSet(IGrammarSet* set) {
    requireInactive("Can't set grammar set while parser is active");
    auto* grammarSet = dynamicCast<GrammarSet>(set);
    // Null passes and takes the present set away; activation then throws until another set is
    // given.
    if (set && !grammarSet) QEL_THROW(IllegalArgumentException, "Illegal grammar set pointer");
    grammarSet_ = grammarSet;
}

void RobustGraphParser::setActive(bool value) {
    // Each lock is paired with one unlock, so a repeated request must not reach lock() again.
    if (value == isActive()) return;
    if (!value) {
        parser_ = nullptr;
        grammarSet_->unlock();
        return;
    }
    if (!grammarSet_) {
        QEL_THROW(IllegalArgumentException, "Can't activate parser if no grammar set is present");
    }
    // Commits before locking: if this throws, there is no lock to undo.
    grammarSet_->commit();
    grammarSet_->lock();
    try {
        activate();
    } catch (...) {
        // Restores the inactive state before passing the error on, so that the set can be changed
        // and activation tried again.
        parser_ = nullptr;
        grammarSet_->unlock();
        throw;
    }
}

void RobustGraphParser::activate() {
    const Ref<VocabBase> vocab = VocabBase::construct(true);
    const IndexSet<unsigned int, String>& tokens = grammarSet_->getTokenVocab()->texts;
    tokens.forEach([&](unsigned int i) { vocab->put(tokens.keyAt(i)); });
    const Ref<FsmGrammarSet> grammar(new FsmGrammarSet(grammarSet_.get(), vocab.get(), 0));
    const Ref<RobustFsmGrammarSetParser> parser =
        RobustFsmGrammarSetParser::construct(grammar.get());
    // The penalties stay stored in this object and are copied at each activation, so they outlast
    // a deactivation.
    wordInsertions_.forEach([&](unsigned int i) {
        parser->setInsertable(wordInsertions_.keyAt(i), wordInsertions_.valueAt(i));
    });
    parser->setInsertable(insertion_);
    wordDeletions_.forEach([&](unsigned int i) {
        parser->setSkippable(wordDeletions_.keyAt(i), wordDeletions_.valueAt(i));
    });
    parser->setSkippable(deletion_);
    wordSubstitutions_.forEach([&](unsigned int i) {
        const Pair<String, String>& words = wordSubstitutions_.keyAt(i);
        parser->setSubstitutable(words.first, words.second, wordSubstitutions_.valueAt(i));
    });
    parser->setSubstitutable(substitution_);
    // Assigned last because isActive() goes by this pointer: a throw further up leaves the parser
    // inactive.
    parser_ = parser;
}

void RobustGraphParser::reset() {
    requireInactive("Can't reset parser while it's active");
    // The general setters also drop the penalties of single words, so these three calls clear
    // everything.
    setInsertionPenalty(WORSTSCORE);
    setDeletionPenalty(WORSTSCORE);
    setSubstitutionPenalty(WORSTSCORE);
}

void RobustGraphParser::setInsertionPenalty(const String& word, ModelScore penalty) {
    requireInactive("Can't set insertion penalty while parser is active");
    wordInsertions_.put(word, penalty);
}

void RobustGraphParser::setInsertionPenalty(ModelScore penalty) {
    requireInactive("Can't set insertion penalty while parser is active");
    // The general penalty must be set before those for words: 2 for "um" followed by a general 5
    // leaves 5 for "um" too.
    wordInsertions_.removeAllElements();
    insertion_ = penalty;
}

void RobustGraphParser::setDeletionPenalty(const String& word, ModelScore penalty) {
    requireInactive("Can't set deletion penalty while parser is active");
    wordDeletions_.put(word, penalty);
}

void RobustGraphParser::setDeletionPenalty(ModelScore penalty) {
    requireInactive("Can't set deletion penalty while parser is active");
    wordDeletions_.removeAllElements();
    deletion_ = penalty;
}

void RobustGraphParser::setSubstitutionPenalty(const String& word, const String& other,
                                               ModelScore penalty) {
    requireInactive("Can't set substitution penalty while parser is active");
    // The pair is ordered: a penalty for {"two", "too"} says nothing about {"too", "two"}.
    wordSubstitutions_.put({word, other}, penalty);
}

void RobustGraphParser::setSubstitutionPenalty(ModelScore penalty) {
    requireInactive("Can't set substitution penalty while parser is active");
    wordSubstitutions_.removeAllElements();
    substitution_ = penalty;
}

void RobustGraphParser::setUseBackpointerReferenceCounting(bool value) {
    requireActive("Can't set backpointer reference counting without activating parser")
        .setUseBackpointerReferenceCounting(value);
}

void RobustGraphParser::setUseAnchorPruning(bool value) {
    requireActive("Can't set anchor pruning without activating parser").setUseAnchorPruning(value);
}

void RobustGraphParser::setAnchorPruningParameters(int length, int window) {
    requireActive("Can't set anchor pruning parameters without activating parser")
        .setAnchorPruningParameters(length, window);
}

Ref<IRuleParse> RobustGraphParser::parse(const IGraphIterator* graph) {
    const Array<Ref<IRuleParse>> parses = parse(graph, 1);
    return parses.empty() ? nullptr : parses[0];
}

Array<Ref<IRuleParse>> RobustGraphParser::parse(const IGraphIterator* graph, int n) {
    // Checked before activation, so a null graph doesn't leave the set locked.
    if (!graph) QEL_THROW(NullPointerException, "Graph is null");
    setActive(true);
    return parser_->parse(GraphIterator2Fsm::construct(graph).get(), annotate_, n);
}

Ref<IRuleParse> RobustGraphParser::parse(const Array<String>& words) {
    setActive(true);
    return parser_->parse(words, annotate_);
}

Ref<IRuleParse> RobustGraphParser::parse(const String& text) {
    setActive(true);
    if (text.isNull()) QEL_THROW(NullPointerException, "String is null");
    // The overload for words calls setActive(true) again, which returns at once.
    return parse(Tokenizer::constructStringArray(text));
}

Ref<IRuleParse> RobustGraphParser::parse(Fsm* words) {
    setActive(true);
    return parser_->parse(words, annotate_);
}

}  // namespace QEL
