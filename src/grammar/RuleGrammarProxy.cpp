#include "grammar/RuleGrammarProxy.h"

namespace QEL {

GrammarPlacement::GrammarPlacement(IGrammarSet* set, IRuleGrammar* grammar, bool topLevel)
    : set_(set),
      grammar_(grammar),
      old_(set->getGrammar(grammar->getGrammarName())),
      oldWasTopLevel_(old_ && set->isTopLevel(grammar->getGrammarName())) {
    set->putGrammar(grammar, topLevel || oldWasTopLevel_);
}

GrammarPlacement::~GrammarPlacement() {
    const String name = grammar_->getGrammarName();
    if (isKept_ || set_->getGrammar(name) != grammar_) return;
    try {
        if (old_) {
            set_->putGrammar(old_.get(), oldWasTopLevel_);
        } else {
            set_->removeGrammar(name);
        }
    } catch (const Exception&) {
        // The reason why the load failed is already on its way.
    }
}

GrammarSet* requireLoadable(IGrammarSet* set) {
    if (!set) QEL_THROW(IllegalArgumentException, "A grammar needs a grammar set.");
    if (set->isLocked()) QEL_THROW(IllegalStateException, "GrammarSet locked.");
    return checkedCast<GrammarSet>(set);
}

}  // namespace QEL
