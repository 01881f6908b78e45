#pragma once

#include "grammar/GrammarSet.h"

namespace QEL {

/// Walks the rules of a committed set by grammar state. Stays in its rule until it is asked for a
/// state of another one.
class GrammarSetIterator : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/GrammarSetIterator", RefObject)

public:
    /// With `skip`, begins at the next node that has content.
    GrammarSetIterator(const GrammarSet* grammarSet, unsigned int state, bool skip);

    void setState(unsigned int state, bool skip);
    /// Whether the rule can end at the state. Nodes without content are passed first when the state
    /// is in another rule than the present one.
    bool isRuleFinal(unsigned int state) const;

    unsigned int getState() const { return ruleStart_ + arcs_->node; }
    unsigned int getRuleStart() const { return ruleStart_; }
    /// The arcs that leave the present state.
    const Ref<RuleDataIterator>& getRuleIterator() const { return arcs_; }

private:
    bool covers(unsigned int state) const;

    Ref<const GrammarSet> grammarSet_;
    unsigned int ruleStart_ = 0;
    Ref<RuleDataIterator> arcs_;
};

}  // namespace QEL
