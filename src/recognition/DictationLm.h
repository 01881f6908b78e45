#pragma once

#include "fsm/FsmCache.h"
#include "lm/FsmHybridBase.h"

namespace QEL {

/// The language model of a dictation context. It consists of the machine that the search walks
/// through, a machine for the look-ahead (mostly the same one), and a cache in front of the latter.
class DictationLm {
public:
    /// Without `lookahead`, `lm` serves for both. Throws when they have different words.
    void init(FsmNgram* lm, FsmNgram* lookahead, int cacheSize);

    const Ref<FsmNgram>& get() const { return lm_; }
    const Ref<FsmNgram>& getLookahead() const { return lookahead_; }
    /// Returns null when the model can't hold grammars.
    FsmHybridBase* getHybrid() const { return dynamicCast<FsmHybridBase>(lm_.get()); }
    // The machines for a decoder: one to search and one to look ahead. With grammars, only the
    // model itself knows its states, so it also serves for the look-ahead.
    Ref<Fsm> getSearchFsm() const;
    Ref<Fsm> getLookaheadFsm() const { return Ref<Fsm>(cache_.get()); }

    /// All models of class T in the machine
    template <class T>
    Array<Ref<T>> find() const {
        return find<T>(*lm_);
    }
    template <class T>
    Array<Ref<T>> findInLookahead() const {
        return find<T>(*lookahead_);
    }

    /// Calls f(machine) for both machines, once if they are the same.
    template <class F>
    void forEach(F f) {
        f(*lm_);
        if (lookahead_ != lm_) f(*lookahead_);
    }
    /// Call it when grammar sets were added, removed or changed.
    void followGrammars();
    void resetLookahead() { cache_->reset(); }
    /// Call it when the costs of words have changed.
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
    const FsmNgram* cached_ = nullptr;  // The machine that the cache was made for.
    int cacheSize_ = 0;
};

}  // namespace QEL
