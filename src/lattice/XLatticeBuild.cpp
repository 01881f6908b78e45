/*
 * Builds the posterior graph, either from a Lattice or as a plain chain from one Hypo. For a
 * Lattice, ReachableLattice first finds the usable arcs and counts those into each node. The nodes
 * are then numbered so that arcs lead to higher numbers, the arcs are added, and a common end node
 * is joined on. Both ways split off the language cost by taking out penalty and weight, which are
 * stored at the end for later use.
 */
#include "base/Exception.h"
#include "base/Log.h"
#include "base/PriorityQueue.h"
#include "base/StringBuffer.h"
#include "lattice/XLattice.h"

namespace QEL {

namespace {

/// The part of a cost that comes from the language model or grammar. With the weight 0 there is
/// none.
template <class T>
T languageCost(ModelScore cost, float penalty, float lmWeight) {
    // Also avoids the division by 0 below.
    if (lmWeight == 0) return 0;
    // A raw cost of 2560 is 10, so with penalty 2 and weight 4 the result is (10 - 2) / 4 = 2.
    return (static_cast<T>(cost.raw()) * (T{1} / 256) - static_cast<T>(penalty)) *
           (T{1} / static_cast<T>(lmWeight));
}

/// Whether a word costs less than its pronunciation does. That points to wrong weights.
bool isTooCheap(double cost, ModelScore dictCost, float dictWeight) {
    // The pronunciation cost may be negative itself. With a limit of -512 a raw cost of -256
    // passes and -768 is too cheap, while a limit of 512 is replaced by 0.
    const int limit = saturate<int>(dictWeight * static_cast<float>(dictCost.raw()));
    return ModelScore(cost).raw() < std::min(0, limit);
}

/// A lattice without the arcs that can't be reached from its first frame.
class ReachableLattice {
public:
    // Searches from all nodes of the first frame. A node is opened just once, when the first arc
    // into it is counted, so fanIn_ ends up as the number of arcs from reached nodes. The lattice
    // is held by reference and must outlive this object.
    explicit ReachableLattice(const Lattice& lattice)
        : lattice_(lattice),
          startFrame_(lattice.getStartFrameX()),
          isReached_(static_cast<unsigned>(lattice.getNodeN()), false),
          fanIn_(static_cast<unsigned>(lattice.getNodeN()), 0) {
        Array<int> open;
        for (int i = lattice.getFirstNode(startFrame_); i != LatticeIndexNULL;
             i = lattice.nodeAt(i).next) {
            isReached_[i] = true;
            open.pushBack(i);
        }
        while (!open.empty()) {
            forEachArc(open.takeBack(), [&](const LatticeArc& arc, int) {
                if (fanIn_[arc.to]++ == 0) {
                    isReached_[arc.to] = true;
                    open.pushBack(arc.to);
                }
            });
        }
    }

    /// Calls f(arc, place among the node's arcs) for all arcs of a node.
    template <class F>
    void forEachArc(int node, F f) const {
        // Counts the arcs left out below as well, so that it is the true place in the node's list.
        int place = 0;
        for (int a = lattice_.nodeAt(node).firstArc; a != LatticeIndexNULL; ++place) {
            const LatticeArc& arc = lattice_.arcAt(a);
            a = arc.next;
            // All nodes of the first frame become one node of the graph, so an arc into that frame
            // would lead from the start back to itself.
            if (arc.to != LatticeIndexNULL && lattice_.nodeAt(arc.to).frame > startFrame_) {
                f(arc, place);
            }
        }
    }
    bool isReached(int node) const { return isReached_[node]; }
    const Array<int>& getFanIn() const { return fanIn_; }

private:
    const Lattice& lattice_;
    int startFrame_;
    Array<bool> isReached_;
    // Stays 0 for the nodes of the first frame and for those not reached.
    Array<int> fanIn_;
};

}  // namespace

XLattice::XLattice(Lattice* lattice, float dictWeight, float lmWeight, float lmPenalty,
                   float fillerPenalty, float autoPunctPenalty, bool includeExitCosts)
    : dict(lattice->dict) {
    build(lattice, dictWeight, lmWeight, lmPenalty, fillerPenalty, autoPunctPenalty,
          includeExitCosts);
}

void XLattice::build(Lattice* lattice, float dictWeight, float weight, float wordPenalty,
                     float noisePenalty, float punctPenalty, bool includeExitCosts) {
    // Cleared before the early returns, so that a lattice without usable nodes gives an empty
    // graph, which bestPath accepts.
    nodes.removeAllElements();
    arcs.removeAllElements();
    const int frameN = lattice->getFrameN();
    if (frameN == 0) return;
    const int startFrame = lattice->getStartFrameX();
    const auto forEachNode = [&](int firstFrame, auto f) {
        for (int frame = firstFrame; frame < frameN; ++frame) {
            for (int i = lattice->getFirstNode(frame); i != LatticeIndexNULL;
                 i = lattice->nodeAt(i).next) {
                f(i);
            }
        }
    };
    int maxNode = 0;
    forEachNode(startFrame, [&](int i) { maxNode = std::max(maxNode, i); });
    if (maxNode < 1) return;

    // All nodes of the first frame become the start. The others follow frame by frame, each behind
    // those from which arcs lead to it.
    const ReachableLattice ways(*lattice);
    // A copy to count down, because the full counts are needed again for the number of arcs.
    Array<int> waitingFor = ways.getFanIn();
    Array<int> graphNode(static_cast<unsigned>(lattice->getNodeN()), LatticeIndexNULL);
    PriorityQueue<int, int> open;
    appendNode(startFrame);
    for (int i = lattice->getFirstNode(startFrame); i != LatticeIndexNULL;
         i = lattice->nodeAt(i).next) {
        // The negated frame lets earlier frames come out first.
        open.push(i, -startFrame);
        graphNode[i] = 0;
    }
    while (!open.empty()) {
        const int i = open.pop();
        const int frame = lattice->nodeAt(i).frame;
        // The nodes of the first frame already share number 0.
        if (frame > startFrame) graphNode[i] = appendNode(frame);
        ways.forEachArc(i, [&](const LatticeArc& arc, int) {
            // The frame alone isn't enough, since an arc may join two nodes of one frame. If one
            // leads from node 7 to node 4, both in frame 30, node 4 has to wait for 7 and gets the
            // higher number. The backward search in bestPath depends on this.
            if (--waitingFor[arc.to] == 0) open.push(arc.to, -lattice->nodeAt(arc.to).frame);
        });
    }

    std::size_t arcN = 0;
    for (int n : ways.getFanIn()) arcN += static_cast<std::size_t>(n);
    // Room for the exit arcs, at most one for each node of the last frame.
    forEachNode(frameN - 1, [&](int) { ++arcN; });
    arcs.ensureCapacity(arcN);
    const XLatticePenalties penalties{wordPenalty, noisePenalty, punctPenalty};
    const Dict& words = *lattice->dict;
    // Goes frame by frame, which adds the arcs in the order of their first frames.
    // setHypoConfidences asserts that order.
    forEachNode(startFrame, [&](int i) {
        // A node that wasn't reached has no number in graphNode, so its arcs would have no left
        // node.
        if (!ways.isReached(i)) return;
        ways.forEachArc(i, [&](const LatticeArc& from, int place) {
            XLatticeArc arc;
            arc.dictX = from.word;
            arc.isFiller = from.isFiller;
            arc.isAutoPunct = from.isAutoPunct;
            arc.leftX = graphNode[i];
            arc.rightX = graphNode[from.to];
            // The penalty is asked of the arc itself, so its flags have to be set before.
            const double cost = languageCost<double>(from.cost, arc.getPenalty(penalties), weight);
            // Only warns. The message shows the cost as computed, before it is raised to 0 below.
            if (isTooCheap(cost, words.getCost(from.word), dictWeight)) {
                StringBuffer text(256);
                text->append_(
                    "WARNING: XLattice::build encountered negative FSM cost %e (was %e "
                    "before de-weighting) for word '",
                    cost, from.cost.raw() / 256.0);
                text->append(words.getVocab()->getWord(words.getVocabIndex(from.word)));
                text->append_("' dict index %d (node %d, arc %d)  lmWeight %f %s %f", from.word, i,
                              place, static_cast<double>(weight),
                              from.isFiller ? "fillerPenalty" : "lmPenalty",
                              static_cast<double>(from.isFiller ? noisePenalty : wordPenalty));
                if (from.isAutoPunct) {
                    text->append_(" autoPunctPenalty %f", static_cast<double>(punctPenalty));
                }
                text->append("\n");
                Log::getInfo()->write(text->utf8());
            }
            arc.score = static_cast<float>(std::max(0.0, from.score.raw() / 256.0));
            arc.cost = static_cast<float>(std::max(0.0, cost));
            addArc(arc);
        });
    });

    // Appended last because bestPath takes the node with the highest number as the end.
    const int endX = appendNode(frameN - 1);
    for (int i = lattice->getFirstNode(frameN - 1); i != LatticeIndexNULL;
         i = lattice->nodeAt(i).next) {
        if (!ways.isReached(i)) continue;
        const ModelScore exitCost = includeExitCosts ? lattice->nodeAt(i).cost : ModelScore(0);
        // With the weight 0, ends that aren't allowed would cost nothing.
        if (weight == 0 && exitCost >= WORSTSCORE) continue;
        // dictX is left at its default, as this arc stands for the exit and not for a word.
        XLatticeArc arc;
        arc.isFiller = true;
        arc.leftX = graphNode[i];
        arc.rightX = endX;
        // Taking out the filler penalty makes up for its being added again later. With exit cost
        // 0, penalty 3 and weight 2 the cost is -1.5, and 3 + 2 * -1.5 is 0 again.
        arc.cost = weight == 0 ? 0 : (exitCost.toFloat() - noisePenalty) / weight;
        addArc(arc);
    }
    storePenalties(weight, penalties);
}

// The dictionary has to be set before build runs, which reads the pronunciation costs from it.
XLattice::XLattice(Hypo* hypo, Dict* dict, float dictWeight, float lmWeight, float lmPenalty,
                   float fillerPenalty, float autoPunctPenalty)
    : dict(dict) {
    build(hypo, dictWeight, lmWeight, lmPenalty, fillerPenalty, autoPunctPenalty);
}

// Makes a chain with one arc for each word, where the right node of a word is the left node of the
// next. There is no separate exit arc, so the last word leads to the end.
void XLattice::build(Hypo* hypo, float dictWeight, float weight, float wordPenalty,
                     float noisePenalty, float punctPenalty) {
    nodes.removeAllElements();
    arcs.removeAllElements();
    const Ref<HypoIterator> word = hypo->begin();
    int last = appendNode(word->getFrom());
    for (; !word->isNull(); word->next()) {
        // getTo() is the last frame of the word itself, so a word from 10 to 14 leads to a node at
        // 15.
        const int next = appendNode(word->getTo() + 1);
        // The filler flag goes first: an item with both flags gets the filler penalty.
        const float penalty = word->isFiller()      ? noisePenalty
                              : word->isAutoPunct() ? punctPenalty
                                                    : wordPenalty;
        const float cost = languageCost<float>(word->getCost(), penalty, weight);
        if (isTooCheap(static_cast<double>(cost), dict->getCost(word->getWordIndex()),
                       dictWeight)) {
            StringBuffer text(256);
            text->append_("!!! WARNING: negative cost %e (was %f before de-weighting) for word '",
                          static_cast<double>(cost),
                          static_cast<double>(word->getCost().toFloat()));
            text->append(word->getWord());
            text->append_("' dict index %d (hypo index %d)  lmWeight %f %s %f\n",
                          word->getWordIndex(), int{word->getIndex()}, static_cast<double>(weight),
                          word->isFiller() ? "fillerPenalty" : "lmPenalty",
                          static_cast<double>(word->isFiller() ? noisePenalty : wordPenalty));
            Log::getInfo()->write(text->utf8());
        }
        XLatticeArc arc;
        arc.dictX = word->getWordIndex();
        arc.isFiller = word->isFiller();
        arc.score = static_cast<float>(word->getScore().raw() / 256.0);
        // Kept even when negative, whereas the build from a Lattice raises such costs to 0.
        arc.cost = cost;
        // Probability 1, as the chain has no other path.
        arc.logpost = 0;
        arc.leftX = last;
        arc.rightX = next;
        addArc(arc);
        last = next;
    }
    storePenalties(weight, {wordPenalty, noisePenalty, punctPenalty});
}

}  // namespace QEL
