/*
 * Edits and stores a network of words whose vocabulary belongs to a dictionary, and builds such
 * networks. `Graph` passes edits on to its `FsmGraph` and adds missing words to the dictionary on
 * the way. `GraphFactory` starts either from an empty network or from a grammar set, which it
 * commits, checks for recursion, expands and copies.
 */
#include "recognition/Graph.h"

#include "base/Exception.h"
#include "fsm/Fsm2GraphIterator.h"
#include "grammar/GrammarSet.h"
#include "recognition/RecognizerContextGrammar.h"

namespace QEL {

Graph::Graph(IDictionary* dictionary, FsmGraph* fsm)
    : dictionary_(checkedCast<DictionaryBase>(dictionary)), fsm_(fsm) {}

void Graph::addArc(unsigned long long from, unsigned long long to, const String& word,
                   ModelScore cost) {
    // The word is defined before its arc goes in, so the network gets no word that the dictionary
    // lacks.
    if (!dictionary_->isDefined(word)) dictionary_->addWord(Ref(new WordInfo(word)).get());
    fsm_->put(from, word, cost, to);
}

bool Graph::removeArc(unsigned long long from, unsigned long long to, const String& word) {
    // Only arcs go: the word stays in the dictionary.
    return fsm_->removeArcs(from, to, fsm_->getInputVocab()->getIndex(word));
}

void Graph::setExitCost(unsigned long long state, ModelScore cost) { fsm_->setCost(state, cost); }

Ref<IGraphIterator> Graph::getGraphIterator() const { return new Fsm2GraphIterator(fsm_.get()); }

// version, network
void Graph::save(ObjectOutputStream* out) const {
    out->write(kVersion);
    fsm_->write(out);
}

void Graph::load(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(Graph::classInfo()->name, version);
    Vocab* words = dictionary_->getVocab().get();
    // Reading fills a new network, which replaces the old one only at the end. An exception on the
    // way leaves the old one in place, and whoever got that from `getFsm` still holds it.
    const Ref<FsmGraph> fsm(new FsmGraph(words, nullptr));
    fsm->read(in, words, words);
    fsm_ = fsm;
}

Ref<FsmGraph> copyWhole(const Fsm* fsm) {
    const auto* graph = dynamicCast<const FsmGraph>(fsm);
    if (!graph) return FsmGraph::copy(fsm);
    const Ref<FsmGraph> copy(
        new FsmGraph(graph->getInputVocab().get(), graph->getOutputVocab().get()));
    copy->copy(graph, 0);
    // A source without an initial state gives a copy without one.
    if (graph->initial() != FSMSTATENULL) copy->setInitial(graph->initial());
    return copy;
}

Ref<IGraph> GraphFactory::construct(IDictionary* dictionary) {
    if (!dictionary) QEL_THROW(IllegalArgumentException, "A graph needs a dictionary.");
    Vocab* words = checkedCast<DictionaryBase>(dictionary)->getVocab().get();
    // The temporary reference lives until the whole expression ends, by which time the graph holds
    // its own.
    return new Graph(dictionary, Ref(new FsmGraph(words, nullptr)).get());
}

Ref<IGraph> GraphFactory::convertGrammarSet(IGrammarSet* grammars, IDictionary* dictionary) {
    if (!grammars || !dictionary) {
        QEL_THROW(IllegalArgumentException, "A graph needs grammars and a dictionary.");
    }
    auto* words = checkedCast<DictionaryBase>(dictionary);
    auto* set = checkedCast<GrammarSet>(grammars);
    Array<bool> usedTokens;
    // This must come before the network is built, which needs `usedTokens`.
    set->commit(usedTokens);
    // A rule that contains itself could unfold without end, so such sets are refused before the
    // copy.
    if (set->isRecursive()) QEL_THROW(GrammarException, "GrammarSet recursive");
    constexpr int kArcCacheSize = 200;
    const Ref<FsmGrammarSet> fsm =
        newFsmGrammarSetWithAutoAddedWords(set, words, kArcCacheSize, usedTokens);
    // The copy is a network that can be edited, so later arcs don't go into the grammar machine.
    return new Graph(dictionary, FsmGraph::copy(fsm.get()).get());
}

}  // namespace QEL
