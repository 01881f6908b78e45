/*
 * Joins two lattices, collapses nodes within one, and gives a lattice new costs in place. Joining
 * and collapsing both put the nodes first, note in a table where each old node went, and only then
 * copy the arcs through that table. A collapse builds a second lattice and takes its place at the
 * end. Rescoring leaves the links alone: it hands machine states from node to node along the arcs,
 * so it relies on forEachNode reaching a node before those that its arcs lead to.
 */
#include "base/Log.h"
#include "fsm/Fsm.h"
#include "fsm/FsmWeights.h"
#include "lattice/Lattice.h"

namespace QEL {

bool Lattice::merge(Lattice* other) {
    if (other->getFrameN() != getFrameN()) {
        *Log::getInfo() << "Lattice::merge mismatched frames. Frames here " << getFrameN()
                        << " frames coming in " << other->getFrameN();
        return false;
    }
    // Arcs wait for a second pass, since an arc may lead to a node that has no new index yet.
    Array<int> newIndex(static_cast<unsigned>(other->getNodeN()), LatticeIndexNULL);
    other->forEachNode([&](int i) {
        const LatticeNode node = other->nodes_[i];
        newIndex[i] =
            putNode(node.frame, node.state, node.inst, node.final, node.autoPunctTokenIndex);
        nodes_[newIndex[i]].cost = node.cost;
    });
    other->forEachNode([&](int i) {
        other->forEachArc(i, [&](const LatticeArc& arc) { copyArc(arc, newIndex[i], newIndex); });
    });
    return true;
}

bool Lattice::leadsAtOnce(int from, int to) const {
    const int frame = nodes_[from].frame;
    if (frame != nodes_[to].frame) return false;
    Array<int> reached{from};
    // The array grows while it is read, so it is walked by index. No node enters twice, which ends
    // the loop even if the frame holds a cycle.
    for (int k = 0; k < reached.size(); ++k) {
        if (reached[k] == to) return true;
        forEachArc(reached[k], [&](const LatticeArc& arc) {
            if (arc.to != LatticeIndexNULL && nodes_[arc.to].frame == frame) {
                pushBackUnique(reached, arc.to);
            }
        });
    }
    return false;
}

// The word number is handed on unchanged, so both lattices must number their words alike. An arc
// between two frames passes the check below at once; one whose ends have become the same node is
// dropped.
void Lattice::copyArc(LatticeArc arc, int from, const Array<int>& newIndex) {
    const int to = arc.to == LatticeIndexNULL ? LatticeIndexNULL : newIndex[arc.to];
    // Joined nodes of a frame may make a way back to `from`: such an arc is left out.
    if (to != LatticeIndexNULL && leadsAtOnce(to, from)) return;
    putArc(from, arc.word, arc.isFiller, arc.score, arc.cost, to, arc.isAutoPunct);
}

/// Makes the lattice anew, after `drop` has removed marks from its nodes.
template <class F>
void Lattice::rebuild(F drop) {
    Lattice result(dict.get());
    Array<bool> isLive(static_cast<unsigned>(getNodeN()), false);
    forEachNode([&](int i) { isLive[i] = true; });
    Array<int> newIndex(static_cast<unsigned>(getNodeN()), LatticeIndexNULL);
    for (int i = 0; i < getNodeN(); ++i) {
        if (!isLive[i]) continue;
        // A copy, so that the old lattice stays whole until the new one replaces it.
        LatticeNode key = nodes_[i];
        drop(key);
        newIndex[i] =
            result.putNode(key.frame, key.state, key.inst, key.final, key.autoPunctTokenIndex);
        result.nodes_[newIndex[i]].cost = ModelScore(0);
    }
    for (int i = 0; i < getNodeN(); ++i) {
        if (!isLive[i]) continue;
        forEachArc(i, [&](const LatticeArc& arc) { result.copyArc(arc, newIndex[i], newIndex); });
    }
    *this = result;
}

void Lattice::mergeCrossWordContexts() {
    rebuild([](LatticeNode& key) { key.final = 0; });
}

void Lattice::mergeFsmStates() {
    rebuild([](LatticeNode& key) { key.state = 0; });
}

void Lattice::changeFsmStates(Fsm* fsm, ModelScore dictWeight, ModelScore lmWeight,
                              ModelScore lmPenalty, ModelScore fillerPenalty) {
    forEachNode([&](int i) {
        LatticeNode& node = nodes_[i];
        if (node.frame == 0) node.state = fsm->initial();
        for (int a = node.firstArc; a != LatticeIndexNULL; a = arcs_[a].next) {
            LatticeArc& arc = arcs_[a];
            // A node holds one cost and one state, so the last arc to reach it decides both.
            const auto setCost = [&](ModelScore cost, unsigned long long state) {
                arc.cost = cost;
                if (arc.to == LatticeIndexNULL) return;
                nodes_[arc.to].cost = cost;
                nodes_[arc.to].state = state;
            };
            const ModelScore wordCost = weigh(dictWeight, dict->getCost(arc.word));
            if (arc.isFiller) {
                if (arc.to == LatticeIndexNULL) continue;
                // A noise doesn't move the machine: the target takes over the state of this node.
                setCost(weigh(lmWeight, sumOfWeighted(fillerPenalty, wordCost)), node.state);
                continue;
            }
            // Without a state there is nothing to look up, so the arc and its target keep what
            // they had.
            if (node.state == FSMSTATENULL) continue;
            // Also follows ways that the machine forbids, so that the word doesn't keep its old
            // cost.
            const Ref<FsmArcIterator> way = fsm->arcs(node.state);
            for (bool more = way->seekLabel(dict->getVocabIndex(arc.word)); more;
                 more = way->nextArc(true)) {
                setCost(
                    sumOfWeighted(weigh(lmWeight, wordCost), lmPenalty, weigh(lmWeight, way->cost)),
                    way->next);
            }
        }
    });
}

}  // namespace QEL
