/*
 * Checks that an editable decision tree, its stored form and the flat form made from it give the
 * same model for a context, and that damaged or unsuitable trees are refused. World holds the
 * inventory, the models and one InducerTree, whose items are added by name and refer to each other
 * by number. An item plays a part in the answers and in the stored form only if the root leads to
 * it. The walk() of World asks the questions one by one and gives the answer that the other forms
 * are compared with.
 */
#include <gtest/gtest.h>

#include <random>

#include "base/Exception.h"
#include "base/StreamBytes.h"
#include "inducer/Attrib.h"
#include "inducer/ImmutableInducerTree.h"
#include "inducer/InducerTree.h"
#include "inducer/Registered.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

constexpr int kModelN = 50;

struct World {
    World() {
        registerClasses();
        std::vector<build::Unit> list;
        for (int i = 0; i < 8; ++i) list.push_back({std::string(1, char('a' + i)), {i % 4, i / 4}});
        units = build::makeInstMap({{"place", {"p0", "p1", "p2", "p3"}}, {"voice", {"v0", "v1"}}},
                                   list);
        models = new build::FunctionModeler(kModelN, [](int, int) { return ModelScore(0); });
        tree = new InducerTree(units.get(), models.get(), 2, 2);
    }

    /// Adds random questions about existing items, so that answers and questions are shared.
    void grow(std::mt19937& random, int questionN) {
        for (int m = 0; m < 6; ++m) {
            InducerTreeLeaf::newInstance(String::valueOf(m), m, tree.get());
        }
        const auto pick = [&](int n) { return static_cast<int>(random() % unsigned(n)); };
        for (int q = 0; q < questionN; ++q) {
            // The size is taken before the question is added, so its children all have smaller
            // numbers and no circle can arise.
            const int size = tree->getSize();
            const bool place = pick(2) == 0;
            const Ref<InducerTreeItem> item = InducerTreePartition::newInstance(
                String("q") + String::valueOf(q), place ? "place" : "voice",
                static_cast<short>(pick(5) - 2), pick(size), 1.0, tree.get());
            auto* question = dynamicCast<InducerTreePartition>(item);
            for (unsigned short v = 0; v < (place ? 4 : 2); ++v) {
                // A value may also lead to the default child explicitly.
                if (pick(3) > 0) question->children_.put(v, pick(5) == 0 ? INDEXNULL : pick(size));
            }
            if (pick(2) == 0) question->noneNext_ = pick(size);
        }
        tree->setRoot(tree->getSize() - 1);
    }

    Ref<ContextArray> context(std::mt19937& random) const {
        Array<unsigned short> list;
        for (int i = 0; i < 5; ++i) {
            const auto unit = static_cast<unsigned short>(random() % 9);
            list.pushBack(unit == 8 ? InstIndexNULL : unit);
        }
        return new ContextArray(list, -2, InstIndexNULL);
    }

    /// Finds the answer by asking one question after the other.
    int walk(const Context& c) const {
        int item = tree->getRoot();
        for (;;) {
            const auto* question = dynamicCast<InducerTreePartition>(tree->getItem(item));
            if (!question) return tree->getItem(item)->getModel();
            const unsigned short unit = question->offset_ == Context::kStateOffset
                                            ? c.getState()
                                            : c.getAt(question->offset_);
            const unsigned short value = units->getAttribValue(unit, question->attrib_);
            // A unit without a value goes to noneNext_, other values to their own child. If that
            // gives INDEXNULL, the default child next_ takes over in both cases.
            const int child =
                value == AttribValueNULL ? question->noneNext_ : question->children_.get(value);
            item = child == INDEXNULL ? question->next_ : child;
        }
    }

    std::string bytes() const {
        return written([&](ObjectOutputStream* out) { tree->write(out); });
    }
    Ref<InducerTree> read(const std::string& bytes) const {
        return InducerTree::readAndConstruct(streamOver(bytes).get(), units.get(), models.get());
    }

    Ref<ImmutableInstMap> units;
    Ref<Modeler> models;
    Ref<InducerTree> tree;
};

TEST(InducerTree, answersTheSameInAllForms) {
    std::mt19937 random(3);
    for (int round = 0; round < 50; ++round) {
        World w;
        w.grow(random, 12);
        const Ref<InducerTree> again = w.read(w.bytes());
        // Items that the root doesn't lead to aren't stored, so the tree may shrink. The numbers
        // of the items may change with that, but the answers may not.
        EXPECT_LE(again->getSize(), w.tree->getSize());
        const Ref<ImmutableInducerTree> flat = ImmutableInducerTree::construct(w.tree.get());
        const std::string bytes = written([&](ObjectOutputStream* out) { flat->write(out); });
        const Ref<ImmutableInducerTree> flatAgain = ImmutableInducerTree::readAndConstruct(
            streamOver(bytes).get(), w.units.get(), w.models.get());
        EXPECT_TRUE(*flat == *flatAgain);
        for (int i = 0; i < 100; ++i) {
            const Ref<ContextArray> c = w.context(random);
            const int model = w.walk(*c);
            for (const Inducer* inducer :
                 {static_cast<Inducer*>(w.tree.get()), static_cast<Inducer*>(again.get()),
                  static_cast<Inducer*>(flat.get()), static_cast<Inducer*>(flatAgain.get())}) {
                ASSERT_EQ(inducer->getModel(c.get()), model);
                ASSERT_EQ(inducer->getModelIndex(FlatContext(c.get(), 2)), model);
            }
        }
    }
}

/// Adds a question. Its values lead to the children in their order; the last one is the default
/// child.
InducerTreePartition* ask(const World& w, const char* name, const char* attrib, short offset,
                          std::initializer_list<int> children) {
    // The last child serves twice, for the last value and as the default. The tree keeps the
    // question alive after item is gone, so the caller can still change it through the returned
    // pointer.
    const Ref<InducerTreeItem> item = InducerTreePartition::newInstance(
        name, attrib, offset, children.end()[-1], 0, w.tree.get());
    auto* question = dynamicCast<InducerTreePartition>(item);
    unsigned short value = 0;
    for (const int child : children) question->children_.put(value++, child);
    // Each call makes its question the root, so the top question has to be asked last.
    w.tree->setRoot(w.tree->getIndex(name));
    return question;
}

TEST(ImmutableInducerTree, numbersItsNodesInTheOrderOfStoredTrees) {
    using build::TreeBuilder;
    World w;
    for (int m = 0; m < 8; ++m) {
        InducerTreeLeaf::newInstance(String::valueOf(m), m, w.tree.get());
    }
    // Both values and the default lead to leaf 7, so there is nothing to ask. The question gets no
    // node, and node 4 points straight to the leaf.
    ask(w, "single", "voice", 0, {7, 7});                       // 8
    ask(w, "left", "place", -1, {0, 1, 0, 2});                  // 9
    ask(w, "state", "voice", Context::kStateOffset, {3, 4});    // 10
    // Value 3 shares the default child 10, but a missing value goes to 6, so the chain needs one
    // more node, 5, that tells these two apart.
    ask(w, "right", "place", 1, {9, 5, 8, 10})->noneNext_ = 6;  // 11
    ask(w, "voice", "voice", 2, {5, 6});                        // 12
    ask(w, "root", "voice", 0, {11, 12});
    // The root leads to the nodes 0 and 1. The last of them is filled in first, so its chain goes
    // on with the nodes 3, 4 and 5, behind the node 2 of "left".
    TreeBuilder expected;
    // Bit 0 stands for a missing value and bit v + 1 for value v. In "voice", value 0 leads to 5,
    // and both value 1 and a missing one to the default 6, which gives 0b101.
    expected.ask(2, 1, 0b101, TreeBuilder::leaf(5), TreeBuilder::leaf(6));
    expected.ask(1, 0, 0b11101, 2, 3);
    expected.ask(-1, 0, 0b10101, TreeBuilder::leaf(0), 7);
    expected.ask(1, 0, 0b11011, TreeBuilder::leaf(5), 4);
    expected.ask(1, 0, 0b10111, TreeBuilder::leaf(7), 5);
    expected.ask(1, 0, 0b01111, 6, TreeBuilder::leaf(6));
    expected.ask(TreeBuilder::kState, 1, 0b101, TreeBuilder::leaf(3), TreeBuilder::leaf(4));
    expected.ask(-1, 0, 0b11011, TreeBuilder::leaf(1), TreeBuilder::leaf(2));
    // The root is a table instead of a node: a missing value and value 1 lead to "voice", node 0,
    // and value 0 to "right", node 1, hence {0, 1, 0}.
    EXPECT_TRUE(*ImmutableInducerTree::construct(w.tree.get()) ==
                *expected.make(w.units.get(), w.models.get(), 0, 1, {0, 1, 0}, {2, 2, 0, 0}));
}

TEST(ImmutableInducerTree, refusesTreesThatItCannotHold) {
    // Builds a tree that can be flattened, lets change spoil one thing in it and asks the result
    // with a context without units. Untouched, the missing voice leads to the default child, the
    // empty table "t", and so to its model 2.
    const auto flatten = [](auto change) {
        World w;
        InducerTreeLeaf::newInstance("a", 1, w.tree.get());
        InducerTreeTable::newInstance("t", 2, 1, 1, w.tree.get());
        InducerTreePartition* root = ask(w, "root", "voice", 0, {0, 1});
        change(w, *root);
        return ImmutableInducerTree::construct(w.tree.get())->getModelIndex(FlatContext(2));
    };
    EXPECT_EQ(flatten([](World&, InducerTreePartition&) {}), 2);
    EXPECT_THROW(flatten([](World&, auto& root) { root.offset_ = 5; }), Exception);
    EXPECT_THROW(flatten([](World&, auto& root) { root.next_ = INDEXNULL; }), Exception);
    EXPECT_THROW(flatten([](World& w, auto&) { w.tree->setRoot(INDEXNULL); }), Exception);
    EXPECT_THROW(flatten([](World& w, auto&) { w.tree->setRoot(0); }), Exception);
    // 32767 is the largest model that fits beside the leaf bit 0x8000 in 16 bits.
    for (const int model : {INDEXNULL, 32768}) {
        EXPECT_THROW(flatten([&](World& w, auto&) {
                         InducerTreeLeaf::newInstance("a", model, w.tree.get());
                     }),
                     Exception);
    }
    // A table is flattened to its own model as long as it is empty. This entry would be lost, so
    // the tree is refused.
    EXPECT_THROW(flatten([](World& w, auto&) {
                     const Ref<ContextArray> c(new ContextArray({4}, 0, InstIndexNULL));
                     w.tree->put(c.get(), 3, 1);
                 }),
                 Exception);
}

TEST(InducerTree, tablesKnowSingleContexts) {
    World w;
    InducerTreeTable::newInstance("t", 7, 1, 1, w.tree.get());
    w.tree->setRoot(0);
    // The table looks one unit to each side. 1 2 3 is the same key in seen and alike, whose outer
    // units differ, while other has a 4 on the right.
    const Ref<ContextArray> seen(new ContextArray({0, 1, 2, 3, 4}, -2, InstIndexNULL));
    const Ref<ContextArray> alike(new ContextArray({5, 1, 2, 3, 5}, -2, InstIndexNULL));
    const Ref<ContextArray> other(new ContextArray({0, 1, 2, 4, 4}, -2, InstIndexNULL));
    const Ref<ContextArray> edge(
        new ContextArray({InstIndexNULL, InstIndexNULL, 2, InstIndexNULL}, -2, InstIndexNULL));
    EXPECT_EQ(w.tree->put(seen.get(), 9, 1.5f), 0);
    // Falls together with entry 0: its count grows from 1.5 to 3.5, but the model stays 9 and
    // doesn't become 3. With the 1 of the next entry, the counts add up to 4.5.
    EXPECT_EQ(w.tree->put(alike.get(), 3, 2), 0);
    EXPECT_EQ(w.tree->put(edge.get(), 4, 1), 1);
    const auto check = [&](const InducerTree& tree) {
        EXPECT_EQ(tree.getModel(alike.get()), 9);
        EXPECT_EQ(tree.getModel(other.get()), 7);
        EXPECT_EQ(tree.getModel(edge.get()), 4);
        EXPECT_EQ(tree.getModelIndex(FlatContext(alike.get(), 2)), 9);
        EXPECT_EQ(tree.getTable()->counts(0), 4.5f);
    };
    check(*w.tree);
    check(*w.read(w.bytes()));
    EXPECT_EQ(w.tree->root()->pruneTreeTable(2), 1);
    EXPECT_EQ(w.tree->getModel(edge.get()), 7);
}

TEST(InducerTree, storesSingleItemsAndEntries) {
    World w;
    const auto context = [](unsigned short left) {
        return Ref<ContextArray>(new ContextArray({left, 6, 7}, -1, 5));
    };
    InducerTreeLeaf::newInstance("a", 3, w.tree.get());
    InducerTreeTable::newInstance("t", 7, 1, 1, w.tree.get());
    ask(w, "q", "voice", 1, {0, 1});
    // Put straight into the shared table, this entry gets number 0 but isn't tied to an item. The
    // next one goes through the tree: unit 7 at offset 1 has the voice 1, which leads to "t", so
    // only entry 1 belongs to that item.
    w.tree->getTable()->put(context(2).get(), 8, 1);
    EXPECT_EQ(w.tree->put(context(4).get(), 9, 2.5f), 1);

    // The first part of a stored tree, and one item.
    IndexMapper<unsigned short> attribs;
    IndexMapper<int> entries;
    attribs.put(0);
    w.tree->mapIndices(attribs, entries);
    EXPECT_EQ(attribs.getInverse(), (Array<unsigned short>{1}));
    EXPECT_EQ(entries.getInverse(), (Array<int>{1}));
    const std::string table = written([&](ObjectOutputStream* out) {
        w.tree->getItem(1)->write(out, w.tree.get(), attribs, entries);
    });
    EXPECT_EQ(table, streamBytes("t", false, char{0}, false, 7, short{1}, short{1}, 1, 0, 0.0));
    World other;
    // The stored number 0 is a place in this list, so the reader ties the item to entry 4.
    entries.assign({4});
    InducerTreeTable::readAndConstruct(streamOver(table).get(), other.tree.get(), attribs, entries);
    const auto* read = dynamicCast<InducerTreeTable>(other.tree->getItem(0));
    ASSERT_TRUE(read);
    EXPECT_TRUE(read->entries_.find(4));
    const auto* question = dynamicCast<InducerTreeNode>(w.tree->getItem(2));
    ASSERT_TRUE(question);
    EXPECT_EQ(question->InducerTreeNode::toString(), "<InducerTreeNode name=\"q\"/>\n");

    // One entry of the table is changed.
    const InducerTable& seen = *w.tree->getTable();
    // Entry 0 has the count 1 and is passed over, so its unit 2 is not in the list. The iterator
    // further down adds it at the end.
    seen.mapIndices(2.0f);
    EXPECT_EQ(seen.unitMapper_.getInverse(), (Array<unsigned short>{4, 6, 7, 5}));
    const std::string entry =
        written([&](ObjectOutputStream* out) { seen.find(context(4).get())->write(out, false); });
    const Ref<InducerTableIterator> it = other.tree->getTable()->begin();
    it->read(streamOver(entry).get(), seen.unitMapper_);
    EXPECT_EQ(it->getIndex(), 0);
    EXPECT_EQ(other.tree->getTable()->getModelIndex(context(4).get()), 9);
    EXPECT_EQ(other.tree->getTable()->counts(0), 2.5f);
    seen.begin()->mapIndices();
    EXPECT_EQ(seen.unitMapper_.getInverse().back(), 2);
    EXPECT_THROW(seen.mapIndices(Array<int>{2}), IndexOutOfBoundsException);
    EXPECT_THROW(InducerTableItem(context(InstIndexNULL).get(), 8, 1), Exception);
}

TEST(InducerTree, standsCirclesWhileItIsEdited) {
    World w;
    const auto ask = [&](const char* name, int next) {
        return InducerTreePartition::newInstance(name, "voice", 0, next, 0, w.tree.get());
    };
    InducerTreeLeaf::newInstance("A", 1, w.tree.get());
    ask("B", 0);
    w.tree->setRoot(1);
    EXPECT_THROW(ask("C", 2), IndexOutOfBoundsException);
    const Ref<ContextArray> context(new ContextArray({0}, 0, InstIndexNULL));
    for (const int next : {0, 1}) {
        // The name exists, so the question takes the place of item 0, and "B" now leads to it.
        // With 0, "A" leads to itself; with 1, "A" and "B" lead to each other.
        const Ref<InducerTreeItem> item = ask("A", next);
        EXPECT_EQ(w.tree->getItem(0), item);
        // Lookups may run into a circle while the tree is edited, and then give INDEXNULL. A
        // circle can't be stored or flattened, so those calls throw.
        EXPECT_EQ(w.tree->findIndex(context.get()), INDEXNULL);
        EXPECT_EQ(w.tree->getModelIndex(context.get()), INDEXNULL);
        EXPECT_EQ(w.tree->getModelIndex(FlatContext(context.get(), 1)), INDEXNULL);
        EXPECT_EQ(w.tree->put(context.get(), 1, 1), INDEXNULL);
        EXPECT_THROW(w.bytes(), Exception);
        EXPECT_THROW(ImmutableInducerTree::construct(w.tree.get()), Exception);
    }
    InducerTreeLeaf::newInstance("C", 5, w.tree.get());
    ask("A", 2);
    EXPECT_EQ(w.tree->getModelIndex(context.get()), 5);
    // The root doesn't lead to this item.
    ask("D", 0);
    // "D" leads to itself, but the root doesn't lead to "D", so the tree can be stored. What comes
    // back are "B", "A" and "C".
    ask("D", 3);
    EXPECT_EQ(w.read(w.bytes())->getSize(), 3);
    // This question has no default child, so it leads nowhere, and can't form a cycle.
    w.tree->setRoot(w.tree->putItem(new InducerTreePartition("E", 0, 0, INDEXNULL, 0)));
    EXPECT_EQ(w.tree->getDepth(), 1);
    EXPECT_EQ(w.tree->getModelIndex(context.get()), INDEXNULL);
}

TEST(InducerTree, refusesDamage) {
    std::mt19937 random(5);
    World grown;
    grown.grow(random, 6);
    forEachDamage(grown.bytes(), [&](const std::string& damaged) {
        const Ref<InducerTree> tree = grown.read(damaged);
        // Only the end of the call matters: a circle in a tree that was read would keep it from
        // returning.
        for (int i = 0; i < 5; ++i) tree->getModel(grown.context(random).get());
    });
}

TEST(InducerTree, refusesWaysThatAreTooLong) {
    World w;
    InducerTreeLeaf::newInstance("0", 1, w.tree.get());
    const auto growTo = [&](int itemN) {
        // Item i leads to item i - 1, so the last of 4096 items has a way of 4096 items, the leaf
        // included. That is the longest way that can be read.
        for (int i = w.tree->getSize(); i < itemN; ++i) {
            InducerTreePartition::newInstance(String::valueOf(i), "voice", 0, i - 1, 0,
                                              w.tree.get());
        }
    };
    growTo(4096);
    EXPECT_EQ(w.tree->getDepth(), 4096);
    EXPECT_EQ(w.read(w.bytes())->getSize(), 4096);
    growTo(4097);
    EXPECT_THROW(w.read(w.bytes()), IOException);
}

TEST(InducerTree, refusesTheTableOfAnotherTree) {
    World w;
    const Ref<Modeler> others(
        new build::FunctionModeler(2 * kModelN, [](int, int) { return ModelScore(0); }));
    const Ref<InducerTree> other(new InducerTree(w.units.get(), others.get(), 2, 2));
    const std::string bytes = written([&](ObjectOutputStream* out) {
        // The table comes first, so that the reference in the tree below means an object that the
        // stream already knows.
        out->writeReference(other->getTable());
        out->write(static_cast<signed char>(0));
        for (int i = 0; i < 4; ++i) out->write(short{1});
        out->writeReference(other->getTable());
        out->write(true);
        out->write(false);
        out->write(0);
    });
    const auto readWith = [&](Modeler* modeler) {
        const Ref<ObjectInputStream> in = streamOver(bytes);
        Ref<InducerTable> table;
        // Reads the table for 100 models before the tree. The tree then gets this same object and
        // has to notice if its own modeler is another one.
        read<InducerTable, AbstractInstMap*, Modeler*>(in.get(), table, w.units.get(),
                                                       others.get());
        return InducerTree::readAndConstruct(in.get(), w.units.get(), modeler);
    };
    EXPECT_EQ(readWith(others.get())->getSize(), 0);
    EXPECT_THROW(readWith(w.models.get()), IOException);
}

}  // namespace
}  // namespace QEL
