#include "recognition/RecognizerContextFsm.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/os/linux/Timer.h"
#include "fsm/Fsm2GraphIterator.h"

namespace QEL {

// --- Making and storing

RecognizerContextFsm::RecognizerContextFsm(const String& name, Dictionary* dictionary,
                                           ResultFilter* resultFilter,
                                           RejectionModel* rejectionModel,
                                           RecognizerContextConfig* config,
                                           RecognizerSync* recognizer)
    : RecognizerContext(name, resultFilter, dictionary, rejectionModel, config, recognizer) {
    takeGraph(new FsmGraph(dictionary->getVocab().get(), Ref(new VocabBase(true)).get()));
    graph_->setInitial(0);
    startingPoints_.pushBack(0);
    recognizer->addContext(this);
}

RecognizerContextFsm::RecognizerContextFsm(ObjectInputStream* in, RecognizerSync* recognizer)
    : RecognizerContext(in, recognizer) {
    const Timer timer(true);
    *Log::getInfo() << "      {RecognizerContextFsm";
    const int version = in->readInt();
    if (version != kVersion) {
        throwUnexpectedSerializedVersion(RecognizerContextFsm::classInfo()->name, version);
    }
    const Ref<Vocab> outputs(new VocabBase(true));
    readNonNull<Fsm, Vocab*, Vocab*>(in, fsm_, dictionary_->getVocab().get(), outputs.get());
    graph_ = dynamicCast<FsmGraph>(fsm_);
    startingPoints_.pushBack(fsm_->initial());
    recognizer->addContext(this);
    *Log::getInfo() << "       " << static_cast<int>(timer.getMilliSecs()) << "ms}";
}

// the context, version, machine
void RecognizerContextFsm::write(ObjectOutputStream* out, bool flag) const {
    RecognizerContext::write(out, flag);
    out->write(kVersion);
    out->writeReference(fsm_);
}

Ref<RefObject> RecognizerContextFsm::readAndConstruct(ObjectInputStream* in,
                                                      RecognizerSync* recognizer) {
    return Ref<RefObject>(new RecognizerContextFsm(in, recognizer));
}

Ref<IRecognizerContextFsm> RecognizerContextFsm::convertGrammarSet(IGrammarSet* grammars,
                                                                   IRecognizer* recognizer,
                                                                   IDictionary* dictionary) {
    requireCompatibleWords(recognizer, dictionary);
    // Convert the grammars before making the context: if they are refused, the recognizer gets no
    // context.
    const Ref<IGraph> graph = GraphFactory::convertGrammarSet(grammars, dictionary);
    const Ref<IRecognizerContextFsm> context = construct(recognizer, dictionary);
    checkedCast<RecognizerContextFsm>(context.get())
        ->takeGraph(checkedCast<Graph>(graph.get())->getFsm());
    return context;
}

// --- The network

Ref<Graph> RecognizerContextFsm::edit(const char* refusal) const {
    ensureInactive();
    if (!graph_) QEL_THROW(Exception, refusal);
    return new Graph(dictionary_.get(), graph_.get());
}

const Fsm& RecognizerContextFsm::machine() const {
    if (!fsm_) QEL_THROW(IllegalStateException, "The context has no network.");
    return *fsm_;
}

void RecognizerContextFsm::takeGraph(const Ref<FsmGraph>& graph) {
    graph_ = graph;
    fsm_ = graph;
    fsmChanged_ = true;
}

void RecognizerContextFsm::addArc(unsigned long long from, unsigned long long to,
                                  const String& word, ModelScore cost) {
    edit("Add arc impossible without FsmGraph")->addArc(from, to, word, cost);
    fsmChanged_ = true;
}

bool RecognizerContextFsm::removeArc(unsigned long long from, unsigned long long to,
                                     const String& word) {
    const Ref<Graph> graph = edit("Remove arc impossible without FsmGraph");
    fsmChanged_ = true;
    return graph->removeArc(from, to, word);
}

void RecognizerContextFsm::setExitCost(unsigned long long state, ModelScore cost) {
    const Ref<Graph> graph = edit("Set exit cost impossible without FsmGraph");
    fsmChanged_ = true;
    graph->setExitCost(state, cost);
}

void RecognizerContextFsm::setInitialState(unsigned long long state) {
    edit("Set initial state impossible without FsmGraph")->setInitialState(state);
    startingPoints_ = {state};
}

void RecognizerContextFsm::defineStartingPoints(const Array<unsigned long long>& states) {
    ensureInactive();
    QEL_ASSERT(!states.empty());
    edit("define starting points impossible without FsmGraph")->setInitialState(states[0]);
    startingPoints_ = states;
}

Ref<IGraphIterator> RecognizerContextFsm::getFsmIterator() const {
    return new Fsm2GraphIterator(&machine());
}

void RecognizerContextFsm::setFsm(IGraph* graph) {
    ensureInactive();
    if (!graph) QEL_THROW(IllegalArgumentException, "A context needs a graph.");
    const auto* source = checkedCast<Graph>(graph);
    if (source->getDictionary() != dictionary_) {
        QEL_THROW(Exception, "IGraph/IRecognizerContext dictionary mismatch");
    }
    takeGraph(copyWhole(source->getFsm().get()));
}

Ref<IGraph> RecognizerContextFsm::getFsm() const {
    return new Graph(dictionary_.get(), copyWhole(&machine()).get());
}

void RecognizerContextFsm::setFsmInternal(Fsm* fsm) {
    ensureInactive();
    fsm_ = fsm;
    graph_ = nullptr;
    fsmChanged_ = true;
}

// --- Activation

void RecognizerContextFsm::stateChangeActive() {
    const int contentId = dictionary_->getContentId();
    if (fsmChanged_ || contentId != dictionaryContentId_) {
        tree_.drop();
        auto* words = checkedCast<Dictionary>(dictionary_.get());
        const Ref<TrellisTree> tree =
            ContextTree::make(words->getHmmDictForSearch().get(), *config_, config_->lmWeight,
                              acousticEngine_->getFastMatch().get());
        if (graph_) {
            Array<bool> used;
            graph_->getUsedWords(used);
            tree->multiplexer->expectWords(
                static_cast<int>(std::count(used.begin(), used.end(), true)));
            for (int word = 0; word < used.size(); ++word) {
                if (used[word]) tree->put(static_cast<unsigned>(word), false);
            }
        } else {
            tree->multiplexer->expectWords(dictionary_->getDict()->getSize());
            tree->putAll();
        }
        // Fillers are added even if they are words of the dictionary already, since few machines
        // allow them as words.
        for (unsigned int word : fillerVocabIndexes_) tree->put(word, true);
        if (fsm_) {
            tree_.keep(tree, fsm_.get(), *config_);
        } else {
            tree_.keep(tree, *config_);
        }
        // Set this last: when something has thrown, the next activation must try again.
        dictionaryContentId_ = contentId;
        fsmChanged_ = false;
    }
    configureTree();
}

void RecognizerContextFsm::configureTree() {
    if (!tree_) return;
    tree_.configure(*config_);
    const RecognizerContextConfig& c = *config_;
    *Log::getInfo() << "RecognizerContextFsm::getTrellisTree lmWeight=" << c.lmWeight
                    << " lmPenalty=" << c.lmPenalty << " fillerCost=" << c.fillerCost
                    << " beamWidth=" << c.beamWidth << " wordBeamWidth=" << c.wordBeamWidth
                    << " heapBeamWidth=" << c.heapBeamWidth << " heapN=" << c.heapTopN;
}

void RecognizerContextFsm::setSpeedVsAccuracy(float value) {
    RecognizerContext::setSpeedVsAccuracy(value);
    configureTree();
}

Ref<DecoderBase> RecognizerContextFsm::getDecoder() {
    if (!isActive() || !fsm_ || fsm_->initial() == FSMSTATENULL) return nullptr;
    const Ref<Decoder> decoder = tree_.newDecoder(fsm_.get(), fsm_.get(), *config_);
    for (int i = 1; i < startingPoints_.size(); ++i) decoder->addInitialState(startingPoints_[i]);
    *Log::getInfo() << "RecognizerContextFsm::getDecoder topN=" << config_->topN
                    << " cleanUpN=" << config_->cleanUpN << "\n";
    return decoder;
}

}  // namespace QEL
