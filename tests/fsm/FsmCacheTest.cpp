/*
 * Checks that a cache in front of a machine saves calls, gives up states when it is full and
 * survives being stored. The machine counts how often it is asked, and the tests compare this
 * count after each step. It computes its arcs from the state number alone, so it has nothing to
 * write and a restored one behaves alike.
 */
#include <gmock/gmock.h>

#include "base/StreamBytes.h"
#include "fsm/FsmCache.h"

using namespace QEL;

namespace {

/// A machine in which each state s has one arc, which leads to s + 1.
class CountingFsm : public Fsm {
    QEL_OBJECT("test/CountingFsm", Fsm)

public:
    static Ref<RefObject> readAndConstruct(ObjectInputStream*, Vocab*, Vocab*) {
        return new CountingFsm;
    }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override {
        ++calls;
        const Ref<FsmArrayArcIterator> iterator(new FsmArrayArcIterator);
        iterator->arcs.pushBack({1, ModelScore(0), state + 1});
        // Puts the iterator on its arc, so that callers can read next at once.
        iterator->begin();
        return iterator;
    }
    Ref<Vocab> getInputVocab() const override { return nullptr; }
    void write(ObjectOutputStream*) const override {}

    mutable int calls = 0;
};

}  // namespace

TEST(FsmCache, asksTheMachineOnlyForStatesOutOfUse) {
    const Ref<CountingFsm> fsm(new CountingFsm);
    FsmCache cache(fsm.get(), 2);
    // Holding this iterator keeps state 1 in use. State 2 is held by nobody and was asked for less
    // recently, so it makes room for state 3.
    const Ref<FsmArcIterator> first = cache.arcs(1);
    cache.arcs(2);
    EXPECT_EQ(cache.arcs(1), first);
    EXPECT_EQ(fsm->calls, 2);
    cache.arcs(3);  // Replaces the state 2.
    EXPECT_EQ(cache.arcs(1), first);
    EXPECT_EQ(fsm->calls, 3);
    EXPECT_EQ(cache.arcs(2)->next, 3u);
    EXPECT_EQ(fsm->calls, 4);
    cache.reset();
    cache.arcs(1);
    EXPECT_EQ(fsm->calls, 5);
    EXPECT_EQ(cache.toString(7), "<FsmCache> 7</FsmCache>");

    // A capacity of 0 sets no limit: 2000 requests for 1000 different states add 1000 calls to the
    // 5 before.
    FsmCache unlimited(fsm.get(), 0);
    for (unsigned long long s = 0; s < 2000; ++s) unlimited.arcs(s % 1000);
    EXPECT_EQ(fsm->calls, 1005);
    EXPECT_THROW(FsmCache(fsm.get(), -1).arcs(0), Exception);
}

TEST(FsmCache, storesItsMachineAndCapacity) {
    registerReader<CountingFsm>();
    FsmCache::registerClassForDeserialization();
    const Ref<FsmCache> cache(new FsmCache(Ref<Fsm>(new CountingFsm).get(), 500));
    const std::string bytes = written([&](ObjectOutputStream* out) { out->writeReference(cache); });
    Ref<Fsm> copy;
    read<Fsm, Vocab*, Vocab*>(streamOver(bytes).get(), copy, nullptr, nullptr);
    EXPECT_EQ(copy->arcs(4)->next, 5u);
    EXPECT_EQ(written([&](ObjectOutputStream* out) { out->writeReference(copy); }), bytes);
}
