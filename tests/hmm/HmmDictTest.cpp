/*
 * Checks how words become sequences of HMMs, and the maps, sets and caches used on the way. Random
 * worlds with fixed seeds supply units, topologies and inducers, and the results of HmmDict and
 * HmmMap are compared with what the inducers give directly. HMM numbers depend on the order in
 * which HMMs were added, so comparisons across maps use the topology name and the model numbers
 * instead. Words are added in steps, because a new word can bring new neighbours to those handled
 * before. Stored forms are read back, also damaged ones or into other dictionaries, and must lead
 * to equal or at least usable objects.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "hmm/HmmDict.h"
#include "hmm/HmmWorld.h"

namespace QEL {
namespace {

using Units = Array<unsigned short>;

// Gives a form that doesn't depend on the number of an HMM, such as "t0 3 7" for topology t0 with
// models 3 and 7.
std::string textOf(const Hmm& hmm) {
    std::string text = hmm.getTopo()->name.utf8();
    for (int s = 0; s < hmm.getStateN(); ++s) text += " " + std::to_string(hmm.getModels()[s]);
    return text;
}

/// Compares the HMMs of all words, between all neighbours, with those that the inducers give.
void checkAll(const HmmWorld& world, const HmmDict& hmms) {
    const Dict& dict = *hmms.dict;
    // Tells whether a unit can stand next to a word: the left neighbour has to end some word of
    // the dictionary and the right one has to begin one. The unknown neighbour is possible
    // everywhere.
    const auto isFirstOrLast = [&](unsigned short unit, bool first) {
        if (unit == InstIndexNULL) return true;
        for (int e = 0; e < dict.getSize(); ++e) {
            if (unit == (first ? dict.getFirstInst(e) : dict.getLastInst(e))) return true;
        }
        return false;
    };
    // The unknown neighbour is tried along with the eight units of the world.
    Units neighbours{InstIndexNULL};
    for (unsigned short unit = 0; unit < 8; ++unit) neighbours.pushBack(unit);
    for (int e = 0; e < dict.getSize(); ++e) {
        const Units word = dict.getPron(e);
        // A word without units has no sequence, and its cost keeps it out of any path.
        if (word.empty()) {
            EXPECT_FALSE(hmms.hasSequence(e));
            EXPECT_EQ(dict.getCost(e), WORSTSCORE);
            continue;
        }
        for (unsigned short left : neighbours) {
            for (unsigned short right : neighbours) {
                // Sequences are compared only for neighbours that the dictionary can produce.
                // Other pairs have no promised result here.
                if (!isFirstOrLast(left, false) || !isFirstOrLast(right, true)) continue;
                Array<int> sequence;
                hmms.getHmmArray(left, e, right, sequence);
                ASSERT_EQ(sequence.size(), word.size());
                for (int i = 0; i < word.size(); ++i) {
                    ASSERT_EQ(textOf(*(*hmms.hmmMap)[sequence[i]]),
                              world.hmmOf(word, i, left, right))
                        << "word " << e << " unit " << i;
                }
            }
        }
    }
}

TEST(HmmDict, wordsHaveTheHmmsOfTheirNeighbours) {
    // The seed is fixed, so a failure shows up again in the next run.
    std::mt19937 random(7);
    for (int round = 0; round < 30; ++round) {
        const HmmWorld world(random);
        const Ref<Vocab> vocab(new VocabBase(true));
        const Ref<DictBase> dict(new DictBase(vocab.get(), world.units.get()));
        // The last argument is the size of the cache, here 1 to 50. Small ones force HMMs out
        // while words are still being handled, which must not change the sequences.
        const Ref<HmmDict> hmms(
            new HmmDict(world.map.get(), dict.get(), 1 + static_cast<int>(random() % 50)));
        // In each step, words get neighbours that weren't there before.
        for (int step = 1; step <= 4; ++step) {
            // The first dictionary is large, since large ones are handled in a different way.
            for (int i = 0; i < (round == 0 ? 300 : 6); ++i) {
                Units units;
                for (unsigned n = random() % 5; n > 0; --n) {
                    // Step 1 draws from units 0 and 1 and step 4 from units 0 to 7, so later words
                    // begin and end with units that earlier words haven't met.
                    units.pushBack(static_cast<unsigned short>(random() % unsigned(2 * step)));
                }
                // Each word is named by its own number, which lets the smaller vocabulary below
                // pick words by number.
                const std::string word = std::to_string(dict->getSize());
                dict->append(vocab->put(String(word.c_str())), units,
                             units.empty() ? WORSTSCORE : ModelScore(0));
            }
            // Searches ask for single words only.
            hmms->updateExistingHmmSequences();
            for (int i = 0; i < 3; ++i) {
                const int e = static_cast<int>(random() % unsigned(dict->getSize()));
                // A word without units is refused, and so is the number just past the end of the
                // dictionary.
                EXPECT_EQ(hmms->put(e), !dict->getPron(e).empty());
            }
            EXPECT_FALSE(hmms->put(dict->getSize()));
            // Step 2 leaves most words without putAll, so that step 3 has to catch up on the words
            // of two steps at once.
            if (step == 2) continue;
            hmms->putAll();
            checkAll(world, *hmms);
        }

        // The stored form is read into a dictionary that has another word already, so that the
        // numbers differ.
        const std::string bytes = written([&](ObjectOutputStream* out) { hmms->saveShallow(out); });
        const Ref<Vocab> vocab2(new VocabBase(true));
        const Ref<DictBase> dict2(new DictBase(vocab2.get(), world.units.get()));
        dict2->append(vocab2->put("first"), Units{3, 1}, ModelScore(0));
        // The map starts empty, so the HMMs get new numbers on loading. It is also shared with the
        // third dictionary below, which then finds HMMs there already.
        const Ref<HmmMap> map2(new HmmMap(world.topoTree.get(), world.modelTree.get()));
        const Ref<HmmDict> read(new HmmDict(map2.get(), dict2.get(), 2500));
        read->loadShallow(streamOver(bytes).get());
        // One more than before, for the word "first". The words that were read follow it, each
        // with its number raised by one.
        EXPECT_EQ(dict2->getSize(), dict->getSize() + 1);
        // The word "first" has no sequence yet, and its units 3 and 1 may be new neighbours for
        // the words that were read.
        read->putAll();
        checkAll(world, *read);

        // This vocabulary lacks every third word.
        const Ref<Vocab> vocab3(new VocabBase(false));
        for (int e = 0; e < dict->getSize(); ++e) {
            if (e % 3 > 0) vocab3->put(String::valueOf(e));
        }
        const Ref<DictBase> dict3(new DictBase(vocab3.get(), world.units.get()));
        const Ref<HmmDict> some(new HmmDict(map2.get(), dict3.get(), 2500));
        some->loadShallow(streamOver(bytes).get());
        EXPECT_EQ(dict3->getSize(), vocab3->getSize());
        // There is no putAll before this check: what was loaded has to be enough by itself.
        checkAll(world, *some);
    }
}

// Words are added three at a time to inducers that have no model for some contexts. A unit without
// a model inside a word makes the word unusable, while a gap that depends on the following word
// only makes it fall back to the unknown neighbour.
TEST(HmmDict, wordsWithoutHmmsDoNoHarm) {
    std::mt19937 random(9);
    const HmmWorld world(random);
    // Unit 7 has no models, and neither has unit 3 before unit 5.
    const auto modelOf = [](const FlatContext& c) {
        if (c.unitAt(0) == 7 || (c.unitAt(0) == 3 && c.unitAt(1) == 5)) return INDEXNULL;
        return (c.unitAt(-1) * 7 + c.unitAt(0) * 3 + c.unitAt(1) * 5 + c.state_) %
               HmmWorld::kModelN;
    };
    const Ref<Inducer> models(
        new build::FunctionInducer(world.units.get(), world.modeler.get(), 1, modelOf));
    const Ref<Inducer> topos(new build::FunctionInducer(world.units.get(), world.topos.get(), 1,
                                                        [](const FlatContext&) { return 0; }));
    const Ref<HmmMap> map(new HmmMap(topos.get(), models.get()));
    const Ref<DictBase> dict(
        new DictBase(Ref<Vocab>(new VocabBase(true)).get(), world.units.get()));
    const Ref<HmmDict> hmms(new HmmDict(map.get(), dict.get(), 20));
    const Units words[] = {{3, 1}, {7},    {1, 3}, {2, 7}, {3},    {3, 5},
                           {5, 3}, {0, 3}, {5},    {6, 7}, {4, 3}, {4}};
    const auto checkWords = [&] {
        for (int e = 0; e < dict->getSize(); ++e) {
            const Units word = dict->getPron(e);
            // In the words below unit 7 occurs only at the end, so looking at the last unit is
            // enough. In {3, 5} the gap lies within the word, so no neighbour can help.
            const bool isLost = word.back() == 7 || word == Units{3, 5};
            EXPECT_EQ(hmms->hasSequence(e), !isLost) << e;
            // The words were added with cost 0. Losing its HMMs raises the cost of a word to the
            // worst score.
            EXPECT_EQ(dict->getCost(e) >= WORSTSCORE, isLost) << e;
            if (isLost) continue;
            for (int left = 0; left < 8; ++left) {
                for (int right = 0; right < 8; ++right) {
                    Array<int> sequence;
                    hmms->getHmmArray(static_cast<unsigned short>(left), e,
                                      static_cast<unsigned short>(right), sequence);
                    // Only the last HMM is compared, since it is the one that depends on the right
                    // neighbour. In a word of one unit it depends on the left neighbour as well.
                    const int last = word.size() - 1;
                    FlatContext c(1);
                    c.unitAt(0) = word[last];
                    c.unitAt(-1) = last > 0 ? word[last - 1] : static_cast<unsigned short>(left);
                    c.unitAt(1) = static_cast<unsigned short>(right);
                    // If there is no HMM for this neighbour, that for an unknown neighbour is used.
                    if (word[last] == 3 && right == 5) c.unitAt(1) = InstIndexNULL;
                    // This is the first state of the topology, so it belongs to entry 0 of the
                    // models.
                    c.state_ = 8;
                    const auto isEnd = [&](int unit, bool first) {
                        for (int i = 0; i < dict->getSize(); ++i) {
                            if (unit == (first ? dict->getFirstInst(i) : dict->getLastInst(i))) {
                                return true;
                            }
                        }
                        return false;
                    };
                    // The sequence was asked for above even if no word supplies these neighbours.
                    // Only its content is left unchecked in that case.
                    if (!isEnd(left, false) || !isEnd(right, true)) continue;
                    EXPECT_EQ((*map)[sequence.back()]->getModels()[0], modelOf(c))
                        << e << " between " << left << " and " << right;
                }
            }
        }
    };
    for (const Units& units : words) {
        dict->append(dict->getVocab()->put(String::valueOf(dict->getSize())), units, ModelScore(0));
        // The twelve words make four rounds. The words {1, 3} and {3} get their sequences in the
        // first two, and only the third brings a word that begins with 5, so the fallback has to
        // work for sequences that exist already.
        if (dict->getSize() % 3 != 0) continue;
        hmms->putAll();
        checkWords();
    }
}

// Reading a damaged file may fail with an exception. If it succeeds, the sequences must still hold
// numbers that the map knows, also after more words were added.
TEST(HmmDict, damagedFilesGiveAnExceptionOrSoundSequences) {
    std::mt19937 random(8);
    const HmmWorld world(random);
    const auto dictOf = [&] {
        return Ref<DictBase>(
            new DictBase(Ref<Vocab>(new VocabBase(true)).get(), world.units.get()));
    };
    const Ref<DictBase> dict = dictOf();
    for (const Units& units : {Units{0}, Units{1, 2}, Units{2, 0, 3}}) {
        const std::string word = std::to_string(dict->getSize());
        dict->append(dict->vocab->put(String(word.c_str())), units, ModelScore(0));
    }
    const Ref<HmmDict> hmms(new HmmDict(world.map.get(), dict.get(), 20));
    hmms->putAll();
    const std::string bytes = written([&](ObjectOutputStream* out) { hmms->saveShallow(out); });
    forEachDamage(bytes, [&](const std::string& damaged) {
        // Map and dictionary are made anew for each damaged form, so that nothing is left over
        // from the one before.
        const Ref<HmmMap> map(new HmmMap(world.topoTree.get(), world.modelTree.get()));
        const Ref<DictBase> dict2 = dictOf();
        const Ref<HmmDict> read(new HmmDict(map.get(), dict2.get(), 20));
        read->loadShallow(streamOver(damaged).get());
        // The empty entry comes first and adds nothing, so the first pass uses the sequences just
        // as they were read.
        for (const Units& newWord : {Units{}, Units{4, 5}, Units{6}, Units{1, 7, 4}}) {
            // The words that were read get new neighbours when new words are added.
            if (!newWord.empty()) {
                dict2->append(dict2->vocab->put("new"), newWord, ModelScore(0));
                read->putAll();
            }
            Array<int> out;
            for (int e = 0; e < dict2->getSize(); ++e) {
                if (!read->hasSequence(e)) continue;
                // Unit 8 lies just beyond the units of the world, so an unknown number is tried as
                // a neighbour too.
                for (unsigned short unit = 0; unit < 9; ++unit) {
                    read->getHmmArray(unit, e, unit, out);
                }
            }
            // Looking up each number is the check itself, as the HMM isn't used for anything.
            for (int hmm : out) (*map)[hmm];
        }
    });
}

TEST(HmmDict, isEqualWhenItsWordsHaveTheSameHmms) {
    std::mt19937 random(12);
    const HmmWorld world(random);
    const Ref<DictBase> dict(
        new DictBase(Ref<Vocab>(new VocabBase(true)).get(), world.units.get()));
    for (const Units& units : {Units{0}, Units{1, 2}, Units{2, 0, 3}}) {
        dict->append(dict->vocab->put(String::valueOf(dict->getSize())), units, ModelScore(0));
    }
    const Ref<HmmDict> a(new HmmDict(world.map.get(), dict.get(), 20));
    // Only the size of the cache differs, 20 against 1, and it must not count in the comparison.
    const Ref<HmmDict> b(new HmmDict(world.map.get(), dict.get(), 1));
    a->putAll();
    EXPECT_FALSE(*a == *b);
    b->putAll();
    EXPECT_TRUE(*a == *b);
    // After clear the sequences are gone, but the words stay in the dictionary, so putAll can
    // build the same sequences again.
    b->clear();
    EXPECT_FALSE(b->hasSequence(1));
    b->putAll();
    EXPECT_TRUE(*a == *b);
}

// An item keeps its distinct HMMs in rising order, and for each class the slot of its HMM among
// them. The classes {5, 3, 5} give the values {3, 5} and the slots {1, 0, 1}, from which the full
// sequence is put together again. The value 70000 needs more than 16 bits, while the slots have
// just 16.
TEST(HmmMultiplexerItem, keepsEachHmmOnce) {
    using Item = HmmMultiplexerItem;
    const struct {
        Array<int> perClass, values;
        Array<unsigned short> slots;
        int unknownSlot;
    } cases[] = {
        {{5, 3, 5}, {3, 5}, {1, 0, 1}, -1},
        {{5, 70000, 3}, {3, 5, 70000}, {1, 2, 0}, 0},
        {{4}, {4}, {0}, 0},
        {{}, {}, {}, -1},
    };
    for (const auto& c : cases) {
        const Item item(c.perClass, Item::KIND_LAST);
        EXPECT_EQ(item.getHmmSequence(), c.perClass);
        EXPECT_EQ(item.getValues(), c.values);
        EXPECT_EQ(item.getClassSlots(), c.slots);
        EXPECT_EQ(item.getUnknownSlot(), c.unknownSlot);
        // Items with the same HMMs but of different kinds are not equal.
        EXPECT_FALSE(item == Item(c.perClass, Item::KIND_FIRST));

        const std::string bytes = written([&](ObjectOutputStream* out) { item.write(out); });
        Item read;
        read.read(streamOver(bytes).get());
        EXPECT_TRUE(read == item);
        // The unknown slot is compared separately, so that it is checked whether or not equality
        // looks at it.
        EXPECT_EQ(read.getUnknownSlot(), c.unknownSlot);
    }
    // The text shows the distinct values, not the HMM of each class, which would be 5, 3, 5.
    EXPECT_STREQ(Item({5, 3, 5}, Item::KIND_LAST).toString().utf8(), "[3, 5]");
    // The hash codes are fixed numbers, and they can be negative.
    EXPECT_EQ(Item({5, 3, 5}, Item::KIND_LAST).hashCode(), 70757);
    EXPECT_EQ(Item(Array<int>(6u, 40000), Item::KIND_LAST).hashCode(), -40015);
}

// The items differ only in the first of forty classes. The set drops repeated keys, so two items
// with the same key would leave fewer than 1000.
TEST(HmmMultiplexerItem, isToldApartInTables) {
    std::set<std::uint32_t> keys;
    for (int hmm = 0; hmm < 1000; ++hmm) {
        Array<int> perClass(40u, 40000);
        perClass[0] = hmm;
        keys.insert(Type<HmmMultiplexerItem>::hashCode({perClass, HmmMultiplexerItem::KIND_LAST}));
    }
    EXPECT_EQ(keys.size(), 1000u);
}

// A projector sees only the chosen features of a unit, and units that agree in them share an
// entry. Entries are numbered in the order in which units are registered.
TEST(InstProjector, joinsUnitsThatLookAlike) {
    const Ref<ImmutableInstMap> units = build::makeInstMap(
        {{"voiced", {"no", "yes"}}, {"place", {"a", "b", "c"}}},
        {{"p", {0, 0}}, {"b", {1, 0}}, {"t", {0, 1}}, {"d", {1, 1}}, {"k", {0, 2}}});
    // Without features all units look alike, so registering unit 3 also covers unit 1.
    const Ref<InstProjector> all = InstProjector::construct(units.get(), {});
    EXPECT_EQ(all->registerInst(3), 0);
    EXPECT_EQ(all->entryOf(1), 0);
    // The unknown unit gets the entry after the last registered one, here 1.
    EXPECT_EQ(all->entryOf(InstIndexNULL), 1);
    EXPECT_EQ(all->getRepresentatives(), Units{InstIndexNULL});

    // Feature 1 is the place, which pairs p with b and t with d and leaves k alone.
    const Ref<InstProjector> places = InstProjector::construct(units.get(), {1});
    // Unit 2 is t and takes entry 0, then b takes entry 1. Unit 3 is d, which has the same place
    // as t, and so gets entry 0 again.
    EXPECT_EQ(places->registerInst(2), 0);
    EXPECT_EQ(places->registerInst(1), 1);
    EXPECT_EQ(places->registerInst(3), 0);
    EXPECT_EQ(places->registerInst(InstIndexNULL), 2);
    // A number beyond the five units counts as unknown, like InstIndexNULL.
    EXPECT_EQ(places->registerInst(200), 2);
    EXPECT_EQ(places->classOf(0), 1);
    // Nothing with the place of k was registered, so k has no class, and entryOf gives it the
    // entry for unknown units.
    EXPECT_EQ(places->classOf(4), InstProjector::kNoClass);
    // Each entry is represented by the unit that was registered first. The extra parentheses keep
    // the macro from splitting its arguments at the comma inside the braces.
    EXPECT_EQ(places->getRepresentatives(), (Units{2, 1}));

    ImmutableInstMap::registerClassForDeserialization();
    std::string bytes = written([&](ObjectOutputStream* out) { places->write(out); });
    for (const char version : {2, 1}) {
        // The second byte holds the version of the format. The same content must be readable as
        // version 2 and as version 1, while version 3 is refused below.
        bytes[1] = version;
        const Ref<InstProjector> read = InstProjector::readAndConstruct(streamOver(bytes).get());
        const int expected[] = {1, 1, 0, 0, 2, 2};
        for (unsigned short unit = 0; unit < 6; ++unit) {
            EXPECT_EQ(read->entryOf(unit), expected[unit]);
            EXPECT_EQ(places->entryOf(unit), expected[unit]);
        }
        EXPECT_EQ(read->getRepresentatives(), (Units{2, 1}));
        // A projector that was read is complete and takes no unit of a new class.
        EXPECT_THROW(read->registerInst(4), Exception);
    }
    bytes[1] = 3;
    EXPECT_THROW(InstProjector::readAndConstruct(streamOver(bytes).get()), IOException);
}

// An HMM is known by its topology and its models, so putting the same pair again gives the old
// number. Mapping between two sets finds topologies by name, since their numbers may differ.
TEST(HmmSet, findsItsHmmsInOtherSets) {
    std::mt19937 random(13);
    const HmmWorld world(random);
    const auto topo = [](const Ref<TopoMap>& topos, int t) { return (*topos)[t].get(); };
    const Ref<HmmSet> set(new HmmSet(world.topos.get(), world.modeler.get()));
    EXPECT_EQ(set->put(topo(world.topos, 0), Array<int>{3, 7}), 0);
    EXPECT_EQ(set->put(topo(world.topos, 1), Array<int>{3, 7}), 1);
    EXPECT_EQ(set->put(topo(world.topos, 0), Array<int>{3, 7}), 0);
    EXPECT_EQ(HmmSet::mapHmmIndexes(set.get(), set.get()), (Array<int>{0, 1}));
    // The topology has two states, so three models don't fit.
    EXPECT_THROW(set->put(topo(world.topos, 0), Array<int>{3, 7, 5}), IllegalArgumentException);

    // The same topologies, in another order. They are found by name.
    const Ref<TopoMap> topos(new TopoMap(world.units.get()));
    for (const char* name : {"t1", "t0"}) {
        TopoFwd::newInstance(name, Units{8, 9}, ModelScore(1), ModelScore(1), topos.get());
    }
    const Ref<HmmSet> other(new HmmSet(topos.get(), world.modeler.get()));
    EXPECT_EQ(other->put(topo(topos, 0), Array<int>{3, 7}), 0);
    // The first HMM uses t0, which no HMM in the other set had, so it is added there as number 1.
    // The second uses t1 and is found as number 0.
    EXPECT_EQ(HmmSet::mapHmmIndexes(set.get(), other.get()), (Array<int>{1, 0}));

    // One model fewer than the set was made for is too few, since HMMs may refer to the last one.
    const Ref<ModelerFeature> fewer(new build::FunctionModeler(HmmWorld::kModelN - 1, nullptr));
    EXPECT_EQ(messageOf([&] { set->setModeler(fewer.get()); }),
              "HmmSet::setModeler got incompatible modeler");
    const Ref<TopoMap> noTopos(new TopoMap(world.units.get()));
    const Ref<HmmSet> bare(new HmmSet(noTopos.get(), world.modeler.get()));
    EXPECT_EQ(messageOf([&] { HmmSet::mapHmmIndex(set.get(), 0, bare.get()); }),
              "assertion failed: newTopoX!=TopoIndexNULL");
    EXPECT_EQ(messageOf([&] { HmmSet(nullptr, world.modeler.get()); }),
              "assertion failed: topoMap!=0 && modeler!=0");
    EXPECT_STREQ(set->toString(1).utf8(), "<Hmm topo=\"t1\"> 3 7 </Hmm>");
    EXPECT_THROW(set->toString(2), IndexOutOfBoundsException);

    const std::string record = written([&](ObjectOutputStream* out) {
        world.topos->saveSubset(out, Array<int>{0});
        out->write(false);
        // There are three models, of which one is missing, and an HMM of the other two.
        for (int x : {3, 5, INDEXNULL, 7, 1, 0, 0, 2, 0, 1}) out->write(x);
    });
    Array<int> hmms;
    set->loadSubset(streamOver(record).get(), hmms);
    // The set held HMMs 0 and 1 already, so the loaded one becomes number 2.
    EXPECT_EQ(hmms, Array<int>{2});
    EXPECT_STREQ(set->toString(2).utf8(), "<Hmm topo=\"t0\"> 5 7 </Hmm>");
}

/// Adds HMMs for all units between some neighbours.
Array<int> putSome(HmmMap& map) {
    Array<int> hmms;
    FlatContext c(1);
    for (unsigned short u = 0; u < 8; ++u) {
        c.unitAt(0) = u;
        c.unitAt(-1) = static_cast<unsigned short>(7 - u);
        hmms.pushBack(map.put(c));
        // An aligned context must lead to the same HMM as the flat one that was put.
        EXPECT_EQ(map.getIndex(c.toContext().get()), hmms.back());
    }
    return hmms;
}

TEST(HmmMap, givesTheHmmsOfTheInducers) {
    std::mt19937 random(9);
    const HmmWorld world(random);
    const Ref<Context> one(new ContextArray(Units{1}, 0, 0xFFFF));
    // getIndex only looks, so it finds nothing before the first put.
    EXPECT_EQ(world.map->getIndex(one.get()), INDEXNULL);
    const Array<Ref<Context>> asked = world.map->modelerContextArray(one.get());
    // There is one context for each state of the topology, and the second state is number 9.
    ASSERT_EQ(asked.size(), 2);
    EXPECT_EQ(asked[1]->getState(), 9);
    // The size of the cache must not change the result.
    for (int cacheSize : {0, 2}) {
        // The first pass runs before createCache is called. The second has room for two of the
        // eight contexts, so earlier ones are pushed out.
        if (cacheSize > 0) world.map->createCache(cacheSize);
        const Array<int> hmms = putSome(*world.map);
        for (unsigned short u = 0; u < 8; ++u) {
            const Units units{static_cast<unsigned short>(7 - u), u};
            // The right neighbour was never set in putSome, which is the same as an unknown one.
            EXPECT_EQ(textOf(*(*world.map)[hmms[u]]),
                      world.hmmOf(units, 1, InstIndexNULL, InstIndexNULL));
        }
    }
}

// The cache holds two contexts and compares one neighbour to the left and none to the right.
TEST(HmmCache, forgetsWhatNobodyAskedForLongest) {
    HmmCache cache(2, 1, 0);
    const auto at = [](unsigned short left, unsigned short right) -> Ref<Context> {
        // The -1 is the position of the first unit, which puts the 5 at position 0.
        return new ContextArray(Units{left, 5, right}, -1, 0);
    };
    EXPECT_EQ(cache.put(at(1, 1), 10), 10);
    EXPECT_EQ(cache.put(at(2, 1), 20), 20);
    // Neighbours beyond the width don't matter.
    EXPECT_EQ(cache.get(at(1, 7)), 10);
    // The context is known already, so its old value stays and 11 is dropped. The request also
    // makes it the latest one used, which is why the next put pushes out the context with left
    // neighbour 2.
    EXPECT_EQ(cache.put(at(1, 7), 11), 10);
    EXPECT_EQ(cache.put(at(3, 1), 30), 30);
    EXPECT_EQ(cache.get(at(2, 1)), INDEXNULL);
    EXPECT_EQ(cache.get(at(1, 1)), 10);
}

// Each inducer must see no more of a context than its own width, whichever form the context is
// passed in. Otherwise the result would depend on units that the caches and keys leave out.
TEST(HmmMap, showsTheInducersNoMoreThanTheirWidth) {
    std::mt19937 random(3);
    const HmmWorld world(random);
    // These functions look at the second neighbour, though their inducers have a width of one.
    const auto twoAway = [](const FlatContext& c) { return c.getAt(2) == 5 ? 1 : 0; };
    const Ref<Inducer> topos(
        new build::FunctionInducer(world.units.get(), world.topos.get(), 1, twoAway));
    const Ref<Inducer> models(
        new build::FunctionInducer(world.units.get(), world.modeler.get(), 1, twoAway));
    HmmMap map(topos.get(), models.get());
    // Unit 1 is at position 0, so the 5 is its second neighbour. If it were visible, twoAway would
    // give 1 and choose t1 instead of t0.
    const Ref<Context> context(new ContextArray(Units{1, 2, 5}, 0, InstIndexNULL));
    const int aligned = map.put(context.get());
    EXPECT_EQ(aligned, map.put(FlatContext(context.get(), map.getFlatWidth())));
    EXPECT_EQ(map[aligned]->getTopo()->name, "t0");

    // Here the topology inducer has width 0 and the model inducer width 1. The map needs the wider
    // context for the models but must still hide the neighbour 2 from the topologies.
    const Ref<Inducer> shortSighted(
        new build::FunctionInducer(world.units.get(), world.topos.get(), 0,
                                   [](const FlatContext& c) { return c.getAt(1) == 2 ? 1 : 0; }));
    HmmMap uneven(shortSighted.get(), models.get());
    for (const int hmm : {uneven.put(context.get()), uneven.put(FlatContext(context.get(), 1))}) {
        EXPECT_EQ(uneven[hmm]->getTopo()->name, "t0");
    }
}

TEST(HmmDict, losesNoWordsToACacheWithoutRoom) {
    std::mt19937 random(3);
    const HmmWorld world(random);
    const Ref<Vocab> vocab(new VocabBase(true));
    const Ref<DictBase> dict(new DictBase(vocab.get(), world.units.get()));
    dict->append(vocab->put("word"), Units{1, 2}, ModelScore(0));
    const Ref<HmmDict> hmms(new HmmDict(world.map.get(), dict.get(), 0));
    // Without room in the cache putAll fails with an exception. That isn't the same as a word
    // without HMMs, so the cost of the word must stay 0.
    EXPECT_EQ(messageOf([&] { hmms->putAll(); }), "Priority queue is empty");
    EXPECT_EQ(dict->getCost(0), ModelScore(0));
}

TEST(HmmDict, savesWordsWithoutAnyHmm) {
    std::mt19937 random(3);
    const HmmWorld world(random);
    const Ref<Vocab> vocab(new VocabBase(true));
    const Ref<DictBase> dict(new DictBase(vocab.get(), world.units.get()));
    dict->append(vocab->put("silent"), Units{}, WORSTSCORE);
    const Ref<HmmDict> hmms(new HmmDict(world.map.get(), dict.get(), 10));
    hmms->putAll();
    const std::string bytes = written([&](ObjectOutputStream* out) { hmms->saveShallow(out); });
    const Ref<Vocab> vocab2(new VocabBase(true));
    const Ref<DictBase> dict2(new DictBase(vocab2.get(), world.units.get()));
    const Ref<HmmMap> map2(new HmmMap(world.topoTree.get(), world.modelTree.get()));
    const Ref<HmmDict> read(new HmmDict(map2.get(), dict2.get(), 10));
    read->loadShallow(streamOver(bytes).get());
    // The word is stored although no HMM goes with it, and it is there again after loading.
    EXPECT_EQ(dict2->getSize(), 1);
}

// Supplies a modeler when a stored one is read. It takes nothing from the stream and has no score
// function, so it serves only where the number of models matters.
Ref<RefObject> readModeler(ObjectInputStream*) {
    return new build::FunctionModeler(HmmWorld::kModelN, nullptr);
}

void registerClasses() {
    Hmm::registerClassForDeserialization();
    ImmutableInducerTree::registerClassForDeserialization();
    ImmutableInstMap::registerClassForDeserialization();
    TopoFwd::registerClassForDeserialization();
    TopoMap::registerClassForDeserialization();
    // The entry is made under the name of ModelerFeature, so readModeler is called for objects
    // stored under that name.
    detail::getTypeRegistryForDeserialization().put(String(ModelerFeature::classInfo()->name),
                                                    &readModeler);
}

// A map can refer to an inducer that was read earlier from the same stream with a modeler of the
// caller's choice. That is accepted only if the inducer doesn't reach beyond the models of the
// map.
TEST(HmmMap, refusesAnInducerOfMoreModels) {
    registerClasses();
    std::mt19937 random(11);
    HmmWorld world(random);
    for (const int extra : {0, 1}) {
        const int modelN = HmmWorld::kModelN + extra;
        const Ref<Modeler> models(new build::FunctionModeler(modelN, nullptr));
        const Ref<Inducer> tree = world.randomTree(random, models.get(), modelN);
        const Ref<HmmMap> map(new HmmMap(world.topoTree.get(), tree.get()));
        const Ref<ObjectInputStream> in = streamOver(written([&](ObjectOutputStream* out) {
            // The tree is written first, so that the map stores only a reference to it.
            out->writeReference(tree);
            map->write(out);
        }));
        Ref<Inducer> before;
        // This reads the tree with modelN models, whereas readModeler gives kModelN. With one
        // extra model the two no longer fit together, and reading the map fails.
        read<Inducer, AbstractInstMap*, Modeler*>(in.get(), before, world.units.get(),
                                                  models.get());
        if (extra == 0) {
            // The inducer of the map has to be the object read before, not a copy of it.
            EXPECT_EQ(HmmMap::readAndConstruct(in.get())->getModelInducer(), before);
        } else {
            EXPECT_THROW(HmmMap::readAndConstruct(in.get()), IOException);
        }
    }
}

// The bytes must not depend on where objects lie in memory, for instance through the order of a
// table keyed by addresses.
TEST(HmmMap, storesTheSameBytesInEveryRun) {
    registerClasses();
    const auto stored = [](const HmmWorld& world) {
        putSome(*world.map);
        return written([&](ObjectOutputStream* out) { world.map->write(out); });
    };
    std::mt19937 random(10);
    // Both generators start from the same seed, so they give two worlds with equal content.
    std::mt19937 sameRandom(10);
    const HmmWorld world(random);
    // The objects of the twin are equal, but not the same.
    const HmmWorld twin(sameRandom);
    const std::string bytes = stored(world);
    EXPECT_EQ(bytes, stored(twin));

    const auto textOfAll = [](HmmMap& map) {
        std::string text;
        for (int hmm : putSome(map)) text += textOf(*map[hmm]) + "\n";
        return text;
    };
    // The map that was read must give the same HMMs for the same contexts. They are compared as
    // text.
    EXPECT_EQ(textOfAll(*HmmMap::readAndConstruct(streamOver(bytes).get())), textOfAll(*world.map));
    forEachDamage(bytes, [](const std::string& damaged) {
        const Ref<HmmMap> map = HmmMap::readAndConstruct(streamOver(damaged).get());
        FlatContext c(1);
        c.unitAt(0) = 1;
        const int hmm = map->put(c);
        // A damaged map may have no HMM for this context. If it gives one, its topology and models
        // must be fit to print.
        if (hmm != INDEXNULL) map->at(hmm).toString(map.get());
    });
}

}  // namespace
}  // namespace QEL
