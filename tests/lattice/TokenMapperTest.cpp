/*
 * Tests the table that maps a word to a row of other words, and the confidences worked out with
 * it. Words are kept as numbers of a vocabulary, so the table must be renumbered when it moves to
 * another one, and it is stored together with its vocabulary. For confidences, one table gives the
 * parts of a word and another its synonyms, and both are applied to the words heard in a network.
 */
#include <gmock/gmock.h>

#include "SampleLattice.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "lattice/CnfNet.h"
#include "lattice/TokenMapper.h"

namespace QEL {
namespace {

using testing::ElementsAre;

// The words are numbered from 0 in the given order, and the tests use these numbers.
Ref<Vocab> vocabulary(std::initializer_list<const char*> words) {
    const Ref<Vocab> vocab(new VocabBase(true));
    for (const char* word : words) vocab->put(word);
    return vocab;
}

std::string bytesOf(const TokenMapper& mapper) {
    return written([&](ObjectOutputStream* out) { mapper.write(out); });
}

TEST(TokenMapper, followsVocabularies) {
    const Ref<Vocab> vocab = vocabulary({"a", "b", "c"});
    const Ref<TokenMapper> mapper(new TokenMapper(vocab.get()));
    mapper->addMapping(0, {1, 2});
    mapper->addMapping(1, {2});
    mapper->addMapping(2, {0});
    mapper->removeMapping(1);
    EXPECT_EQ(mapper->toString(), "a -> b , c\nc -> a\n");
    EXPECT_EQ(messageOf([&] { mapper->addMapping(1, {}); }), "assertion failed: to.size()>0");

    const Ref<Vocab> other = vocabulary({"x", "c", "a"});
    // "b" is missing in the other vocabulary. The change is refused as a whole, and the mapper
    // stays as it was.
    EXPECT_EQ(messageOf([&] { mapper->setVocab(other.get()); }), "unknown word 'b'");
    EXPECT_EQ(mapper->toString(), "a -> b , c\nc -> a\n");
    // Here a mapping with an unknown word is left out completely: "a" loses "c" as well, although
    // "c" is known.
    const Ref<TokenMapper> partly = mapper->translatedTo(other.get());
    EXPECT_EQ(partly->toString(), "c -> a\n");
    EXPECT_EQ(partly->getMapping(1)[0], 2u);
    other->put("b");
    mapper->setVocab(other.get());
    EXPECT_EQ(mapper->toString(), "a -> b , c\nc -> a\n");
    // "a" is now number 2, and "b", which was added last, is number 3. The text above is the same
    // under both numberings.
    EXPECT_EQ(mapper->getMapping(2)[0], 3u);
}

TEST(TokenMapper, isStored) {
    // The vocabulary is stored as an object, and its class must be registered before it can be
    // read back.
    VocabBase::registerClassForDeserialization();
    const Ref<Vocab> vocab = vocabulary({"a", "b", "c"});
    const Ref<TokenMapper> mapper(new TokenMapper(vocab.get()));
    mapper->addMapping(2, {1, 2});
    mapper->addMapping(1, {2});
    mapper->addMapping(0, {1});
    mapper->removeMapping(1);
    const std::string bytes = bytesOf(*mapper);
    const Ref<TokenMapper> again = TokenMapper::readAndConstruct(streamOver(bytes).get());
    // Mappings keep the order in which they were added, not that of their numbers.
    EXPECT_EQ(again->toString(), "c -> b , c\na -> b\n");
    EXPECT_EQ(again->getVocab()->getWord(1), "b");
    forEachDamage(bytes, [&](const std::string& damaged) {
        TokenMapper::readAndConstruct(streamOver(damaged).get())->toString();
    });

    // Older files have 16 bits for each word.
    const int none = LatticeIndexNULL;
    const std::string old =
        streamBytes(char{0}, char{2}, 0, 0, 0, char{2}, -1, 1, 0, none, 2, 5, short{5}, none, 6,
                    short{6}, 0, 2, 2, 1, short{7}, 2, short{8}, short{9});
    const std::string head = written([&](ObjectOutputStream* out) {
        out->write(char{0});
        out->write(char{2});
        out->writeReference(static_cast<const Vocab*>(nullptr));
    });
    // The first six bytes, two chars and an int, are replaced by a head with the same two chars
    // and a null reference, so these words stay plain numbers without a vocabulary.
    const Ref<TokenMapper> read =
        TokenMapper::readAndConstruct(streamOver(head + old.substr(6)).get());
    EXPECT_THAT(read->getMappedTokens(), ElementsAre(5u, 6u));
    EXPECT_THAT(read->getMapping(6), ElementsAre(8u, 9u));
    EXPECT_THROW(TokenMapper::readAndConstruct(streamOver("\x01\x04").get()), IOException);
}

TEST(TokenMapper, ratesWordsByTheirParts) {
    const Ref<DictBase> dict = sample::dictionary();
    const Ref<Vocab>& vocab = dict->getVocab();
    const auto token = [&](const char* word) { return vocab->getIndex(word); };
    const Ref<CnfNet> net(new CnfNet(dict.get()));
    // Only the list of arcs is filled, not the nodes, as the confidences are taken from the arcs
    // and their frames.
    const auto hear = [&](int word, float conf, int from, int to) {
        CnfNetArc arc;
        arc.dictX = word;
        arc.conf = conf;
        arc.fromX = from;
        arc.toX = to;
        net->arcs.pushBack(arc);
    };
    hear(sample::kOne, 0.8f, 10, 29);
    hear(sample::kTwo, 0.7f, 10, 29);
    hear(sample::kTwo, 0.7f, 12, 28);
    hear(sample::kFour, 0.5f, 0, 12);  // Most of this word is before the other one.
    hear(sample::kFour, 0.25f, 0, 20);
    // An empty arc over the same frames must not count for any word.
    net->arcs.pushBack(CnfNetArc::makeEmpty(1, 10, 29));

    const Ref<TokenMapper> parts(new TokenMapper(vocab.get()));
    const Ref<TokenMapper> synonyms(new TokenMapper(vocab.get()));
    // Rates a single word at frames 10 to 29. It starts with 0.5, so a raw result of 128 means
    // that it was left alone.
    const auto confidence = [&](int word, bool isPunctuation = false) {
        const Ref<Hypo> hypo(new Hypo(dict.get()));
        hypo->put(word, word == sample::kNoise, 10, 29, ModelScore(0), ModelScore(0), 0,
                  ModelScore(0.5f), isPunctuation);
        TokenMapper::setHypoConfidences(net.get(), hypo.get(), parts.get(), synonyms.get());
        return hypo->items[0].confidence.raw();
    };
    // The network has the other pronunciation of "one", so words are compared and not entries: 0.8
    // * 256 is cut to 204.
    EXPECT_EQ(confidence(sample::kOneLong), 204);
    // Both arcs count, and their sum of 1.4 is limited to 1.
    EXPECT_EQ(confidence(sample::kTwo), 256);
    // The arc to frame 12 has just 3 of its 13 frames within the word and is ignored. The one to
    // frame 20 has 11 of 21 and gives 0.25.
    EXPECT_EQ(confidence(sample::kFour), 64);
    EXPECT_EQ(confidence(sample::kThree), 0);
    EXPECT_EQ(confidence(sample::kNoise), 256);
    EXPECT_EQ(confidence(sample::kThree, true), 128);
    parts->addMapping(token("three"), {token("two"), token("four")});
    // "two" has 1 and "four" has 0.25, so the whole word gets no more than its weaker part.
    EXPECT_EQ(confidence(sample::kThree), 64);
    synonyms->addMapping(token("four"), {token("one")});
    // "four" now also counts what was heard as "one": 0.25 + 0.8 is limited to 1, and both parts
    // are certain.
    EXPECT_EQ(confidence(sample::kThree), 256);
    // The synonym works in one direction, so "one" gains nothing from "four".
    EXPECT_EQ(confidence(sample::kOne), 204);

    // The two dictionaries have equal contents but are different objects, and that is enough to be
    // refused.
    EXPECT_EQ(messageOf([&] {
                  TokenMapper::setHypoConfidences(
                      net.get(), Ref<Hypo>(new Hypo(sample::dictionary().get())).get(), nullptr,
                      nullptr);
              }),
              "assertion failed: dict == hypo->getDict()");
}

}  // namespace
}  // namespace QEL
