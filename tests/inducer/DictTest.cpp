/*
 * Checks that pronunciation dictionaries keep words, units, variants and costs while entries are
 * appended, moved to another inventory or vocabulary, turned into other dictionary forms and
 * stored. A Fixture supplies a vocabulary and an empty DictBase over it, from which the other
 * dictionary classes are built. For storage, written() collects the bytes of a save call and
 * streamOver() hands them to the matching load call, sometimes after they were changed. Entries
 * are numbered from 0 in the order of appending, and the expected numbers rest on that order.
 */
#include <gtest/gtest.h>

#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "inducer/DictExt.h"
#include "inducer/DictZeroCost.h"
#include "inducer/ImmutableDict.h"
#include "inducer/Registered.h"
#include "training/RecognizerBuilder.h"
#include "word/Vocab.h"

namespace QEL {
namespace {

using Units = Array<unsigned short>;

/// Makes an inventory of units without attributes.
Ref<ImmutableInstMap> unitsOf(const std::vector<std::string>& names) {
    // Unit i gets the value i of the one attribute, so the position of a name is at once its unit
    // number and its value: with {"a", "b", "c"}, "c" is unit 2.
    std::vector<build::Attribute> attributes{{"phone", names}};
    std::vector<build::Unit> units;
    for (std::size_t i = 0; i < names.size(); ++i) {
        units.push_back({names[i], {static_cast<int>(i)}});
    }
    return build::makeInstMap(attributes, units);
}

// Gives the units of an entry as names, taken from the current inventory of the dictionary.
// Results can therefore be compared across inventories in which the same sound has different
// numbers.
std::string pronOf(const Dict& dict, int d) {
    std::string text;
    for (unsigned short unit : dict.getPron(d)) {
        text += text.empty() ? "" : " ";
        text += unit == InstIndexNULL ? "?" : dict.getInstMap()->toString(unit).utf8();
    }
    return text;
}

struct Fixture {
    explicit Fixture(const std::vector<std::string>& names)
        : vocab(new VocabBase(true)), dict(new DictBase(vocab.get(), unitsOf(names).get())) {
        registerClasses();
    }

    int add(const char* word, const char* pron, float cost = 0) {
        return dict->append(vocab->put(word), dict->getInstMap()->getIndices(pron),
                            ModelScore(cost));
    }

    // The vocabulary has to stay declared before the dictionary, because members are initialized
    // in this order and the constructor of the dictionary takes the vocabulary.
    Ref<Vocab> vocab;
    Ref<DictBase> dict;
};

TEST(DictBase, chainsThePronunciationsOfAWordFromTheNewest) {
    Fixture f({"a", "b", "c"});
    const int first = f.add("one", "a b", 1);
    const int other = f.add("two", "c");
    const int second = f.add("one", "b b");
    // The word leads to its newest entry, 2, and getVariant goes on to the older entry 0 and then
    // to INDEXNULL. Entry 1 belongs to "two" and isn't in this chain.
    EXPECT_EQ(f.dict->getDictIndex(f.vocab->getIndex("one")), second);
    EXPECT_EQ(f.dict->getVariant(second), first);
    EXPECT_EQ(f.dict->getVariant(first), INDEXNULL);
    // If the pronunciation is there already, it only gets the new cost.
    EXPECT_EQ(f.add("one", "a b", 2), first);
    EXPECT_EQ(f.dict->getCost(first), ModelScore(2));
    EXPECT_EQ(f.dict->getSize(), 3);
    EXPECT_EQ(f.dict->getFirstInst(first), 0);
    EXPECT_EQ(f.dict->getLastInst(first), 1);
    EXPECT_EQ(f.dict->getFirstInst(other), 2);
    EXPECT_EQ(f.dict->getFirstInst(7), InstIndexNULL);
    EXPECT_THROW(f.dict->getCost(3), NoSuchElementException);
}

TEST(DictBase, wordsKeepTheirSoundsInAnotherInventory) {
    Fixture f({"a", "b", "c", "d"});
    f.add("one", "d a");
    f.add("two", "b c b");
    f.add("three", "c");
    Array<int> all{0, 1, 2};
    const std::string subset =
        written([&](ObjectOutputStream* out) { f.dict->saveSubset(out, all); });
    const std::string shallow = written([&](ObjectOutputStream* out) { f.dict->saveShallow(out); });

    for (const std::string& bytes : {subset, shallow}) {
        // The shared sounds have other numbers here: "b c b" is 1 2 1 in the first inventory and 2
        // 1 2 in this one. Stored numbers taken over unchanged would turn it into "c b c".
        Fixture other({"x", "c", "b", "d", "a"});
        // Takes entry 0, so the loaded entries can't keep their numbers and have to be appended
        // behind it.
        other.add("old", "x");
        if (bytes == subset) {
            Array<int> mapping;
            other.dict->loadSubset(streamOver(bytes).get(), mapping);
            EXPECT_EQ(mapping, (Array<int>{1, 2, 3}));
        } else {
            other.dict->loadShallow(streamOver(bytes).get());
        }
        const auto pron = [&](const char* word) {
            return pronOf(*other.dict, other.dict->getDictIndex(other.vocab->getIndex(word)));
        };
        EXPECT_EQ(pron("one"), "d a");
        EXPECT_EQ(pron("two"), "b c b");
        EXPECT_EQ(pron("three"), "c");
        EXPECT_EQ(pron("old"), "x");
    }
}

TEST(DictBase, isStoredAlikeOverAnotherVocabulary) {
    Fixture f({"a"});
    // Takes word number 0, so "one" gets 1 here. Over the vocabulary of the second fixture its
    // number may differ, and the bytes may not depend on that.
    f.vocab->put("silent");
    f.add("one", "a");
    const std::string bytes = written([&](ObjectOutputStream* out) { f.dict->saveShallow(out); });
    Fixture other({"a"});
    other.dict->loadShallow(streamOver(bytes).get());
    EXPECT_EQ(written([&](ObjectOutputStream* out) { other.dict->saveShallow(out); }), bytes);
}

TEST(DictBase, lostUnitsDisableTheWord) {
    Fixture f({"a", "b", "c"});
    const int lost = f.add("one", "a b");
    const int kept = f.add("two", "c a");
    // Unit "b" is missing from the new inventory. "c a" only changes its numbers from 2 0 to 0 1,
    // but "a b" can't be expressed any more and gets the worst cost.
    f.dict->setInstMap(unitsOf({"c", "a"}).get());
    EXPECT_EQ(pronOf(*f.dict, kept), "c a");
    EXPECT_EQ(f.dict->getCost(lost), WORSTSCORE);
    // A word with a lost unit can't be enabled again through its cost; the call leaves WORSTSCORE
    // in place.
    f.dict->setCost(lost, ModelScore(0));
    EXPECT_EQ(f.dict->getCost(lost), WORSTSCORE);
    // This also holds when the dictionary is read.
    const std::string bytes =
        written([&](ObjectOutputStream* out) { f.dict->saveSubset(out, {lost}); });
    // The last four bytes are the cost of the only stored entry. Zeros there make the file claim
    // that the broken word costs nothing.
    const std::string cheap = bytes.substr(0, bytes.size() - 4) + std::string(4, '\0');
    Fixture other({"a", "b", "c"});
    Array<int> mapping;
    other.dict->loadSubset(streamOver(cheap).get(), mapping);
    // The name of the lost unit was not stored, so it stays unknown although this inventory has a
    // "b".
    EXPECT_EQ(pronOf(*other.dict, 0), "a ?");
    EXPECT_EQ(other.dict->getCost(0), WORSTSCORE);
}

TEST(DictBase, readsEntriesWithoutUnitsWithTheWorstCost) {
    Fixture f({"a"});
    f.dict->append(f.vocab->put("one"), {}, ModelScore::fromRaw(INT_MAX));
    EXPECT_EQ(f.dict->getCost(0), ModelScore::fromRaw(INT_MAX));
    const std::string bytes = written([&](ObjectOutputStream* out) { f.dict->write(out); });
    EXPECT_EQ(DictBase::readAndConstruct(streamOver(bytes).get())->getCost(0), WORSTSCORE);
}

TEST(DictBase, damagedFilesGiveAnExceptionOrASoundDictionary) {
    Fixture f({"a", "b"});
    f.add("one", "a b");
    f.add("one", "b");
    f.add("two", "b a");
    const std::string bytes =
        written([&](ObjectOutputStream* out) { out->writeReference(f.dict); });
    // A damaged copy may make the read throw, which ends this call. If it does not throw,
    // everything below has to work on the result.
    forEachDamage(bytes, [](const std::string& damaged) {
        Ref<DictBase> dict;
        readNonNull(streamOver(damaged).get(), dict);
        for (int d = 0; d < dict->getSize(); ++d) {
            pronOf(*dict, d);
            int chain = 0;
            // Damaged links could form a circle, which never reaches INDEXNULL. The limit turns
            // that into a failure instead of an endless loop; the intact file has just three
            // entries.
            for (int v = d; v != INDEXNULL; v = dict->getVariant(v)) ASSERT_LT(++chain, 10);
        }
        dict->getDictIndex(0);
    });
}

TEST(DictBase, refusesNumbersThatWouldFillTheMemory) {
    const Ref<Vocab> numbers(new VocabZeroSize(true));
    const Ref<DictBase> dict(new DictBase(numbers.get(), unitsOf({"a"}).get()));
    EXPECT_EQ(dict->append(numbers->put("70000"), {0}, ModelScore(0)), 0);
    EXPECT_THROW(dict->append(numbers->put("2000000000"), {0}, ModelScore(0)),
                 IndexOutOfBoundsException);
    EXPECT_EQ(dict->getSize(), 1);
    EXPECT_THROW(DictZeroCost(dict.get()), Exception);
}

TEST(DictBase, refusesEntriesOfWordsThatDoNotExist) {
    Fixture f({"a"});
    f.vocab->put("one");
    // Writes the stored form of a dictionary by hand, with one entry that belongs to the given
    // word number. The vocabulary has one word, so 0 is the only number that exists.
    const auto read = [&](unsigned int word) {
        const std::string bytes = written([&](ObjectOutputStream* out) {
            // The type of each value decides how many bytes it takes in the stream, so the casts
            // here are part of the format.
            out->write(static_cast<signed char>(3));
            out->writeReference(f.vocab);
            out->writeReference(f.dict->getInstMap());
            out->write(1);
            out->write(static_cast<signed char>(2));
            out->write(0);  // No word has a first entry.
            out->write(1);
            out->write(word);
            out->write(static_cast<unsigned short>(1));
            out->write(0);
            out->write(ModelScore(0));
            out->write(-1);
            out->write(1);
            out->write(0);
        });
        return DictBase::readAndConstruct(streamOver(bytes).get());
    };
    EXPECT_EQ(read(0)->getSize(), 1);
    EXPECT_THROW(read(1), IOException);
}

TEST(DictZeroCost, answersLikeTheDictionaryThatItWasMadeFrom) {
    Fixture f({"a", "b", "c"});
    f.add("one", "a b");
    f.add("two", "c");
    f.add("two", "b a");
    f.add("three", "c b");
    const unsigned int empty = f.vocab->put("four");
    const Ref<DictZeroCost> dict(new DictZeroCost(f.dict.get()));
    const std::string bytes = written([&](ObjectOutputStream* out) { dict->write(out); });
    // After this, the answers can come only from the data of the DictZeroCost itself.
    // Pronunciations are not part of that data, so getPron throws for both objects.
    dict->releaseOrigDict();
    const Ref<DictZeroCost> again = DictZeroCost::readAndConstruct(streamOver(bytes).get());
    for (const Ref<DictZeroCost>& d : {dict, again}) {
        for (int i = 0; i < 4; ++i) {
            EXPECT_EQ(d->getVocabIndex(i), f.dict->getVocabIndex(i));
            EXPECT_EQ(d->getVariant(i), f.dict->getVariant(i));
            EXPECT_EQ(d->getFirstInst(i), f.dict->getFirstInst(i));
            EXPECT_EQ(d->getLastInst(i), f.dict->getLastInst(i));
        }
        for (unsigned int w = 0; w < 3; ++w) {
            EXPECT_EQ(d->getDictIndex(w), f.dict->getDictIndex(w));
        }
        EXPECT_EQ(d->getDictIndex(empty), INDEXNULL);
        EXPECT_EQ(d->getDictIndex(99), INDEXNULL);
        EXPECT_THROW(d->getPron(0), Exception);
    }
    f.add("one", "c", 1);
    EXPECT_THROW(DictZeroCost(f.dict.get()), Exception);
}

TEST(DictZeroCost, refusesToTranslateUnitsThatItsInventoryLacks) {
    Fixture f({"a"});
    // Neither append nor the constructor of DictZeroCost compares unit 200 with the inventory,
    // which has only unit 0. It is the translation to another inventory that has to look the unit
    // up and throws.
    f.dict->append(f.vocab->put("one"), {200}, ModelScore(0));
    const Ref<DictZeroCost> dict(new DictZeroCost(f.dict.get()));
    EXPECT_THROW(dict->setInstMap(unitsOf({"a"}).get()), IndexOutOfBoundsException);
}

TEST(DictZeroCost, needsAnInventoryLikeItsSource) {
    Fixture f({"a"});
    f.add("one", "a");
    const Ref<DictZeroCost> dict(new DictZeroCost(f.dict.get()));
    EXPECT_EQ(messageOf([&] { dict->setInstMap(nullptr); }),
              "DictZeroCost::setInstMap: no inventory");
    EXPECT_EQ(messageOf([&] { f.dict->setInstMap(nullptr); }),
              "DictBase::setInstMap: no inventory");
}

TEST(DictZeroCost, damagedFilesGiveAnExceptionOrASoundDictionary) {
    Fixture f({"a", "b"});
    f.add("one", "a b");
    f.add("one", "b");
    f.add("two", "b");
    f.add("three", "a");
    const Ref<DictZeroCost> dict(new DictZeroCost(f.dict.get()));
    const std::string bytes = written([&](ObjectOutputStream* out) { dict->write(out); });
    forEachDamage(bytes, [](const std::string& damaged) {
        const Ref<DictZeroCost> read = DictZeroCost::readAndConstruct(streamOver(damaged).get());
        for (int d = 0; d < read->getSize(); ++d) {
            ASSERT_TRUE(read->getVocab()->defined(read->getVocabIndex(d)));
            ASSERT_LT(read->getFirstInst(d), read->getInstMap()->getSize());
            int chain = 0;
            for (int v = d; v != INDEXNULL; v = read->getVariant(v)) ASSERT_LT(++chain, 10);
        }
        for (unsigned int word = 0; word < 5; ++word) read->getDictIndex(word);
        DictZeroCost(read.get()).getSize();
    });
}

TEST(ImmutableDict, keepsTheWords) {
    Fixture f({"a", "b"});
    f.add("one", "a");
    f.add("two", "b");
    f.add("one", "b");
    const Ref<ImmutableDict> dict(new ImmutableDict(f.dict.get()));
    const std::string bytes = written([&](ObjectOutputStream* out) { dict->write(out); });
    for (const Ref<ImmutableDict>& d : {dict, Ref(new ImmutableDict(dict.get())),
                                        ImmutableDict::readAndConstruct(streamOver(bytes).get())}) {
        ASSERT_EQ(d->getSize(), 3);
        EXPECT_EQ(d->getVocabIndex(2), 0u);
        EXPECT_TRUE(d->begin()->isAtEnd());
        EXPECT_THROW(d->getPron(0), Exception);
        // A subset needs the names of its units, but there is no inventory.
        EXPECT_THROW(written([&](ObjectOutputStream* out) { d->saveSubset(out, {}); }), Exception);
    }
    // The last entry has the number of a missing word.
    EXPECT_THROW(ImmutableDict::readAndConstruct(
                     streamOver(bytes.substr(0, bytes.size() - 4) + streamBytes(2)).get()),
                 IOException);
}

TEST(DictExt, findsWordsByTheirForms) {
    Fixture f({"a", "b"});
    f.add("tokyo", "a");
    const int kyoto = f.add("kyoto", "b");
    const Ref<DictExt> ext(new DictExt(f.dict.get()));
    // A form that is left as String() puts no condition on the result. The word gets no spelling
    // of its own, so only the two forms are compared.
    const auto find = [&](const String& written, const String& spoken) {
        const Ref<IWord> word(new WordInfo(String(), spoken));
        word->setWrittenForm(written);
        return ext->getInternalForms(word.get());
    };
    // Words without forms of their own are written in the way they are spelled.
    EXPECT_EQ(find("tokyo", String()), Array<String>{String("tokyo")});
    // The spoken form comes before the written one. From now on "Kyoto" stands in place of the
    // spelling, so searching for "kyoto" finds nothing.
    ext->put(kyoto, "miyako", "Kyoto");
    // The forms are stored for each entry. "edo" is written as another word is spelled, and has a
    // second pronunciation.
    const int edo = f.add("edo", "a b");
    f.add("tokyo", "b a");
    ext->put(edo, "edo", "tokyo");
    // There is one result for each matching entry, in order: "tokyo" twice by its spelling, and
    // "edo" between them by its written form.
    EXPECT_EQ(find("tokyo", String()), (Array<String>{"tokyo", "edo", "tokyo"}));
    EXPECT_EQ(find("tokyo", "edo"), Array<String>{String("edo")});
    EXPECT_EQ(find(String(), String()).size(), 4);
    EXPECT_EQ(find("Kyoto", String()), Array<String>{String("kyoto")});
    EXPECT_EQ(find("kyoto", String()), Array<String>());
    // A word without further forms is written in the way it is spelled.
    EXPECT_EQ(ext->getInternalForms(Ref(new WordInfo("edo")).get()), Array<String>());
    EXPECT_EQ(ext->getInternalForms(Ref(new WordInfo("Kyoto")).get()),
              Array<String>{String("kyoto")});
    EXPECT_EQ(ext->getSpokenForm(kyoto), "miyako");
    EXPECT_EQ(ext->getWordPartial(kyoto)->getWrittenForm(), "Kyoto");
    // If the forms of a word are set again, the last ones count.
    ext->put(kyoto, "Edo", "Edo");
    EXPECT_EQ(find("Kyoto", String()), Array<String>());
    EXPECT_EQ(find("Edo", String()), Array<String>{String("kyoto")});
    EXPECT_EQ(find(String(), "Edo"), Array<String>{String("kyoto")});
}

}  // namespace
}  // namespace QEL
