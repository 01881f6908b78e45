/*
 * Turns each entry rule of a set that is not recursive into a determinized block of states and
 * keeps the blocks in one graph, with state 0 in front. The constructor lists the rules, and
 * determinize() then appends the blocks in the same order and records where each begins. Later
 * lookups rely on these rising start numbers. Parsing does not follow the graph: the first state
 * of a path picks the rule, and a parser limited to that rule reads the words.
 */
#include "grammar/FsmGrammarSetDet.h"

#include <algorithm>
#include <cstring>

#include "base/Log.h"
#include "fsm/FsmTools.h"
#include "grammar/FsmGrammarSet.h"
#include "grammar/Rule.h"
#include "parser/RobustGraphParser.h"

namespace QEL {

namespace {

/// The part of a machine that can be reached from one of its states.
class Continuation : public Fsm {
public:
    // Holds a plain reference, so the whole machine must outlive this object. In determinize(),
    // fsm lives until all blocks are done.
    Continuation(const Fsm& whole, unsigned long long start) : whole_(whole), start_(start) {}

    unsigned long long initial() const override { return start_; }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override { return whole_.arcs(state); }
    ModelScore cost(unsigned long long state) const override { return whole_.cost(state); }
    Ref<Vocab> getInputVocab() const override { return whole_.getInputVocab(); }
    void write(ObjectOutputStream*) const override {}

private:
    const Fsm& whole_;
    const unsigned long long start_;
};

String markerOf(const String& ruleName) { return "<" + ruleName + ">"; }

}  // namespace

FsmGrammarSetDet::FsmGrammarSetDet(GrammarSet* grammarSet, Vocab* vocab, unsigned int)
    : FsmGrammarSetAbstract(grammarSet, vocab), graph_(new FsmGraph(vocab, nullptr)) {
    for (unsigned int rule = 0; rule < rules_->entryRuleCount; ++rule) {
        // The start is a placeholder until determinize() fills it in.
        topLevelRules_.pushBack({rules_->getRuleName(rule),
                                 rules_->grammars[rules_->ruleGrammars[rule]].name,
                                 rules_->ruleNames[rule], 0});
        vocab->put(topLevelRules_.back().fullName);
    }
    // State 0 must exist before determinize() asks for the state bound, or the first block would
    // not start behind it. initialRuleStateX() also reads its arcs without checking that it is
    // there, even for a set without rules.
    graph_->putState(0);
    determinize();
}

FsmGrammarSetDet::~FsmGrammarSetDet() = default;

// Takes the vocabulary from the stream and ignores those of the caller. The graph is not stored
// but built again by the constructor.
Ref<RefObject> FsmGrammarSetDet::readAndConstruct(ObjectInputStream* in, Vocab*, Vocab*) {
    Ref<Vocab> vocab;
    readNonNull(in, vocab);
    Ref<GrammarSet> set;
    readNonNull(in, set);
    // The constructor works on the compiled rules, so the commit has to come first.
    set->commit();
    return new FsmGrammarSetDet(set.get(), vocab.get());
}

void FsmGrammarSetDet::determinize() {
    // The expansion of a recursive set has no end, so the loop below would not finish.
    if (isRecursive()) QEL_THROW(GrammarException, "Grammar recursive.");
    const Ref<FsmGrammarSet> fsm(new FsmGrammarSet(grammarSet_.get(), vocab_.get(), 0, vocXMap_));
    const Array<unsigned long long> starts = fsm->getTopLevelRuleStates();
    unsigned long long bound = graph_->getStateBound();
    // Both arrays follow the numbers of the entry rules, so index i means the same rule in each.
    for (int i = 0; i < starts.size(); ++i) {
        TopLevelRule& rule = topLevelRules_[i];
        // Each rule is determinized by itself, so two rules that begin with the same word keep
        // separate states.
        const Ref<Fsm> block = FsmTools::determinizeWeightedFsm(
            Ref<Continuation>(new Continuation(*fsm, starts[i])).get());
        const auto* graph = checkedCast<FsmGraph>(block.get());
        // With a bound of 1, a block whose own bound is 5 takes 1 to 5, and the next rule starts
        // at 6. If that one has no states, it still takes 6 and the one after it starts at 7.
        // Starts are thus distinct, which getRuleName() and getRuleParse() need to tell rules
        // apart.
        rule.start = bound;
        // A machine without states still takes up one number.
        bound += std::max(graph->getStateBound(), 1ULL);
        // The marker arc costs nothing, so entering a rule leaves the cost of a path unchanged.
        graph_->put(0, markerOf(rule.fullName), ModelScore::fromRaw(0), rule.start);
        graph_->copy(graph, rule.start);
    }
}

Ref<FsmArcIterator> FsmGrammarSetDet::arcs(unsigned long long state) const {
    // Each call makes its own iterator, so callers cannot move each other's position.
    const Ref<FsmArrayArcIterator> iterator(new FsmArrayArcIterator);
    const unsigned int index = graph_->graph.indexOf(state);
    // A state that the graph does not have, such as the start of a rule without states, yields an
    // iterator without arcs.
    if (index != graph_->graph.none) {
        const Array<FsmGraphArc>& arcs = graph_->graph.arcs[index];
        iterator->arcs.ensureCapacity(static_cast<std::size_t>(arcs.size()));
        for (const FsmGraphArc& arc : arcs) {
            iterator->arcs.pushBack({arc.inpLabel, arc.cost, arc.next});
        }
    }
    iterator->begin();
    return iterator;
}

String FsmGrammarSetDet::toString() const {
    return "<FsmGrammarSetDet>\n" + graph_->toString() + "\n</FsmGrammarSetDet>\n";
}

unsigned long long FsmGrammarSetDet::initialRuleStateX(const String& ruleName) const {
    const Array<FsmGraphArc>& markers = graph_->graph.arcs[graph_->graph.indexOf(0)];
    const String marker = markerOf(ruleName);
    for (const FsmGraphArc& arc : markers) {
        const String word = vocab_->getWord(arc.inpLabel);
        // The caller may give the name with or without the angle brackets.
        if (word == marker || word == ruleName) return arc.next;
    }
    // Runs after the whole first pass, so an exact name wins over a partial one wherever it
    // stands. Among partial matches the first arc counts: "play" would also find "<g.display>" if
    // that comes first.
    for (const FsmGraphArc& arc : markers) {
        if (std::strstr(vocab_->getWord(arc.inpLabel).utf8(), ruleName.utf8())) return arc.next;
    }
    // An unknown name does not throw. The caller gets the initial state, from which the marker
    // arcs lead to the rules.
    Log::getInfo()->write(
        ("Possble ERROR - FsmGrammarSetDet does not contain rulename -" + ruleName + "\n").utf8());
    return initial();
}

Array<unsigned long long> FsmGrammarSetDet::getTopLevelRuleStates() const {
    Array<unsigned long long> states;
    for (const TopLevelRule& rule : topLevelRules_) states.pushBack(rule.start);
    return states;
}

String FsmGrammarSetDet::getRuleName(unsigned long long state) const {
    // Finds the first rule that starts after the state; the rule before it owns the state. With
    // starts 1, 6 and 7, state 5 finds the rule at 6 and so belongs to the one at 1. State 0 lies
    // before all blocks and throws.
    const TopLevelRule* next = std::upper_bound(
        topLevelRules_.begin(), topLevelRules_.end(), state,
        [](unsigned long long s, const TopLevelRule& rule) { return s < rule.start; });
    if (next == topLevelRules_.begin()) {
        QEL_THROW(IllegalArgumentException, "No rule name available for FsmStateIndex" +
                                                String::valueOf(static_cast<int>(state)));
    }
    return next[-1].fullName;
}

const FsmGrammarSetDet::TopLevelRule& FsmGrammarSetDet::checked(const TopLevelRule& rule) {
    // Returns its argument, so that the check can stand inside an expression.
    if (!*rule.grammarName.utf8()) {
        QEL_THROW(Exception, "Illegal top level rule name:" + rule.fullName + "\n");
    }
    return rule;
}

Ref<IRuleGrammar> FsmGrammarSetDet::grammarOf(const TopLevelRule& rule) const {
    const Ref<IRuleGrammar> grammar = grammarSet_->getGrammar(checked(rule).grammarName);
    if (!grammar) {
        QEL_THROW(Exception,
                  "No rule grammar of name: " + rule.grammarName + " found in grammar set");
    }
    return grammar;
}

void FsmGrammarSetDet::enableOnly(const String& ruleName) const {
    // Compares whole names, since rule names may have dots of their own.
    for (const TopLevelRule& rule : topLevelRules_) {
        if (!(rule.fullName == ruleName)) continue;
        return grammarSet_->enableOnly(checked(rule).grammarName, rule.ruleName);
    }
    const Ref<RuleName> name(new RuleName(ruleName));
    // The temporary rule serves the check alone; the reference to it is dropped at once.
    checked({ruleName, name->grammarName, name->simpleRuleName, 0});
    grammarSet_->enableOnly(name->grammarName, name->simpleRuleName);
}

void FsmGrammarSetDet::enableAll() const {
    for (const TopLevelRule& rule : topLevelRules_)
        grammarOf(rule)->setEnabled(rule.ruleName, true);
}

void FsmGrammarSetDet::checkEnabling() const {
    // The result is not used; the call is made for the exception it throws when a grammar is
    // missing.
    for (const TopLevelRule& rule : topLevelRules_) grammarOf(rule);
}

Ref<IRuleParse> FsmGrammarSetDet::getRuleParse(const Array<unsigned long long>& states,
                                               const Array<String>& words) const {
    // A path over 2 words visits 3 states. The check also ensures that states[0] exists, even when
    // there are no words.
    if (states.size() != words.size() + 1) {
        QEL_THROW(IllegalArgumentException, "len(states) should equal len(tokens)+1");
    }
    // Only the first state matters; the others have no effect on the parse.
    const TopLevelRule* rule =
        std::find_if(topLevelRules_.begin(), topLevelRules_.end(),
                     [&](const TopLevelRule& r) { return r.start == states[0]; });
    if (rule == topLevelRules_.end()) QEL_THROW(NoSuchElementException, nullptr);
    const unsigned int content = grammarSet_->getContentId(0);
    // The parser is reused while both the rule and the content of the set stay the same. Comparing
    // pointers works because topLevelRules_ does not change after construction.
    if (!parser_ || parsedRule_ != rule || parsedContent_ != content) {
        // Cleared first and set again only after the setup, so that an exception in between makes
        // the next call start over instead of using a parser for the wrong rule.
        parser_ = nullptr;
        // enableOnly() changes the set it is called on, so it gets a copy and the shared set keeps
        // its enabled rules.
        const Ref<GrammarSet> set = grammarSet_->copy_();
        set->enableOnly(checked(*rule).grammarName, rule->ruleName);
        const Ref<RobustGraphParser> parser = RobustGraphParser::construct();
        parser->setGrammarSet(set.get());
        parser->setActive(true);
        parser_ = parser;
        parsedRule_ = rule;
        parsedContent_ = content;
    }
    const Ref<IRuleParse> ruleParse = parser_->parse(words);
    QEL_ASSERT_AS(ruleParse, "ruleParse!=NULL");
    return ruleParse;
}

}  // namespace QEL
