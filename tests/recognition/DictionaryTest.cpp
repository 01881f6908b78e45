/*
 * Tests a dictionary in which a word can have several pronunciations, each an entry with a cost in
 * steps of 1/256. Fixture builds the parts on top of each other: a map of units, a Dict that uses
 * it, and the DictionaryBase through which words are added, removed and priced. Many tests then
 * read the costs back from the Dict, where the entries of a word are chained from newest to
 * oldest. Removing a word leaves its entries in that chain with a special cost.
 */
#include <gtest/gtest.h>

#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "chinese/word/PronBuilderCn.h"
#include "recognition/Dictionary.h"
#include "recognition/RedovaVe.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

/// Makes the units k, a and t, and marks for the places in a word.
Ref<ImmutableInstMap> unitsWith(const std::vector<std::string>& marks) {
    // A unit has one index for its phone and one for its position, and 255 fills the one it lacks.
    // The position of a mark is its index in `marks`.
    std::vector<build::Unit> units{{"k", {0, 255}}, {"a", {1, 255}}, {"t", {2, 255}}};
    for (std::size_t i = 0; i < marks.size(); ++i) {
        units.push_back({marks[i], {255, static_cast<int>(i)}});
    }
    return build::makeInstMap({{"phone", {"k", "a", "t"}}, {"position", marks}}, units);
}

/// Gives all words with a spoken form the same pronunciation.
class FixedBuilder : public PronBuilder {
public:
    Array<String> getPron(const IWord* word) override {
        // A word without a spoken form gets nothing from this builder, so it must bring its own
        // pronunciation.
        return word->getSpokenForm().isNull() ? Array<String>() : Array<String>{String("k a")};
    }
    void write(ObjectOutputStream*) const override {}
};

Ref<IWord> word(const String& internal, const String& spoken = String(),
                const Array<String>& prons = {}, const Array<float>& costs = {}) {
    return WordFactory::construct(internal, spoken, prons, costs);
}

struct Fixture {
    explicit Fixture(bool hasForms = true)
        : units(unitsWith({"wi", "wf", "ws"})),
          dict(new DictBase(Ref<Vocab>(new VocabBase(true)).get(), units.get())),
          dictionary(new DictionaryBase("d", dict.get(), nullptr,
                                        hasForms ? Ref(new DictExt(dict.get())).get() : nullptr)) {}

    bool add(const char* text, const Array<String>& prons, const Array<float>& costs = {}) {
        return dictionary->addWord(word(text, String(), prons, costs).get());
    }
    /// Returns the costs of the word's entries, the newest first.
    std::vector<int> costsOf(const char* text) const {
        std::vector<int> costs;
        for (int d = dict->getDictIndex(dict->getVocab()->getIndex(text)); d != INDEXNULL;
             d = dict->getVariant(d)) {
            costs.push_back(dict->getCost(d).raw());
        }
        return costs;
    }

    // The order of these members matters, as they are initialized in it: the Dict takes the units,
    // and the dictionary takes the Dict.
    Ref<ImmutableInstMap> units;
    Ref<Dict> dict;
    Ref<DictionaryBase> dictionary;
};

// The cost that a removed entry shows. As the entry stays in the chain of variants, costsOf still
// lists it.
constexpr int kRemoved = 0x40000000;

TEST(DictionaryBase, marksTheEndsOfWords) {
    // Fixture has the same marks in another order, so they have to be found by name.
    const std::vector<std::string> usual{"wi", "ws", "wf"};
    // The first sound gets the mark for the start and the last one that for the end, while a
    // single sound gets ws. A first sound that already has wi isn't marked again. If ws is missing
    // from the units, the text stays as it is.
    const struct {
        std::vector<std::string> marks;
        const char* pron;
        const char* marked;
    } cases[] = {
        {usual, "k a t", "k:wi a t:wf"},
        {{"wb", "ws", "we"}, "k a t", "k:wb a t:we"},
        {usual, "k a", "k:wi a:wf"},
        {usual, "a", "a:ws"},
        {usual, " a ", " a :ws"},
        {usual, "k  a\tt", "k:wi a t:wf"},
        {usual, "k:x:wi a t", "k:x:wi a t:wf"},
        {usual, "k:wb a t:we", "k:wb:wi a t:we:wf"},
        {{"wi", "wf"}, "k a t", "k a t"},
        {usual, "  ", "  "},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(addWordBoundary(c.pron, unitsWith(c.marks).get()).utf8(), c.marked);
    }
    const Ref<ImmutableInstMap> units = unitsWith(usual);
    EXPECT_EQ(stripWordBoundaryInfo(units->getIndices("k:wi a t:wf"), units.get()), "k a t");
    EXPECT_EQ(messageOf([] {
                  stripWordBoundaryInfo({}, build::makeInstMap({{"x", {"y"}}}, {}).get());
              }),
              "assertion failed: phonemeAttribX!=AttribIndexNULL");
}

TEST(DictionaryBase, addsWordsWithTheirCosts) {
    Fixture f;
    EXPECT_TRUE(f.add("one", {"k a t", "a "}, {0.5f, -0.3f}));
    // Newest first: -0.3 * 256 is -76.8, cut to -76, and 0.5 * 256 is 128.
    EXPECT_EQ(f.costsOf("one"), (std::vector{-76, 128}));
    EXPECT_EQ(f.dictionary->getContentId(), 2);
    // If the pronunciation is there already, it only gets the new cost.
    f.add("one", {" k  a t"});
    EXPECT_EQ(f.costsOf("one"), (std::vector{-76, 0}));
    EXPECT_EQ(f.dictionary->getContentId(), 3);
    EXPECT_EQ(messageOf([&] { f.add("two", {"k", "x y"}); }), "Illegal pronunciation:x y");
    // The pronunciation k was stored before "x y" failed, so the word is defined in spite of the
    // exception.
    EXPECT_TRUE(f.dictionary->isDefined("two"));
    EXPECT_FALSE(f.add("three", {}));
    EXPECT_FALSE(f.add("%wildcard", {"a"}));
    EXPECT_FALSE(f.dictionary->checkWord(word("three").get()));
    // One usable pronunciation is enough, even though x is no unit.
    EXPECT_TRUE(f.dictionary->checkWord(word("three", String(), {"x", "a"}).get()));

    const Array<Ref<IWord>> added = f.dictionary->getAddedWords();
    ASSERT_EQ(added.size(), 3);
    EXPECT_EQ(added[1]->getPronunciations(), Array<String>{String("a")});
    // The cost comes back from the stored whole number, so it is -76 / 256 and not the -0.3 that
    // was given. A cost of 0 comes back as an empty list.
    EXPECT_EQ(added[1]->getCosts(), Array<float>{-76 / 256.0f});
    EXPECT_EQ(added[0]->getCosts(), Array<float>());

    f.dictionary->lock();
    // The lock is checked before the word is looked at, so even null leads to this message.
    EXPECT_EQ(messageOf([&] { f.dictionary->addWord(nullptr); }), "DictionaryBase locked.");
    EXPECT_TRUE(f.dictionary->unlock());
    EXPECT_FALSE(f.dictionary->unlock());
}

TEST(DictionaryBase, missingPronunciationsComeFromTheBuilder) {
    // Costs are expected newest first. A null or empty pronunciation is replaced by the builder's
    // "k a" and passes its cost on, so the empty one with 3.0 gives 768. If only t is given, the
    // builder's is added with cost 0. If "k a" is given already, there is no second entry and it
    // keeps its 384.
    const struct {
        Array<String> prons;
        Array<float> costs;
        std::vector<int> expected;
    } cases[] = {
        {{"k a"}, {1.5f}, {384}},  {{String()}, {2.0f}, {512}},           {{}, {}, {0}},
        {{"t"}, {1.0f}, {0, 256}}, {{"t", ""}, {1.0f, 3.0f}, {768, 256}},
    };
    for (const auto& c : cases) {
        Fixture f;
        const Ref<FixedBuilder> builder(new FixedBuilder);
        f.dictionary->setPronBuilder(builder.get());
        EXPECT_TRUE(f.dictionary->addWord(word("one", "spoken", c.prons, c.costs).get()));
        EXPECT_EQ(f.costsOf("one"), c.expected);
    }
}

TEST(DictionaryBase, givenSoundsDoWhereTheBuilderFindsNone) {
    Fixture f;
    f.dictionary->setPronBuilder(Ref(new PronBuilderCn).get());
    // The builder finds no sounds for this word, so the given "k a" is the only entry. Without it,
    // the second add fails on an empty pronunciation.
    EXPECT_TRUE(f.dictionary->addWord(word("one", "你好", {"k a"}).get()));
    EXPECT_EQ(f.costsOf("one"), std::vector{0});
    EXPECT_EQ(messageOf([&] { f.dictionary->addWord(word("two", "你好").get()); }),
              "Illegal pronunciation:");
}

TEST(DictionaryBase, removedWordsStayAwayUntilTheyAreAddedAgain) {
    Fixture fillers;
    fillers.add("/sil/", {"t"});
    Fixture f;
    // The dictionary takes over the units of `fillers` before the merge, so that both sides use
    // one map. At the end of the test, `other` still has a map of its own and its merge throws.
    f.dict->setInstMap(fillers.units.get());
    f.dictionary->mergeDict(fillers.dict.get());
    f.add("one", {"k", "a"});
    f.add("two", {"a"});
    f.dictionary->removeWord("one", String());
    EXPECT_FALSE(f.dictionary->isDefined("one"));
    EXPECT_TRUE(f.dictionary->hasPronunciation("one"));
    // Adding the word again revives only the entry for a, now with 1 * 256, while k remains
    // removed.
    f.add("one", {"a"}, {1});
    EXPECT_EQ(f.costsOf("one"), (std::vector{256, kRemoved}));

    const int before = f.dictionary->getContentId();
    EXPECT_TRUE(f.dictionary->removeAddedWords());
    // The second call finds nothing to remove, so it must not change the content id either.
    EXPECT_FALSE(f.dictionary->removeAddedWords());
    EXPECT_EQ(f.dictionary->getContentId(), before + 1);
    EXPECT_FALSE(f.dictionary->isDefined("two"));
    // Entries that came from the recognizer stay.
    EXPECT_TRUE(f.dictionary->isDefined("/sil/"));
    EXPECT_EQ(f.dictionary->getAddedWords().size(), 1);
    Fixture other;
    EXPECT_THROW(other.dictionary->mergeDict(f.dict.get()), IllegalArgumentException);
}

TEST(DictionaryBase, changesTheCostsOfWhatFits) {
    Fixture f;
    f.add("one", {"k", "a"});
    const Ref<IWord> special = word("one", "uno", {"t"});
    f.dictionary->addWord(special.get());
    // Returns how far the call moved the content id: by 1 if it changed costs, however many
    // entries that were, and otherwise by 0.
    const auto set = [&](const Ref<IWord>& w, float cost) {
        const int before = f.dictionary->getContentId();
        f.dictionary->setCost(w.get(), cost);
        return f.dictionary->getContentId() - before;
    };
    EXPECT_EQ(set(word("one"), 1), 1);
    EXPECT_EQ(f.costsOf("one"), (std::vector{256, 256, 256}));
    // A word with neither spoken form nor pronunciations selected all three entries above. Here
    // the spoken form picks only the entry of "uno", which becomes 512. In the next call x is
    // ignored, and a becomes 768.
    EXPECT_EQ(set(word("one", "uno"), 2), 1);
    EXPECT_EQ(set(word("one", String(), {"x", "a"}), 3), 1);
    EXPECT_EQ(f.costsOf("one"), (std::vector{512, 768, 256}));
    // The entry costs 768 already, so nothing changes and the content id stays.
    EXPECT_EQ(set(word("one", String(), {"a"}), 3), 0);
    EXPECT_EQ(set(word("none", String(), {"a"}), 3), 0);
    f.dictionary->removeWord("one", "uno");
    EXPECT_EQ(f.costsOf("one"), (std::vector{kRemoved, 768, 256}));
}

TEST(DictionaryBase, findsWordsByTheirForms) {
    for (const bool hasForms : {false, true}) {
        Fixture f(hasForms);
        f.add("one", {"k"});
        f.add("two", {"a"});
        const auto find = [&](const Ref<IWord>& w) {
            return f.dictionary->getInternalForms(w.get());
        };
        EXPECT_EQ(find(word("one")), Array<String>{String("one")});
        EXPECT_EQ(find(word("three")), Array<String>());
        // A word added without a spoken form is found under its own text. So "two" answers to the
        // spoken form "two" below, while "one" doesn't here.
        EXPECT_EQ(find(word("one", "two")), Array<String>());
        EXPECT_EQ(find(word(String())), Array<String>());
        EXPECT_EQ(find(word(String(), "two")), Array<String>{String("two")});
    }
}

TEST(DictionaryBase, comesBackFromItsStoredForm) {
    RedovaVe::initMinimal();
    Fixture f;
    f.add("one", {"k a t"}, {0.5f});
    f.add("one", {"a"});
    // After this and the next add, "k a t" is removed and a is in use again. Both are stored, so
    // the read dictionary has two base entries but only one variant.
    f.dictionary->removeWord("one", String());
    f.add("one", {"a"});
    const std::string bytes =
        written([&](ObjectOutputStream* out) { f.dictionary->write(out, true); });
    const Ref<Vocab> vocab(new VocabBase(true));
    const Ref<DictionaryBase> read = DictionaryBase::readAndConstruct(
        streamOver(bytes).get(), unitsWith({"ws", "wf", "wi"}).get(), nullptr, vocab.get());
    EXPECT_EQ(read->getAddedWords().size(), 0);
    EXPECT_EQ(read->getWordVariants("one").size(), 1);
    EXPECT_EQ(read->getBaseEntryN(), 2);
    EXPECT_EQ(read->getBaseWordN(), 1u);
    read->addWord(word("one", String(), {"k"}).get());
    ASSERT_EQ(read->getWordVariants("one").size(), 2);
    EXPECT_EQ(read->getWordVariants("one")[0]->getPronunciations(), Array<String>{String("k")});
    // If damaged bytes are accepted at all, the result must also bear being asked for its words.
    forEachDamage(bytes, [&](const std::string& damaged) {
        DictionaryBase::readAndConstruct(streamOver(damaged).get(), f.units.get(), nullptr,
                                         vocab.get())
            ->getAddedWords();
    });

    read->eraseProns();
    // Two stored entries and the added one are still counted, but looking up or adding a word
    // throws from now on.
    EXPECT_EQ(read->getDict()->getSize(), 3);
    EXPECT_EQ(messageOf([&] { read->isDefined("one"); }), "ImmutableDict");
    EXPECT_EQ(messageOf([&] { read->addWord(word("one", String(), {"k"}).get()); }),
              "ImmutableDict");
}

}  // namespace
}  // namespace QEL
