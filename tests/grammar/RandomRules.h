/*
 * Makes small random rules over the words a, b and c and works out by brute force which sentences
 * they accept, so that a test can compare other code with a plain reference. Generator gives a
 * list of named rules, which say needs to look up references while it expands a rule into its set
 * of sentences. allSentences lists the candidates to try, and hasIdleRound walks a rule and its
 * parse side by side. The recursion through names ends because generated rules refer only to later
 * ones.
 */
#pragma once

#include <algorithm>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "Trees.h"

namespace QEL {

using Sentence = std::vector<std::string>;
using NamedRules = std::vector<std::pair<std::string, Ref<IRule>>>;

/// Makes small random rules. Rule i only refers to later ones.
class Generator {
public:
    // Equal seeds and flags give equal rules. With weighted off, the draws for weights are skipped
    // as well, so the rules after that point can differ from the weighted ones of the same seed.
    explicit Generator(unsigned seed, bool weighted = true) : random_(seed), weighted_(weighted) {}

    NamedRules rules() {
        NamedRules result;
        for (int i = 0; i < 4; ++i) {
            result.emplace_back("r" + std::to_string(i), tree(i, 3));
        }
        return result;
    }

private:
    // Needs n > 0. The standard fixes the output of mt19937 but not that of its distributions, so
    // the plain remainder keeps a seed's rules the same with every library.
    int pick(int n) { return static_cast<int>(random_() % unsigned(n)); }
    // Depth 0 draws only kinds 0 to 3, which are leaves, and so ends the recursion. Above that, 4
    // to 6 make a sequence, 7 a tag, 8 and 9 a repetition, and 10 and 11 alternatives.
    Ref<IRule> tree(int rule, int depth) {
        const int kind = pick(depth == 0 ? 4 : 12);
        // This word is drawn even if the kind has no use for it. Moving the draw would change the
        // rules that each seed gives.
        const Ref<IRule> word = token(std::string(1, "abc"[pick(3)]).c_str());
        if (kind < 2) return word;
        // Rule 1 gets r2 or r3, from 1 + 1 + pick(2). Rule 3 has no later rule to name and falls
        // back to the word.
        if (kind == 2)
            return rule < 3 ? name(("r" + std::to_string(rule + 1 + pick(3 - rule))).c_str())
                            : word;
        if (kind == 3) return pick(4) ? word : name(pick(2) ? "NULL" : "VOID");
        if (kind < 7 || kind >= 10) {
            Array<Ref<IRule>> parts;
            for (int n = pick(3) + 1; n > 0; --n) parts.pushBack(tree(rule, depth - 1));
            if (kind < 7) return new RuleSequence(parts);
            // An empty array means no weights, as for kind 10. Drawn weights are 1 to 4, so they
            // are never all zero.
            Array<float> weights;
            if (kind == 11 && weighted_) {
                for (int i = 0; i < parts.size(); ++i) weights.pushBack(float(pick(4) + 1));
            }
            return new RuleAlternatives(parts, weights);
        }
        if (kind == 7) return tag(tree(rule, depth - 1), "t");
        // Each part is made in a statement of its own, since compilers evaluate arguments in
        // different orders.
        const Ref<IRule> repeated = tree(rule, depth - 1);
        // Covers the count kinds 2 to 7. The upper bound is the lower one or one more, so it is
        // never below it.
        const int times = 2 + pick(6);
        const auto least = static_cast<unsigned short>(pick(3));
        const auto most = static_cast<unsigned short>(least + pick(2));
        return count(repeated, times, least, most);
    }

    std::mt19937 random_;
    const bool weighted_;
};

// Caps the length of sentences in say, since a repetition may otherwise have endlessly many.
inline constexpr std::size_t kLongest = 4;
using Language = std::set<Sentence>;

// Joins each sentence of a with each of b. Pairs that are too long can be dropped at once, because
// later joins only add words. A set with just the empty sentence changes nothing, while an empty
// set makes the result empty.
inline Language join(const Language& a, const Language& b) {
    Language result;
    for (const Sentence& x : a) {
        for (const Sentence& y : b) {
            if (x.size() + y.size() > kLongest) continue;
            Sentence both = x;
            both.insert(both.end(), y.begin(), y.end());
            result.insert(both);
        }
    }
    return result;
}

/// Lists all sentences of a rule, up to the greatest length.
inline Language say(const IRule* rule, const NamedRules& rules) {
    if (!rule) return {{}};
    const auto say_ = [&](const Ref<IRule>& r) { return say(r.get(), rules); };
    return visitRule(*rule,
                     RuleVisitor{
                         [](const RuleToken& t) { return Language{{t.text.utf8()}}; },
                         [&](const RuleName& n) {
                             // NULL has one sentence without words. A name that is not in the
                             // list, such as VOID, has no sentence at all, so a sequence that
                             // contains it has none either.
                             const std::string name = n.simpleRuleName.utf8();
                             if (name == "NULL") return Language{{}};
                             for (const auto& r : rules) {
                                 if (r.first == name) return say_(r.second);
                             }
                             return Language{};
                         },
                         [&](const RuleTag& t) { return say_(t.rule); },
                         [&](const RuleSequence& s) {
                             Language all{{}};
                             for (const Ref<IRule>& r : s.rules) all = join(all, say_(r));
                             return all;
                         },
                         [&](const RuleAlternatives& a) {
                             Language all;
                             for (const Ref<IRule>& r : a.rules()) all.merge(say_(r));
                             return all;
                         },
                         [&](const RuleCount& c) {
                             const Language one = say_(c.rule);
                             std::size_t least = c.count == 3 ? 1 : c.count < 5 ? 0 : c.minimum;
                             // An open repetition needs no more than least + kLongest rounds: at
                             // most kLongest rounds can add words, and rounds without words add
                             // nothing new.
                             const std::size_t most = c.count == 2   ? 1
                                                      : c.count == 5 ? least
                                                      : c.count == 7
                                                          ? std::max<std::size_t>(least, c.maximum)
                                                          : least + kLongest;
                             Language all;
                             Language some{{}};
                             // Before round n is added, some holds what exactly n rounds can say.
                             // For the word a with least and most 2, only n = 2 is taken over,
                             // which gives "a a".
                             for (std::size_t n = 0; n <= most; ++n) {
                                 if (n >= least) all.insert(some.begin(), some.end());
                                 some = join(some, one);
                             }
                             return all;
                         },
                         [](const IRule&) { return Language{}; },
                     });
}

/// Whether a part without words is repeated in the parse more often than the rule needs.
inline bool hasIdleRound(const IRule* rule, const IRule* parse, const NamedRules& rules) {
    const Array<Ref<IRule>> parts = Rule::getChildren(parse);
    if (const auto* reference = dynamicCast<RuleName>(rule)) {
        for (const auto& [name, tree] : rules) {
            if (name != reference->simpleRuleName.utf8()) continue;
            return hasIdleRound(tree.get(), parts[0].get(), rules);
        }
        return false;
    }
    if (const auto* alternatives = dynamicCast<RuleAlternatives>(rule)) {
        // Only the alternative that the parse took matters, and its parse is the single part.
        const int taken = dynamicCast<RuleAlternatives>(parse)->alternativeIndex;
        return hasIdleRound(alternatives->rules()[taken].get(), parts[0].get(), rules);
    }
    const Array<Ref<IRule>> children = Rule::getChildren(rule);
    const auto* count = dynamicCast<RuleCount>(rule);
    // Without a repetition, least equals the number of parts, so the test for surplus rounds
    // cannot succeed. For x* it is 0, so even one silent round is idle, while a minimum of 2
    // allows two.
    const int least = !count                                   ? parts.size()
                      : count->count == IRuleCount::OnceOrMore ? 1
                      : count->count < IRuleCount::Times       ? 0
                                                               : count->minimum;
    for (int i = 0; i < parts.size(); ++i) {
        const bool isSilent = RuleParse(nullptr, parts[i].get()).getTokens().empty();
        if (isSilent && parts.size() > least) return true;
        // A repetition has one child that all its rounds share, whereas a sequence has one child
        // for each part.
        if (hasIdleRound(children[count ? 0 : i].get(), parts[i].get(), rules)) return true;
    }
    return false;
}

/// Lists all sentences of the words a, b and c up to a length.
inline std::vector<Sentence> allSentences(std::size_t longest) {
    std::vector<Sentence> sentences{{}};
    // The list grows while it is read, so it needs an index rather than an iterator. Each sentence
    // is copied before push_back may move the storage. Shorter sentences come first, and a length
    // of 2 gives 1 + 3 + 9 = 13.
    for (std::size_t i = 0; i < sentences.size(); ++i) {
        if (sentences[i].size() == longest) continue;
        for (const char* word : {"a", "b", "c"}) {
            Sentence longer = sentences[i];
            longer.push_back(word);
            sentences.push_back(longer);
        }
    }
    return sentences;
}

}  // namespace QEL
