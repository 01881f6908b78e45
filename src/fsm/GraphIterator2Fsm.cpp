#include "fsm/GraphIterator2Fsm.h"

#include "base/Exception.h"
#include "base/Pair.h"
#include "base/Stack.h"
#include "fsm/FsmWeights.h"

namespace QEL {

void GraphFsmArcIterator::Init(const IGraphIterator* graph, unsigned long long state,
                               bool keepEmptyArcs) {
    const Ref<IGraphIterator> at = graph->copy();
    const Ref<Vocab> vocab = at->getVocab();
    const auto labelOf = [&](const String& word) {
        if (!vocab) return VOCABINDEXNULL;
        return vocab->extendable ? vocab->put(word) : vocab->getIndex(word);
    };
    targets_.resize(0);
    labels_.resize(0);
    costs_.resize(0);
    exitCost_ = WORSTSCORE;
    IndexSet<unsigned int, unsigned long long> visited(16);
    Stack<Pair<unsigned long long, ModelScore>> waiting;
    waiting.push({state, ModelScore{}});
    while (!waiting.empty()) {
        const auto [member, way] = waiting.pop();
        if (visited.contains(member)) continue;
        visited.put(member);
        at->seekState(member);
        const ModelScore exitCost = at->getStateExitCost();
        exitCost_ = min(exitCost_, sumOfWeighted(exitCost, way));
        for (at->seekFirstArc(); at->hasArc(); at->nextArc()) {
            const ModelScore arcCost = sumOfWeighted(at->getArcCost(), way);
            if (at->isArcEmpty() && !keepEmptyArcs) {
                waiting.push({at->getArcTargetState(), arcCost});
                continue;
            }
            targets_.pushBack(at->getArcTargetState());
            costs_.pushBack(arcCost);
            labels_.pushBack(labelOf(at->getArcWord()));
        }
    }
    begin();
}

bool GraphFsmArcIterator::moveTo(int position) {
    valid = position < size();
    position_ = valid ? position : -1;
    inpLabel = valid ? labels_[position] : VOCABINDEXNULL;
    outLabel = VOCABINDEXNULL;
    cost = valid ? costs_[position] : WORSTSCORE;
    next = valid ? targets_[position] : FSMSTATENULL;
    return valid;
}

bool GraphFsmArcIterator::seekLabel(unsigned int label) {
    const int found = find(labels_, label);
    return moveTo(found >= 0 ? found : size());
}

bool GraphFsmArcIterator::nextArc(bool sameLabel) {
    if (!valid) return false;
    ++position_;
    if (position_ >= size() || (sameLabel && labels_[position_] != inpLabel)) {
        valid = false;
        return false;
    }
    return moveTo(position_);
}

unsigned long long GraphIterator2Fsm::initial() const {
    graph_->seekInitial();
    return graph_->getState();
}

Ref<FsmArcIterator> GraphIterator2Fsm::arcs(unsigned long long state) const {
    return new GraphFsmArcIterator(graph_.get(), state, keepEmptyArcs_);
}

ModelScore GraphIterator2Fsm::cost(unsigned long long state) const {
    const unsigned int known = exitCosts_.getIndex(state);
    if (known != exitCosts_.none) return exitCosts_.valueAt(known);
    const ModelScore exitCost = GraphFsmArcIterator(graph_.get(), state).getExitCost();
    exitCosts_.put(state, exitCost);
    return exitCost;
}

void GraphIterator2Fsm::write(ObjectOutputStream*) const { throwException("Not yet implemented"); }

}  // namespace QEL
