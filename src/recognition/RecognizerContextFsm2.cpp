#include "recognition/RecognizerContextFsm2.h"

#include "base/Exception.h"
#include "grammar/FsmGrammarSet.h"
#include "grammar/GrammarSet.h"
#include "recognition/Graph.h"

namespace QEL {

// --- Making and storing

RecognizerContextFsm2::RecognizerContextFsm2(const String& name, DictionaryBase* dictionary,
                                             ResultFilter* resultFilter,
                                             RejectionModel* rejectionModel,
                                             RecognizerContextConfig* config,
                                             RecognizerSync* recognizer, HmmMap* hmmMap)
    : RecognizerContext(name, resultFilter, dictionary, rejectionModel, config, recognizer) {
    const Ref<HmmSet> hmmSet = acousticEngine_->getHmmSet();
    if (!hmmMap) hmmMap = dynamicCast<HmmMap>(hmmSet);
    if (!hmmMap) {
        QEL_THROW(Exception,
                  "Recognizer is not configured to dynamically create HMMs (only has HmmSet "
                  "instead of HmmMap)");
    }
    grammarDecoder_ = new GrammarDecoder(
        dictionary_->getDict().get(), hmmSet.get(), ModelScore(config_->lmWeight),
        ModelScore(config_->lmPenalty), ModelScore(config_->fillerCost));
    grammarDecoder_->buildHmmDict(hmmMap);
    for (unsigned int word : fillerVocabIndexes_) grammarDecoder_->putFillerVocabX(word);
    recognizer->addContext(this);
}

RecognizerContextFsm2::RecognizerContextFsm2(ObjectInputStream* in, RecognizerSync* recognizer)
    : RecognizerContext(in, recognizer) {
    const int version = in->readInt();
    if (version != kVersion) {
        throwUnexpectedSerializedVersion(RecognizerContextFsm2::classInfo()->name, version);
    }
    readNonNull(in, grammarDecoder_);
    // The decoder uses the numbers of its models to look up the recognizer's scores, so both need
    // the same models.
    if (!isCompatibleModeler(acousticEngine_->getHmmSet()->getModeler().get(),
                             grammarDecoder_->getHmmSet()->getModeler().get())) {
        QEL_THROW(IOException, "RecognizerContextFsm2: made for other acoustic models");
    }
    if (const Ref<Fsm> fsm = grammarDecoder_->getFsm()) startingPoints_.pushBack(fsm->initial());
    recognizer->addContext(this);
}

// the context, version, decoder
void RecognizerContextFsm2::write(ObjectOutputStream* out, bool flag) const {
    RecognizerContext::write(out, flag);
    out->write(kVersion);
    out->writeReference(grammarDecoder_);
}

Ref<RefObject> RecognizerContextFsm2::readAndConstruct(ObjectInputStream* in,
                                                       RecognizerSync* recognizer) {
    return Ref<RefObject>(new RecognizerContextFsm2(in, recognizer));
}

Ref<IRecognizerContextFsm2> RecognizerContextFsm2Factory::construct(IRecognizer* recognizer,
                                                                    IDictionary* dictionary) {
    auto* words = requireWords<DictionaryBase>(recognizer, dictionary);
    return makeWithDefaults(
        recognizer, [&](RejectionModel* judge, RecognizerContextConfig* config, RecognizerSync* r) {
            return new RecognizerContextFsm2("", words, nullptr, judge, config, r, nullptr);
        });
}

// --- The language model

void RecognizerContextFsm2::setLanguageModel(IGrammarSet* grammars) {
    ensureInactive();
    if (!grammars) QEL_THROW(IllegalArgumentException, "A context needs a grammar set.");
    // Use a copy: if the original is edited later, the stored context would contain rules that it
    // never used.
    const Ref<GrammarSet> set = checkedCast<GrammarSet>(grammars)->copy_();
    set->commit();
    setFsm(Ref(new FsmGrammarSet(set.get(), dictionary_->getVocab().get(), kArcCacheSize)).get());
}

void RecognizerContextFsm2::setLanguageModel(Fsm* fsm) {
    ensureInactive();
    if (!fsm) QEL_THROW(IllegalArgumentException, "A context needs a machine.");
    if (fsm->getInputVocab() != dictionary_->getVocab()) {
        QEL_THROW(Exception, "IGraph/IRecognizerContext dictionary mismatch");
    }
    setFsm(fsm);
}

void RecognizerContextFsm2::setLanguageModel(IGraph* graph) {
    if (!graph) QEL_THROW(IllegalArgumentException, "A context needs a graph.");
    setFsm(checkedCast<Graph>(graph)->getFsm().get());
}

void RecognizerContextFsm2::setFsm(Fsm* fsm) {
    startingPoints_ = {fsm->initial()};
    grammarDecoder_->setFsm(fsm);
}

void RecognizerContextFsm2::defineStartingPoints(const Array<unsigned long long>& states) {
    ensureInactive();
    QEL_ASSERT(!states.empty());
    startingPoints_ = states;
}

const Array<unsigned long long>& RecognizerContextFsm2::getStartingPoints() const {
    startingPointsCopy_ = startingPoints_;
    return startingPointsCopy_;
}

// --- Decoding

void RecognizerContextFsm2::updateParams() {
    grammarDecoder_->setBeamWidth(ModelScore(config_->beamWidth));
    grammarDecoder_->topN = config_->topN;
    grammarDecoder_->wordBeamWidth = ModelScore(config_->wordBeamWidth);
}

void RecognizerContextFsm2::setSpeedVsAccuracy(float value) {
    RecognizerContext::setSpeedVsAccuracy(value);
    updateParams();
}

Ref<DecoderBase> RecognizerContextFsm2::getDecoder() {
    updateParams();
    const Ref<Fsm> fsm = grammarDecoder_->getFsm();
    if (!fsm) return nullptr;
    // The graph may have been empty when it was set, and have states now.
    if (startingPoints_[0] == FSMSTATENULL) startingPoints_[0] = fsm->initial();
    grammarDecoder_->initiate(0, startingPoints_);
    return grammarDecoder_;
}

void RecognizerContextFsm2::removeInstMapAndNames() {
    dictionary_->eraseProns();
    grammarDecoder_->setDict(dictionary_->getDict().get());
}

}  // namespace QEL
