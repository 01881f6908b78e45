#include <gtest/gtest.h>

#include "lattice/LinguisticIndex.h"
#include "recognition/ConfidenceGraphIterator.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/SampleRecognizer.h"
#include "recognition/SubwordLattice.h"
#include "recognition/SymbolConfidence.h"
#include "training/RecognizerBuilder.h"

// Tests of the parts of words: sounds and characters.
namespace QEL {
namespace {

Ref<DictBase> makeDict(bool extendable) {
    const Ref<Vocab> vocab(new VocabBase(true));
    const Ref<ImmutableInstMap> units =
        build::makeInstMap({{"phone", {"k", "a", "t"}}}, {{"k", {0}}, {"a", {1}}, {"t", {2}}});
    const Ref<DictBase> dict(new DictBase(vocab.get(), units.get()));
    dict->append(vocab->put("kat"), {0, 1, 2}, ModelScore(0));
    dict->append(vocab->put("ka"), {0, 1}, ModelScore(0));
    vocab->setExtendable(extendable);
    return dict;
}

/// Returns "word from-to score cost" for each arc, in their order.
std::string textOf(const Lattice& lattice) {
    std::string text;
    for (int frame = 0; frame < lattice.getFrameN(); ++frame) {
        for (int i = lattice.getFirstNode(frame); i != LatticeIndexNULL;
             i = lattice.nodeAt(i).next) {
            for (int a = lattice.nodeAt(i).firstArc; a != LatticeIndexNULL;
                 a = lattice.arcAt(a).next) {
                const LatticeArc& arc = lattice.arcAt(a);
                const Dict& dict = *lattice.dict;
                text += dict.getVocab()->getWord(dict.getVocabIndex(arc.word)).utf8();
                for (int n : {frame, lattice.nodeAt(arc.to).frame, arc.score.raw() / 256,
                              arc.cost.raw() / 256}) {
                    text += " " + std::to_string(n);
                }
                text += "; ";
            }
        }
    }
    return text;
}

TEST(SubwordLattice, spreadsWordsOverTheirUnits) {
    const Ref<DictBase> dict = makeDict(false);
    // The penalty of a word is 50, the weight of the language model 1.
    const RecognizerContextConfig config;
    const Ref<Lattice> words(new Lattice(dict.get()));
    const int start = words->putNode(10, 1, 0, 0, LatticeIndexNULL);
    const int end = words->putNode(40, 2, 0, 0, LatticeIndexNULL);
    words->putArc(start, 0, false, ModelScore(90), ModelScore(80), end, false);
    EXPECT_EQ(textOf(*makeSubwordLattice(*words, config)),
              "k 10 20 30 60; a 20 30 30 60; t 30 40 30 60; ");
    EXPECT_FALSE(dict->getVocab()->isExtendable());

    // A word with a single frame has room for only one sound.
    const Ref<Lattice> brief(new Lattice(dict.get()));
    const int before = brief->putNode(0, 1, 0, 0, LatticeIndexNULL);
    const int behind = brief->putNode(1, 2, 0, 0, LatticeIndexNULL);
    brief->putArc(before, 0, false, ModelScore(90), ModelScore(20), behind, false);
    EXPECT_EQ(textOf(*makeSubwordLattice(*brief, config)), "t 0 1 90 150; ");

    // Times are added up in single precision, so the third sound ends just before frame 6.
    const int sixUnits = dict->append(0, {0, 1, 2, 0, 1, 2}, ModelScore(0));
    const Ref<Lattice> uneven(new Lattice(dict.get()));
    const int first = uneven->putNode(0, 1, 0, 0, LatticeIndexNULL);
    const int second = uneven->putNode(1, 2, 0, 0, LatticeIndexNULL);
    const int last = uneven->putNode(11, 3, 0, 0, LatticeIndexNULL);
    uneven->putArc(first, 0, false, ModelScore(90), ModelScore(20), second, false);
    uneven->putArc(second, sixUnits, false, ModelScore(60), ModelScore(50), last, false);
    EXPECT_EQ(textOf(*makeSubwordLattice(*uneven, config)),
              "t 0 1 90 150; k 1 2 10 50; a 2 4 10 50; t 4 5 10 50; k 5 7 10 50; a 7 9 10 50; "
              "t 9 11 10 50; ");
}

TEST(SubwordIndex, showsTheSoundsThatWereHeard) {
    const Ref<RecognizerSync> recognizer = sample::recognizer();
    const auto context = dynamicCast<IRecognizerContextGrammar>(recognizer->getContexts()[0]);
    const auto& c = *dynamicCast<RecognizerContext>(context);
    const Ref<Vocab> vocab(new VocabBase(false));
    EXPECT_FALSE(c.computeSubwordIndex(vocab.get()));
    context->createAlignmentGrammar("g", "nine");
    context->setActive(true);
    ASSERT_EQ(sample::hear(*recognizer, sample::speech("nine")), "nine ");
    const Ref<LinguisticIndex> index = c.computeSubwordIndex(vocab.get());
    ASSERT_TRUE(index);
    const std::string sounds = index->getFirstBest().utf8();
    EXPECT_NE(sounds.find("N AY N"), std::string::npos) << sounds;
    EXPECT_TRUE(index->nodes.back().arcs.empty());
    for (int i = 1; i < index->nodes.size(); ++i) {
        EXPECT_GE(index->nodes[i].frameX, index->nodes[i - 1].frameX);
    }
}

TEST(SymbolConfidence, cutsTextIntoSymbols) {
    const auto symbolsOf = [](const String& text) {
        const auto reader = PushbackReader::construct(StringReader::construct(text).get());
        std::string symbols;
        for (String s = readNextKanjiSubstring(reader.get()); !s.isNull();
             s = readNextKanjiSubstring(reader.get())) {
            symbols += std::string(s.utf8()) + "|";
        }
        return symbols;
    };
    EXPECT_EQ(symbolsOf("ab 1日本x"), "ab 1|日|本|x|");
    EXPECT_EQ(symbolsOf(""), "");
    // A character beyond U+FFFF has two places in a String.
    const wchar_t wide[] = {0xD842, 0xDFB7, 0x91CE, 0xD842, 'a', 0};
    const wchar_t first[] = {0xD842, 0xDFB7, 0};
    const std::string symbols = symbolsOf(String(wide));
    EXPECT_TRUE(symbols.starts_with(std::string(String(first).utf8()) + "|野|"));
    EXPECT_TRUE(symbols.ends_with("|a|"));
}

TEST(SymbolConfidence, addsWhatTheAlternativesSayOfASymbol) {
    const Ref<DictBase> dict = makeDict(true);
    const Ref<Vocab> vocab = dict->getVocab();
    const Ref<CnfNet> net(new CnfNet(dict.get()));
    struct Word {
        const char* text;
        float post;
    };
    int frame = 0;
    for (const std::vector<Word>& slot : std::vector<std::vector<Word>>{
             {{"日本", 0.5f}, {"日光", 0.25f}, {"にほん", 0.125f}}, {{"本", 1}}}) {
        CnfNetNode node;
        for (const Word& word : slot) {
            CnfNetArc arc;
            arc.dictX = dict->append(vocab->put(word.text), {0}, ModelScore(0));
            arc.post = word.post;
            arc.fromX = frame;
            arc.toX = frame + 10;
            node.arcXs.pushBack(net->arcs.pushBack(arc));
        }
        net->nodes.pushBack(node);
        frame += 10;
    }
    const Ref<ConfidenceGraphIterator> graph(new ConfidenceGraphIterator(
        net.get(), nullptr, 100, Ref(new InterpolatedArray({0, 1})).get(), nullptr, nullptr, 500));
    const Ref<ResultToken> token = ResultToken::construct(500, 600, 1, "日本", "日本", "日本", true,
                                                          ResultToken::CaseKeep, 0, false, nullptr);
    EXPECT_EQ(accuConfidences(token.get(), "日", graph.get(), nullptr), 0.75f);
    EXPECT_EQ(accuConfidences(token.get(), "本", graph.get(), nullptr), 0.5f);
    EXPECT_EQ(accuConfidences(token.get(), "x", graph.get(), nullptr), 0);
    const Ref<TokenMapper> synonyms(new TokenMapper(vocab.get()));
    synonyms->addMapping(vocab->getIndex("日本"), {vocab->getIndex("にほん")});
    EXPECT_EQ(accuConfidences(token.get(), "本", graph.get(), synonyms.get()), 0.625f);
    EXPECT_FALSE(isSynonym(synonyms.get(), "にほん", "日本"));
}

}  // namespace
}  // namespace QEL
