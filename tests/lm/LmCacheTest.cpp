/*
 * Tests three language models that wrap another one: a store of computed scores, a map that scores
 * a multiword entry through its parts, and a cache that raises the probability of recently seen
 * word pairs. Expected values are worked out from the wrapped model's own scores, for single words
 * as well as for whole score lines. Stored forms are compared byte by byte and read back with the
 * wrapped model handed in separately.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "Models.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "lm/LmBigramCache.h"
#include "lm/LmMultiwordMap.h"
#include "lm/LmScoreCache.h"

namespace QEL {
namespace {

using testing::ElementsAre;

// Plain strings let ElementsAre compare the words with literals and print them when they differ.
std::vector<std::string> texts(const Array<String>& words) {
    std::vector<std::string> result;
    for (const String& word : words) result.push_back(word.utf8());
    return result;
}

/// Counts how often it is asked for a score.
class CountingModel : public LmNgram32 {
public:
    using LmNgram32::LmNgram32;
    // The result shows the history length and the predicted word: word 7 after one word gives -1 -
    // 7/16 = -1.4375. Sixteenths are exact in a float at these sizes, so the test can compare for
    // equality.
    float score(const unsigned int* words, int n) override {
        ++count;
        return -static_cast<float>(n) - static_cast<float>(words[n]) / 16;
    }

    int count = 0;
};

TEST(LmScoreCache, remembersScoresByTheirWords) {
    const Ref<Vocab> vocab = VocabBase::construct(true);
    const Ref<CountingModel> lm(new CountingModel(vocab.get()));
    const Ref<LmScoreCache> cache(new LmScoreCache(lm.get(), 100, 3));
    // The size is rounded up: 100 entries are asked for and 113 are used.
    EXPECT_EQ(cache->toString().indexOf("cacheSize=\"113\" orderN=\"3\""), 14);
    // With 16 bits for each word, these histories would have the same key.
    const Words histories[] = {{7}, {0, 7}, {1, 7}, {65537, 7}, {1, 65543}, {0, 0, 7}};
    // The second round can meet entries left by the first and must give the same scores. Cut to 16
    // bits, 65537 would turn into 1 and 65543 into 7.
    for (int round = 0; round < 2; ++round) {
        for (const Words& words : histories) {
            const int n = static_cast<int>(words.size()) - 1;
            EXPECT_EQ(cache->score(words.data(), n),
                      -static_cast<float>(n) - static_cast<float>(words.back()) / 16);
        }
    }
    lm->count = 0;
    const Words longer = {9, 8, 0, 0, 7};
    // Only the last three words count.
    EXPECT_EQ(cache->score(longer.data(), 4), cache->score(longer.data() + 2, 2));
    // The shortened history {0, 0, 7} was scored in the rounds above. At most one call reaches the
    // model, namely if another entry has taken its place since.
    EXPECT_LE(lm->count, 1);
    // With order 5 all five words count, and an n-gram of this length isn't remembered: both calls
    // reach the model.
    cache->resetCache(5);
    lm->count = 0;
    cache->score(longer.data(), 4);
    cache->score(longer.data(), 4);
    EXPECT_EQ(lm->count, 2);
    for (int size : {0, -1, 1 << 30}) {
        EXPECT_EQ(messageOf([&] { cache->setCacheSize(size); }), "Illegal cache size");
    }
    // The order 5 comes from resetCache, and 113 shows that the refused sizes changed nothing.
    EXPECT_EQ(written([&](ObjectOutputStream* out) { cache->write(out, true); }),
              streamBytes(0, 5, 113));
}

TEST(LmMultiwordMap, scoresSeveralWordsAsOne) {
    const Ref<LmNgram8Linear> lm = build::makeLanguageModel(RandomNgrams(5).table(3, 10));
    const Ref<Vocab> vocab = lm->vocab->copy();
    // The entry is put into a copy, so the wrapped model's vocabulary lacks it and the map has to
    // translate its index.
    const unsigned int together = vocab->put("w3 w4 w5");
    const Ref<LmMultiwordMap> map(new LmMultiwordMap(vocab.get(), lm.get(), 2.0f, 3.0f));
    map->setMap(together, {3, 4, 5});
    const unsigned int parts[] = {6, 3, 4, 5, 7};
    // Each part is scored with the parts before it as history. Three parts have two joints, each
    // costing 3.0 divided by the model weight 2.0, so 3.0 is taken off in total.
    const float expected =
        lm->score(parts, 1) + lm->score(parts, 2) + lm->score(parts, 3) - 2 * 3.0f / 2.0f;
    const unsigned int words[] = {6, together, 7};
    EXPECT_EQ(map->score(words, 1), expected);
    // In a history the entry is spelled out too, so 7 is predicted from the four words 6 3 4 5. No
    // joint cost applies, as 7 is a single word.
    EXPECT_EQ(map->score(words, 2), lm->score(parts, 4));
    Array<ModelScore> line;
    // A score line takes the history alone and is indexed by the map's vocabulary, so it has a
    // place for the multiword entry.
    map->negScoreLine({6}, line);
    EXPECT_EQ(line[together], LanguageModel::toCost(expected));
    map->negScoreLine({6, together}, line);
    EXPECT_EQ(line[7], LanguageModel::toCost(lm->score(parts, 4)));
    // A weight of 0 turns the joint cost off instead of dividing by zero, which gives back the
    // 3.0.
    map->lmWeight = 0;
    EXPECT_EQ(map->score(words, 1), expected + 3.0f);

    EXPECT_EQ(messageOf([&] { map->setMap(together, {7, 99}); }), "Illegal word index 99");
    EXPECT_EQ(messageOf([&] { map->setMap(VOCABINDEXNULL, {}); }), "Illegal word index 4294967295");
    // An empty list doesn't remove the entry: it still scores as its three parts.
    map->setMap(together, {});
    EXPECT_EQ(map->score(words, 1), expected + 3.0f);

    // Weight and joint cost come first, then the entry, the number of its parts and the parts.
    // Words are stored as text and not as indices, and the wrapped model isn't included, so the
    // reader has to be given it.
    const std::string bytes = streamBytes(0.0f, 3.0f, String("w3 w4 w5"), 3, String("w3"),
                                          String("w4"), String("w5"), String());
    EXPECT_EQ(written([&](ObjectOutputStream* out) { map->write(out, true); }), bytes);
    const Ref<LanguageModel> copy =
        LmMultiwordMap::readAndConstruct(streamOver(bytes).get(), vocab.get(), {lm});
    EXPECT_EQ(copy->score(words, 1), map->score(words, 1));
    // Without a vocabulary the result gets an empty one, and the stored words aren't added to it.
    const Ref<LanguageModel> empty =
        LmMultiwordMap::readAndConstruct(streamOver(bytes).get(), nullptr, {lm});
    EXPECT_EQ(empty->vocab->getSize(), 0u);
}

TEST(LmMultiwordMap, storesWordsOlderThanUnk) {
    const Ref<Vocab> below = VocabBase::construct(true);
    below->put("a");
    const Ref<Vocab> vocab = below->copy();
    vocab->put("b");
    const Ref<LmNgram32> lm(new LmNgram32(below.get()));
    const Ref<LmMultiwordMap> map(new LmMultiwordMap(vocab.get(), lm.get(), 1.0f, 0.0f));
    // The order matters: <UNK> enters `below` after the copy was made, so `vocab` doesn't have it.
    // No parts were set for b, so no entry is written.
    below->put("<UNK>");
    EXPECT_EQ(written([&](ObjectOutputStream* out) { map->write(out, true); }),
              streamBytes(1.0f, 0.0f, String()));
}

TEST(LmMultiwordMap, cachesScoresWhenManyWordsNeedThem) {
    const Ref<LmNgram8Linear> lm = build::makeLanguageModel(RandomNgrams(5).table(3, 10));
    const Ref<Vocab> vocab = lm->vocab->copy();
    const Ref<LmMultiwordMap> map(new LmMultiwordMap(vocab.get(), lm.get(), 1.0f, 0.0f));
    const auto caches = [&] {
        Array<Ref<LanguageModel>> found;
        map->findLmObjects(LmScoreCache::classInfo(), found, false);
        return found;
    };
    // Round i resets the cache with i entries mapped, so up to 99 entries there must be no score
    // cache. The reset after the loop sees 100 and creates one.
    for (int i = 0; i < 100; ++i) {
        map->resetCache(3);
        EXPECT_TRUE(caches().empty());
        map->setMap(vocab->put("x" + String::valueOf(i)), {3, 4});
    }
    map->resetCache(3);
    // Must stop the test on failure, since the next line reads the first element.
    ASSERT_EQ(caches().size(), 1);
    EXPECT_GE(caches()[0]->toString().indexOf("cacheSize=\"16369\""), 0);
    // The cache isn't part of the stored form.
    const std::string bytes = written([&](ObjectOutputStream* out) { map->write(out, false); });
    EXPECT_EQ(bytes.find("LmScoreCache"), bytes.npos);
}

class LmBigramCacheTest : public testing::Test {
protected:
    // Scores are logarithms to base 10, and this turns them back into probabilities that can be
    // added.
    static double pow10(double x) { return std::pow(10.0, x); }

    const Ref<LmNgram8Linear> lm_ = build::makeLanguageModel(RandomNgrams(9).table(2, 10));
};

TEST_F(LmBigramCacheTest, remembersTheLastPairs) {
    const Ref<LmBigramCache> cache(new LmBigramCache(lm_.get(), 3, 0.5f, 0.4f, 0));
    cache->addContext(Array<String>{"w3", "w4", "w5"}, true);
    // The content is a flat list of pairs, oldest first. With true, the context is taken to follow
    // <s>, which adds the pair <s> w3.
    EXPECT_THAT(texts(cache->getCacheContent()), ElementsAre("<s>", "w3", "w3", "w4", "w4", "w5"));
    // No pair ends in <s>, so w6 <s> is left out. The two new pairs push out the two oldest of
    // three, w4 w5 stays, and the unknown word is kept as <UNK>.
    cache->addContext(Array<String>{"w6", "<s>", "w7", "strange"}, false);
    EXPECT_THAT(texts(cache->getCacheContent()),
                ElementsAre("w4", "w5", "<s>", "w7", "w7", "<UNK>"));
    const Array<String> content = cache->getCacheContent();
    cache->reset();
    EXPECT_TRUE(cache->getCacheContent().empty());
    cache->setCacheContent(content);
    EXPECT_EQ(cache->getCacheContent(), content);
    // Seven words make six pairs, of which the last three fit.
    cache->addContext(Array<String>{"w3", "w3", "w4", "w5", "w6", "w7", "w8"}, false);
    EXPECT_THAT(texts(cache->getCacheContent()), ElementsAre("w5", "w6", "w6", "w7", "w7", "w8"));
    const Ref<StringWriter> text = StringWriter::construct();
    cache->save(text.get());
    EXPECT_EQ(text->toString().indexOf("\\LmCache:\n"), 0);
    EXPECT_GT(text->toString().indexOf("w5 w6 = 1\n"), 0);
}

TEST_F(LmBigramCacheTest, expectsWhatWasSaid) {
    for (unsigned int common : {0u, 5u}) {
        SCOPED_TRACE(common);
        const Ref<LmBigramCache> cache(new LmBigramCache(lm_.get(), 8, 0.25f, 0.5f, common));
        const unsigned int none[] = {3, 4};
        // An empty cache has no weight, so the score is exactly the model's.
        EXPECT_EQ(cache->score(none, 1), lm_->score(none, 1));
        // The cache is half full, so it has half its weight. After w6, there was w7 twice and w3
        // once.
        cache->setCacheContent({"w6", "w7", "w6", "w3", "w8", "w9", "w6", "w7"});
        // Words with an index below `common` keep the model's unigram probability. What remains of
        // 1 is shared among the other cached words by their counts.
        double commonMass = 0;
        for (unsigned int word = 0; word < common; ++word)
            commonMass += pow10(lm_->score(&word, 0));
        const double mass = std::max(1 - commonMass, 0.0);
        // Counts the second words of the four pairs, w7, w3, w9 and w7. With common = 5, w3 is a
        // common word and drops out, which leaves three.
        const double tokens = common == 0 ? 4 : 3;
        const std::map<unsigned int, int> counts{{7, 2}, {3, 1}, {9, 1}};
        const std::map<unsigned int, int> followers{{7, 2}, {3, 1}};
        Array<ModelScore> line;
        cache->negScoreLine({6}, line);
        for (unsigned int word = 0; word < 10; ++word) {
            const unsigned int words[] = {6, word};
            const double single = word < common        ? pow10(lm_->score(&word, 0))
                                  : counts.count(word) ? counts.at(word) * mass / tokens
                                                       : 0;
            const double pair = followers.count(word) ? followers.at(word) / 3.0 : 0;
            const double cached = 0.25 * single + 0.75 * pair;
            // Four of eight places are filled, so the weight 0.5 shrinks to 0.25. For w7 without
            // common words, single is 2/4 and pair is 2/3, so cached is 0.125 + 0.5 = 0.625 and
            // adds 0.15625 to the probability.
            const double expected = std::log10(0.25 * cached + 0.75 * pow10(lm_->score(words, 1)));
            // The tables of powers and logarithms aren't exact, above all near 0.001.
            const double tolerance = 0.31;
            EXPECT_NEAR(cache->score(words, 1), expected, tolerance) << word;
            EXPECT_NEAR(line[word].toFloat(), -expected, common ? 0.005 : tolerance) << word;
            if (common == 0) {
                EXPECT_EQ(line[word], LanguageModel::toCost(cache->score(words, 1)));
            }
        }
    }
}

TEST_F(LmBigramCacheTest, checksItsNumbers) {
    const auto make = [&](unsigned int n, float a1, float lambda) {
        return Ref<LmBigramCache>(new LmBigramCache(lm_.get(), n, a1, lambda, 1000));
    };
    EXPECT_EQ(messageOf([&] { make(3, 1.5f, 0.1f); }),
              "Unigram/bigram weighting factor a1 needs to be in range [0.0,1.0]");
    for (unsigned int n : {0u, 65536u}) EXPECT_THROW(make(n, 1, 1), IllegalArgumentException);
    // With a weight above 1, probabilities can become negative. Such words count as impossible.
    const Ref<LmBigramCache> cache = make(1, 0, 5);
    // One pair fills the cache, so the full weight 5 applies and the model's share is 1 - 5 = -4.
    // Nothing cached follows word 5, so the sum is negative and gets the floor of -25.
    cache->addWordPair(3, 4);
    const unsigned int words[] = {5, 6};
    EXPECT_EQ(cache->score(words, 1), -25.0f);
    Array<ModelScore> line;
    cache->negScoreLine({5}, line);
    // Costs count in steps of 1/256: 25 * 256 = 6400.
    EXPECT_EQ(line[6].raw(), 6400);
    // Indices outside the vocabulary have to be coped with, as history and as predicted word. The
    // results aren't compared.
    const unsigned int foreign[] = {VOCABINDEXNULL, 999999};
    cache->score(foreign, 1);
    cache->negScoreLine({999999}, line);

    const std::string bytes = written([&](ObjectOutputStream* out) { cache->write(out, true); });
    // The weight 5 is stored before a1, the reverse of the constructor's order. The 1000 common
    // words asked for are cut to the ten in the vocabulary, and a fixed number closes the record,
    // without which reading fails.
    EXPECT_EQ(bytes, streamBytes(0, 1, 5.0f, 0.0f, 10, 1234567));
    EXPECT_EQ(LmBigramCache::readAndConstruct(streamOver(bytes).get(), nullptr, {lm_})->toString(),
              cache->toString());
    EXPECT_EQ(messageOf([&] {
                  LmBigramCache::readAndConstruct(
                      streamOver(streamBytes(0, 1, 5.0f, 0.0f, 10, 7)).get(), nullptr, {lm_});
              }),
              "Illegal binary format, didn't find magic.");
}

}  // namespace
}  // namespace QEL
