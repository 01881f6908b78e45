/*
 * Tests two machines that build their states on demand: FsmDet merges arcs with the same label,
 * and FsmIntersect pairs the states of two machines and adds their scaled costs. A state gets its
 * number when an arc to it is first made, so asking for a state before its predecessor was visited
 * is an error. The tests compare exact arcs on small graphs and whole languages on random ones,
 * and check that a failure leaves no half-built state and that stored intersections can be read
 * again.
 */
#include "Machines.h"
#include "base/StreamBytes.h"
#include "fsm/FsmCache.h"
#include "fsm/FsmDet.h"
#include "fsm/FsmIntersect.h"
#include "fsm/FsmTools.h"

namespace QEL {
namespace {

using testing::ElementsAre;

ModelScore raw(int cost) { return ModelScore::fromRaw(cost); }

TEST(FsmDet, mergesArcsAsTheyAreWalked) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> graph = graphOf(
        vocab.get(), {{0, "a", 256, 1}, {0, "a", 768, 2}, {0, "b", 128, 1}}, {{1, 64}, {2, 0}});
    const Ref<FsmDet> det(new FsmDet(graph.get()));
    // State 1 doesn't exist yet. It comes into being with the call of arcs(0) below, so the order
    // of these lines matters.
    EXPECT_THROW(det->arcs(1), IllegalArgumentException);
    EXPECT_EQ(det->arcs(0)->cost, raw(256));
    // State 1 stands for the old states 1 and 2. The merged arc takes the lower cost, 256, and the
    // exit the lower of 64 and 0, while the difference of 512 between the two arcs isn't kept. So
    // "a" costs 256 here, but min(256 + 64, 768 + 0) = 320 in the graph. For this reason the
    // random rounds below compare words without costs.
    EXPECT_EQ(det->cost(1), raw(0));
    EXPECT_EQ(det->cost(2), raw(64));
    EXPECT_FALSE(det->arcs(2)->valid);
    EXPECT_THROW(det->write(nullptr), Exception);
    EXPECT_STREQ(det->toString().utf8(),
                 "<FsmDet>\n  <FsmDetNode state=\"0\">\n"
                 "    <FsmDetArc inpLabel=\"a\" outLabel=\"-\" cost=\"1.000000\" next=\"1\"/>\n"
                 "    <FsmDetArc inpLabel=\"b\" outLabel=\"-\" cost=\"0.500000\" next=\"2\"/>\n"
                 "  </FsmDetNode>\n"
                 "  <FsmDetNode state=\"1\" cost=\"0.000000\">\n  </FsmDetNode>\n"
                 "  <FsmDetNode state=\"2\" cost=\"0.250000\">\n  </FsmDetNode>\n</FsmDet>\n");

    std::mt19937 random(51);
    for (int round = 0; round < 200; ++round) {
        const Ref<FsmGraph> any = randomGraph(random, vocab.get(), {6, 14, 3});
        const Ref<Fsm> cached(new FsmCache(any.get(), 2));
        const Ref<Fsm> lazy(new FsmDet(cached.get()));
        // The lazy machine gets new states during the walk.
        ASSERT_TRUE(FsmTools::isCyclic(lazy.get()) || !FsmTools::isCyclic(any.get()));
        ASSERT_EQ(withoutCosts(languageOf(lazy.get(), 4)), withoutCosts(languageOf(any.get(), 4)));
    }
}

/// A graph that throws once when it is asked for the cost of a state.
struct FailingGraph : FsmGraph {
    using FsmGraph::FsmGraph;
    ModelScore cost(unsigned long long state) const override {
        // The state is reset before the throw, so the next call gets an answer. The field is
        // mutable because cost() is const.
        if (state == failingState) {
            failingState = FSMSTATENULL;
            throwException("broken");
        }
        return FsmGraph::cost(state);
    }

    mutable unsigned long long failingState = FSMSTATENULL;
};

TEST(FsmDet, losesNoArcWhenItsMachineFails) {
    const Ref<Vocab> vocab = letters();
    const Ref<FailingGraph> graph(new FailingGraph(vocab.get(), nullptr));
    for (unsigned int label : {0, 1}) graph->put(0, label, VOCABINDEXNULL, raw(0), label + 1);
    const FsmDet det(graph.get());
    graph->failingState = 2;
    // The call breaks off at state 2, the target of the second label. State 0 must not count as
    // finished then, or the next call would return an incomplete list of arcs.
    EXPECT_THROW(det.arcs(0), Exception);
    EXPECT_EQ(det.arcs(0)->size(), 2);
}

// Writes each arc as letter/cost>state in the first machine,state in the second. `more` is the
// result of the begin() or seekLabel() call that placed the iterator. With `sameLabel`, the walk
// ends where the label changes.
std::vector<std::string> walk(const FsmIntersect& fsm, FsmArcIterator& arc, bool more,
                              bool sameLabel) {
    std::vector<std::string> result;
    for (; more; more = arc.nextArc(sameLabel)) {
        result.push_back(std::string(1, static_cast<char>('a' + arc.inpLabel)) + "/" +
                         std::to_string(arc.cost.raw()) + ">" +
                         std::to_string(fsm.getStateInFsm1(arc.next)) + "," +
                         std::to_string(fsm.getStateInFsm2(arc.next)));
    }
    return result;
}

TEST(FsmIntersect, pairsArcsAndFillers) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> one = graphOf(vocab.get(), {{0, "a", 256, 1}, {0, "b", 512, 2}}, {});
    const Ref<FsmGraph> two = graphOf(vocab.get(), {{5, "b", 128, 7}, {5, "c", 64, 9}}, {});
    // The factors 256 and 512 stand for 1 and 2, so the shared word "b" costs 512 + 2 * 128 = 768.
    // The states 0 and 5 form the initial pair with the number 0, and the first new pair gets 1.
    const Ref<FsmIntersect> fsm(new FsmIntersect(one.get(), two.get(), raw(256), raw(512)));
    const Ref<FsmArcIterator> arc = fsm->arcs(0);
    EXPECT_EQ(arc->next, 1u);
    EXPECT_THAT(walk(*fsm, *arc, arc->begin(), false), ElementsAre("b/768>2,7"));
    EXPECT_FALSE(arc->seekLabel(0));

    // A filler lets one machine stay where it is while the other one reads the label. For "a", the
    // second machine stays in 5: 256 + 2 * 64 = 384. For "c", the first stays in 0: 192 + 2 * 64 =
    // 320. The iterator was made before the fillers were set and must still use them.
    fsm->fillers2.put(0, raw(64));
    fsm->fillers1.put(2, raw(192));
    // A walk from begin() doesn't show "c", which only the second machine has on an arc. That arc
    // is found with seekLabel.
    EXPECT_THAT(walk(*fsm, *arc, arc->begin(), false), ElementsAre("a/384>1,5", "b/768>2,7"));
    EXPECT_EQ(arc->size(), 2);
    EXPECT_THAT(walk(*fsm, *arc, arc->seekLabel(2), true), ElementsAre("c/320>0,9"));
    EXPECT_THAT(walk(*fsm, *arc, arc->seekLabel(2), false), ElementsAre("c/320>0,9"));
    // No arc has led to a pair with this number.
    EXPECT_THROW(fsm->arcs(99), Exception);

    const Ref<FsmGraph> a =
        graphOf(vocab.get(), {{0, "a", 0, 1}, {0, "a", 0, 3}, {0, "b", 0, 3}}, {});
    const Ref<FsmGraph> b =
        graphOf(vocab.get(), {{0, "a", 0, 5}, {0, "a", 0, 6}, {0, "b", 0, 4}}, {});
    const Ref<FsmIntersect> all(new FsmIntersect(a.get(), b.get(), raw(256), raw(256)));
    const Ref<FsmArcIterator> each = all->arcs(0);
    // Each "a" of one machine meets each "a" of the other, with the second machine moving faster.
    // With the single pair for "b" that makes 2 * 2 + 1 = 5 arcs.
    EXPECT_THAT(walk(*all, *each, each->seekLabel(0), true),
                ElementsAre("a/0>1,5", "a/0>1,6", "a/0>3,5", "a/0>3,6"));
    EXPECT_EQ(each->size(), 5);
    // The filler is also the label of an arc. The walk must end, and only return arcs.
    all->fillers1.put(0, raw(0));
    EXPECT_EQ(each->size(), 5);
}

TEST(FsmIntersect, acceptsWhatBothAccept) {
    const Ref<Vocab> vocab = letters();
    std::mt19937 random(52);
    int finalN = 0;
    for (int round = 0; round < 300; ++round) {
        const Ref<FsmGraph> a = randomGraph(random, vocab.get(), {5, 12, 2});
        const Ref<FsmGraph> b = randomGraph(random, vocab.get(), {4, 10, 2});
        const Ref<Fsm> cached(new FsmCache(b.get(), 0));
        const Ref<Fsm> both(new FsmIntersect(a.get(), cached.get(), raw(256), raw(512)));
        Language expected;
        const Language bLanguage = languageOf(b.get(), 4);
        for (const auto& [text, cost] : languageOf(a.get(), 4)) {
            const auto at = bLanguage.find(text);
            // The factors are 1 and 2. The path in one machine can be chosen independently of the
            // path in the other, so the lowest cost of a shared word is the sum of both lowest
            // costs. No arc lacks a word here, so both paths have the same length and the limit of
            // 4 fits both.
            if (at != bLanguage.end()) expected[text] = cost + 2 * at->second;
        }
        ASSERT_EQ(languageOf(both.get(), 4), expected) << round;
        finalN += !expected.empty();
    }
    // Without this, the test could pass with empty intersections alone.
    EXPECT_GT(finalN, 50);
}

TEST(FsmIntersect, storesMachinesAndFillers) {
    // Needed before reading, because the stored machines are created through their registered
    // class.
    FsmGraph::registerClassForDeserialization();
    const Ref<Vocab> vocab = letters(3);
    const Ref<FsmGraph> one = graphOf(vocab.get(), {{0, "a", 256, 1}, {0, "b", 512, 2}}, {{1}});
    const Ref<FsmGraph> two = graphOf(vocab.get(), {{0, "b", 128, 0}}, {{0}});
    const Ref<FsmIntersect> fsm(new FsmIntersect(one.get(), two.get(), raw(256), raw(512)));
    fsm->fillers2.put(0, raw(64));
    const std::string bytes = written([&](ObjectOutputStream* out) { fsm->write(out); });
    const auto read = [](const std::string& stored, Vocab* vocab) {
        const Ref<RefObject> object =
            FsmIntersect::readAndConstruct(streamOver(stored).get(), vocab, nullptr);
        return Ref<Fsm>(checkedCast<Fsm>(object.get()));
    };
    EXPECT_EQ(languageOf(read(bytes, vocab.get()).get(), 3), languageOf(fsm.get(), 3));
    const Ref<VocabBase> empty = VocabBase::construct(true);
    // "a" costs 256 + 2 * 64 = 384, which shows that the filler was stored too. Reading adds the
    // words of the arcs, "a" and "b", to the empty vocabulary, but not "c", which no arc uses.
    EXPECT_EQ(languageOf(read(bytes, empty.get()).get(), 3), (Language{{"a", 384}}));
    EXPECT_EQ(empty->getSize(), 2u);

    // Old files have no marker, version and fillers.
    const std::string old = written([&](ObjectOutputStream* out) {
        out->write(1.0);
        out->write(2.0);
        out->writeReference(two);
        out->writeReference(two);
    });
    EXPECT_EQ(languageOf(read(old, vocab.get()).get(), 2),
              (Language{{"", 0}, {"b", 384}, {"bb", 768}}));
    std::string newer = bytes;
    // With this byte changed, reading must end in an IOException instead of returning a machine.
    newer[11] = 2;
    EXPECT_THROW(read(newer, vocab.get()), IOException);
    // The languages aren't compared here, since damaged bytes may still form some machine. Each
    // attempt gets a new vocabulary, so words added by one can't influence the next.
    forEachDamage(bytes, [&](const std::string& damaged) {
        languageOf(read(damaged, letters(3).get()).get(), 3);
    });
}

}  // namespace
}  // namespace QEL
