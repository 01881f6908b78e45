#pragma once

#include "base/LruMap.h"
#include "fsm/Fsm.h"

namespace QEL {

/// Keeps the arc iterators of the states that were used last, for machines that would have to build
/// them anew. Capacity 0 means no limit.
class FsmArcIteratorCache {
public:
    explicit FsmArcIteratorCache(int capacity)
        : iterators_(capacity == 0 ? Map::kNoLimit : std::max(capacity, 0)) {}

    /// The iterator that was stored for a state, wherever its last user has left it. Null when
    /// there is none.
    Ref<FsmArcIterator> getCache(unsigned long long state) {
        const int slot = iterators_.find(state);
        return slot == Map::none ? nullptr : iterators_.valueAt(slot);
    }
    void putCache(unsigned long long state, FsmArcIterator* iterator) {
        iterators_.put(state, iterator);
    }
    void reset() { iterators_.clear(); }
    void reportMemoryLocal(const RefObject* /*owner*/, MemoryReport* /*report*/) const {}

private:
    using Map = LruMap<unsigned long long, Ref<FsmArcIterator>>;
    Map iterators_;
};

/// Puts a cache before another machine. Whoever changes the arcs or costs of that machine must call
/// `reset`.
class FsmCache : public Fsm, public FixedCostFsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmCache", Fsm)

public:
    FsmCache(Fsm* fsm, int capacity) : fsm_(fsm), capacity_(capacity), cache_(capacity) {}
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization();

    unsigned long long initial() const override { return fsm_->initial(); }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override { return fsm_->cost(state); }
    bool hasFixedCosts() const override { return fsm_->hasFixedCosts(); }
    Ref<Vocab> getInputVocab() const override { return fsm_->getInputVocab(); }
    Ref<Vocab> getOutputVocab() const override { return fsm_->getOutputVocab(); }
    using Object::toString;
    String toString(unsigned long long state) const override;
    void write(ObjectOutputStream* out) const override;

    void reset() { cache_.reset(); }

private:
    const Ref<Fsm> fsm_;
    const int capacity_;
    mutable FsmArcIteratorCache cache_;
};

}  // namespace QEL
