/*
 * Checks the stored forms of the N-gram models. Small models are written by hand, field by field,
 * then read, scored and, for the current forms, written again to the same bytes. Older versions,
 * differing vocabularies and wrong values are tried as variations of these streams. Other tests
 * use random data: the map for wide word numbers is compared with the numbers it was made from,
 * and damaged streams are read and the resulting models used. The last ones check how
 * probabilities are turned into scores and how the children of a layer are divided into blocks.
 */
#include <gtest/gtest.h>

#include <limits>

#include "Models.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"

namespace QEL {
namespace {

using Bytes = Array<signed char>;
using Shorts = Array<unsigned short>;
using Ints = Array<int>;
using Floats = Array<float>;

Ref<Vocab> vocabOf(std::initializer_list<const char*> words) {
    const Ref<Vocab> vocab = VocabBase::construct(true);
    for (const char* word : words) vocab->put(word);
    return vocab;
}

/// The stored form of a model with the words <s>, a and b, the pairs "<s> a" and "a b", and "<s> a
/// b". The scale is 8, so codes are multiples of 1/16.
std::string linearModel(const Vocab& vocab, int version, const std::string& pairs) {
    // The order of the writes is the format. After the scale come the costs of the single words,
    // their backoffs and the ends of their children: with 1, 2, 2, "<s>" has pair 0, "a" has pair
    // 1 and "b" has none. Then follow the layer of the pairs and the one leaf, "b" with the code
    // -4, which is -0.25. The name exists in version 2 only and stands after the magic number.
    return written([&](ObjectOutputStream* out) {
        for (int x : {version, 4, 3}) out->write(x);
        out->writeReference(&vocab);
        out->write(8.0f);
        write(out, Floats{25, 1, 2});
        write(out, Floats{-0.5, -0.25, 0});
        write(out, Ints{1, 2, 2});
        out->write(pairs.data(), static_cast<unsigned int>(pairs.size()));
        write(out, Shorts{2});
        write(out, Bytes{-4});
        out->write(3);
        out->write(-3.0f);
        out->write(1234567);
        if (version == 2) out->write(String("english"));
    });
}

/// The layer of the pairs, with this head and these ends of the children.
std::string layer(const std::string& head, const std::string& ends) {
    // The pairs end in the words 1 and 2. Their codes -16 and -32 are the scores -1 and -2, and
    // the backoffs are -1/16 and 0.
    return head + streamBytes(Ints{0}) + ends + streamBytes(Shorts{1, 2}, Bytes{-16, -32}) +
           streamBytes(Bytes{-1, 0});
}

float scoreOf(const Ref<LanguageModel>& lm, Words words) {
    return lm->score(words.data(), static_cast<int>(words.size()) - 1);
}

TEST(LmNgram8Linear, hasAStoredForm) {
    VocabBase::registerClassForDeserialization();
    const Ref<Vocab> vocab = vocabOf({"<s>", "a", "b"});
    const auto read = [&](const std::string& bytes, Vocab* given) {
        return LmNgram8Linear::readAndConstruct(streamOver(bytes).get(), given, {});
    };
    // The last number of the head is the width of the ends in bytes, so it must match the array
    // that follows: 4 for Ints, 2 for Shorts. The ends 1, 1 give the only leaf to "<s> a".
    const std::string present = layer(streamBytes(-2, 1, 2, 4), streamBytes(Ints{1, 1}));
    const std::string bytes = linearModel(*vocab, 2, present);
    const Ref<LanguageModel> lm = read(bytes, nullptr);
    EXPECT_EQ(lm->getResourceName(), "english");
    EXPECT_EQ(lm->toString(), "<LmNgram8Linear logUnkClassProb=\"-3.000000\"/>");
    EXPECT_EQ(scoreOf(lm, {0, 1}), -1.0f);
    EXPECT_EQ(scoreOf(lm, {0, 1, 2}), -0.25f);
    // The pair "a a" isn't stored, so there is no backoff, and the score is that of "a b".
    EXPECT_EQ(scoreOf(lm, {1, 1, 2}), -2.0f);
    EXPECT_EQ(scoreOf(lm, {1, 2, 1}), -1.0f);
    // Backs off twice: from "<s> a" with -1/16 and from "a" with -0.25, down to the single word
    // "a" with -1.
    EXPECT_EQ(scoreOf(lm, {0, 1, 1}), -0.0625f - 0.25f - 1);
    EXPECT_EQ(written([&](ObjectOutputStream* out) { lm->write(out, false); }), bytes);

    // Older forms of this layer have ends with 16 bits, or only a shift for the blocks.
    const std::string shortEnds = streamBytes(Shorts{1, 1});
    for (const std::string& head : {streamBytes(-2, 1, 2, 2), streamBytes(-1, 1, 2),
                                    streamBytes(0, 1, 2), streamBytes(5, 32)}) {
        const Ref<LanguageModel> old =
            read(linearModel(*vocab, 1, layer(head, shortEnds)), nullptr);
        EXPECT_EQ(scoreOf(old, {0, 1, 2}), -0.25f);
    }

    // The caller's vocabulary is kept if its words have the same numbers.
    const Ref<Vocab> more = vocabOf({"<s>", "a", "b", "c"});
    EXPECT_EQ(read(bytes, more.get())->vocab, more);
    // The word "c" is known to the vocabulary but not to the model, and there is no "<UNK>" to
    // stand in for it, so it gets the lowest score.
    EXPECT_EQ(scoreOf(read(bytes, more.get()), {1, 3}), -25.0f);
    EXPECT_EQ(messageOf([&] {
                  read(bytes, vocabOf({"a", "<s>", "b"}).get());
              }),
              "Binary read: specified vocab must preserve vocab indices for all words defined in "
              "the language model.");
    EXPECT_EQ(messageOf([&] {
                  read(linearModel(*vocab, 2, layer(streamBytes(-2, 1, 2, 5), "")), nullptr);
              }),
              "Cannot read LM generated with 32-bit Vocab version with 16-bit.");
    EXPECT_EQ(messageOf([&] { read(streamBytes(3), nullptr); }),
              "cannot deserialized version 3 of object "
              "com/velmorantigrix/tessaron/lm/LmNgram8Linear");
    std::string otherMagic = bytes;
    // The search runs from the end because the name follows the magic number. Changing one byte of
    // it is enough for the model to be refused.
    otherMagic[otherMagic.rfind(streamBytes(1234567))] = 1;
    EXPECT_EQ(messageOf([&] { read(otherMagic, nullptr); }),
              "Magic mismatch at end of LmNgram-file. ");
    EXPECT_EQ(messageOf([&] {
                  LmNgram8Linear::readAndConstruct(streamOver(bytes).get(), nullptr, {lm});
              }),
              "LmNgram does not have sub-language models.");
}

TEST(LmNgram8, hasAStoredForm) {
    VocabBase::registerClassForDeserialization();
    const Ref<Vocab> vocab = vocabOf({"<s>", "a", "<UNK>"});
    struct Form {
        int version;
        float unknown;
    };
    // A model with the single pair "<s> a".
    const auto model = [&](const Form& form) {
        return written([&](ObjectOutputStream* out) {
            out->write(form.version);
            if (form.version == 3) out->write(4);
            for (int x : {4, 2}) out->write(x);
            out->writeReference(vocab);
            write(out, form.version == 0 ? Floats{-25, -1, -2} : Floats{25, 1, 2});
            write(out, Floats{-0.5, 0, 0});
            write(out, Ints{1, 1, 1});
            if (form.version == 3) {
                write(out, Ints{1});
            } else {
                write(out, Shorts{1});
            }
            write(out, Bytes{1});
            // The table of scores: the code 1 of the pair stands for the second entry, -0.75.
            write(out, Floats{-9, -0.75});
            out->write('F');
            if (form.version > 0) {
                out->write(3);
                out->write(form.unknown);
            }
            if (form.version > 1) out->write(String("name"));
            out->write(1234567);
        });
    };
    const auto read = [&](const Form& form) {
        return LmNgram8::readAndConstruct(streamOver(model(form)).get(), nullptr, {});
    };
    // Version 0 has no value for unknown words and gets -25. A stored -999 is read as -25 too,
    // while -998 is taken as it stands.
    const struct {
        Form form;
        float unknown;
    } cases[] = {{{0, 0}, -25}, {{1, -2}, -2},    {{2, -3}, -3},
                 {{3, -3}, -3}, {{2, -999}, -25}, {{2, -998}, -998}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.form.version);
        const Ref<LanguageModel> lm = read(c.form);
        EXPECT_EQ(scoreOf(lm, {0, 1}), -0.75f);
        EXPECT_EQ(scoreOf(lm, {1, 1}), -1.0f);
        // The number 9 is outside the vocabulary, so the word gets -2 from "<UNK>" plus the value
        // for unknown words: -5 if that is -3.
        EXPECT_EQ(scoreOf(lm, {9}), c.unknown - 2);
        EXPECT_EQ(lm->getResourceName(), c.form.version > 1 ? "name" : String());
    }
    const std::string bytes = model({2, -3});
    // Version 2 is the form that is written for this model, so its bytes must come back unchanged.
    EXPECT_EQ(written([&](ObjectOutputStream* out) { read({2, -3})->write(out, false); }), bytes);
    EXPECT_EQ(messageOf([&] {
                  read({4, 0});
              }),
              "cannot deserialized version 4 of object "
              "com/velmorantigrix/tessaron/lm/LanguageModel");
}

// Words below 65535 fit into the array of 16 bits. Wider ones leave 65535 there, and the map holds
// the real number under the position in the array.
TEST(WordIndexMap, keepsWideWordsByPosition) {
    RandomNgrams random(1);
    for (int round = 0; round < 20; ++round) {
        Ints words;
        std::map<unsigned int, unsigned int> expected;
        // One word in this many is wide on average. With the density 1, pick() gives 0 each time
        // and the whole array is wide.
        const int density = 1 + random.pick(200);
        for (int i = 0; i < 20000; ++i) {
            words.pushBack(random.pick(density) ? random.pick(65535)
                                                : 65535 + random.pick(1 << 23));
        }
        WordIndexMap map;
        Shorts ids;
        readWordXArray(streamOver(streamBytes(words)).get(), ids, map, 4);
        ASSERT_EQ(ids.size(), words.size());
        const std::string bytes =
            written([&](ObjectOutputStream* out) { writeWordIndexMap(out, map); });
        WordIndexMap copy;
        readWordIndexMap(streamOver(bytes).get(), ids, copy, 4);
        copy.minimize();
        for (unsigned int i = 0; i < 20000; ++i) {
            const auto word = static_cast<unsigned int>(words[i]);
            ASSERT_EQ(ids[i], std::min(word, 65535u));
            // The word 65535 itself counts as wide, because its value in the short array is the
            // mark.
            ASSERT_EQ(map.get(i), word < 65535 ? WordIndexMap::kNone : word);
            ASSERT_EQ(copy.get(i), map.get(i));
        }
        // A position far behind the last word must be answered like one without an entry.
        EXPECT_EQ(map.get(4000000), WordIndexMap::kNone);
    }
    WordIndexMap map;
    Shorts ids;
    EXPECT_THROW(readWordXArray(streamOver(streamBytes(Ints{0xFFFFFF})).get(), ids, map, 4),
                 IOException);
    const struct {
        const char* what;
        std::string bytes;
    } cases[] = {
        {"no buckets", streamBytes('T', 0, 0, 1, Ints{}, 0, 0)},
        {"a wide shift", streamBytes('T', 1 << 25, 25, 0, Ints{}, 0, 0)},
        {"other buckets than the shift has", streamBytes('T', 4, 1, 1, Ints{1, 2, 3, 4}, 4, 4)},
        {"too small a table", streamBytes('T', 4, 2, 1, Ints{1, 2, 3}, 3, 3)},
    };
    for (const auto& c : cases) {
        EXPECT_THROW(readWordIndexMap(streamOver(c.bytes).get(), ids, map, 4), IOException)
            << c.what;
    }
}

/// Calls all functions of the model that decoders use.
void useModel(LanguageModel* lm) {
    // The number n - a runs from n down to 1. In a vocabulary of at most 20 words, n is the first
    // number past its end, so a word outside it is used in the history and as the scored word. The
    // scores aren't compared; the calls just have to return.
    const unsigned int n = std::min(lm->vocab->getSize(), 20u);
    Array<ModelScore> line;
    for (unsigned int a = 0; a < n; ++a) {
        lm->negScoreLine({a, n - a}, line);
        for (unsigned int b = 0; b < n; ++b) {
            const unsigned int words[] = {a, b, n - a};
            lm->score(words, 2);
        }
    }
}

TEST(NgramModel, survivesDamage) {
    VocabBase::registerClassForDeserialization();
    const Ref<LmNgram8Linear> linear = build::makeLanguageModel(RandomNgrams(4).table(3, 5));
    // Words whose numbers need more than 16 bits are stored separately.
    const Ref<LmNgram8> tables = withTables<LmNgram8>(*linear);
    // Marks the last leaf as wide and enters its word in the map under the position of that leaf.
    // The word is 4, the last of the five, so the model stays usable although the number would fit
    // into 16 bits.
    tables->leaves.wordIds.back() = 0xFFFF;
    tables->leaves.wordXMap.resize(0, 300);
    tables->leaves.wordXMap.put(static_cast<unsigned int>(tables->leaves.size()) - 1, 4);
    tables->leaves.wordXMap.minimize();
    const auto test = [](const auto& lm) {
        using Model = std::decay_t<decltype(*lm)>;
        const std::string bytes = written([&](ObjectOutputStream* out) { lm->write(out, false); });
        forEachDamage(bytes, [](const std::string& damaged) {
            // What is read from damaged bytes must bear scoring and being written again, since its
            // indices and sizes may differ from those of the sound model.
            const Ref<LanguageModel> read =
                Model::readAndConstruct(streamOver(damaged).get(), nullptr, {});
            useModel(read.get());
            written([&](ObjectOutputStream* out) { read->write(out, false); });
        });
    };
    test(linear);
    test(tables);
    test(withTables<LmNgram32>(*linear));
}

TEST(NgramModel, refusesScoresThatAreNoNumbers) {
    VocabBase::registerClassForDeserialization();
    const Ref<LmNgram8Linear> linear = build::makeLanguageModel(RandomNgrams(4).table(2, 5));
    const Ref<LmNgram32> lm = withTables<LmNgram32>(*linear);
    const auto copy = [&] {
        const std::string bytes = written([&](ObjectOutputStream* out) { lm->write(out, false); });
        return LmNgram32::readAndConstruct(streamOver(bytes).get(), nullptr, {});
    };
    lm->leaves.scores[0] = -std::numeric_limits<float>::infinity();
    // The indices are the ends of the children, so the first one above 0 belongs to the word that
    // owns leaf 0, whose score was changed.
    unsigned int first = 0;
    while (lm->unigrams.kgramIndices[first] == 0) ++first;
    // Minus infinity has a meaning as a probability of zero and becomes the lowest score. A value
    // that is no number has none, and the whole model is refused.
    EXPECT_EQ(scoreOf(copy(), {first, lm->leaves.wordAt(0)}), -25.0f);
    lm->leaves.scores[0] = std::numeric_limits<float>::quiet_NaN();
    EXPECT_THROW(copy(), IOException);
}

TEST(NgramModel, takesAnyProbabilityForUnknownWords) {
    const Ref<LmNgram8> lm(new LmNgram8(vocabOf({"a"}).get()));
    // The raw value is log10 * 256: 0.5 gives -77.06 and so -77. Zero has no logarithm and gets
    // -25 * 256 = -6400. The tiny 2^-100 isn't limited to that: -30.103 * 256 is about -7706.
    const std::pair<float, int> cases[] = {
        {1.0f, 0}, {0.5f, -77}, {0.0f, -6400}, {0x1p-100f, -7706}};
    for (const auto& [probability, raw] : cases) {
        lm->setUnkProb(probability);
        EXPECT_EQ(lm->logUnkClassProb.raw(), raw) << probability;
    }
}

// A layer stores for each node where its children end, counted from the base of its block. A
// node's children start at the end of the node before it, or at the base if it is the first of its
// block.
TEST(NgramLayers, layOutBlocks) {
    const struct {
        std::vector<int> counts;
        std::vector<unsigned int> bases;
        std::vector<int> ends;
    } cases[] = {
        {{}, {}, {}},
        {{5}, {0}, {5}},
        {{1, 2, 3}, {0, 1, 3}, {1, 2, 3}},
        {{1, 2, 3, 4, 5}, {0, 3, 10}, {1, 3, 3, 7, 5}},
    };
    LmNgram8LinearNodes layer;
    for (const auto& c : cases) {
        // The layer has to start empty, as append() adds nodes and their number must equal that of
        // the counts.
        layer = LmNgram8LinearNodes();
        Ints counts;
        for (int count : c.counts) {
            layer.append(1, 0, 0);
            counts.pushBack(count);
        }
        layer.setKgramIndices(counts);
        EXPECT_EQ(std::vector<unsigned int>(layer.blockBases.begin(), layer.blockBases.end()),
                  c.bases);
        EXPECT_EQ(std::vector<int>(layer.kgramIndices.begin(), layer.kgramIndices.end()), c.ends);
    }
    // The layer still has the five nodes of the last case, so one count doesn't fit.
    EXPECT_EQ(messageOf([&] { layer.setKgramIndices({1}); }),
              "Size of kgramN doesn't match size of node-layer.");
    // With blocks of four, there would be more children than numbers.
    for (int i = 0; i < 3; ++i) layer.append(1, 0, 0);
    // The first four counts add up to 4,300,000,000, more than 32 bits can hold (4,294,967,295).
    // The first two make 4,000,000,000, which still fits, so blocks of two work.
    layer.setKgramIndices({2000000000, 2000000000, 200000000, 100000000, 0, 0, 0, 0});
    EXPECT_EQ(layer.blockSize, 2);
}

}  // namespace
}  // namespace QEL
