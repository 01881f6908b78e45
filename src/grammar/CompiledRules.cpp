#include "grammar/CompiledRules.h"

#include <algorithm>

#include "grammar/Rule.h"

namespace QEL {

namespace {

/// Parses nest at most this deep, which threads with a small stack can still walk.
constexpr int kMaxParseDepth = 2000;

/// Throws an error that names the grammar set as its place, whichever file has found it.
template <class Kind>
[[noreturn]] void fail(const char* message = nullptr, int line = __builtin_LINE()) {
    throwException(Kind(line, "src/grammar/GrammarSet", message));
}

}  // namespace

unsigned int CompiledRules::getRuleIndex(unsigned int state) const {
    if (state >= stateCount) fail<IndexOutOfBoundsException>();
    const unsigned int* next = std::upper_bound(ruleStarts.begin(), ruleStarts.end(), state);
    return static_cast<unsigned int>(next - ruleStarts.begin() - 1);
}

unsigned int CompiledRules::getRuleStart(const String& fullName) const {
    const Ref<RuleName> name(new RuleName(fullName));
    for (int rule = 0; rule < ruleNames.size(); ++rule) {
        if (ruleNames[rule] == name->simpleRuleName &&
            grammars[ruleGrammars[rule]].name == name->grammarName) {
            return ruleStarts[rule];
        }
    }
    return kNoState;
}

unsigned int CompiledRules::getReferencedState(unsigned int state) const {
    const unsigned int* rule = referencedRules.find(state);
    if (!rule) fail<IndexOutOfBoundsException>();
    return ruleStarts[*rule];
}

template <class F>
void CompiledRules::forEachCall(F call) const {
    Array<unsigned int> positions;
    Array<unsigned int> names;
    for (unsigned int rule = 0; rule < static_cast<unsigned int>(ruleData.size()); ++rule) {
        positions.resize(0);
        ruleData[rule]->getReferences(positions, names);
        for (unsigned int position : positions) {
            call(rule, referencedRules.get(ruleStarts[rule] + position));
        }
    }
}

template <class F>
Array<bool> CompiledRules::collect(F isOne) const {
    const auto n = static_cast<unsigned int>(ruleData.size());
    Array<Array<unsigned int>> callers(n);
    forEachCall([&](unsigned int caller, unsigned int callee) {
        Array<unsigned int>& list = callers[callee];
        if (list.empty() || list.back() != caller) list.pushBack(caller);
    });
    Array<bool> accepted(n, false);
    Array<bool> isQueued(n, true);
    Array<unsigned int> queue(n);
    for (unsigned int rule = 0; rule < n; ++rule) queue[rule] = rule;
    while (!queue.empty()) {
        const unsigned int rule = queue.takeBack();
        isQueued[rule] = false;
        if (accepted[rule] || !isOne(rule, accepted)) continue;
        accepted[rule] = true;
        for (unsigned int caller : callers[rule]) {
            if (!accepted[caller] && !std::exchange(isQueued[caller], true)) queue.pushBack(caller);
        }
    }
    return accepted;
}

Array<bool> CompiledRules::findNullable() const {
    Array<bool> reached;
    return collect([&](unsigned int rule, const Array<bool>& nullable) {
        return search(rule, 0, nullable, true, reached);
    });
}

std::uint64_t CompiledRules::countCallChains() const {
    constexpr std::uint64_t kHuge = 1ULL << 40;
    if (recursive) return kHuge;
    const auto n = static_cast<unsigned int>(ruleData.size());
    Array<Array<unsigned int>> callees(n);
    // How many calls of each rule come from callers that aren't done.
    Array<unsigned int> openCallN(n, 0);
    forEachCall([&](unsigned int caller, unsigned int callee) {
        callees[caller].pushBack(callee);
        ++openCallN[callee];
    });
    // For each rule, in how many ways it can be reached. Final once all its callers are done.
    Array<std::uint64_t> waysTo(n, 0);
    Array<unsigned int> ready;
    for (unsigned int rule = 0; rule < n; ++rule) {
        waysTo[rule] = rule < entryRuleCount;
        if (openCallN[rule] == 0) ready.pushBack(rule);
    }
    std::uint64_t count = 0;
    while (!ready.empty()) {
        const unsigned int rule = ready.takeBack();
        for (unsigned int callee : callees[rule]) {
            waysTo[callee] = std::min(waysTo[callee] + waysTo[rule], kHuge);
            count = std::min(count + waysTo[rule], kHuge);
            if (--openCallN[callee] == 0) ready.pushBack(callee);
        }
    }
    return count;
}

Array<String> CompiledRules::listSilentRules() const {
    const Array<bool> nullable = findNullable();
    const Array<bool> spoken = collect([&](unsigned int rule, const Array<bool>& known) {
        return hasPhrase(rule, nullable, known);
    });
    Array<String> names;
    for (unsigned int rule = 0; rule < static_cast<unsigned int>(spoken.size()); ++rule) {
        // A rule without words is no mistake when others refer to it, such as one with just a tag.
        const bool isPart = rule >= entryRuleCount && nullable[rule];
        if (!spoken[rule] && !isPart) names.pushBack(getRuleName(rule));
    }
    return names;
}

bool CompiledRules::hasPhrase(unsigned int rule, const Array<bool>& nullable,
                              const Array<bool>& spoken) const {
    RuleDataIterator walker(ruleData[rule].get(), 0);
    // Two marks for each node: reached before the first word, and behind it.
    Array<bool> reached(2 * unsigned(walker.ruleData->nodes.size()), false);
    Array<unsigned int> stack;
    const auto push = [&](unsigned int node, bool isBehindWord) {
        const unsigned int place = 2 * node + isBehindWord;
        if (!std::exchange(reached[place], true)) stack.pushBack(place);
    };
    push(walker.skipTrivial(0), false);
    while (!stack.empty()) {
        const unsigned int place = stack.takeBack();
        const unsigned int node = place / 2;
        const bool isBehindWord = place % 2 != 0;
        if (isBehindWord && walker.ruleData->isEnd(node)) return true;
        walker.restart(node);
        while (walker.nextArc()) {
            if (walker.arcKind == RuleDataIterator::Reference) {
                const unsigned int callee = referencedRules.get(ruleStarts[rule] + node);
                if (nullable[callee]) push(walker.target, isBehindWord);
                if (spoken[callee]) push(walker.target, true);
            } else {
                push(walker.target, isBehindWord || walker.arcKind == RuleDataIterator::Token);
            }
        }
    }
    return false;
}

bool CompiledRules::search(unsigned int rule, unsigned int from, const Array<bool>& nullable,
                           bool toEnd, Array<bool>& reached) const {
    RuleDataIterator walker(ruleData[rule].get(), 0);
    const unsigned int start = ruleStarts[rule];
    reached = Array<bool>(unsigned(walker.ruleData->nodes.size()), false);
    Array<unsigned int> stack;
    const auto push = [&](unsigned int node) {
        if (!std::exchange(reached[node], true)) stack.pushBack(node);
    };
    push(walker.skipTrivial(from));
    while (!stack.empty()) {
        const unsigned int node = stack.takeBack();
        if (toEnd && walker.ruleData->isEnd(node)) return true;
        walker.restart(node);
        while (walker.nextArc()) {
            if (walker.arcKind == RuleDataIterator::Empty) {
                push(walker.target);
            } else if (walker.arcKind == RuleDataIterator::Reference &&
                       nullable[referencedRules.get(start + node)]) {
                push(walker.target);
            }
        }
    }
    return false;
}

/// Spells out the tree of a path. The path comes from a caller, so every step is checked.
class CompiledRules::ParseBuilder {
public:
    ParseBuilder(const CompiledRules& rules, const Array<unsigned int>& path,
                 unsigned int& position)
        : rules_(rules), path_(path), position_(position) {}

    Ref<IRule> build(unsigned int rule, bool asParse);

private:
    [[noreturn]] static void refuse(const char* what) {
        fail<IllegalArgumentException>((String("Invalid path argument.") + what).utf8());
    }
    unsigned int state(unsigned int ahead = 0) const {
        if (position_ + ahead >= static_cast<unsigned int>(path_.size())) refuse("");
        return path_[position_ + ahead];
    }
    /// The node word of the state at `position_`, which must be in this rule.
    std::uint32_t word(unsigned int rule) const {
        const unsigned int node = state() - rules_.ruleStarts[rule];
        const Array<std::uint32_t>& nodes = rules_.ruleData[rule]->nodes;
        if (node >= static_cast<unsigned int>(nodes.size())) refuse("");
        return nodes[node];
    }
    Ref<IRule> child(unsigned int rule) { return build(rule, false); }
    Ref<IRule> buildNode(unsigned int rule);
    Ref<IRule> buildCopies(unsigned int rule, std::uint32_t n);
    /// Reads the rounds of a loop and appends them, until the path leaves the loop.
    void buildRounds(unsigned int rule, unsigned int end, Array<Ref<IRule>>& rounds) {
        while (state() != rules_.ruleStarts[rule] + end) {
            rounds.pushBack(child(rule));
            ++position_;  // RULE_COUNT_ENDS
        }
    }

    const CompiledRules& rules_;
    const Array<unsigned int>& path_;
    unsigned int& position_;
    int depth_ = 0;
};

Ref<IRule> CompiledRules::ParseBuilder::build(unsigned int rule, bool asParse) {
    if (rule == kNoState) rule = rules_.getRuleIndex(state());
    if (depth_ == kMaxParseDepth) refuse(" Nested too deeply.");
    ++depth_;
    const Ref<IRule> tree = buildNode(rule);
    --depth_;
    if (!asParse) return tree;
    const Ref<RuleName> name = RuleName::construct(rules_.grammars[rules_.ruleGrammars[rule]].name,
                                                   rules_.ruleNames[rule]);
    return new RuleParse(name.get(), tree.get());
}

Ref<IRule> CompiledRules::ParseBuilder::buildNode(unsigned int rule) {
    const std::uint32_t head = word(rule);
    const std::uint32_t payload = RuleData::payloadOf(head);
    Array<Ref<IRule>> rules;
    switch (RuleData::typeOf(head)) {
        case RuleData::RULE_SEQUENCE:
            ++position_;
            for (std::uint32_t i = 0; i < payload; ++i) rules.pushBack(child(rule));
            return new RuleSequence(std::move(rules));
        case RuleData::RULE_TOKEN:
            ++position_;
            return new RuleToken(rules_.tokens[payload]);
        case RuleData::RULE_TAG: {
            ++position_;
            const String tag = rules_.grammars[rules_.ruleGrammars[rule]].strings->getWord(payload);
            return new RuleTag(child(rule).get(), tag);
        }
        case RuleData::RULE_NAME: {
            ++position_;
            const Ref<IRule> parse = build(kNoState, true);
            ++position_;  // END_OF_RULE
            return parse;
        }
        case RuleData::RULE_ALTERNATIVES:
        case RuleData::RULE_ALTERNATIVES_WEIGHTED: {
            const unsigned int start = rules_.ruleStarts[rule];
            const RuleDataIterator walker(rules_.ruleData[rule].get(), state() - start);
            const unsigned int index = walker.getAlternativeIndex(state(1) - start);
            ++position_;
            const Ref<RuleAlternatives> taken(new RuleAlternatives(child(rule).get()));
            taken->alternativeIndex = static_cast<unsigned short>(index);
            ++position_;  // RULE_ALTERNATIVE_ENDS
            return taken;
        }
        case RuleData::RULE_COUNT_OPTIONAL: {
            const bool entered = state(1) == state() + 1;
            ++position_;
            if (entered) rules.pushBack(child(rule));
            return new RuleSequence(std::move(rules));
        }
        case RuleData::RULE_COUNT_ONCE_OR_MORE:
        case RuleData::RULE_COUNT_ZERO_OR_MORE:
            ++position_;
            if (RuleData::typeOf(word(rule)) == RuleData::RULE_COUNT_ENDS) ++position_;
            buildRounds(rule, payload, rules);
            return new RuleSequence(std::move(rules));
        case RuleData::RULE_COUNT_TIMES:
            ++position_;
            return buildCopies(rule, payload & 0xFFFF);
        case RuleData::RULE_NAME_NULL:
            ++position_;
            return RuleName::construct(String(), "NULL");
        case RuleData::RULE_NAME_GARBAGE:
            ++position_;
            return RuleName::construct(String(), "GARBAGE");
        case RuleData::RULE_NAME_VOID:
            refuse("RULE_NAME_VOID");
        case RuleData::RULE_COUNT_ENDS:
            refuse("RULE_COUNT_ENDS");
        case RuleData::END_OF_RULE:
            refuse("END_OF_RULE");
        case RuleData::RULE_ALTERNATIVE_ENDS:
            refuse("RULE_ALTERNATIVE_ENDS");
        default:
            fail<IllegalArgumentException>("Where am I?");
    }
}

Ref<IRule> CompiledRules::ParseBuilder::buildCopies(unsigned int rule, std::uint32_t n) {
    Array<Ref<IRule>> copies;
    for (std::uint32_t i = 0; i < n; ++i) {
        const std::uint32_t head = word(rule);
        if (RuleData::typeOf(head) == RuleData::RULE_COUNT_AT_LEAST) {
            ++position_;
            buildRounds(rule, RuleData::payloadOf(head), copies);
        } else if (RuleData::typeOf(head) == RuleData::RULE_COUNT_UP_TO) {
            const bool entered = state(1) == state() + 1;
            ++position_;
            if (!entered) break;
            copies.pushBack(child(rule));
        } else {
            copies.pushBack(child(rule));
        }
    }
    return new RuleSequence(std::move(copies));
}

Ref<IRule> CompiledRules::getRule(unsigned int rule, const Array<unsigned int>& path,
                                  unsigned int& position, bool asParse) const {
    if (rule != kNoState && rule >= static_cast<unsigned int>(ruleStarts.size())) {
        fail<IndexOutOfBoundsException>();
    }
    return ParseBuilder(*this, path, position).build(rule, asParse);
}

Ref<IRuleParse> CompiledRules::getRuleParse(const Array<unsigned int>& path) const {
    unsigned int position = 0;
    return checkedCast<IRuleParse>(getRule(kNoState, path, position, true).get());
}

unsigned int CompiledRules::findToken(const String& word, const CFGTokenVocab& vocab) const {
    const unsigned int token = vocab.texts.getIndex(word);
    const bool isKnown = token < static_cast<unsigned int>(tokens.size());
    if (isKnown && tokens[token] == word) return token;
    const String* const found = std::find(tokens.begin(), tokens.end(), word);
    // The vocabulary's number belongs to no node, so the word may have it.
    if (found == tokens.end() && isKnown && tokens[token].isNull()) return token;
    return static_cast<unsigned int>(found - tokens.begin());
}

}  // namespace QEL
