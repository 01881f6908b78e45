#include "fsm/FsmGraph.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Stack.h"
#include "fsm/FsmWalk.h"

namespace QEL {

template <class Arc>
unsigned int FsmGraphTemplate<Arc>::putState(unsigned long long state) {
    const unsigned int known = indexOf(state);
    if (known != none) return known;
    // Makes room first, so that no state is ever without a cost and a list of arcs.
    if (costs.size() == costs.capacity()) costs.increaseCapacity_();
    if (arcs.size() == arcs.capacity()) arcs.increaseCapacity_();
    const unsigned int index = states.put(state);
    costs.pushBack(WORSTSCORE);
    arcs.pushBack({});
    if (initial == FSMSTATENULL) initial = state;
    return index;
}

template <class Arc>
void FsmGraphTemplate<Arc>::setCost(unsigned long long state, ModelScore cost) {
    const unsigned int index = cost == WORSTSCORE ? indexOf(state) : putState(state);
    if (index != none) costs[index] = cost;
}

template <class Arc>
ModelScore FsmGraphTemplate<Arc>::getCost(unsigned long long state) const {
    const unsigned int index = indexOf(state);
    return index == none ? WORSTSCORE : costs[index];
}

template <class Arc>
void FsmGraphTemplate<Arc>::putArc(unsigned long long from, const Arc& arc) {
    Array<Arc>& list = arcs[putState(from)];
    if (list.empty() || list.back() < arc) {
        list.pushBack(arc);
        return;
    }
    list.insert(std::lower_bound(list.begin(), list.end(), arc), arc);
}

template <class Arc>
void FsmGraphTemplate<Arc>::sortArcs() {
    for (Array<Arc>& list : arcs) {
        const auto isOutOfOrder = [](const Arc& a, const Arc& b) { return !(a < b); };
        if (std::adjacent_find(list.begin(), list.end(), isOutOfOrder) == list.end()) continue;
        // Equal arcs have to be in reverse order, as `putArc` leaves them.
        std::reverse(list.begin(), list.end());
        std::stable_sort(list.begin(), list.end());
    }
}

template <class Arc>
Array<unsigned long long> FsmGraphTemplate<Arc>::finalStates() const {
    Array<unsigned long long> result;
    for (unsigned int i = 0; i < size(); ++i) {
        if (costs[i] != WORSTSCORE) result.pushBack(states.keyAt(i));
    }
    return result;
}

template <class Arc>
void FsmGraphTemplate<Arc>::removeAllElements() {
    states.removeAllElements();
    costs.removeAllElements();
    arcs.removeAllElements();
    initial = FSMSTATENULL;
}

template class FsmGraphTemplate<FsmGraphArc>;

template <class Arc>
Ref<FsmArcIterator> FsmGraphArcIteratorTemplate<Arc>::copy() const {
    return new FsmGraphArcIteratorTemplate(*this);
}

template <class Arc>
void FsmGraphArcIteratorTemplate<Arc>::readArc(const Arc& arc) {
    inpLabel = arc.inpLabel;
    outLabel = arc.outLabel;
    cost = arc.cost;
    next = arc.next;
}

template <class Arc>
bool FsmGraphArcIteratorTemplate<Arc>::begin() {
    const ArrayRange<Arc> arcs = list();
    valid = arcs.size() > 0;
    position_ = valid ? 0 : -1;
    if (valid) readArc(arcs[0]);
    return valid;
}

template <class Arc>
bool FsmGraphArcIteratorTemplate<Arc>::seekLabel(unsigned int label) {
    const ArrayRange<Arc> arcs = list();
    const int found = findArc(arcs, label);
    valid = found >= 0;
    if (!valid) return false;
    position_ = found;
    readArc(arcs[found]);
    return true;
}

template <class Arc>
bool FsmGraphArcIteratorTemplate<Arc>::nextArc(bool sameLabel) {
    const ArrayRange<Arc> arcs = list();
    if (position_ < arcs.size()) ++position_;
    if (position_ >= arcs.size() || (sameLabel && arcs[position_].inpLabel != inpLabel)) {
        valid = false;
        return false;
    }
    readArc(arcs[position_]);
    return true;
}

template class FsmGraphArcIteratorTemplate<FsmGraphArc>;

Ref<FsmArcIterator> FsmGraph::arcs(unsigned long long state) const {
    return new FsmGraphArcIteratorTemplate<FsmGraphArc>(&graph, graph.indexOf(state));
}

void FsmGraph::setInitial(unsigned long long state) {
    putState(state);
    graph.initial = state;
}

void FsmGraph::put(unsigned long long from, unsigned int inLabel, unsigned int outLabel,
                   ModelScore cost, unsigned long long to) {
    graph.putArc(from, {inLabel, outLabel, cost, to});
}

void FsmGraph::put(unsigned long long from, const String& word, ModelScore cost,
                   unsigned long long to) {
    const Ref<Vocab> input = getInputVocab();
    if (!input) QEL_THROW(IllegalStateException, "FsmGraph::put No input Vocab defined.");
    const unsigned int label = input->getIndex(word);
    if (label == VOCABINDEXNULL) {
        QEL_THROW(NoSuchElementException, "Input-Vocab word not found:" + word);
    }
    put(from, label, VOCABINDEXNULL, cost, to);
}

void FsmGraph::put(unsigned long long from, const String& inWord, const String& outWord,
                   ModelScore cost, unsigned long long to) {
    const Ref<Vocab> input = getInputVocab();
    const Ref<Vocab> output = getOutputVocab();
    if (!input) QEL_THROW(IllegalStateException, "FsmGraph::put No input Vocab defined.");
    if (!output) QEL_THROW(IllegalStateException, "FsmGraph::put No output Vocab defined.");
    const unsigned int inLabel = input->find(inWord)->getIndex();
    const unsigned int outLabel = output->find(outWord)->getIndex();
    if (inLabel == VOCABINDEXNULL) {
        QEL_THROW(NoSuchElementException, "No Input-Vocab word '" + inWord + "' found.");
    }
    if (outLabel == VOCABINDEXNULL) {
        QEL_THROW(NoSuchElementException, "No Output-Vocab word '" + outWord + "' found.");
    }
    put(from, inLabel, outLabel, cost, to);
}

void FsmGraph::putOutput(unsigned long long from, const String& word, ModelScore cost,
                         unsigned long long to) {
    const Ref<Vocab> output = getOutputVocab();
    if (!output) QEL_THROW(IllegalStateException, "FsmGraph::put No output Vocab defined.");
    const unsigned int label = output->extendable ? output->put(word) : output->getIndex(word);
    if (label == VOCABINDEXNULL) {
        QEL_THROW(NoSuchElementException, "No Output-Vocab word '" + word + "' found.");
    }
    put(from, VOCABINDEXNULL, label, cost, to);
}

bool FsmGraph::removeArcs(unsigned long long from, unsigned long long to, unsigned int inLabel) {
    const unsigned int index = graph.indexOf(from);
    if (index == graph.none) return false;
    Array<FsmGraphArc>& list = graph.arcs[index];
    FsmGraphArc* kept = std::remove_if(list.begin(), list.end(), [&](const FsmGraphArc& arc) {
        return arc.inpLabel == inLabel && arc.next == to;
    });
    if (kept == list.end()) return false;
    list.removeElements(kept, list.end());
    return true;
}

void FsmGraph::getUsedWords(Array<bool>& used) const {
    const unsigned int wordN = getInputVocab()->getSize();
    used.resize(0);
    used.resize_(static_cast<int>(wordN), false);
    for (const Array<FsmGraphArc>& list : graph.arcs) {
        for (const FsmGraphArc& arc : list) {
            if (arc.inpLabel < wordN) used[arc.inpLabel] = true;
        }
    }
}

void FsmGraph::dfsRec(const Fsm* fsm, unsigned long long state, Array<unsigned long long>& order,
                      Array<FsmArcInfo>& arcs,
                      IndexSet<unsigned long long, unsigned long long>& finished,
                      IndexSet<unsigned long long, unsigned long long>& visiting) {
    struct Frame {
        unsigned long long state;
        int arcEnd;  // Arcs behind this index are still to be followed, the last one first.
    };
    Stack<Frame> path;
    Stack<FsmArcInfo> waiting;
    const auto enter = [&](unsigned long long s) {
        if (finished.contains(s)) return;
        if (visiting.contains(s)) QEL_THROW(IllegalArgumentException, "FSM is not acyclic!");
        visiting.put(s);
        const int first = waiting.size();
        path.push({s, first});
        forEachArc(fsm, s, [&](const FsmArcIterator& arc) {
            waiting.push({s, arc.inpLabel, arc.outLabel, arc.cost, arc.next});
        });
        std::reverse(waiting.begin() + first, waiting.end());
    };
    enter(state);
    while (!path.empty()) {
        const Frame frame = path.back();
        if (waiting.size() > frame.arcEnd) {
            const FsmArcInfo arc = waiting.pop();
            arcs.pushBack(arc);
            enter(arc.next);
        } else {
            order.pushBack(frame.state);
            finished.put(frame.state);
            path.pop();
        }
    }
}

void FsmGraph::topologicSort(const Fsm* fsm) {
    Array<unsigned long long> order;
    Array<FsmArcInfo> arcs;
    IndexSet<unsigned long long, unsigned long long> finished(16);
    IndexSet<unsigned long long, unsigned long long> visiting(16);
    dfsRec(fsm, fsm->initial(), order, arcs, finished, visiting);

    // A state has the same index in `finished` as in `order`.
    const auto last = static_cast<unsigned long long>(order.size()) - 1;
    const auto idOf = [&](unsigned long long state) { return last - finished.getIndex(state); };
    for (const FsmArcInfo& arc : arcs) {
        put(idOf(arc.source), arc.inpLabel, arc.outLabel, arc.cost, idOf(arc.next));
    }
    for (unsigned long long state : order) setCost(idOf(state), fsm->cost(state));
    setInitial(idOf(fsm->initial()));
}

}  // namespace QEL
