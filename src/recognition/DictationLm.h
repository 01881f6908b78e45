#pragma once

#include "fsm/FsmCache.h"
#include "lm/FsmHybridBase.h"

namespace QEL {

/// The language model of a dictation context: the machine that decoders walk, the one whose costs
/// they look ahead by, and a cache before the latter. Mostly both machines are one.
class DictationLm {
public:
    /// Throws unless both have the same words. Without a second machine there is one.
    void init(FsmNgram* lm, FsmNgram* lookahead, int cacheSize);

    const Ref<FsmNgram>& get() const { return lm_; }
    const Ref<FsmNgram>& getLookahead() const { return lookahead_; }
    /// Null when the model has no room for grammars.
    FsmHybridBase* getHybrid() const { return dynamicCast<FsmHybridBase>(lm_.get()); }
    // The machines of a decoder. With grammars the states of the model mean nothing to another
    // machine, so it looks ahead by itself.
    Ref<Fsm> getSearchFsm() const;
    Ref<Fsm> getLookaheadFsm() const { return Ref<Fsm>(cache_.get()); }

    /// All models of a class that the machine holds.
    template <class T>
    Array<Ref<T>> find() const {
        return find<T>(*lm_);
    }
    template <class T>
    Array<Ref<T>> findInLookahead() const {
        return find<T>(*lookahead_);
    }

    /// Calls f(machine) for each.
    template <class F>
    void forEach(F f) {
        f(*lm_);
        if (lookahead_ != lm_) f(*lookahead_);
    }
    /// The grammar sets have come, gone or changed.
    void followGrammars();
    void resetLookahead() { cache_->reset(); }
    /// For when words cost something else.
    void resetCaches();

private:
    template <class T>
    static Array<Ref<T>> find(FsmNgram& machine) {
        Array<Ref<LanguageModel>> found;
        machine.findLmObjects(T::classInfo(), found, true);
        Array<Ref<T>> models;
        for (const Ref<LanguageModel>& lm : found) models.pushBack(checkedCast<T>(lm.get()));
        return models;
    }

    Ref<FsmNgram> lm_;
    Ref<FsmNgram> lookahead_;
    Ref<FsmCache> cache_;
    const FsmNgram* cached_ = nullptr;  // The one behind the cache.
    int cacheSize_ = 0;
};

}  // namespace QEL
