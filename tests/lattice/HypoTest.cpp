/*
 * Tests the list of recognized words: items are put in by their frames, read through an iterator,
 * written to bytes and read back. The local put gives its items the score 2, the cost 1 and the
 * state 7, so that sums and stored values are known beforehand. Reading is tried with a dictionary
 * that numbers its words differently, with damaged bytes and with the layouts of versions 0 to 3.
 */
#include <gtest/gtest.h>

#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "lattice/Hypo.h"
#include "training/RecognizerBuilder.h"
#include "word/Vocab.h"

namespace QEL {
namespace {

// Entries are numbered in the order of the words, and all have the same units.
Ref<DictBase> dictionary(std::initializer_list<const char*> words) {
    const Ref<Vocab> vocab(new VocabBase(true));
    const Ref<DictBase> dict(new DictBase(
        vocab.get(), build::makeInstMap({{"phone", {"a", "b"}}}, {{"a", {0}}, {"b", {1}}}).get()));
    for (const char* word : words) {
        dict->append(vocab->put(word), dict->getInstMap()->getIndices("a b"), ModelScore(0));
    }
    return dict;
}

unsigned short put(Hypo& hypo, int word, int from, int to) {
    return hypo.put(word, false, from, to, ModelScore(2), ModelScore(1), 7, ModelScore(0.5f), true);
}

TEST(Hypo, keepsWordsInTheOrderOfTheirFrames) {
    const Ref<Hypo> hypo(new Hypo(dictionary({"one", "two", "three"}).get()));
    EXPECT_TRUE(hypo->begin()->isNull());
    EXPECT_EQ(hypo->getScore(), ModelScore(0));
    // No final cost is set yet, so the cost is the worst one although there are no items to pay
    // for.
    EXPECT_EQ(hypo->getCost(), WORSTSCORE);
    EXPECT_EQ(hypo->toString(), "<Hypo>\n</Hypo>");
    EXPECT_EQ(put(*hypo, 0, 10, 20), 0);
    // The result is the place of the item. Frames 0 to 9 come before 10 to 20, so the first item
    // moves back.
    EXPECT_EQ(put(*hypo, 1, 0, 9), 0);
    // The new item stands before the one with the same frames.
    EXPECT_EQ(put(*hypo, 2, 10, 20), 1);
    hypo->finalCost = ModelScore(4);
    EXPECT_EQ(hypo->getScore(), ModelScore(6));
    // Three items cost 1 each, and the final cost adds 4.
    EXPECT_EQ(hypo->getCost(), ModelScore(7));
    const Ref<HypoIterator> word = hypo->begin();
    EXPECT_EQ(word->toString(),
              "'two'(1) from:0 to:9 score:2.000000 cost:1.000000 toState:7 confidence:0.500000 "
              "isAutoPunct:T");
    EXPECT_TRUE(word->next());
    EXPECT_EQ(word->getWord(), "three");
    // There are three items, so index 3 is behind the end. The iterator is then null, and getWord
    // throws.
    EXPECT_FALSE(word->setIndex(3));
    EXPECT_FALSE(word->next());
    EXPECT_EQ(word->toString(), "(null)");
    EXPECT_EQ(messageOf([&] { word->getWord(); }), "HypoIterator::getWord");
}

TEST(Hypo, isStored) {
    const Ref<Hypo> hypo(new Hypo(dictionary({"one", "two", "three"}).get()));
    put(*hypo, 2, 0, 4);
    // An item without a word must keep its place among the others.
    put(*hypo, INDEXNULL, 5, 6);
    put(*hypo, 0, 7, 9);
    hypo->endsInLastFrame = true;
    hypo->finalCost = ModelScore::fromRaw(-3);
    const std::string bytes = written([&](ObjectOutputStream* out) { hypo->write(out); });

    // The vocabulary of the reader has other words.
    const Ref<DictBase> dict = dictionary({"zero", "one"});
    const Ref<Hypo> again = Hypo::readAndConstruct(streamOver(bytes).get(), dict.get());
    ASSERT_EQ(again->items.size(), 3);
    EXPECT_EQ(again->getWord(0), "three");
    EXPECT_EQ(again->items[1].word, INDEXNULL);
    // "one" was number 0 for the writer and is number 1 in the dictionary given to the reader, so
    // the text is compared.
    EXPECT_EQ(again->getWord(2), "one");
    EXPECT_EQ(again->items[2].to, 9);
    EXPECT_EQ(again->items[2].toState, 7u);
    EXPECT_EQ(again->items[2].confidence, ModelScore(0.5f));
    EXPECT_TRUE(again->items[2].isAutoPunct);
    EXPECT_TRUE(again->endsInLastFrame);
    EXPECT_EQ(again->finalCost, ModelScore::fromRaw(-3));
    EXPECT_EQ(again->startState, ~0ULL);

    forEachDamage(bytes, [&](const std::string& damaged) {
        // Each damaged copy gets a new dictionary, so nothing that one reading leaves there can
        // reach the next. toString then uses what was read.
        Hypo::readAndConstruct(streamOver(damaged).get(), dictionary({"one"}).get())->toString();
    });
}

// The first versions had no states, confidences or punctuation.
TEST(Hypo, isReadInAllVersions) {
    const Ref<DictBase> dict = dictionary({"one"});
    for (int version : {0, 1, 2, 3}) {
        std::string bytes = written([&](ObjectOutputStream* out) {
            out->write(version);
            dict->saveSubset(out, {0});
        });
        // The score and the cost are cut towards zero, from 1.999 to 1 and from -1.5 to -1 in raw
        // units. Rounding would give 2 for the score.
        bytes += streamBytes(1, 0, true, 3, 8, 1.999 / 256, -1.5 / 256);
        // The state stands before the confidence, although it came one version later.
        if (version >= 2) bytes += streamBytes(5LL);
        if (version >= 1) bytes += streamBytes(0.25);
        if (version >= 3) bytes += streamBytes(true);
        bytes += streamBytes(false, 1.0);
        const Ref<Hypo> hypo = Hypo::readAndConstruct(streamOver(bytes).get(), dict.get());
        const HypoItem& item = hypo->items[0];
        EXPECT_TRUE(item.isFiller);
        EXPECT_EQ(item.score.raw(), 1);
        EXPECT_EQ(item.cost.raw(), -1);
        EXPECT_EQ(item.toState, version >= 2 ? 5 : ~0ULL);
        EXPECT_EQ(item.confidence, ModelScore(version >= 1 ? 0.25f : 1.0f));
        EXPECT_EQ(item.isAutoPunct, version >= 3);
        // The item has -1 and the final cost of 1.0 has 256.
        EXPECT_EQ(hypo->getCost().raw(), 255);
    }
}

}  // namespace
}  // namespace QEL
