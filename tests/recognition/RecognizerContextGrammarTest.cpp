#include <gtest/gtest.h>

#include <random>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/MessageOf.h"
#include "recognition/EngineAcousticNoAdapt.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/SampleRecognizer.h"

namespace QEL {
namespace {

using sample::speech;
using sample::textOf;

/// A source of audio that throws in the middle.
class BrokenSource : public training::SampleVector {
public:
    BrokenSource() : SampleVector(speech(), 16000) {}
    using SampleVector::read;
    unsigned int read(short* buffer, unsigned int n) override {
        if (available() < 12000) QEL_THROW(IOException, "broken");
        return SampleVector::read(buffer, n);
    }
};

/// Makes a fast match in which each phone is judged by one model of its middle state.
Ref<FastMatch> fastMatchOf(const AbstractEngineAcoustic& engine) {
    ModelerFeature* models = engine.getModelerFeature().get();
    const Ref<FastMatch> fastMatch(new FastMatch(models, models));
    for (int m = 0; m < models->getModelN(); ++m) {
        const std::string name(models->nameOf(m).utf8());
        const std::size_t colon = name.find(":s");
        if (colon == std::string::npos) continue;
        fastMatch->map(name.c_str(), (name.substr(0, colon) + ":s1:0").c_str());
    }
    return fastMatch;
}

class RecognizerContextGrammarTest : public testing::Test {
protected:
    RecognizerContextGrammarTest() { use(sample::recognizer()); }

    void use(const Ref<RecognizerSync>& r) {
        recognizer = r;
        context = dynamicCast<IRecognizerContextGrammar>(recognizer->getContexts()[0]);
    }

    void loadNumbers() { sample::loadNumbers(context->getGrammarSet().get()); }

    std::string hear(const std::vector<short>& samples, int ms) {
        return sample::hear(*recognizer, samples, ms);
    }

    Ref<RecognizerSync> recognizer;
    Ref<IRecognizerContextGrammar> context;
};

TEST_F(RecognizerContextGrammarTest, needsAnEnabledRule) {
    EXPECT_THROW(context->setActive(true), Exception);
    EXPECT_FALSE(context->isActive());
    // Nothing may be locked any more.
    loadNumbers();
    context->setActive(true);
    EXPECT_TRUE(context->isActive());
    EXPECT_EQ(context->getProblemWords().size(), 0);
    EXPECT_THROW(context->setGrammarSet(context->getGrammarSet().get()), Exception);
    EXPECT_THROW(context->createAlignmentGrammar("late", "one"), Exception);
}

TEST_F(RecognizerContextGrammarTest, namesWordsWithoutHmms) {
    loadNumbers();
    context->createAlignmentGrammar("cries", "aaaah");
    std::string sounds = "AA";
    for (int i = 0; i < 40000; ++i) sounds += " AA";  // A word can't have so many sounds.
    const Ref<WordInfo> cry(new WordInfo("aaaah"));
    cry->setPronunciations({sounds.c_str()});
    ASSERT_TRUE(context->getDictionary()->addWord(cry.get()));
    context->setActive(true);
    EXPECT_EQ(context->getProblemWords(), Array<String>{String("aaaah")});
}

TEST_F(RecognizerContextGrammarTest, keepsItsTreeUntilAGrammarChanges) {
    loadNumbers();
    auto* grammar = dynamicCast<RecognizerContextGrammar>(context.get());
    context->setActive(true);
    const Ref<TrellisTree> tree = grammar->getTrellisTree();
    context->setActive(false);
    context->setActive(true);
    EXPECT_EQ(grammar->getTrellisTree().get(), tree.get());
    context->setActive(false);
    context->createAlignmentGrammar("align", "one two");
    context->setActive(true);
    EXPECT_NE(grammar->getTrellisTree().get(), tree.get());
}

TEST_F(RecognizerContextGrammarTest, noticesWhateverChangesWhatItMayHear) {
    loadNumbers();
    const Ref<IGrammarSet> set = context->getGrammarSet();
    const Ref<IRuleGrammar> numbers = set->getGrammar("numbers");
    const Ref<IRuleGrammar> other = context->createAlignmentGrammar("other", "xylograph");
    const auto& c = *dynamicCast<RecognizerContextGrammar>(context);
    const auto activate = [&] {
        context->setActive(false);
        context->setActive(true);
        return c.getTrellisTree();
    };
    context->setActive(true);
    EXPECT_EQ(context->getProblemWords(), Array<String>{String("xylograph")});
    context->setActive(false);

    const Ref<WordInfo> xylograph(new WordInfo("xylograph"));
    xylograph->setPronunciations({"Z AY L AH G R AE F"});
    context->getDictionary()->addWord(xylograph.get());
    context->setActive(true);
    EXPECT_EQ(context->getProblemWords().size(), 0);
    Ref<TrellisTree> tree = c.getTrellisTree();
    EXPECT_EQ(activate().get(), tree.get());

    const struct {
        const char* what;
        std::function<void()> change;
        bool renewsTree;
    } cases[] = {
        {"filler cost", [&] { context->setFillerCost(3); }, false},
        {"weight", [&] { context->setLmWeight(2); }, true},
        {"word", [&] { context->getDictionary()->removeWord("nine", String()); }, true},
        {"rule", [&] { other->setRule("main", RuleToken::construct("one").get(), true); }, true},
        {"rule off", [&] { other->setEnabled("main", false); }, true},
        {"grammar", [&] { context->createAlignmentGrammar("third", "two"); }, true},
        {"set", [&] { context->setGrammarSet(set.get()); }, true},
        {"reset, which frees memory", [&] { recognizer->resetState(); }, true},
    };
    for (const auto& step : cases) {
        context->setActive(false);
        step.change();
        context->setActive(true);
        EXPECT_EQ(c.getTrellisTree() != tree, step.renewsTree) << step.what;
        tree = c.getTrellisTree();
        EXPECT_EQ(activate().get(), tree.get()) << step.what;
    }
    context->setActive(false);
    for (const char* name : {"numbers", "other", "third"}) set->getGrammar(name)->setEnabled(false);
    EXPECT_EQ(messageOf([&] { context->setActive(true); }),
              "Not a single rule in the GrammarSet is enabled.");
    numbers->setEnabled(true);
    context->setActive(true);
    EXPECT_EQ(hear(speech(), -1), "four seven two ");
}

TEST_F(RecognizerContextGrammarTest, triesARefusedGrammarAgainOnlyAfterAChange) {
    // Without a word, these rules can call each other in more ways than the search follows.
    std::string text = "#JSGF V1.0; grammar g; public <r0> = <r1> <r1>; <r21> = [one];";
    for (int i = 1; i < 21; ++i) {
        const std::string next = "<r" + std::to_string(i + 1) + ">";
        text += "<r" + std::to_string(i) + "> = " + next + next + ";";
    }
    const auto load = [&](const std::string& grammar) {
        RuleGrammarJsgfFactory::loadJsgf(StringReader::construct(grammar.c_str()).get(), true,
                                         context->getGrammarSet().get())
            ->setEnabled(true);
    };
    load(text);
    const Ref<WordInfo> word(new WordInfo("xylograph"));
    word->setPronunciations({"Z AY L AH G R AE F"});

    const struct {
        const char* what;
        std::function<void()> change;
        bool isTried;
    } cases[] = {
        {"first time", [] {}, true},
        {"no change", [] {}, false},
        {"dictionary", [&] { context->getDictionary()->addWord(word.get()); }, true},
        {"no change since", [] {}, false},
    };
    for (const auto& step : cases) {
        step.change();
        const Ref<StringWriter> log = StringWriter::construct();
        Log::setInfo(log.get());
        EXPECT_EQ(messageOf([&] { context->setActive(true); }), "State space overflow");
        Log::setInfo(nullptr);
        EXPECT_EQ(log->toString().indexOf("Committing") >= 0, step.isTried) << step.what;
    }
    load("#JSGF V1.0; grammar g; public <r0> = nine;");
    context->setActive(true);
    EXPECT_EQ(hear(speech("nine"), -1), "nine ");
}

TEST_F(RecognizerContextGrammarTest, addsItsWordsWhenNobodyLocksTheDictionaryAnyMore) {
    class SpeltAsNine : public PronBuilder {
    public:
        Array<String> getPron(const IWord*) override { return {String("N AY N")}; }
        void write(ObjectOutputStream*) const override {}
    };
    const Ref<IDictionary> words = context->getDictionary();
    checkedCast<Dictionary>(words.get())->setPronBuilder(Ref(new SpeltAsNine).get());
    loadNumbers();
    context->setActive(true);
    const auto second = RecognizerContextGrammar::construct(recognizer.get(), words.get());
    second->createAlignmentGrammar("g", "neun");
    second->setActive(true);
    EXPECT_EQ(second->getProblemWords(), Array<String>{String("neun")});
    context->setActive(false);
    second->setActive(false);
    second->setActive(true);
    EXPECT_EQ(hear(speech("nine"), -1), "neun ");
}

TEST_F(RecognizerContextGrammarTest, givesItsLocksBackWhenItGoes) {
    const Ref<IDictionary> words = context->getDictionary();
    const auto makeActive = [&] {
        const auto other = RecognizerContextGrammar::construct(recognizer.get(), words.get());
        other->createAlignmentGrammar("g", "one");
        other->setActive(true);
        EXPECT_TRUE(words->isLocked() && other->getGrammarSet()->isLocked());
        return other;
    };
    const auto removed = makeActive();
    recognizer->removeContext(removed.get());
    EXPECT_FALSE(words->isLocked() || removed->getGrammarSet()->isLocked());
    EXPECT_EQ(messageOf([&] { removed->setActive(true); }), "Recognizer PROCESSING");

    const Ref<IGrammarSet> set = makeActive()->getGrammarSet();
    recognizer = nullptr;
    context = nullptr;
    EXPECT_FALSE(words->isLocked() || set->isLocked());
}

TEST_F(RecognizerContextGrammarTest, hearsTheSameInPiecesOfAnyLength) {
    loadNumbers();
    context->setActive(true);
    for (int ms : {-1, 10, 95, 1000}) EXPECT_EQ(hear(speech(), ms), "four seven two ") << ms;
    EXPECT_STREQ(context->getRuleName()->getRuleName().utf8(), "numbers.numbers");
}

TEST_F(RecognizerContextGrammarTest, hearsPhrasesOneByOneInPiecesOfAnyLength) {
    std::vector<short> samples;
    for (const char* name : {"four-seven-two", "nine", "four-seven-two"}) {
        const std::vector<short> phrase = speech(name);
        samples.insert(samples.end(), phrase.begin(), phrase.end());
        samples.resize(samples.size() + 12800);
    }
    // Returns all final results with their times.
    const auto resultsIn = [&](int ms) {
        std::vector<std::string> results;
        // Begin with the same state: the front end's data about the speaker and its random noise
        // can move the end of a word by a frame.
        recognizer->revertUserProfile();
        recognizer->getEngineAcoustic()->getFeature()->resetRandomSeed(1);
        const Ref<training::SampleVector> source(new training::SampleVector(samples, 16000));
        recognizer->setAudioSource(source.get());
        while (!recognizer->isFinished()) {
            for (const Ref<IRecognizerContext>& heard : recognizer->decode(ms, false)) {
                if (recognizer->getState() != IRecognizer::IDLE || heard->getTokenN() == 0)
                    continue;
                results.push_back(textOf(*heard) + std::to_string(heard->getStartTime(0)) + "-" +
                                  std::to_string(heard->getEndTime()));
            }
        }
        return results;
    };
    loadNumbers();
    context->setActive(true);
    for (const char* other : {"", "nine", "seven two four"}) {
        if (*other) {
            const auto rival = RecognizerContextGrammar::construct(recognizer.get(),
                                                                   context->getDictionary().get());
            rival->createAlignmentGrammar("rival", other);
            rival->setActive(true);
        }
        const std::vector<std::string> whole = resultsIn(-1);
        std::string text;
        for (const std::string& result : whole) text += result;
        EXPECT_GE(whole.size(), 3u) << text;
        for (int ms : {10, 95, 1000}) EXPECT_EQ(resultsIn(ms), whole) << other << ms;
    }
}

TEST_F(RecognizerContextGrammarTest, silenceEndsWithoutWordsAndTheNextUtteranceFollows) {
    loadNumbers();
    context->setActive(true);
    for (int ms : {-1, 95}) {
        const Ref<training::SampleVector> silence(
            new training::SampleVector(std::vector<short>(16000, 0), 16000));
        recognizer->setAudioSource(silence.get());
        while (!recognizer->isFinished()) {
            for (const Ref<IRecognizerContext>& heard : recognizer->decode(ms, false)) {
                EXPECT_EQ(heard->getTokenN(), 0);
            }
        }
        EXPECT_EQ(recognizer->getState(), IRecognizer::IDLE);
        EXPECT_GE(recognizer->getProcessedAudioTime(), 900);
    }
}

TEST_F(RecognizerContextGrammarTest, silenceBeforeWordsTeachesNothing) {
    loadNumbers();
    context->setActive(true);
    const std::vector<short> words = speech();
    const auto costBehind = [&](unsigned silenceN) {
        recognizer->revertUserProfile();
        std::vector<short> samples(silenceN);
        std::mt19937 random;
        for (short& s : samples) s = static_cast<short>(random() % 64);
        samples.insert(samples.end(), words.begin(), words.end());
        EXPECT_EQ(hear(samples, -1), "four seven two ");
        const auto hypo = checkedCast<RecognizerContext>(context.get())->getHypo(ModelScore(1));
        float cost = 0;
        for (const HypoItem& item : hypo->items) cost += item.isFiller ? 0 : item.score.toFloat();
        return cost;
    };
    const float cost = costBehind(1600);
    EXPECT_NEAR(costBehind(80000), cost, 0.03f * cost);
}

TEST_F(RecognizerContextGrammarTest, hearsAWordBehindALongSilence) {
    loadNumbers();
    context->setActive(true);
    std::vector<short> samples(60 * 16000);
    const std::vector<short> word = speech("nine");
    samples.insert(samples.end(), word.begin(), word.end());
    EXPECT_EQ(hear(samples, -1), "nine ");
}

TEST_F(RecognizerContextGrammarTest, hearsTheRestOfASourceAtAnotherSpeed) {
    std::vector<short> samples = speech();
    samples.resize(samples.size() + 16000);
    const std::vector<short> more = speech("nine");
    samples.insert(samples.end(), more.begin(), more.end());
    loadNumbers();
    context->setActive(true);
    recognizer->setSkipNRange({2, 1});
    recognizer->setSpeedVsAccuracy(0);
    const Ref<training::SampleVector> source(new training::SampleVector(samples, 16000));
    recognizer->setAudioSource(source.get());
    EXPECT_EQ(textOf(*recognizer->decode(-1, false)[0]), "four seven two ");
    recognizer->setSpeedVsAccuracy(1);
    EXPECT_EQ(textOf(*recognizer->decode(-1, false)[0]), "nine ");
}

TEST_F(RecognizerContextGrammarTest, hearsTheSameHoweverFramesAreScored) {
    const std::vector<short> samples = speech();
    const Ref<RecognizerSync> plain = recognizer;
    unsigned long long effortWithout = 0;
    for (const bool looksAhead : {false, true}) {
        unsigned long long effort = 0;
        for (const auto& [ahead, threaded] :
             {std::pair(0, false), {7, false}, {0, true}, {7, true}}) {
            use(sample::withScoring(*plain, ahead, threaded));
            auto& engine =
                *checkedCast<EngineAcousticNoAdapt>(recognizer->getEngineAcoustic().get());
            engine.setFastMatch(looksAhead ? fastMatchOf(engine).get() : nullptr);
            loadNumbers();
            context->setActive(true);
            EXPECT_EQ(hear(samples, 95), "four seven two ");
            if (!effort) effort = recognizer->getProcessingCyclesSpent();
            EXPECT_GT(effort, 1000u);
            // The look-ahead only saves scores when few models are needed.
            const double tolerance = looksAhead ? 0.05 * static_cast<double>(effort) : 0;
            EXPECT_NEAR(static_cast<double>(recognizer->getProcessingCyclesSpent()),
                        static_cast<double>(effort), tolerance)
                << ahead << threaded;
        }
        if (looksAhead) {
            EXPECT_LT(effort, effortWithout);
        }
        effortWithout = effort;
    }
}

TEST_F(RecognizerContextGrammarTest, hearsTheSameBehindAnUtteranceThatWasCutOff) {
    auto& engine = *checkedCast<EngineAcousticNoAdapt>(recognizer->getEngineAcoustic().get());
    engine.setFastMatch(fastMatchOf(engine).get());
    loadNumbers();
    context->setActive(true);
    const auto effortBehind = [&](int cutMs, int ms) {
        recognizer->revertUserProfile();
        engine.getFeature()->resetRandomSeed(1);
        const Ref<training::SampleVector> source(new training::SampleVector(speech(), 16000));
        recognizer->setAudioSource(source.get());
        recognizer->decode(cutMs, false);
        recognizer->decode(0, true);
        const unsigned long long before = recognizer->getProcessingCyclesSpent();
        while (!recognizer->isFinished()) recognizer->decode(ms, false);
        return recognizer->getProcessingCyclesSpent() - before;
    };
    for (const int cutMs : {270, 320, 430}) {
        EXPECT_EQ(effortBehind(cutMs, 10), effortBehind(cutMs, -1)) << cutMs;
    }
}

TEST_F(RecognizerContextGrammarTest, allTimesOfASourceFitTogether) {
    loadNumbers();
    context->setActive(true);
    auto& c = *dynamicCast<RecognizerContext>(context);
    std::vector<short> samples = speech();
    samples.resize(samples.size() + 16000);
    const std::vector<short> more = speech("nine");
    samples.insert(samples.end(), more.begin(), more.end());
    samples.resize(samples.size() + 4800);
    const Ref<training::SampleVector> source(new training::SampleVector(samples, 16000));
    recognizer->setAudioSource(source.get());
    recognizer->decode(-1, false);
    const long long firstEnd = c.getEndTime();
    recognizer->decode(-1, false);
    ASSERT_EQ(textOf(c), "nine ");
    EXPECT_NEAR(c.getStartTime(), firstEnd, 1);
    EXPECT_LT(c.getStartTime(), c.getStartTime(0));
    EXPECT_LE(c.getEndTime(0), c.getEndTime());
    EXPECT_NEAR(c.getEndTime(), recognizer->getProcessedAudioTime(), 1);

    const Array<InstBound> units = getInstBounds(&c);
    std::string names;
    bool wordHasStarted = false;
    for (int i = 0; i < units.size(); ++i) {
        names += units[i].instName.utf8();
        names += ' ';
        wordHasStarted |= units[i].time == c.getStartTime(0);
        EXPECT_GE(units[i].time, i > 0 ? units[i - 1].time : c.getStartTime());
    }
    EXPECT_TRUE(wordHasStarted) << "Tokens and units begin at the same times.";
    EXPECT_EQ(names, "/sil/ N:wb AY N:we /sil/ ");

    // The frames for learning are counted from the beginning of the result.
    const Ref<StringWriter> log = StringWriter::construct();
    Log::setInfo(log.get());
    EXPECT_EQ(c.tokenCorrection(true, 0, 1, String()), 0) << "Nobody learns yet.";
    Log::setInfo(nullptr);
    const std::string frames =
        "frames=(0, " + std::to_string((c.getEndTime() - c.getStartTime() + 5) / 10) + ")\n";
    EXPECT_TRUE(std::string(log->toString().utf8()).ends_with(frames)) << log->toString().utf8();
    EXPECT_EQ(messageOf([&] { c.tokenCorrection(true, 1, 1, String()); }),
              "'from' token index out of bounds");
    EXPECT_EQ(messageOf([&] { c.tokenCorrection(true, 0, 2, String()); }),
              "'to' token index out of bounds");
    EXPECT_EQ(c.tokenCorrection(false, 7, 7, String()), 0);
}

TEST_F(RecognizerContextGrammarTest, showsAlternativesAndStates) {
    loadNumbers();
    context->setActive(true);
    ASSERT_EQ(hear(speech(), -1), "four seven two ");
    const Ref<IResultGraphIterator> graph = context->getResultGraph();
    ASSERT_TRUE(graph);
    // The recognised words must be a path from the beginning to an end.
    const std::function<bool(unsigned long long, std::string)> leads =
        [&](unsigned long long state, const std::string& rest) {
            graph->seekState(state);
            if (rest.empty() && graph->isStateFinal()) return true;
            const Ref<IGraphIterator> arcs = graph->copy();
            for (bool has = arcs->seekFirstArc(); has; has = arcs->nextArc()) {
                const std::string word = arcs->getArcWord().utf8() + std::string(" ");
                if (arcs->isArcEmpty()
                        ? leads(arcs->getArcTargetState(), rest)
                        : rest.starts_with(word) &&
                              leads(arcs->getArcTargetState(), rest.substr(word.size()))) {
                    return true;
                }
            }
            return false;
        };
    EXPECT_EQ(graph->getStateTime(), 0u);
    EXPECT_TRUE(leads(graph->getState(), "four seven two "));
    EXPECT_FALSE(leads(0, "two four seven "));
    EXPECT_TRUE(dynamicCast<RecognizerContext>(context)->getLabel()->getLabel());
}

TEST_F(RecognizerContextGrammarTest, recoversFromABrokenSource) {
    loadNumbers();
    context->setActive(true);
    const Ref<BrokenSource> broken(new BrokenSource);
    recognizer->setAudioSource(broken.get());
    EXPECT_THROW(recognizer->decode(-1, false), IOException);
    EXPECT_EQ(recognizer->getState(), IRecognizer::IDLE);
    EXPECT_TRUE(context->isActive());
    EXPECT_EQ(hear(speech(), -1), "four seven two ");
}

TEST_F(RecognizerContextGrammarTest, prunesAndRevivesContexts) {
    const Ref<RecognizerContextConfig> config(new RecognizerContextConfig);
    config->activeDecoderBeamWidth = config->passiveDecoderBeamWidth = 0;
    config->revivalFrameN = 1;
    recognizer->setDefaultConfiguration(config.get());
    recognizer->setDefaultRejectionModel(nullptr);
    Array<Ref<IRecognizerContextGrammar>> contexts;
    for (const char* text : {"four seven two", "nine", "zero"}) {
        contexts.pushBack(
            RecognizerContextGrammar::construct(recognizer.get(), context->getDictionary().get()));
        contexts.back()->createAlignmentGrammar("text", text);
        contexts.back()->setActive(true);
        EXPECT_EQ(contexts.back()->getProblemWords().size(), 0);
    }
    const Ref<StringWriter> log = StringWriter::construct();
    Log::setInfo(log.get());
    std::vector<short> samples = speech();
    samples.resize(samples.size() + 4000);
    for (int ms : {-1, 10, 95}) {
        EXPECT_EQ(hear(samples, ms), "four seven two ") << ms;
        EXPECT_EQ(recognizer->getState(), IRecognizer::IDLE);
    }

    // When a context that was started again has won, its result comes alone, after the results of
    // the others for what they heard before.
    samples.resize(samples.size() + 2000);
    for (short sample : speech("nine")) samples.push_back(sample);
    recognizer->setCompleteTimeout(5000);
    const Ref<training::SampleVector> source(new training::SampleVector(samples, 16000));
    recognizer->setAudioSource(source.get());
    for (const char* text : {"four seven two ", "nine "}) {
        const Array<Ref<IRecognizerContext>> heard = recognizer->decode(-1, false);
        ASSERT_EQ(heard.size(), 1);
        EXPECT_EQ(textOf(*heard[0]), text);
    }
    EXPECT_EQ(recognizer->getState(), IRecognizer::IDLE);
    Log::setInfo(nullptr);
    const std::string lines = log->toString().utf8();
    EXPECT_NE(lines.find("   Pruned decoder 'DUMMY'"), std::string::npos);
    EXPECT_NE(lines.find("reviving pruned context"), std::string::npos);
}

}  // namespace
}  // namespace QEL
