// How a grammar set numbers the nodes of its rules as states, and finds rules that never end.

#include <algorithm>

#include "base/Log.h"
#include "grammar/GrammarSet.h"
#include "grammar/Rule.h"

namespace QEL {

/// One compilation. The set keeps its old tables until all is well.
class GrammarSet::Compiler {
public:
    explicit Compiler(GrammarSet& set) : set_(set), grammars_(set.grammars_), result_(*compiled) {}

    bool run(Array<bool>& usedTokens, Array<String>& usedGrammars, GrammarException& error);
    IndexMap<unsigned short, String, String> findUnresolvable();

    const Ref<CompiledRules> compiled{new CompiledRules};

private:
    struct Reference {
        unsigned int caller;
        unsigned int callee;
        int nextOfCallee;  ///< The next reference to the same rule, or -1.
        bool counts;
    };

    bool fail(int line, const String& message) {
        *error_ = GrammarException(line, "src/grammar/GrammarSet", message.utf8());
        return false;
    }
    bool addEntryRules();
    bool addRule(unsigned short grammar, unsigned int slot);
    bool followReferences(Array<bool>& usedTokens);
    bool refer(unsigned int caller, unsigned int position, unsigned int name);
    bool checkRecursion();
    void eliminateAll(Array<unsigned int>& pending);
    void eliminateInPasses(Array<unsigned int>& pending);
    void breakCycles(const Array<unsigned int>& pending);
    template <class F>
    void eliminate(unsigned int rule, F f);

    unsigned int ruleCount() const { return static_cast<unsigned int>(result_.ruleData.size()); }

    GrammarSet& set_;
    const GrammarTable& grammars_;
    CompiledRules& result_;
    GrammarException* error_ = nullptr;
    std::uint64_t stateCount_ = 0;
    /// The numbers of rules: by grammar and place in its rule table, and by grammar and number of
    /// the name.
    Array<Array<unsigned int>> numbers_;
    Array<Array<unsigned int>> numbersByName_;
    Array<Reference> references_;
    Array<int> firstReference_;  ///< The first reference to each rule, or -1.
    /// How many references of each rule lead to rules that aren't eliminated yet.
    Array<unsigned int> openReferences_;
};

bool GrammarSet::Compiler::addRule(unsigned short grammar, unsigned int slot) {
    const Ref<IRuleGrammar>& owner = grammars_.valueAt(grammar).grammar;
    const Ref<RuleData>& data = owner->getRules().valueAt(slot);
    const std::uint64_t start = stateCount_;
    stateCount_ += static_cast<std::uint64_t>(data->nodes.size());
    if (stateCount_ >= kNoState) {
        return fail(__LINE__,
                    "Index overflow in Rule data structures: split rule in smaller sub-rules or "
                    "re-compile with RuleNodeIndex set to UInt");
    }
    numbers_[grammar][slot] = ruleCount();
    result_.ruleGrammars.pushBack(grammar);
    result_.ruleSlots.pushBack(slot);
    result_.ruleStarts.pushBack(static_cast<unsigned int>(start));
    result_.ruleNames.pushBack(owner->getRules().keyAt(slot));
    result_.ruleData.pushBack(data);
    if (!result_.grammars[grammar].strings) {
        result_.grammars[grammar] = {owner->getGrammarName(), owner->getStringTable()};
    }
    firstReference_.pushBack(-1);
    openReferences_.pushBack(0);
    return true;
}

bool GrammarSet::Compiler::addEntryRules() {
    numbers_.resize(grammars_.getHighWater());
    numbersByName_.resize(grammars_.getHighWater());
    result_.grammars.resize(grammars_.getHighWater());
    bool added = true;
    grammars_.forEach([&](unsigned short g) {
        const GrammarSetElement& element = grammars_.valueAt(g);
        const RuleTable& rules = element.grammar->getRules();
        numbers_[g].resize_(static_cast<int>(rules.getHighWater()), kNoState);
        numbersByName_[g].resize_(
            static_cast<int>(element.grammar->getStringTable()->texts.getHighWater()), kNoState);
        if (!element.topLevel) return;
        rules.forEach([&](unsigned int k) {
            if (rules.valueAt(k)->enabled) added = added && addRule(g, k);
        });
    });
    result_.entryRuleCount = ruleCount();
    return added;
}

bool GrammarSet::Compiler::run(Array<bool>& usedTokens, Array<String>& usedGrammars,
                               GrammarException& error) {
    error_ = &error;
    if (!addEntryRules()) return false;
    usedTokens = Array<bool>(set_.tokenVocab_->texts.getHighWater(), false);
    if (!followReferences(usedTokens)) return false;
    result_.stateCount = static_cast<unsigned int>(stateCount_);
    const IndexSet<unsigned int, String>& texts = set_.tokenVocab_->texts;
    result_.tokens.resize(static_cast<int>(texts.getHighWater()));
    // Takes over the used ones only: of a large set, a single rule may be compiled at a time.
    for (unsigned int i = 0; i < static_cast<unsigned int>(usedTokens.size()); ++i) {
        if (usedTokens[i]) result_.tokens[i] = texts.keyAt(i);
    }

    usedGrammars.removeAllElements();
    for (const CompiledRules::Grammar& grammar : result_.grammars) {
        if (grammar.strings) usedGrammars.pushBack(grammar.name);
    }
    return checkRecursion();
}

bool GrammarSet::Compiler::followReferences(Array<bool>& usedTokens) {
    Array<unsigned int> positions;
    Array<unsigned int> names;
    for (unsigned int rule = 0; rule < ruleCount(); ++rule) {
        const Ref<const RuleData> data = result_.ruleData[rule];
        data->markUsedTokens(usedTokens);
        positions.resize(0);
        names.resize(0);
        data->getReferences(positions, names);
        openReferences_[rule] = static_cast<unsigned int>(positions.size());
        for (int i = 0; i < positions.size(); ++i) {
            if (!refer(rule, positions[i], names[i])) return false;
        }
    }
    return true;
}

bool GrammarSet::Compiler::refer(unsigned int caller, unsigned int position, unsigned int name) {
    const unsigned short g = result_.ruleGrammars[caller];
    const Ref<IRuleGrammar>& grammar = grammars_.valueAt(g).grammar;
    const String text = grammar->getStringTable()->getWord(name);
    unsigned int callee = numbersByName_[g][name];
    if (callee == kNoState) {
        const Ref<RuleName> reference(new RuleName(text));
        const Ref<IRuleName> resolved = grammar->resolve(reference.get(), &set_);
        if (!resolved) return fail(__LINE__, "Unresolvable reference: " + text);
        const unsigned short h = grammars_.getIndex(resolved->getGrammarName());
        if (h == GrammarTable::none) return fail(__LINE__, "Unresolvable reference: " + text);
        const String simpleName = resolved->getSimpleRuleName();
        const unsigned int slot = grammars_.valueAt(h).grammar->getRules().getIndex(simpleName);
        if (slot == RuleTable::none) {
            return fail(__LINE__, "Unresolvable reference: " + simpleName);
        }
        if (numbers_[h][slot] == kNoState && !addRule(h, slot)) return false;
        callee = numbersByName_[g][name] = numbers_[h][slot];
    }
    result_.referencedRules.put(result_.ruleStarts[caller] + position, callee);
    references_.pushBack({caller, callee, firstReference_[callee], true});
    firstReference_[callee] = references_.size() - 1;
    return true;
}

IndexMap<unsigned short, String, String> GrammarSet::Compiler::findUnresolvable() {
    GrammarException error(nullptr);
    error_ = &error;
    IndexMap<unsigned short, String, String> reasons;
    if (!addEntryRules()) return reasons;
    Array<String> reasonOfRule;
    Array<unsigned int> broken;
    Array<unsigned int> positions;
    Array<unsigned int> names;
    for (unsigned int rule = 0; rule < ruleCount(); ++rule) {
        reasonOfRule.pushBack(String());
        positions.resize(0);
        names.resize(0);
        result_.ruleData[rule]->getReferences(positions, names);
        for (int i = 0; i < positions.size() && reasonOfRule[rule].isNull(); ++i) {
            try {
                if (!refer(rule, positions[i], names[i])) reasonOfRule[rule] = error.message();
            } catch (const Exception& e) {
                reasonOfRule[rule] = e.message();
            }
        }
        if (!reasonOfRule[rule].isNull()) broken.pushBack(rule);
    }
    // Rules that refer to a broken rule are broken as well.
    for (int k = 0; k < broken.size(); ++k) {
        for (int i = firstReference_[broken[k]]; i != -1; i = references_[i].nextOfCallee) {
            const unsigned int caller = references_[i].caller;
            if (!reasonOfRule[caller].isNull()) continue;
            reasonOfRule[caller] = reasonOfRule[broken[k]];
            broken.pushBack(caller);
        }
    }
    for (unsigned int rule = 0; rule < result_.entryRuleCount; ++rule) {
        if (reasonOfRule[rule].isNull()) continue;
        reasons.put(grammars_.keyAt(result_.ruleGrammars[rule]), reasonOfRule[rule]);
    }
    return reasons;
}

/// Eliminates a rule. Calls f with each rule that has no open reference left because of that.
template <class F>
void GrammarSet::Compiler::eliminate(unsigned int rule, F f) {
    for (int i = firstReference_[rule]; i != -1; i = references_[i].nextOfCallee) {
        Reference& reference = references_[i];
        if (!std::exchange(reference.counts, false)) continue;
        if (--openReferences_[reference.caller] == 0) f(reference.caller);
    }
}

/// Finds rules that call themselves. Rules that only refer to eliminated ones are eliminated step
/// by step; what remains refers to itself. That is only wrong where no word comes before the
/// reference.
bool GrammarSet::Compiler::checkRecursion() {
    Array<unsigned int> pending(ruleCount());
    for (unsigned int rule = 0; rule < ruleCount(); ++rule) pending[rule] = rule;
    const Array<unsigned int> all(pending);
    const Array<unsigned int> openReferences(openReferences_);
    eliminateAll(pending);
    if (pending.empty()) return true;
    result_.recursive = true;
    Log::getInfo()->write("Grammar recursive.\n");
    breakCycles(pending);
    eliminateAll(pending);
    if (pending.empty()) return true;

    // The message names the rules in the order in which repeated passes would leave them. With more
    // rules than this it doesn't, since the passes take the square of their number.
    constexpr unsigned int kMaxOrdered = 10000;
    if (ruleCount() <= kMaxOrdered) {
        openReferences_ = openReferences;
        for (Reference& reference : references_) reference.counts = true;
        pending = all;
        eliminateInPasses(pending);
        breakCycles(pending);
        eliminateInPasses(pending);
    }
    String message("Left-recursion in rules:");
    for (unsigned int rule : pending) message = message + result_.getRuleName(rule) + " ";
    return fail(__LINE__, message);
}

/// Eliminates all rules that can be eliminated. The others stay in `pending`.
void GrammarSet::Compiler::eliminateAll(Array<unsigned int>& pending) {
    Array<unsigned int> ready;
    for (unsigned int rule : pending) {
        if (openReferences_[rule] == 0) ready.pushBack(rule);
    }
    for (int i = 0; i < ready.size(); ++i) {
        eliminate(ready[i], [&](unsigned int rule) { ready.pushBack(rule); });
    }
    const auto isEliminated = [&](unsigned int rule) { return openReferences_[rule] == 0; };
    pending.removeElements(std::remove_if(pending.begin(), pending.end(), isEliminated),
                           pending.end());
}

void GrammarSet::Compiler::eliminateInPasses(Array<unsigned int>& pending) {
    for (int before = -1; before != pending.size();) {
        before = pending.size();
        for (int i = 0; i < pending.size(); ++i) {
            if (openReferences_[pending[i]] != 0) continue;
            eliminate(pending[i], [](unsigned int) {});
            pending[i] = pending.back();
            pending.resize(pending.size() - 1);
        }
    }
}

/// Drops the references that have a word before them: these are allowed to form circles.
void GrammarSet::Compiler::breakCycles(const Array<unsigned int>& pending) {
    Array<bool> isPending(ruleCount(), false);
    for (unsigned int rule : pending) isPending[rule] = true;
    const Array<bool> nullable = result_.findNullable();
    // References stand in the order of their callers, and of the nodes in these.
    Array<int> firstFrom(ruleCount() + 1, 0);
    for (const Reference& reference : references_) ++firstFrom[reference.caller + 1];
    for (int rule = 1; rule < firstFrom.size(); ++rule) firstFrom[rule] += firstFrom[rule - 1];
    Array<bool> reached;
    Array<unsigned int> positions;
    Array<unsigned int> names;
    for (unsigned int rule : pending) {
        result_.search(rule, 0, nullable, false, reached);
        positions.resize(0);
        names.resize(0);
        result_.ruleData[rule]->getReferences(positions, names);
        for (int i = 0; i < positions.size(); ++i) {
            Reference& reference = references_[firstFrom[rule] + i];
            if (reached[positions[i]] || !isPending[reference.callee]) continue;
            if (std::exchange(reference.counts, false)) --openReferences_[rule];
        }
    }
}

bool GrammarSet::commit(Array<bool>& usedTokens, Array<String>& usedGrammars,
                        GrammarException& error) {
    if (removedSinceCommit_) {
        garbageCollect();
    } else if (replacedSinceCommit_) {
        pruneTokens();
    }
    removedSinceCommit_ = replacedSinceCommit_ = false;
    forgetFormer();
    const CompilationMark mark(*this);
    Compiler compiler(*this);
    if (!compiler.run(usedTokens, usedGrammars, error)) return false;
    compiled_ = compiler.compiled;
    return true;
}

IndexMap<unsigned short, String, String> GrammarSet::findUnresolvable() {
    const CompilationMark mark(*this);
    return Compiler(*this).findUnresolvable();
}

}  // namespace QEL
