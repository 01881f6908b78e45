#include "lattice/XLattice.h"

#include "base/Exception.h"
#include "base/PriorityQueue.h"
#include "lattice/XLatticeIterator.h"

namespace QEL {

int XLatticeArc::getFromX(const XLattice& graph) const { return graph.getNode(leftX).frameX; }

int XLatticeArc::getToX(const XLattice& graph) const {
    if (rightX == LatticeIndexNULL) return LatticeIndexNULL;
    // Punctuation takes no time.
    return graph.getNode(rightX).frameX - (isAutoPunct ? 0 : 1);
}

XLattice::XLattice(XLattice* other, bool copyGraph)
    : dict(other->dict),
      lmWeight(other->lmWeight),
      lmPenalty(other->lmPenalty),
      fillerPenalty(other->fillerPenalty),
      autoPunctPenalty(other->autoPunctPenalty),
      posteriorScale(other->posteriorScale) {
    if (!copyGraph) return;
    nodes = other->nodes;
    arcs = other->arcs;
}

void XLattice::storePenalties(float weight, const XLatticePenalties& penalties) {
    lmWeight = weight;
    lmPenalty = penalties.lmPenalty;
    fillerPenalty = penalties.fillerPenalty;
    autoPunctPenalty = penalties.autoPunctPenalty;
}

// --- Access

int XLattice::checkedNode(int i) const {
    if (i < 0 || i >= getNodeN()) QEL_THROW(IllegalArgumentException, "Illegal node index");
    return i;
}

int XLattice::checkedArc(int i) const {
    if (i < 0 || i >= getArcN()) QEL_THROW(IllegalArgumentException, "Illegal arc index");
    return i;
}

Ref<XLatticeNodeIterator> XLattice::getNodeIterator(int i) {
    return new XLatticeNodeIterator(this, checkedNode(i));
}

String XLattice::getWord(const XLatticeArc& arc) const {
    if (!arc.hasWord()) return "(exit cost)";
    return dict->getVocab()->getWord(dict->getVocabIndex(arc.dictX));
}

int XLattice::appendNode(int frameX) {
    XLatticeNode node;
    node.frameX = frameX;
    return nodes.pushBack(std::move(node));
}

int XLattice::addArc(XLatticeArc arc) {
    for (int node : {arc.leftX, arc.rightX}) {
        if (node != LatticeIndexNULL) checkedNode(node);
    }
    const int arcX = arcs.pushBack(arc);
    if (arc.leftX != LatticeIndexNULL) nodes[arc.leftX].outArcs.pushBack(arcX);
    if (arc.rightX != LatticeIndexNULL) nodes[arc.rightX].inArcs.pushBack(arcX);
    return arcX;
}

void XLattice::clearAlphasAndBetas() {
    for (XLatticeNode& node : nodes) node.alpha = node.beta = kUnreachableCost;
}

// --- What follows what

bool XLattice::isConnected(int from, int to) const {
    checkedNode(from);
    checkedNode(to);
    if (from >= to) return from == to;
    Array<bool> reached(static_cast<unsigned>(to - from + 1), false);
    reached[0] = true;
    for (int i = from + 1; i <= to; ++i) {
        for (int arcX : nodes[i].inArcs) {
            if (arcX == LatticeIndexNULL) continue;
            const int left = getArc(arcX).leftX;
            if (left >= from && left < i && reached[left - from]) reached[i - from] = true;
        }
    }
    return reached[to - from];
}

bool XLattice::isPrecedent(int arcA, int arcB) const {
    if (arcA == LatticeIndexNULL || arcB == LatticeIndexNULL) {
        QEL_THROW(IllegalArgumentException, "Illegal arc index");
    }
    if (std::min(arcA, arcB) < 0 || std::max(arcA, arcB) >= getArcN()) {
        QEL_THROW(IllegalArgumentException, "Arc index out of range");
    }
    return arcA == arcB || isConnected(arcs[arcA].rightX, arcs[arcB].leftX);
}

// Arcs lead upwards, so both sweeps meet each node after all that lead to it.

void XLattice::leftToRightSweep(int node, Array<bool>& removed, Array<bool>& reached,
                                Array<bool>& visited) const {
    const int endX = getNodeN() - 1;
    if (node < 0 || node >= endX) return;
    Array<bool> isNext(static_cast<unsigned>(endX + 1), false);
    isNext[node] = true;
    for (int i = node; i < endX; ++i) {
        if (!isNext[i] || visited[i]) continue;
        visited[i] = true;
        for (int arcX : nodes[i].outArcs) {
            const int right = arcs[arcX].rightX;
            if (removed[arcX] || right == LatticeIndexNULL) continue;
            reached[arcX] = true;
            isNext[right] = true;
        }
    }
}

void XLattice::rightToLeftSweep(int node, Array<bool>& removed, Array<bool>& reached,
                                Array<bool>& visited) const {
    if (node < 1 || node >= getNodeN()) return;
    Array<bool> isNext(static_cast<unsigned>(node + 1), false);
    isNext[node] = true;
    for (int i = node; i > 0; --i) {
        if (!isNext[i] || visited[i]) continue;
        visited[i] = true;
        for (int arcX : nodes[i].inArcs) {
            const int left = arcs[arcX].leftX;
            if (removed[arcX] || left == LatticeIndexNULL) continue;
            reached[arcX] = true;
            if (left < i) isNext[left] = true;
        }
    }
}

Array<int> XLattice::nodeOrder() const {
    Array<int> waitingFor(static_cast<unsigned>(getNodeN()), 0);
    for (const XLatticeArc& arc : arcs) {
        if (arc.leftX != LatticeIndexNULL && arc.rightX != LatticeIndexNULL) {
            ++waitingFor[arc.rightX];
        }
    }
    Array<int> order;
    if (nodes.empty()) return order;
    order.ensureCapacity(static_cast<std::size_t>(getNodeN()));
    PriorityQueue<int, int> open;
    for (int i = 0; i < getNodeN(); ++i) {
        if (waitingFor[i] == 0) open.push(i, i == 0 ? 0 : -nodes[i].frameX);
    }
    while (!open.empty()) {
        const int i = open.pop();
        order.pushBack(i);
        for (int arcX : nodes[i].outArcs) {
            const int right = arcs[arcX].rightX;
            if (right != LatticeIndexNULL && --waitingFor[right] == 0) {
                open.push(right, -nodes[right].frameX);
            }
        }
    }
    return order;
}

void XLattice::sortNodes() {
    const Array<int> order = nodeOrder();
    if (order.size() < getNodeN()) {
        QEL_THROW(IllegalStateException, "XLattice: arcs lead round in a circle");
    }
    Array<int> newIndex(static_cast<unsigned>(getNodeN()), LatticeIndexNULL);
    Array<XLatticeNode> sorted;
    sorted.ensureCapacity(static_cast<std::size_t>(getNodeN()));
    for (int old : order) newIndex[old] = sorted.pushBack(std::move(nodes[old]));
    nodes.swap(sorted);
    for (XLatticeArc& arc : arcs) {
        if (arc.leftX != LatticeIndexNULL) arc.leftX = newIndex[arc.leftX];
        if (arc.rightX != LatticeIndexNULL) arc.rightX = newIndex[arc.rightX];
    }
}

// --- Words

void XLattice::markAsFiller(const String& word) {
    for (XLatticeArc& arc : arcs) {
        if (dict->getAt(arc.dictX)->getWord() == word) arc.isFiller = true;
    }
}

void XLattice::findLeftRightCtxs(Array<unsigned short>& leftCtx,
                                 Array<unsigned short>& rightCtx) const {
    const auto setAll = [](const Array<int>& list, Array<unsigned short>& units,
                           unsigned short unit) {
        for (int arcX : list) units[arcX] = unit;
    };
    // The most probable word among the arcs of a list, or none.
    const auto bestWord = [&](const Array<int>& list) {
        float best = static_cast<float>(-kUnreachableCost);
        int word = LatticeIndexNULL;
        for (int arcX : list) {
            if (!(arcs[arcX].logpost > best)) continue;
            best = arcs[arcX].logpost;
            word = arcs[arcX].dictX;
        }
        return word;
    };
    setAll(getNode(0).outArcs, leftCtx, InstIndexNULL);
    setAll(nodes.back().inArcs, rightCtx, InstIndexNULL);
    for (int i = 1; i < getNodeN() - 1; ++i) {
        const XLatticeNode& node = nodes[i];
        const int before = bestWord(node.inArcs);
        const int behind = bestWord(node.outArcs);
        setAll(node.outArcs, leftCtx,
               before == LatticeIndexNULL ? InstIndexNULL : dict->getLastInst(before));
        setAll(node.inArcs, rightCtx,
               behind == LatticeIndexNULL ? InstIndexNULL : dict->getFirstInst(behind));
    }
}

}  // namespace QEL
