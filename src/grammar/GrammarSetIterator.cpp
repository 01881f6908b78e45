#include "grammar/GrammarSetIterator.h"

namespace QEL {

GrammarSetIterator::GrammarSetIterator(const GrammarSet* grammarSet, unsigned int state, bool skip)
    : grammarSet_(grammarSet), arcs_(grammarSet->getRuleIterator(state, ruleStart_, skip)) {}

bool GrammarSetIterator::covers(unsigned int state) const {
    return state >= ruleStart_ &&
           state - ruleStart_ < static_cast<unsigned int>(arcs_->ruleData->nodes.size());
}

void GrammarSetIterator::setState(unsigned int state, bool skip) {
    if (!covers(state)) {
        arcs_ = grammarSet_->getRuleIterator(state, ruleStart_, skip);
        return;
    }
    const unsigned int node = state - ruleStart_;
    arcs_->restart(skip ? arcs_->skipTrivial(node) : node);
}

bool GrammarSetIterator::isRuleFinal(unsigned int state) const {
    if (covers(state)) return arcs_->ruleData->isEnd(state - ruleStart_);
    unsigned int otherStart;
    const Ref<RuleDataIterator> other = grammarSet_->getRuleIterator(state, otherStart, true);
    return other->ruleData->isEnd(other->node);
}

}  // namespace QEL
