#pragma once

#include "grammar/GrammarSet.h"

namespace QEL {

/// Walks the rules of a committed set by grammar state. A call leaves the rule only when the state
/// that it asks for is in another one.
class GrammarSetIterator : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/GrammarSetIterator", RefObject)

public:
    /// With `skip` it goes on to the first node with content.
    GrammarSetIterator(const GrammarSet* grammarSet, unsigned int state, bool skip);

    void setState(unsigned int state, bool skip);
    /// Whether the rule of the state ends there. In another rule than the present one, nodes
    /// without content are passed first.
    bool isRuleFinal(unsigned int state) const;

    unsigned int getState() const { return ruleStart_ + arcs_->node; }
    unsigned int getRuleStart() const { return ruleStart_; }
    /// The arcs that leave the state.
    const Ref<RuleDataIterator>& getRuleIterator() const { return arcs_; }

private:
    bool covers(unsigned int state) const;

    Ref<const GrammarSet> grammarSet_;
    unsigned int ruleStart_ = 0;
    Ref<RuleDataIterator> arcs_;
};

}  // namespace QEL
