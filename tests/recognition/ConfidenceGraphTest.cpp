/*
 * Follows word confidences from a network of slots to the graph that a recognizer hands out. A
 * small network made by hand checks how slots become states with arcs, costs, times and
 * confidences, and another test writes and reads the settings of the generator. The last tests run
 * the sample recognizer on speech through Listener, which loads a grammar, feeds the samples and
 * calls back for each finished result. There the same generator serves as rejection model and as
 * maker of confidence graphs.
 */
#include <gmock/gmock.h>

#include "base/CharSetProvider.h"
#include "base/InputStreamReader.h"
#include "base/MessageOf.h"
#include "base/PlaceOf.h"
#include "fsm/GraphIterator2Fsm.h"
#include "grammar/RuleGrammarJsgf.h"
#include "lattice/SampleLattice.h"
#include "recognition/ConfidenceGraphGeneratorCnfNet.h"
#include "recognition/ConfidenceGraphIterator.h"
#include "recognition/RecognizerContextFsm2.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/SampleRecognizer.h"

namespace QEL {
namespace {

using testing::ElementsAre;

/// Makes a network with "one" or nothing, and then "two" or "three".
Ref<CnfNet> twoSlots(Dict* dict) {
    const Ref<CnfNet> net(new CnfNet(dict));
    const auto add = [&](std::initializer_list<CnfNetArc> arcs) {
        CnfNetNode slot;
        // The arcs live in one array of the network, and a slot only holds their indices, which
        // pushBack returns.
        for (const CnfNetArc& arc : arcs) slot.arcXs.pushBack(net->arcs.pushBack(arc));
        net->nodes.pushBack(slot);
    };
    const auto word = [](int dictX, float post, int from, int to) {
        CnfNetArc arc;
        arc.dictX = dictX;
        arc.post = arc.conf = post;
        arc.fromX = from;
        arc.toX = to;
        return arc;
    };
    // The probabilities of a slot add up to 1: here 0.997 for the word and 0.003 for the gap.
    add({word(sample::kOne, 0.997f, 0, 36), CnfNetArc::makeEmpty(0.003f, 0, 36)});
    add({word(sample::kTwo, 0.5f, 37, 80), word(sample::kThree, 0.5f, 38, 80)});
    return net;
}

TEST(IConfidenceGraphGenerator, keepsThePlacesOfItsOperations) {
    // Places are counted from RejectionModel::write, so an operation added before it does no harm,
    // while one added behind it or between those below shifts the numbers.
    const std::ptrdiff_t last = placeOf(&RejectionModel::write);
    EXPECT_EQ(placeOf(&IConfidenceGraphGenerator::createGraph), last + 1);
    EXPECT_EQ(placeOf(&IConfidenceGraphGenerator::setRecognizerContextConfig), last + 2);
    EXPECT_EQ(placeOf(&IConfidenceGraphGenerator::setDictExt), last + 3);
}

TEST(IRecognizerContext, hasTheOperationsOfEachKindInTheFirstPlaces) {
    // An operation put in front of one of these would change its place.
    EXPECT_EQ(placeOf(&IRecognizerContextGrammar::getGrammarSet), 0);
    EXPECT_EQ(placeOf(&IRecognizerContextDictation::getWordClass), 2);
    EXPECT_EQ(placeOf(&IRecognizerContextFsm::addArc), 0);
    EXPECT_EQ(placeOf(&IRecognizerContextFsm2::getStartingPoints), 3);
}

TEST(ConfidenceGraphIterator, showsSlotsAsAChain) {
    const Ref<DictBase> dict = sample::dictionary();
    // Falls in a straight line from 0.5 at 0 to 0 at 1, so a probability of 0.5 becomes 0.25.
    const Ref<const InterpolatedArray> table(new InterpolatedArray({0.0f, 1.0f}, {0.5f, 0.0f}));
    const Ref<ConfidenceGraphIterator> graph(new ConfidenceGraphIterator(
        twoSlots(dict.get()).get(), nullptr, 100, table.get(), nullptr, nullptr, 2000));
    EXPECT_EQ(graph->getArcWord(), "one");
    EXPECT_TRUE(graph->nextArc());
    EXPECT_TRUE(graph->isArcEmpty());
    EXPECT_EQ(graph->getArcWord(), "");
    // The gap gets the largest cost, not the 1487 that 0.003 would give as -256 times its natural
    // logarithm.
    EXPECT_EQ(graph->getArcCost().raw(), 0x7FFFFFFF);
    EXPECT_FALSE(graph->getResultToken()->isGrammarToken());
    // The copy has a position of its own: it still stands on the gap after the first iterator has
    // run past its last arc, where asking for a word throws.
    const Ref<IGraphIterator> other = graph->copy();
    EXPECT_FALSE(graph->nextArc());
    EXPECT_EQ(messageOf([&] { graph->getArcWord(); }), "(null)");
    EXPECT_TRUE(other->isArcEmpty());

    graph->seekState(1);
    EXPECT_EQ(graph->getArcN(), 2u);
    EXPECT_EQ(graph->getArcTargetState(), 2u);
    // Times of the network count tenfold, on top of the 2000 passed to the constructor: 37 gives
    // 2370 and 80 gives 2800.
    EXPECT_EQ(graph->getArcStartTime(), 2370u);
    EXPECT_EQ(graph->getArcEndTime(), 2800u);
    // Confidences count in steps of 1/256, so 0.5 is 128. The cost is -256 times the natural
    // logarithm of 0.5, which is 177.4 and becomes 177.
    EXPECT_EQ(graph->getArcConfidence().raw(), 128);
    EXPECT_EQ(graph->getArcCost().raw(), 177);
    EXPECT_FALSE(graph->isStateFinal());
    // Two slots make three states: the last one is final and has no arcs, and state 3 is already
    // out of range.
    graph->seekState(2);
    EXPECT_TRUE(graph->isStateFinal() && !graph->hasArc());
    EXPECT_EQ(messageOf([&] { graph->seekState(3); }), "not a valid state index");

    const Ref<Hypo> hypo(new Hypo(dict.get()));
    // The hypothesis holds the word at the same times as its arc, which has the probability 0.5.
    // The table turns this into 0.25, or 64 of 256.
    hypo->put(sample::kTwo, false, 37, 80, ModelScore(0), ModelScore(0), 0, ModelScore(1), false);
    graph->setHypoConfidences(hypo.get());
    EXPECT_EQ(hypo->items[0].confidence.raw(), 64);
}

// The cost of an improbable gap once overflowed, so that the gap became the best path.
TEST(ConfidenceGraphIterator, isReadWithoutImprobableGaps) {
    const Ref<DictBase> dict = sample::dictionary();
    const Ref<ConfidenceGraphIterator> graph(new ConfidenceGraphIterator(
        twoSlots(dict.get()).get(), nullptr, 100, nullptr, nullptr, nullptr, 0));
    const GraphIterator2Fsm fsm(graph.get());
    std::vector<int> costs;
    const Ref<FsmArcIterator> arc = fsm.arcs(0);
    for (arc->begin(); arc->valid; arc->nextArc(false)) costs.push_back(arc->cost.raw());
    // The word with 0.997 costs 0.77 steps of 1/256, rounded to 1. Whatever else leaves the state
    // must stand at WORSTSCORE to stay off the best path.
    EXPECT_THAT(costs, ElementsAre(1, WORSTSCORE.raw(), WORSTSCORE.raw()));
}

TEST(ConfidenceGraphGeneratorCnfNet, isStored) {
    TessaronInit();
    const Ref<ConfidenceGraphGeneratorCnfNet> generator(new ConfidenceGraphGeneratorCnfNet);
    generator->keepFillers.pushBack("uh");
    generator->secondFlag = true;
    const auto bytesOf = [](const ConfidenceGraphGeneratorCnfNet& x) {
        return written([&](ObjectOutputStream* out) { x.write(out); });
    };
    const auto read = [](const std::string& bytes) {
        return ConfidenceGraphGeneratorCnfNet::readAndConstruct(streamOver(bytes).get(), nullptr);
    };
    const std::string bytes = bytesOf(*generator);
    // Comparing the bytes of a second write checks what was stored without naming each field.
    EXPECT_EQ(bytesOf(*read(bytes)), bytes);
    // The list of fillers and two flag characters end the data. With this tail cut off and byte 3
    // set to 2, reading must still work and leave the list empty.
    const std::string rest = streamBytes(1, String("uh"), 'F', 'T');
    std::string old = bytes.substr(0, bytes.size() - rest.size());
    old[3] = 2;
    EXPECT_EQ(read(old)->keepFillers.size(), 0);
    forEachDamage(bytes, read);
    // This generator was never given a configuration, so it refuses to build a graph.
    EXPECT_EQ(messageOf([&] { generator->createGraph(nullptr); }), "assertion failed: config_!=0");
}

// Turns each slot into a text of its words with their percentages, such as "too50 two50 ". The
// walk starts at state 0 and relies on the slots being numbered in order up to the final state.
std::vector<std::string> slotsOf(const IRecognizerContext& heard) {
    std::vector<std::string> texts;
    const Ref<IConfidenceGraphIterator> graph = heard.getConfidenceGraph();
    for (unsigned long long state = 0; !graph->isStateFinal(); graph->seekState(++state)) {
        std::vector<std::string> words;
        for (graph->seekFirstArc(); graph->hasArc(); graph->nextArc()) {
            // Adding 128 before the division rounds to the nearest percent: a raw 128 gives 12928
            // / 256, which is 50. A raw 1 gives 0, and the word is left out.
            const int percentage = (graph->getArcConfidence().raw() * 100 + 128) / 256;
            if (percentage == 0) continue;
            words.push_back(graph->getArcWord().utf8() + std::to_string(percentage));
        }
        // Sorting makes the text independent of the order of the arcs, which matters for words
        // with equal confidence.
        std::sort(words.begin(), words.end());
        std::string text;
        for (const std::string& word : words) text += word + " ";
        texts.push_back(text);
    }
    return texts;
}

/// The shipped recognizer with a grammar and a generator of confidence graphs.
class Listener {
public:
    Listener(const char* sentence, IConfidenceGraphGenerator* generator) {
        recognizer_->setDefaultRejectionModel(generator);
        recognizer_->setDefaultConfidenceGraphGenerator(generator);
        sentence_ = std::string("#JSGF V1.0 UTF-8;\ngrammar g;\npublic <r> = ") + sentence + ";\n";
        // A copy, which a test can still change before hear() installs it in the recognizer.
        config = new RecognizerContextConfig(*recognizer_->getDefaultConfiguration());
    }

    /// Calls f(context) for each result. With `asNetwork`, the grammar is used in another kind of
    /// context, which has another search.
    template <class F>
    void hear(const std::vector<short>& samples, bool asNetwork, F f) {
        recognizer_->setDefaultConfiguration(config.get());
        // The new context shares the dictionary of the recognizer's first context, so the sentence
        // can use the words defined there.
        const Ref<IDictionary> words = recognizer_->getContexts()[0]->getDictionary();
        const Ref<IRecognizerContextGrammar> grammar =
            RecognizerContextGrammar::construct(recognizer_.get(), words.get());
        const Array<char> bytes(
            ArrayRange<char>{sentence_.data(), sentence_.data() + sentence_.size()});
        const auto reader =
            InputStreamReader::construct(Ref<MemoryInputStream>(new MemoryInputStream(bytes)).get(),
                                         CharSetProvider::getUtf8CharSet().get());
        RuleGrammarJsgf::loadJsgf(reader.get(), false, grammar->getGrammarSet().get())
            ->setEnabled(true);
        Ref<IRecognizerContext> context(grammar.get());
        if (asNetwork) {
            const auto network =
                RecognizerContextFsm2Factory::construct(recognizer_.get(), words.get());
            // Here the grammar context only lends its grammar set. The network context takes its
            // place and is the one that gets activated.
            network->setLanguageModel(grammar->getGrammarSet().get());
            context = network.get();
        }
        context->setActive(true);
        recognizer_->setAudioSource(
            Ref<training::SampleVector>(new training::SampleVector(samples, 16000)).get());
        while (!recognizer_->isFinished()) {
            const Array<Ref<IRecognizerContext>> heard = recognizer_->decode(1000, false);
            // Contexts returned while the recognizer is still busy are passed over; only those
            // returned at IDLE count as results.
            if (recognizer_->getState() != IRecognizer::IDLE) continue;
            for (const Ref<IRecognizerContext>& result : heard) f(*result);
        }
    }

    Ref<RecognizerContextConfig> config;

private:
    Ref<RecognizerSync> recognizer_ = sample::recognizer();
    std::string sentence_;
};

TEST(ConfidenceGraphGeneratorCnfNet, findsWordsThatSoundTheSame) {
    std::vector<short> twice = sample::speech();
    const std::vector<short> once = twice;
    // The added samples are zeros, a pause after which the second copy of the speech must give a
    // second result.
    twice.resize(once.size() + 16000);
    twice.insert(twice.end(), once.begin(), once.end());
    // Both kinds of context, with and without rescoring of the lattice, must lead to the same
    // slots.
    for (const bool asNetwork : {false, true}) {
        for (const bool isRescored : {false, true}) {
            const Ref<ConfidenceGraphGeneratorCnfNet> generator(new ConfidenceGraphGeneratorCnfNet);
            Listener listener("four seven (two | too)", generator.get());
            listener.config->rescoreLattice = isRescored;
            int resultN = 0;
            listener.hear(twice, asNetwork, [&](const IRecognizerContext& heard) {
                // Counted before the checks, because a failing ASSERT_EQ leaves only this callback
                // and not the whole test.
                ++resultN;
                SCOPED_TRACE(testing::Message() << asNetwork << isRescored << resultN);
                ASSERT_EQ(heard.getTokenN(), 3);
                // The words two and too sound the same, so the audio can't separate them and they
                // share their slot evenly.
                EXPECT_THAT(slotsOf(heard), ElementsAre("four100 ", "seven100 ", "too50 two50 "));
                // The times of each slot must be those of its word, even later in the recording.
                // Other words in a slot may reach into the pause.
                const Ref<IConfidenceGraphIterator> graph = heard.getConfidenceGraph();
                for (unsigned i = 0; i < 3; ++i) {
                    graph->seekState(i);
                    EXPECT_NEAR(graph->getArcStartTime(), heard.getStartTime(i), 20);
                    EXPECT_NEAR(graph->getArcEndTime(), heard.getEndTime(i), 300);
                }
            });
            EXPECT_EQ(resultN, 2);
        }
    }
}

TEST(ConfidenceGraphGeneratorCnfNet, ratesWords) {
    // Each context has its own vocabulary, while mappers come with another one.
    const Ref<Vocab> vocab(new VocabBase(true));
    const Ref<TokenMapper> synonyms(new TokenMapper(vocab.get()));
    for (const char* word : {"too", "two"}) {
        // Each of the two words maps to both, so their shares of the slot count together.
        synonyms->addMapping(vocab->put(word), {vocab->put("two"), vocab->put("too")});
    }
    // Neither of these words occurs in the sentence, so this mapping must not disturb the ratings.
    synonyms->addMapping(vocab->put("nobody's"), {vocab->put("word")});
    for (const bool withSynonyms : {false, true}) {
        const Ref<ConfidenceGraphGeneratorCnfNet> generator(new ConfidenceGraphGeneratorCnfNet);
        if (withSynonyms) generator->synonymMapper = synonyms;
        Listener listener("four seven (two | too)", generator.get());
        int resultN = 0;
        listener.hear(sample::speech(), false, [&](const IRecognizerContext& heard) {
            ++resultN;
            ASSERT_EQ(heard.getTokenN(), 3);
            // With synonyms the confidence is 0.5 + 0.5 = 1; without them the word only gets its
            // own half.
            EXPECT_NEAR(heard.getConfidence(2), withSynonyms ? 1 : 0.5, 0.01);
            EXPECT_NEAR(heard.getConfidence(0), 1, 0.01);
        });
        EXPECT_EQ(resultN, 1);
    }
}

}  // namespace
}  // namespace QEL
