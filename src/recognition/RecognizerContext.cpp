/*
 * Ties a dictionary, a configuration and optional confidence and filter parts to a recognizer, and
 * serves the results that are handed in. Both constructors end in init(), which needs the
 * dictionary in place. setActive() works only while the recognizer is idle and locks the
 * dictionary; deactivation drops the result and unlocks it. During recognition the frame calls go
 * on to the confidence estimator and setResult() stores the current result, from which the result
 * getters read. They throw when there is none, and tokenCorrection() also needs an idle
 * recognizer.
 */
#include "recognition/RecognizerContext.h"

#include <cmath>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/os/linux/Timer.h"
#include "recognition/RecognizerSync.h"
#include "recognition/ResultGraphIterator.h"

namespace QEL {

RecognizerContext::RecognizerContext(const String& name, ResultFilter* resultFilter,
                                     DictionaryBase* dictionary,
                                     RejectionModel* confidenceEstimator,
                                     RecognizerContextConfig* config, RecognizerSync* recognizer)
    : name_(name),
      dictionary_(dictionary),
      confidenceEstimator_(confidenceEstimator),
      config_(config),
      resultFilter_(resultFilter) {
    if (!recognizer) throwException(NullPointerException(nullptr));
    // The estimator and the filter may be null: the frame calls check for the first, and
    // getResultFilter() creates the second on demand.
    if (!dictionary || !config) {
        QEL_THROW(IllegalArgumentException, "A context needs a dictionary and a configuration.");
    }
    // Must come before init(), which looks up each filler word in this dictionary's vocabulary and
    // asserts that it is there.
    dictionary->mergeDict(recognizer->getFillerDict().get());
    init(recognizer);
}

void RecognizerContext::init(RecognizerSync* recognizer) {
    acousticEngine_ = recognizer->getEngineAcoustic();
    const Dict& fillers = *recognizer->getFillerDict();
    for (int d = 0; d < fillers.getSize(); ++d) {
        // The recognizer's filler dictionary has its own vocabulary with its own indexes, so each
        // filler is translated through its word into the index used here.
        const unsigned int contextVocabX = dictionary_->getVocab()->getIndex(
            fillers.getVocab()->getWord(fillers.getVocabIndex(d)));
        QEL_ASSERT_AS(contextVocabX != VOCABINDEXNULL, "contextVocabX!=VocabIndexNULL");
        // Two filler entries with the same word give the same index, which is kept once.
        pushBackUnique(fillerVocabIndexes_, contextVocabX);
    }
    // An estimator that also generates graphs has to serve this context, so it may be replaced by
    // a copy when another context has it already.
    if (auto* generator = dynamicCast<IConfidenceGraphGenerator>(confidenceEstimator_)) {
        confidenceEstimator_ = adopt(generator);
    }
}

RecognizerContext::~RecognizerContext() {
    // An active context still holds the lock that setActive() took.
    if (active_) dictionary_->unlock();
}

// --- Stored form

// version, descriptor, name, vocabulary, dictionary, configuration, judge, filter, graph generator
void RecognizerContext::write(ObjectOutputStream* out, bool flag) const {
    out->write(kVersion);
    out->writeReference(descriptor_);
    out->write(name_);
    // Stored ahead of the dictionary, because the reader needs the vocabulary to build it.
    out->writeReference(dictionary_->getVocab());
    out->writeReference(dictionary_, flag);
    out->writeReference(config_);
    out->writeReference(confidenceEstimator_);
    out->writeReference(resultFilter_);
    out->writeReference(confidenceGraphGenerator_);
}

RecognizerContext::RecognizerContext(ObjectInputStream* in, RecognizerSync* recognizer) {
    const Timer timer(true);
    if (!recognizer) throwException(NullPointerException(nullptr));
    *Log::getInfo() << "      {RecognizerContext";
    const int version = in->readInt();
    if (version != kVersion) {
        throwUnexpectedSerializedVersion(RecognizerContext::classInfo()->name, version);
    }
    read(in, descriptor_);
    name_ = in->readString();
    Ref<Vocab> vocab;
    readNonNull(in, vocab);
    const Ref<AbstractEngineAcoustic>& engine = recognizer->getEngineAcoustic();
    // The dictionary is built on the maps of this recognizer's engine and on the vocabulary read
    // just before, so these reads can't change places.
    readNonNull<DictionaryBase, AbstractInstMap*, HmmMap*, Vocab*>(
        in, dictionary_, engine->getInstMap().get(), engine->getHmmMap().get(), vocab.get());
    readNonNull(in, config_);
    const Ref<AbstractInstMap> units = dictionary_->getDict()->getInstMap();
    read<RejectionModel, AbstractInstMap*>(in, confidenceEstimator_, units.get());
    read<ResultFilter, IDictionary*>(in, resultFilter_, dictionary_.get());
    Ref<IConfidenceGraphGenerator> generator;
    read<IConfidenceGraphGenerator, AbstractInstMap*>(in, generator, units.get());
    // The setter adopts the generator, which needs the dictionary and the configuration to be read
    // by now.
    setConfidenceGraphGenerator(generator.get());
    // The fillers aren't merged here as in the other constructor, so the stored dictionary must
    // contain them already.
    init(recognizer);
    *Log::getInfo() << "       " << static_cast<int>(timer.getMilliSecs()) << "ms}";
}

Ref<RecognizerContext> RecognizerContext::load(ObjectInputStream* in, RecognizerSync* recognizer) {
    Ref<RecognizerContext> context;
    read<RecognizerContext, RecognizerSync*>(in, context, recognizer);
    return context;
}

Ref<IRecognizerContext> RecognizerContextFactory::loadObject(ObjectInputStream* in,
                                                             IRecognizer* recognizer) {
    return RecognizerContext::load(in, checkedCast<RecognizerSync>(recognizer));
}

// --- State

void RecognizerContext::setActive(bool value) {
    // Checked first, so even a call that would change nothing throws unless the recognizer is
    // idle.
    if (recognizerState_ != IRecognizer::IDLE) {
        QEL_THROW(IllegalStateException, "Recognizer PROCESSING");
    }
    if (value == active_) return;
    if (value) {
        // active_ is set last. If one of the two calls before it throws, the context stays
        // inactive and the destructor doesn't release a lock that was never taken.
        stateChangeActive();
        dictionary_->lock();
        active_ = true;
    } else {
        deactivate();
    }
}

void RecognizerContext::deactivate() {
    setResult(nullptr);
    active_ = false;
    dictionary_->unlock();
    // Runs when active_ is already false, so code called from here passes ensureInactive().
    stateChangeInactive();
}

void RecognizerContext::setRecognizerState(IRecognizer::State state) {
    recognizerState_ = state;
    // Calls deactivate() directly, because setActive(false) would throw now that the state is no
    // longer IDLE.
    if (state == IRecognizer::DETACHED && active_) deactivate();
}

void RecognizerContext::ensureInactive() const {
    if (active_) QEL_THROW(IllegalStateException, "Context active, cannot be modified.");
}

void RecognizerContext::setWeight(float& weight, float value) {
    ensureInactive();
    // The reference is written only after the check, so no weight changes through here while the
    // context is active.
    weight = value;
}

void RecognizerContext::setConfidenceGraphGenerator(IConfidenceGraphGenerator* generator) {
    confidenceGraphGenerator_ = generator ? adopt(generator) : nullptr;
}

Ref<IConfidenceGraphGenerator> RecognizerContext::adopt(
    IConfidenceGraphGenerator* generator) const {
    // A generator serves one context at a time. One that belongs to another context is copied, so
    // that the other keeps its dictionary and configuration; a free one, or one that is ours
    // already, is used as it is.
    const bool isTaken = generator->servedContext && generator->servedContext != this;
    const Ref<IConfidenceGraphGenerator> own = isTaken ? generator->copy() : Ref(generator);
    own->servedContext = this;
    own->setDictExt(dictionary_->getDictExt().get());
    own->setRecognizerContextConfig(config_.get());
    return own;
}

const Ref<ResultFilter>& RecognizerContext::getResultFilter() const {
    // Made on first use and kept, so later calls return the same object. write() reads the field
    // directly and stores null if nobody has asked for the filter before.
    if (!resultFilter_) resultFilter_ = new ResultFilter(dictionary_.get());
    return resultFilter_;
}

const Ref<ObjectDescriptor>& RecognizerContext::getDescriptor() const {
    if (!descriptor_) descriptor_ = new ObjectDescriptor(getClass()->name);
    return descriptor_;
}

// --- Frames

void RecognizerContext::firstFrame(int frame) {
    if (confidenceEstimator_) confidenceEstimator_->reset(frame);
}

void RecognizerContext::registerModels(ScoreCache* cache) {
    if (confidenceEstimator_) confidenceEstimator_->registerModels(cache);
}

void RecognizerContext::nextFrame(int frame, ScoreCache* cache) {
    if (confidenceEstimator_) confidenceEstimator_->nextFrame(cache, frame);
}

bool RecognizerContext::isComplete(EngineResultContainer* result, bool, int timeoutFrameN,
                                   int fillerFrameN) {
    const float rate = result->framesPerSecond;
    // Example with 100 frames per second, completeTimeoutMs 800 and incompleteTimeoutMs 300: the
    // limits are 80 and 30 frames. From 81 filler frames on, the first test decides; with 31 to 80
    // the result can be complete only if no arc leaves the last state.
    const int limit =
        config_->completeTimeoutMs > 0 ? framesOf(rate, config_->completeTimeoutMs) : timeoutFrameN;
    const Ref<Hypo> hypo = result->getHypo(ModelScore(1));
    if (fillerFrameN > limit) return hypo->endsInLastFrame;
    // A value of 0 or less turns the shorter limit off. Without items there is no last state whose
    // arcs could be examined.
    if (config_->incompleteTimeoutMs <= 0 || hypo->items.empty()) return false;
    // When the grammar allows no further words, a shorter time of silence is enough.
    const Ref<FsmArcIterator> arcs = result->getFsm()->arcs(hypo->items.back().toState);
    if (arcs->begin() || fillerFrameN <= framesOf(rate, config_->incompleteTimeoutMs)) return false;
    *Log::getInfo() << "RecognizerContextGrammar::isComplete final timeout silFrameN"
                    << fillerFrameN << "\n";
    return hypo->endsInLastFrame;
}

int RecognizerContext::framesOf(float framesPerSecond, int ms) {
    // Rounds up, so that a short positive time doesn't become 0 frames: 25 ms at 100 frames per
    // second are 2.5 and give 3.
    return saturate<int>(std::ceil(framesPerSecond * 0.001f * static_cast<float>(ms)));
}

void RecognizerContext::setResult(EngineResultContainer* result) {
    // Each result that is set gets a new id, even if the same object comes again. Clearing the
    // result leaves the id alone.
    if (result) ++resultId_;
    resultContainer_ = result;
}

// --- Results

void RecognizerContext::ensureResultAvailability() const {
    if (!resultContainer_) QEL_THROW(IllegalStateException, "isResultAvailable=false");
}

EngineResultContainer& RecognizerContext::result() const {
    ensureResultAvailability();
    return *resultContainer_;
}

void RecognizerContext::ensureResultFinal() const {
    if (!resultContainer_) QEL_THROW(IllegalStateException, "No result available");
    // While the recognizer isn't idle, the result may still be replaced, so having one isn't
    // enough.
    if (recognizerState_ != IRecognizer::IDLE) QEL_THROW(IllegalStateException, "Result not final");
}

// Returns the start state and the state after each word, so there is one state more than words.
// itemN counts fillers as well: the items word, filler, word with itemN 3 give three states and
// two words. Words are appended to what the array already holds.
Array<unsigned long long> RecognizerContext::getPath(const Hypo& hypo, Array<String>* words,
                                                     int itemN) {
    Array<unsigned long long> states{hypo.startState};
    for (int i = 0; i < std::min(itemN, hypo.items.size()); ++i) {
        if (hypo.items[i].isFiller) continue;
        states.pushBack(hypo.items[i].toState);
        if (words) words->pushBack(hypo.getWord(static_cast<unsigned short>(i)));
    }
    return states;
}

const ResultToken& RecognizerContext::token(unsigned int i) const {
    const Array<Ref<ResultToken>>& tokens = result().getTokens(false);
    // The index is unsigned, so one comparison covers both ends, and an empty list rejects every
    // index.
    if (i >= static_cast<unsigned>(tokens.size())) {
        QEL_THROW(IndexOutOfBoundsException, "Token index out of bounds");
    }
    return *tokens[i];
}

Array<Ref<ResultToken>> RecognizerContext::getResult(bool withConfidence) const {
    return result().getTokens(withConfidence);
}
// The comma operator calls result() just for its check, so that no id is given out without a
// result.
int RecognizerContext::getResultId() const { return result(), resultId_; }
bool RecognizerContext::isResultFinal() const { return !result().isPartial(); }
int RecognizerContext::getTokenN() const { return result().getTokens(false).size(); }
int RecognizerContext::getFinalizedTokenN() const { return result().getFinalizedTokenN(); }
int RecognizerContext::getStartTime() const { return static_cast<int>(result().startTime); }
long long RecognizerContext::getEndTime() const { return result().getEndTime(); }
int RecognizerContext::getStartTime(unsigned int i) const {
    return static_cast<int>(token(i).getStartTime());
}
int RecognizerContext::getEndTime(unsigned int i) const {
    return static_cast<int>(token(i).getEndTime());
}
float RecognizerContext::getConfidence() const { return result().getConfidence(); }

float RecognizerContext::getConfidence(unsigned int i) const {
    // Called for its effect, since token() asks for the tokens without confidence.
    result().getTokens(true);
    return token(i).getConfidence();
}

Ref<IConfidenceGraphIterator> RecognizerContext::getConfidenceGraph() const {
    return result().getConfidenceGraph();
}

Ref<IResultGraphIterator> RecognizerContext::getResultGraph() const {
    const Ref<Lattice> lattice =
        result().getLattice(ModelScore(recognizerState_ == IRecognizer::IDLE ? 1 : 0),
                            ModelScore(config_->latticeBeamWidth), config_->rescoreLattice ? 2 : 0);
    // With fewer than two nodes there is no step from one node to another, so callers must expect
    // null.
    if (!lattice || lattice->getNodeN() < 2) return nullptr;
    return new ResultGraphIterator(lattice.get(), dictionary_->getDictExt().get(),
                                   static_cast<unsigned int>(result().startTime),
                                   result().framesPerSecond);
}

// Feeds the audio of the confirmed tokens to the acoustic adaptation and returns how much was
// added. The range includes `from` and excludes `to`: with 4 tokens, from 1 and to 3 cover the
// time from the start of tokens[1] to the end of tokens[2]. Without tokens the whole result is
// used and the indexes are ignored.
int RecognizerContext::tokenCorrection(bool correct, unsigned int from, unsigned int to,
                                       const String&) {
    ensureResultFinal();
    // Comes after the check of the state, so a rejected correction also throws when the result
    // isn't final.
    if (!correct) return 0;
    const Array<Ref<ResultToken>>& tokens = result().getTokens(false);
    const auto n = static_cast<unsigned int>(tokens.size());
    const long long origin = result().startTime;
    long long start = origin;
    long long end = result().getEndTime();
    if (n > 0) {
        if (to < 1 || to > n) {
            QEL_THROW(IndexOutOfBoundsException, "'to' token index out of bounds");
        }
        // A range that reaches the last token keeps the end of the result, and one from token 0
        // keeps its start, so the audio around the tokens is included.
        if (to < n) end = tokens[to - 1]->getEndTime();
        if (from >= n) QEL_THROW(IndexOutOfBoundsException, "'from' token index out of bounds");
        if (from > 0) start = tokens[from]->getStartTime();
    }
    const float msPerFrame = 1000.0f / result().framesPerSecond;
    const auto frameOf = [&](long long ms) {
        // Times are counted from the start of the result, and 0.5 rounds to the nearest frame. At
        // 100 frames per second a frame lasts 10 ms, so with an origin of 2000 the time 2347 gives
        // 34.7 + 0.5, which is cut to 35.
        return saturate<int>(static_cast<float>(ms - origin) / msPerFrame + 0.5f);
    };
    const int startFrame = frameOf(start);
    const int endFrame = frameOf(end);
    *Log::getInfo() << "tokens=(" << static_cast<int>(from) << ", " << static_cast<int>(to)
                    << ") ms=(" << static_cast<int>(start) << ", " << static_cast<int>(end)
                    << ") frames=(" << startFrame << ", " << endFrame << ")\n";
    // The engine's count is a running total, so it must be read before the new data is added, and
    // the difference is the share of this call.
    const float before = acousticEngine_->getAccumulatedAdaptationN();
    const float after =
        acousticEngine_->accumulateAdaptationData(resultContainer_.get(), startFrame, endFrame);
    // Converts frames to milliseconds: a gain of 150 at 100 frames per second returns 1500.
    return saturate<int>((after - before) * 1000.0f / acousticEngine_->getFramesPerSecond());
}

}  // namespace QEL
