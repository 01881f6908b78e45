/*
 * Puts a cache in front of the look-ahead machine, or in front of the model itself once it has
 * grammars. `init` must come first, since the other methods use the cache it makes.
 */
#include "recognition/DictationLm.h"

#include "base/Exception.h"

namespace QEL {

void DictationLm::init(FsmNgram* lm, FsmNgram* lookahead, int cacheSize) {
    lm_ = lm;
    lookahead_ = lookahead ? lookahead : lm;
    cacheSize_ = cacheSize;
    followGrammars();
    if (lm_->getInputVocab() != lookahead_->getInputVocab()) {
        QEL_THROW(IllegalArgumentException, "Incompatible Vocabs.");
    }
}

void DictationLm::followGrammars() {
    const FsmHybridBase* hybrid = getHybrid();
    const bool hasGrammars = hybrid && (hybrid->getGrammarSet() || hybrid->getOuterGrammarSet());
    const Ref<FsmNgram>& machine = hasGrammars ? lm_ : lookahead_;
    // For the same machine, emptying the cache is enough; a new one is made only when the machine
    // changes.
    if (cached_ == machine.get()) {
        cache_->reset();
        return;
    }
    cache_ = new FsmCache(machine.get(), cacheSize_);
    cached_ = machine.get();
}

Ref<Fsm> DictationLm::getSearchFsm() const {
    // When the cache belongs to the model, search and look-ahead share it.
    return cached_ == lm_.get() ? Ref<Fsm>(cache_.get()) : Ref<Fsm>(lm_.get());
}

void DictationLm::resetCaches() {
    cache_->reset();
    forEach([](const FsmNgram& machine) { machine.getLm()->resetCache(machine.getOrderN()); });
}

}  // namespace QEL
