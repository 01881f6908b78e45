/*
 * Checks iterators over a sorted array of arcs: finding a label, collecting lowest costs and
 * printing. A search puts the iterator on the first arc with a label, and further steps stay
 * within that label. Faster ways, such as an index of labels, are compared with the plain ones.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "fsm/Fsm.h"

namespace QEL {
namespace {

Ref<FsmArrayArcIterator> arcsOf(std::initializer_list<std::pair<unsigned, int>> arcs) {
    const Ref<FsmArrayArcIterator> it(new FsmArrayArcIterator);
    // The arcs are kept as given, so callers must list them by ascending label for the search to
    // work.
    for (auto [label, cost] : arcs) it->arcs.pushBack({label, ModelScore::fromRaw(cost), 7});
    return it;
}

TEST(FsmArrayArcIterator, findsLabels) {
    const Ref<FsmArrayArcIterator> it = arcsOf({{3, 7}, {5, 2}, {5, 1}, {5, 4}, {9, 0}});
    EXPECT_TRUE(it->seekLabel(5));
    EXPECT_EQ(it->position, 1);
    EXPECT_TRUE(it->nextArc(true));
    EXPECT_TRUE(it->nextArc(true));
    // The next arc has label 9, so the iterator becomes invalid instead of moving on to it.
    EXPECT_FALSE(it->nextArc(true));
    EXPECT_FALSE(it->valid);
    EXPECT_FALSE(it->seekLabel(4) || it->seekLabel(10));
    EXPECT_TRUE(it->seekLabel(9));
    // Costs follow the order of the request, not of the labels: 5 has the lowest of 2, 1 and 4,
    // and 4 has no arc. Entries behind the fourth keep their -1.
    const unsigned int labels[] = {5, 4, 9, 3};
    Array<ModelScore> costs(6u, ModelScore::fromRaw(-1));
    it->minCost({labels, labels + 4}, costs);
    const int expected[] = {1, WORSTSCORE.raw(), 0, 7, -1, -1};
    for (int i = 0; i < 6; ++i) EXPECT_EQ(costs[i].raw(), expected[i]);
    Array<ModelScore> generic;
    // The general version must agree, and it starts with an empty array that it has to enlarge.
    it->FsmArcIterator::minCost({labels, labels + 4}, generic);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(generic[i], costs[i]);
}

TEST(FsmArrayArcIterator, findsTheSameLabelsWithAnIndex) {
    // Step 0 gives all arcs the same label, while the largest step spreads them so widely that a
    // table with an entry per label would be huge.
    for (const unsigned step : {0u, 1u, 7u, 0x500000u}) {
        const Ref<FsmArrayArcIterator> plain(new FsmArrayArcIterator);
        for (unsigned i = 0; i < 300; ++i) {
            // Some labels have many arcs, others have none.
            const unsigned label = step * (i % 3 == 0 ? i / 50 * 50 : i);
            plain->arcs.pushBack({label, ModelScore::fromRaw(static_cast<int>(i)), i});
        }
        std::sort(plain->arcs.begin(), plain->arcs.end(),
                  [](const FsmCfgArc& a, const FsmCfgArc& b) { return a.inpLabel < b.inpLabel; });
        // Copied after sorting, so that arcs with equal labels stand at the same positions in
        // both.
        const Ref<FsmArrayArcIterator> indexed(new FsmArrayArcIterator(*plain));
        indexed->indexLabels();
        // Goes beyond the last label and, for larger steps, also asks for labels between existing
        // ones.
        for (unsigned i = 0; i < 320; ++i) {
            for (const unsigned label : {step * i, step * i + 1}) {
                ASSERT_EQ(indexed->seekLabel(label), plain->seekLabel(label)) << label;
                if (plain->valid) {
                    EXPECT_EQ(indexed->position, plain->position) << label;
                }
            }
        }
        EXPECT_FALSE(indexed->seekLabel(VOCABINDEXNULL));
    }
    const Ref<FsmArrayArcIterator> wordless = arcsOf({{VOCABINDEXNULL, 0}});
    wordless->indexLabels();
    EXPECT_TRUE(wordless->seekLabel(VOCABINDEXNULL));
}

TEST(FsmArcIterator, fillsOnlyTheLinesThatExist) {
    const Ref<ScoreLine> line(new ScoreLine);
    // Only the labels 0 to 5 have a line. The arcs with 9 and without a word must not write behind
    // the end.
    line->costs.resize(6);
    EXPECT_EQ(
        arcsOf({{3, 7}, {5, 2}, {5, 1}, {9, 0}, {VOCABINDEXNULL, 0}})->getAllScores(line.get()),
        nullptr);
    EXPECT_EQ(line->costs[5].raw(), 1);
    EXPECT_EQ(line->costs[4], WORSTSCORE);
}

TEST(FsmArcIterator, printsItsArc) {
    const Ref<FsmArrayArcIterator> it = arcsOf({{5, 256}});
    // Before begin or a search, the iterator stands on no arc.
    EXPECT_TRUE(it->toString() == "(null)");
    it->begin();
    EXPECT_STREQ(it->toString().utf8(), "<FsmArc inpLabelX=\"5\" cost=\"1.000000\" next=\"7\"/>");
}

}  // namespace
}  // namespace QEL
