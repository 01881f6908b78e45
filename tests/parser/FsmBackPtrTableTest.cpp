/*
 * Checks how a back pointer table keeps one entry per state, with the cheapest way to it. A
 * successful `put` returns the index of the entry it made or improved, and a refused way gives
 * `none`. Entries are held by reference counts, one for the caller and one for each successor, so
 * a test has to release what it adds before entries can become free.
 */
#include <gmock/gmock.h>

#include "parser/FsmBackPtrTable.h"

using namespace QEL;

namespace {

constexpr unsigned int kNone = FsmBackPtrTableEx::none;

/// A table in which entries with different states of the grammar are different.
struct Table : FsmBackPtrTableEx {
    using FsmBackPtrTableEx::FsmBackPtrTableEx;
    unsigned int add(unsigned long long state, unsigned int from, int cost,
                     FsmPath::Operation edit = FsmPath::Match) {
        return put(0, state, from, VOCABINDEXNULL, ModelScore::fromRaw(cost), edit, VOCABINDEXNULL);
    }
};

}  // namespace

TEST(FsmBackPtrTableEx, keepsTheCheapestWay) {
    Table table(true);
    const unsigned int start = table.add(0, kNone, 0, FsmPath::NotSet);
    const unsigned int a = table.add(1, start, 5);
    const unsigned int b = table.add(2, a, 9);
    EXPECT_EQ(table[b].matchRun, 2);
    EXPECT_EQ(table.add(2, start, 9), kNone);
    EXPECT_EQ(table[a].referenceCount, 2);
    // The lower cost 8 beats 9, so entry b is rewritten in place: it lets go of a, whose count
    // falls to 1, and gains a reference itself.
    EXPECT_EQ(table.add(2, start, 8, FsmPath::Deletion), b);
    EXPECT_EQ(table[a].referenceCount, 1);
    EXPECT_EQ(table[b].referenceCount, 2);
    EXPECT_EQ(table[b].backPointer, start);
    EXPECT_EQ(table[b].matchRun, 0);
}

TEST(FsmBackPtrTableEx, freesWhatNothingNeeds) {
    constexpr int kLength = 300000;
    for (bool counts : {true, false}) {
        Table table(counts);
        unsigned int last = kNone;
        for (int i = 0; i < kLength; ++i) {
            const unsigned int next = table.add(static_cast<unsigned long long>(i), last, i);
            // This happens when the entry was expanded.
            if (last != kNone) table.decrementReferenceCount(last);
            last = next;
        }
        table.decrementReferenceCount(last);
        if (!counts) {
            EXPECT_EQ(table.getFreeHead(), kNone);
            continue;
        }
        EXPECT_EQ(table.getFreeHead(), last);
        EXPECT_EQ(table[last].backPointer, last - 1);
        // A free entry is only used again for a lower cost.
        EXPECT_EQ(table.add(0, kNone, 3), kNone);
        EXPECT_EQ(table.add(7, kNone, 7), kNone);
        EXPECT_EQ(table.add(7, kNone, 6), 7u);
        // Free entries form a list through backPointer and previousFree, so taking 7 out must join
        // 8 and 6.
        EXPECT_EQ(table[8].backPointer, 6u);
        EXPECT_EQ(table[6].previousFree, 8u);
        EXPECT_EQ(table[7].referenceCount, 1);
    }
}

TEST(FsmBackPtrTableEx, refusesToLeadBackToAnEntry) {
    Table table(true);
    const unsigned int a = table.add(1, kNone, 0);
    const unsigned int b = table.add(2, a, -5);
    // Entry b comes from a, so this cheaper way would make a its own ancestor. The same cost
    // without b is accepted.
    EXPECT_EQ(table.add(1, b, -10), kNone);
    EXPECT_EQ(table.add(1, kNone, -10), a);
}
