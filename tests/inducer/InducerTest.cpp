/*
 * Checks the steps by which a context leads to a model number: units combined from attribute
 * values, contexts that hash and limit their range, and a compact tree that is walked to a leaf.
 * Expected answers for the tree come from RandomTree, which keeps the same questions twice, as
 * plain nodes for a simple walk and in the tree under test. The random numbers have fixed seeds,
 * so a failure comes back with the same trees and contexts.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "base/StreamBytes.h"
#include "inducer/ImmutableInducerTree.h"
#include "inducer/InducerTable.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

using build::TreeBuilder;

Ref<ImmutableInstMap> smallMap() {
    // 255 says that a unit has no value for an attribute. The units a to d are 0 to 3 and have
    // only a phone; s0 and s1 are 4 and 5 and have only a state.
    return build::makeInstMap({{"phone", {"a", "b", "c", "d"}}, {"state", {"s0", "s1"}}},
                              {{"a", {0, 255}},
                               {"b", {1, 255}},
                               {"c", {2, 255}},
                               {"d", {3, 255}},
                               {"s0", {255, 0}},
                               {"s1", {255, 1}}});
}

ModelScore noCost(int, int) { return ModelScore(0); }

TEST(ImmutableInstMap, combinesUnitsByTheirValues) {
    const Ref<ImmutableInstMap> map = smallMap();
    EXPECT_EQ(map->forName("c"), 2);
    EXPECT_EQ(map->forName("x"), InstIndexNULL);
    // {1, 255} and {255, 1} combine to {1, 1}. No unit has these values yet, so the result gets
    // the next number after the six units, 6.
    const unsigned short both = map->forDesc("b:s1", ':');
    EXPECT_EQ(both, 6);
    EXPECT_EQ(map->getAttribValue(both, 0), 1);
    EXPECT_EQ(map->getAttribValue(both, 1), 1);
    // A part without values changes nothing. Parts with the same values are the same unit.
    EXPECT_EQ(map->forDesc("s1:b", ':'), both);
    EXPECT_EQ(map->forDesc("b:x", ':'), InstIndexNULL);
    EXPECT_EQ(map->getAttribValue(99, 0), AttribValueNULL);
    EXPECT_EQ(map->getAttribValue(0, 99), AttribValueNULL);
    EXPECT_EQ(map->getAttribValueName(0, AttribValueNULL), "(null)");
    EXPECT_THROW(map->getAttribValueName(0, 4), IndexOutOfBoundsException);
}

// A table entry can be found from a context only if both give the same hash, so the model 5 and
// the count 1 of the item take no part in it.
TEST(Context, hashesAlikeInAllForms) {
    const Ref<ContextArray> array(new ContextArray({1, 2, 3}, -1, InstIndexNULL));
    const Ref<ContextFrame> frame(new ContextFrame(array.get(), 0, 1, 1));
    EXPECT_EQ(array->hashCode(), -4);
    EXPECT_EQ(frame->hashCode(), -4);
    EXPECT_EQ(Ref<ContextArray>(new ContextArray({7}, 0, 2))->hashCode(), 65575);
    EXPECT_EQ(InducerTableItem(array.get(), 5, 1).hashCode(), -4);
}

TEST(InducerTable, tellsEntriesApartByTheirKeys) {
    std::set<std::uint32_t> keys;
    for (unsigned short u = 0; u < 1000; ++u) {
        const Ref<ContextArray> context(new ContextArray({u, 40, 40, 40, 40}, -2, InstIndexNULL));
        keys.insert(Type<InducerTableItem>::hashCode(InducerTableItem(context.get(), 5, 1)));
    }
    EXPECT_EQ(keys.size(), 1000u);
}

TEST(ContextSegment, seesOtherWordsOnlyFromTheBoundary) {
    const Array<unsigned short> units{0, 1, 2, 3, 0};
    const Array<short> words{0, 0, 1, 1, 2};
    const struct {
        // The limits count only units of other words. With centre 2 and limits of 0, unit 3 of the
        // same word is still seen, so end, which is exclusive, is 2. With limits of 9, the left
        // side opens to both units of word 0, but the right side stays closed, because the centre
        // isn't the last unit of its word.
        short maxLeft, maxRight, centre, begin, end;
    } cases[] = {
        {1, 1, 0, 0, 2},  {1, 1, 1, -1, 2}, {1, 1, 2, -1, 2}, {1, 1, 4, -1, 1},
        {9, 9, 2, -2, 2}, {9, 9, 3, -1, 2}, {0, 0, 2, 0, 2},  {2, 0, 4, -2, 1},
    };
    for (const auto& c : cases) {
        const Ref<ContextSegment> context(
            new ContextSegment(units, words, 0, 7, c.maxLeft, c.maxRight));
        context->setOffset(-c.centre);
        EXPECT_EQ(context->begin(), c.begin) << c.centre;
        EXPECT_EQ(context->end(), c.end) << c.centre;
        EXPECT_EQ(context->getAt(0), units[c.centre]);
        EXPECT_EQ(context->getAt(c.end), InstIndexNULL);
        EXPECT_EQ(context->getAt(Context::kStateOffset), InstIndexNULL);
        EXPECT_THROW(context->setOffset(-5), IllegalArgumentException);
    }
    EXPECT_THROW(ContextSegment({}, {}, 0, 7, 0, 0), IllegalArgumentException);
    // An hour of speech.
    Array<unsigned short> hour;
    Array<short> hourWords;
    for (int i = 0; i < 70000; ++i) {
        hour.pushBack(static_cast<unsigned short>(i % 100));
        hourWords.pushBack(static_cast<short>(i % 3));
    }
    const Ref<ContextSegment> context(new ContextSegment(hour, hourWords, 0, 7, 1, 1));
    // Position 65540 doesn't fit into 16 bits. Cut down to 4, it would give the unit 4 instead of
    // 65540 % 100 = 40.
    context->setOffset(-65540);
    EXPECT_EQ(context->begin(), -1);
    EXPECT_EQ(context->getAt(0), 40);
}

/// A tree in which questions are shared. It also finds the answers by asking one question after the
/// other.
struct RandomTree {
    RandomTree(std::mt19937& random, AbstractInstMap* units, Modeler* modeler) {
        const auto draw = [&](int n) { return static_cast<int>(random() % unsigned(n)); };
        for (int i = 0; i < 40; ++i) {
            // A child is a leaf or a node with a smaller number, so no chain of questions can come
            // back to itself and every walk ends. Node 0 has only leaves.
            const auto child = [&] {
                return i == 0 || draw(3) == 0 ? TreeBuilder::leaf(draw(20))
                                              : static_cast<std::uint16_t>(draw(i));
            };
            const int offset = draw(5) == 0 ? TreeBuilder::kState : draw(5) - 2;
            nodes.push_back({offset, draw(2), random() & 0x1F, child(), child()});
            const Node& n = nodes.back();
            builder.ask(n.offset, n.attribute, n.mask, n.no, n.yes);
        }
        for (int i = 0; i < 5; ++i) root.push_back(static_cast<std::uint16_t>(39 - i));
        tree = builder.make(units, modeler, 0, 0, root, {2, 2, 1, 1});
    }

    int walk(const AbstractInstMap& units, const FlatContext& c) const {
        const auto slotOf = [&](int offset, int attribute) {
            const unsigned short unit = offset == TreeBuilder::kState ? c.state_ : c.unitAt(offset);
            const unsigned short value =
                units.getAttribValue(unit, static_cast<unsigned short>(attribute));
            // A missing value is slot 0 and value v is slot v + 1, which is the bit of the mask to
            // look at. With the mask 0b101, a missing value and value 1 lead to yes, and value 0
            // leads to no.
            return value == AttribValueNULL ? 0 : value + 1;
        };
        int code = root[static_cast<std::size_t>(slotOf(0, 0))];
        // Codes from 0x8000 on are leaves and hold the model in the lower bits; smaller ones are
        // numbers of nodes.
        while (code < 0x8000) {
            const Node& n = nodes[static_cast<std::size_t>(code)];
            code = n.mask >> slotOf(n.offset, n.attribute) & 1 ? n.yes : n.no;
        }
        return code - 0x8000;
    }

    struct Node {
        int offset;
        int attribute;
        std::uint64_t mask;
        std::uint16_t no;
        std::uint16_t yes;
    };
    std::vector<Node> nodes;
    std::vector<std::uint16_t> root;
    TreeBuilder builder;
    Ref<ImmutableInducerTree> tree;
};

TEST(ImmutableInducerTree, answersLikeAWalkOverItsQuestions) {
    std::mt19937 random(3);
    const Ref<ImmutableInstMap> units = smallMap();
    const Ref<Modeler> modeler(new build::FunctionModeler(20, noCost));
    for (int round = 0; round < 20; ++round) {
        const RandomTree tree(random, units.get(), modeler.get());
        for (int i = 0; i < 500; ++i) {
            FlatContext c(2);
            for (int o = -2; o <= 2; ++o) {
                c.unitAt(o) = random() % 6 ? static_cast<unsigned short>(random() % 4) : 0xFFFF;
            }
            c.state_ = static_cast<unsigned short>(4 + random() % 2);
            const int model = tree.walk(*units, c);
            ASSERT_EQ(tree.tree->getModelIndex(c), model);
            ASSERT_EQ(tree.tree->getModel(c.toContext().get()), model);
        }
    }
}

TEST(ImmutableInducerTree, everyWalkEndsAlsoInDamagedFiles) {
    std::mt19937 random(5);
    const Ref<ImmutableInstMap> units = smallMap();
    const Ref<Modeler> modeler(new build::FunctionModeler(20, noCost));
    const RandomTree tree(random, units.get(), modeler.get());
    const std::string bytes = written([&](ObjectOutputStream* out) { tree.tree->write(out); });
    forEachDamage(bytes, [&](const std::string& damaged) {
        const Ref<ImmutableInducerTree> read = ImmutableInducerTree::readAndConstruct(
            streamOver(damaged).get(), units.get(), modeler.get());
        for (unsigned short unit = 0; unit < 6; ++unit) {
            FlatContext c(2);
            c.unitAt(0) = c.unitAt(-1) = c.unitAt(1) = unit;
            c.state_ = 4;
            const int model = read->getModelIndex(c);
            // The modeler has 20 models, so any other number would point outside it. A circle
            // among the damaged nodes would keep the call above from returning.
            ASSERT_TRUE(model >= 0 && model < 20);
        }
    });
}

}  // namespace
}  // namespace QEL
