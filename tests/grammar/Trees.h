/*
 * Builds rule trees as one nested expression, so that a test can show a tree beside its expected
 * text. The functions return Ref<IRule>, and so the result of one can be passed straight to the
 * next.
 */
#pragma once

#include <initializer_list>

#include "grammar/Rule.h"

namespace QEL {

// Short functions that make trees of rules

using Rules = std::initializer_list<Ref<IRule>>;

inline Ref<IRule> token(const char* text) { return RuleToken::construct(text); }
inline Ref<IRule> name(const char* text) { return new RuleName(text); }
inline Ref<IRule> seq(Rules rules) { return new RuleSequence(Array<Ref<IRule>>(rules)); }
inline Ref<IRule> alt(Rules rules) { return new RuleAlternatives(Array<Ref<IRule>>(rules)); }
inline Ref<IRule> alt(Rules rules, std::initializer_list<float> weights) {
    return new RuleAlternatives(Array<Ref<IRule>>(rules), Array<float>(weights));
}
inline Ref<IRule> tag(const Ref<IRule>& rule, const char* text) {
    return new RuleTag(rule.get(), text);
}
// The bounds can be left out for kinds that do not use them.
inline Ref<IRule> count(const Ref<IRule>& rule, int kind, unsigned short minimum = 0,
                        unsigned short maximum = 0) {
    return new RuleCount(rule.get(), kind, minimum, maximum);
}
// Without a ruleName the parse gets a null name node, not an empty name.
inline Ref<IRule> parse(const Ref<IRule>& rule, const char* ruleName = nullptr) {
    const Ref<RuleName> name = ruleName ? new RuleName(ruleName) : nullptr;
    return new RuleParse(name.get(), rule.get());
}

}  // namespace QEL
