/*
 * Lets tests run the real recognizer with contexts and searches whose answers come from a
 * function. The recognizer scores the audio and drives each context, which hands out a scripted
 * search; the search only counts frames and asks the script what to answer after that many.
 * Contexts write what happens to them into the list of events in the stage that they share, and
 * can be told to throw at a given call. The recognizer must be put into the stage before contexts
 * are constructed, since they take their fillers from it and add themselves to it.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "recognition/SampleRecognizer.h"

// Contexts and searches that answer as a script tells them
namespace QEL::script {

/// What a search and its context answer after a frame. Scores are raw numbers.
struct Moment {
    // The raw best score, of which `acoustic` is the acoustic portion.
    int best;
    int acoustic;
    bool expanded;
    // The score that a search returns for its best backtrace. `fillerCost` is handed out beside
    // it, and `fillerFrameN` answers the separate question for the number of frames.
    int fillerEnd;
    int fillerCost;
    int fillerFrameN;
    // If false, a hypothesis that is asked for with a weight other than zero stays without words.
    bool isSentence;
    bool isComplete;
    int score;
    int end;  // The last frame of the words.
    // Indices into kWords, in spoken order. They are not the numbers of the words in a dictionary,
    // which differ between contexts.
    std::vector<int> words;
};

/// The settings with which a context competes with others.
struct Manner {
    float factor = 1;
    float penalty = 0;
    float activeBeam = 200;
    float passiveBeam = 200;
    int revivalFrameN = -1;
    bool isDictation = false;
    bool hasJudge = false;  // Whether the context has the judge that several contexts share.
};

/// Returns the answers of a search after it has seen `frameN` frames.
using Script = std::function<Moment(int context, int search, int frameN)>;

/// The last word is a filler.
inline const char* const kWords[] = {"red", "blue", "/noise/"};

// Searches and contexts keep a reference to the stage, so it must outlive them.
struct Stage {
    Script script;
    Ref<RecognizerSync> recognizer;
    std::vector<std::string> events;
    std::vector<int> silence{};  // The cost of silence in each frame of the utterance.
};

// Stands in for a decoder without searching anything. What it answers depends only on the script
// and on the number of frames it has processed.
class Search : public DecoderBase {
public:
    Search(Stage& stage, int context, int search, const Ref<Dict>& dict)
        : stage_(stage), context_(context), search_(search), dict_(dict) {}

    // The script runs anew at each call, several times per frame, so it should give the same
    // answer for the same arguments. Before the first frame, `frameN_` is 0.
    Moment now() const { return stage_.script(context_, search_, frameN_); }

    Ref<Fsm> getFsm() const override { return nullptr; }
    Ref<HmmSet> getHmmSet() const override {
        return stage_.recognizer->getEngineAcoustic()->getHmmSet();
    }
    int getFrameIndex() const override { return frameN_; }
    void registerModels(ScoreCache*) const override {}
    void processRegisteredModels(ScoreCache* cache) override {
        // The count goes up before the recognizer asks for scores, so the script sees 1 after the
        // first frame.
        ++frameN_;
        const auto t = static_cast<std::size_t>(cache->getFrameX());
        const ModelerFeature& models = *stage_.recognizer->getEngineAcoustic()->getModelerFeature();
        // The model of silence goes by one of two names, depending on the acoustic model.
        int silence = models.indexOf("/sil/");
        if (silence == INDEXNULL) silence = models.indexOf("/sil/(@m)");
        // This also cuts off what an earlier utterance has left: at frame 0, the size becomes 1.
        // Several searches may write the same frame, but they read the same score for it.
        stage_.silence.resize(t + 1);
        stage_.silence[t] = cache->getScores()[silence].raw();
    }
    ModelScore getBestScore() const override { return ModelScore::fromRaw(now().best); }
    ModelScore getAcousticPortionOfBestScore() const override {
        return ModelScore::fromRaw(now().acoustic);
    }
    bool didExpandWordsInLastFrame() const override { return now().expanded; }
    ModelScore bestBacktraceScore(ModelScore, BacktraceType, ModelScore& cost) const override {
        cost = ModelScore::fromRaw(now().fillerCost);
        return ModelScore::fromRaw(now().fillerEnd);
    }
    int bestBacktraceFrameN(ModelScore, BacktraceType) const override { return now().fillerFrameN; }
    int getLastFinalizedFrame() const override { return now().end; }
    Ref<Hypo> hypo(ModelScore weight, int) const override {
        const Ref<Hypo> hypo(new Hypo(dict_.get()));
        const Moment m = now();
        // Here the hypothesis has no words, and its final cost stays as the constructor has set
        // it.
        if (weight != ModelScore(0) && !m.isSentence) return hypo;
        hypo->finalCost = ModelScore(0);
        // Each word but the last takes one frame and costs nothing; the last one reaches to `end`
        // and bears the whole score. With words {0, 2}, end 50 and score 700, "red" has frame 0 at
        // no cost, and "/noise/" has frames 1 to 50 and costs 700.
        for (std::size_t i = 0; i < m.words.size(); ++i) {
            const bool isLast = i + 1 == m.words.size();
            const int from = static_cast<int>(i);
            const unsigned int word = dict_->getVocab()->getIndex(kWords[m.words[i]]);
            hypo->put(dict_->getDictIndex(word), m.words[i] == 2, from, isLast ? m.end : from,
                      ModelScore::fromRaw(isLast ? m.score : 0), ModelScore(0), 0, ModelScore(1),
                      false);
        }
        return hypo;
    }
    Ref<LabelMap> getLabel(ScoreCache*, ModelScore, int) const override { return nullptr; }
    Ref<Lattice> lattice(ModelScore, ModelScore, int, int) const override { return nullptr; }
    int getActiveNodeN() const override { return 1; }

private:
    Stage& stage_;
    int context_;
    int search_;
    int frameN_ = 0;
    Ref<Dict> dict_;
};

// A real context around a scripted search. Most overrides call the hook, note an event and then
// pass the call on, so the behaviour of the base class is still under test.
class Context : public RecognizerContext {
public:
    static Ref<RecognizerContextConfig> configOf(const Manner& m) {
        const Ref<RecognizerContextConfig> config(new RecognizerContextConfig);
        config->acousticScoreFactor = m.factor;
        config->acousticScorePenalty = m.penalty;
        config->activeDecoderBeamWidth = m.activeBeam;
        config->passiveDecoderBeamWidth = m.passiveBeam;
        config->revivalFrameN = m.revivalFrameN;
        return config;
    }

    Context(Stage& stage, int number, const Manner& manner, RejectionModel* judge)
        : RecognizerContext(("c" + std::to_string(number)).c_str(), nullptr,
                            DictionaryBase::construct(stage.recognizer.get()).get(),
                            manner.hasJudge ? judge : nullptr, configOf(manner).get(),
                            stage.recognizer.get()),
          stage_(stage),
          number_(number),
          manner_(manner) {
        // The words have different numbers in each context.
        const Ref<Dict>& dict = dictionary_->getDict();
        const Dict& fillers = *stage.recognizer->getFillerDict();
        // The order is rotated by the number of the context: context 0 has red, blue, /noise/, and
        // context 1 has blue, /noise/, red. A mix-up of word numbers between contexts thus shows
        // up as a wrong word. The pronunciation is borrowed from a filler, as the search doesn't
        // look at it.
        for (int i = 0; i < 3; ++i) {
            dict->append(dictionary_->getVocab()->put(kWords[(i + number) % 3]), fillers.getPron(0),
                         ModelScore(0));
        }
        stage.recognizer->addContext(this);
    }

    // The manner alone decides which of the two classes a context claims to have.
    const Class* getClass() const override {
        static constexpr Class dictation{"test/Dictation", 0, nullptr};
        static constexpr Class grammar{"test/Grammar", 0, nullptr};
        return manner_.isDictation ? &dictation : &grammar;
    }
    // Each call makes a new search with the next number, which the script gets as `search`. From
    // then on, the context itself asks the newest one. A broken call uses up no number.
    Ref<DecoderBase> getDecoder() override {
        hook("getDecoder");
        search_ = new Search(stage_, number_, searchN_++, dictionary_->getDict());
        return search_;
    }
    void firstFrame(int frame) override {
        hook("firstFrame");
        stage_.events.push_back(name_() + " starts at " + std::to_string(frame));
        RecognizerContext::firstFrame(frame);
    }
    void registerModels(ScoreCache* cache) override {
        hook("registerModels");
        RecognizerContext::registerModels(cache);
    }
    void nextFrame(int frame, ScoreCache* cache) override {
        hook("nextFrame");
        // The search must have processed the frame before its context hears of it. After frame 0,
        // it has counted one frame.
        if (frame + 1 != search_->getFrameIndex()) stage_.events.push_back("wrong frame");
        RecognizerContext::nextFrame(frame, cache);
    }
    bool isComplete(EngineResultContainer* result, bool, int, int fillerFrameN) override {
        hook("isComplete");
        checkFrames(*result);
        stage_.events.push_back(name_() + " asked after " + std::to_string(fillerFrameN));
        return search_->now().isComplete;
    }
    void endOfUtterance(EngineResultContainer* result) override {
        // The event is noted before the hook, so it is in the list even if the call throws. In the
        // other functions that note their call, the hook comes first.
        stage_.events.push_back(name_() + (result ? " ends with result" : " ends"));
        hook("endOfUtterance");
    }
    void setResult(EngineResultContainer* result) override {
        // Without a result, there is neither an event nor a throw, and a hook that is set stays
        // set.
        if (result) {
            hook("setResult");
            checkFrames(*result);
            stage_.events.push_back(name_() + (result->isPartial() ? " partial " : " final ") +
                                    std::to_string(result->startTime) + "-" +
                                    std::to_string(result->getEndTime()));
        }
        RecognizerContext::setResult(result);
    }
    void setProfile(DbUserProfile* profile) override {
        // If this throws, `learnt` still holds the words of the profile before.
        hook("setProfile");
        learnt = profile->getWordActivation(getName());
    }
    void updateProfile(DbUserProfile* profile) override {
        profile->setWordActivation(getName(), learnt.get());
    }

    /// The function with this name throws when it is called the next time.
    void breakAt(const char* hook) { broken_ = hook; }
    /// The words that the speaker has added.
    Ref<WordActivation> learnt;

protected:
    void stateChangeActive() override {}

private:
    /// Checks that results can be aligned with all frames that the search has seen.
    void checkFrames(const EngineResultContainer& result) {
        // The index of the last frame that was processed, or -1 before the first one, when there
        // is nothing to check. Only the first and the last frame are looked up.
        const int last = search_->getFrameIndex() - 1;
        const ScoreCache& cache = *result.getScoreCache();
        if (last >= 0 && (!cache.hasFeatureFrame(0) || !cache.hasFeatureFrame(last))) {
            stage_.events.push_back("no frames");
        }
    }

    std::string name_() const { return getName().utf8(); }
    void hook(const char* which) {
        if (broken_ != which) return;
        // Cleared before the throw, so that the next call with this name succeeds and a test can
        // check how the recognizer recovers.
        broken_.clear();
        QEL_THROW(IllegalStateException, String("broken ") + which);
    }

    Stage& stage_;
    int number_;
    Manner manner_;
    int searchN_ = 0;
    Ref<Search> search_;
    std::string broken_;
};

/// Uses a recognizer whose own contexts are removed.
class StageTest : public testing::Test {
protected:
    // Must come before addContexts(), because contexts take the recognizer from the stage.
    void use(const Ref<RecognizerSync>& recognizer) {
        recognizer->resetState();
        stage.recognizer = recognizer;
        for (const auto& context : recognizer->getContexts()) {
            recognizer->removeContext(context.get());
        }
    }

    // Makes a new source each time, so the audio starts from its beginning again.
    void setAudioSource() {
        const Ref<training::SampleVector> source(
            new training::SampleVector(std::vector<short>(samples), 16000));
        stage.recognizer->setAudioSource(source.get());
    }

    /// Counts the frames of the audio, without any context.
    int countFrames() {
        setAudioSource();
        stage.recognizer->decode(-1, false);
        // A frame is 10 ms. Adding 5 rounds to the nearest frame, so 1996 ms make 200 frames and
        // not 199.
        return static_cast<int>((stage.recognizer->getProcessedAudioTime() + 5) / 10);
    }

    // Numbers, and so the names "c0", "c1" and so on, start from 0 at each call. The contexts are
    // active when they are returned.
    std::vector<Ref<Context>> addContexts(const std::vector<Manner>& manners) {
        std::vector<Ref<Context>> contexts;
        for (const Manner& manner : manners) {
            contexts.push_back(
                new Context(stage, static_cast<int>(contexts.size()), manner, judge.get()));
            contexts.back()->setActive(true);
        }
        return contexts;
    }

    std::vector<short> samples = sample::speech();
    Ref<RejectionModel> judge{new RejectionModel};
    Stage stage;
};

}  // namespace QEL::script
