#include "grammar/GrammarPlaces.h"

#include "grammar/Rule.h"

namespace QEL {

GrammarPlace GrammarPlaces::placeOf(unsigned long long state, const char* operation) const {
    if (state - 1 < stateN_) return {0, static_cast<unsigned int>(state - 1)};
    const unsigned long long context = (state - 1) / stateN_;
    contextAt(context, operation);
    return {context, static_cast<unsigned int>((state - 1) % stateN_)};
}

const GrammarPlaces::Context& GrammarPlaces::contextAt(unsigned long long number,
                                                       const char* operation) const {
    if (number == 0 || number > static_cast<unsigned long long>(contexts_.size())) {
        QEL_THROW(IllegalStateException,
                  String("FsmGrammarSet::") + operation + " Illegal heap state.");
    }
    return contexts_[static_cast<std::ptrdiff_t>(number - 1)];
}

unsigned long long GrammarPlaces::enterRule(const GrammarPlace& call) {
    const unsigned long long key = positionOf(call);
    if (const unsigned long long* known = contextsByCall_.find(key)) return *known;
    const auto number = static_cast<unsigned long long>(contexts_.size()) + 1;
    if ((number + 1) * stateN_ >= stateBound_) QEL_THROW(IndexOutOfBoundsException, nullptr);
    const unsigned int rule = rules_.getRuleIndex(call.state);
    const unsigned int start = rules_.ruleStarts[rule];
    const RuleData& data = *rules_.ruleData[rule];
    const RuleNodeIndex behind = call.state - start + 1;
    const RuleNodeIndex back = data.skipTrivial(behind);
    const unsigned long long target = targetOf({call.context, start + back}, data.isEnd(back));
    contexts_.pushBack({call.context, start + behind, start + back, target});
    contextsByCall_.put(key, number);
    return number;
}

unsigned long long GrammarPlaces::futureOf(unsigned long long state) {
    const auto numberOf = [this](const GrammarPlace& p) {
        const auto index = static_cast<std::ptrdiff_t>(p.context) - 1;
        return (p.context == 0 ? 0 : futures_[index]) * stateN_ + p.state;
    };
    while (futures_.size() < contexts_.size()) {
        const unsigned long long key = numberOf(placeOf(contexts_[futures_.size()].target));
        futures_.pushBack(futureNumbers_.put(key) + 1ULL);
    }
    return numberOf(placeOf(state));
}

}  // namespace QEL
