/*
 * Reads results out of a finished XLattice: the cheapest path, a hypothesis made from it,
 * confidences for the words of a given hypothesis, and a drawing for Graphviz. bestHypo runs
 * bestPath and hands the arcs to putInto, which turns each into a word or the final cost. Node 0
 * is the start and the last node the end, and arcs must lead from lower to higher node numbers.
 */
#include <cmath>

#include "base/Exception.h"
#include "base/IWriter.h"
#include "base/StringBuffer.h"
#include "lattice/XLattice.h"

namespace QEL {

namespace {

/// The posterior of an arc. 0 when it was never computed.
double posteriorOf(const XLatticeArc& arc) {
    // logpost is a natural logarithm, so 0 stands for probability 1. A missing posterior must not
    // reach exp, which wouldn't give 0 for it.
    if (ModelScore(arc.logpost) >= WORSTSCORE) return 0;
    return std::exp(static_cast<double>(arc.logpost));
}

}  // namespace

// Works backwards from the end, so that best[i] is the lowest cost from node i to the end, then
// follows bestArc forwards. Arcs are appended to path, which isn't cleared first.
void XLattice::bestPath(Array<int>* path, float weight, float wordPenalty, float noisePenalty,
                        float punctPenalty) const {
    if (nodes.empty()) return;
    if (!isConnected()) {
        QEL_THROW(IllegalStateException,
                  "Not connected. Can not search this Lattice for best path");
    }
    const XLatticePenalties penalties{wordPenalty, noisePenalty, punctPenalty};
    const int endX = getNodeN() - 1;
    Array<double> best(static_cast<unsigned>(endX + 1), kUnreachableCost);
    Array<int> bestArc(static_cast<unsigned>(endX + 1), LatticeIndexNULL);
    best[endX] = 0;
    // The right node of an arc has the higher number, so its best cost is final by the time it is
    // read here.
    for (int i = endX - 1; i >= 0; --i) {
        for (int a : nodes[i].outArcs) {
            const XLatticeArc& arc = arcs[a];
            if (arc.rightX == LatticeIndexNULL) continue;
            // Weight 8, cost 1.5, score 20, penalty 2 and a rest of 100 give 12 + 20 + 100 + 2 =
            // 134. On a tie the earlier arc in outArcs stays.
            const double cost = static_cast<double>(weight * arc.cost) +
                                static_cast<double>(arc.score) + best[arc.rightX] +
                                static_cast<double>(arc.getPenalty(penalties));
            if (cost >= best[i]) continue;
            best[i] = cost;
            bestArc[i] = a;
        }
    }
    for (int i = 0; i != endX; i = arcs[path->back()].rightX) {
        if (bestArc[i] == LatticeIndexNULL) {
            QEL_THROW(IllegalStateException, "Fatal: Couldn't find backtrace");
        }
        path->pushBack(bestArc[i]);
    }
}

void XLattice::putInto(Hypo& hypo, const XLatticeArc& arc, float weight,
                       const XLatticePenalties& penalties, ModelScore confidence) const {
    // Puts back the penalty and weight that build took out: (10 - 2) / 4 = 2 there becomes 2 + 4 *
    // 2 = 10 here.
    const double cost =
        static_cast<double>(arc.getPenalty(penalties)) + static_cast<double>(weight * arc.cost);
    // Such an arc carries the exit cost, which belongs to the whole hypothesis and not to a word.
    if (!arc.hasWord()) {
        hypo.finalCost = ModelScore(cost);
        return;
    }
    hypo.put(arc.dictX, arc.isFiller, arc.getFromX(*this), arc.getToX(*this), ModelScore(arc.score),
             ModelScore(static_cast<float>(cost)), ~0ULL, confidence, arc.isAutoPunct);
}

Ref<Hypo> XLattice::bestHypo(float weight, float wordPenalty, float noisePenalty,
                             float punctPenalty) const {
    Array<int> path;
    bestPath(&path, weight, wordPenalty, noisePenalty, punctPenalty);
    const Ref<Hypo> hypo(new Hypo(dict.get()));
    hypo->finalCost = ModelScore(0);
    for (int a : path) {
        putInto(*hypo, arcs[a], weight, {wordPenalty, noisePenalty, punctPenalty},
                ModelScore(posteriorOf(arcs[a])));
    }
    hypo->endsInLastFrame = true;
    return hypo;
}

// Gives a word the mean posterior, over its frames, of the arcs with the same vocabulary index.
// Items must be in order of time, since active and next carry on from one item to the next.
// Skipped items keep the confidence they had.
int XLattice::setHypoConfidences(Hypo* hypo) const {
    const int start = getStartFrameX();
    const int end = getFrameN();
    Array<int> active;  // The arcs that cover the present frame.
    int next = 0;
    int n = 0;
    for (HypoItem& item : hypo->items) {
        // Punctuation is inserted, so nobody can have misheard it.
        if (item.isAutoPunct) continue;
        if (item.from > end) break;
        if (item.to <= start) continue;
        const int overlap = std::min(item.to, end) - std::max(item.from, start);
        // For an item from 0 to 20 and a lattice that starts at 12, the overlap is 8. Half the
        // length is 10, so the item is skipped.
        if ((item.to - item.from) / 2 > overlap) continue;
        const unsigned int word = dict->getVocabIndex(item.word);
        double sum = 0;
        for (int frame = item.from; frame <= std::min(item.to, end); ++frame) {
            for (; next < getArcN() && arcs[next].getFromX(*this) <= frame; ++next) {
                QEL_ASSERT_AS(
                    next == 0 || arcs[next - 1].getFromX(*this) <= arcs[next].getFromX(*this),
                    "firstInactiveArcX==0 || xLattice->getArc(firstInactiveArcX-1).getFromX(*this) "
                    "<= arc.getFromX(*this)");
                if (ModelScore(arcs[next].logpost) < WORSTSCORE &&
                    arcs[next].rightX != LatticeIndexNULL) {
                    active.pushBack(next);
                }
            }
            for (int k = 0; k < active.size();) {
                const XLatticeArc& arc = arcs[active[k]];
                if (arc.hasWord() && dict->getVocabIndex(arc.dictX) == word) {
                    sum += std::exp(static_cast<double>(arc.logpost));
                }
                // Checked after the sum, so the last frame of an arc still counts. The last active
                // arc fills the gap, and k stays in place to look at it next.
                if (arc.getToX(*this) > frame) {
                    ++k;
                } else {
                    active[k] = active.back();
                    active.resize(active.size() - 1);
                }
            }
        }
        // Both end frames count: 10 to 14 is an overlap of 4 but 5 frames, so 0.5 in each gives
        // 2.5 / 5 = 0.5.
        item.confidence = ModelScore(sum / (overlap + 1));
        n += item.confidence.raw() != 0;
    }
    return n;
}

void XLattice::toGraphvizFormat(IWriter* writer, int firstFrame, int lastFrame) const {
    // Also keeps the frames that index beside below its size of getFrameN() + 1.
    lastFrame = std::min(lastFrame, getFrameN());
    StringBuffer text(1024);
    text->append("digraph G {\n");
    Array<bool> isReached(static_cast<unsigned>(getNodeN()), false);
    for (int i = 0; i < getNodeN(); ++i) {
        const int frame = nodes[i].frameX;
        // A node behind the last frame is still labelled when a drawn arc leads to it. That arc
        // has set isReached already, as its left node has the lower number.
        if (firstFrame <= frame && (frame <= lastFrame || isReached[i])) {
            text->append_("%d [label=\"%d\"]\n", i, frame);
        }
        // A word that begins earlier may still be spoken in the first frame.
        if (frame > lastFrame) continue;
        for (int a : nodes[i].outArcs) {
            const XLatticeArc& arc = arcs[a];
            if (arc.rightX == LatticeIndexNULL) continue;
            isReached[arc.rightX] = true;
            const auto p = static_cast<float>(posteriorOf(arc));
            text->append_("%d -> %d [label=\"", arc.leftX, arc.rightX);
            text->append(getWord(arc));
            text->append_(
                "\\n%.3f\\n%.1f %.1f", static_cast<double>(p), static_cast<double>(arc.score),
                static_cast<double>(arc.getPenalty(getPenalties()) + arc.cost * lmWeight));
            // A posterior of 1 gives the blue ff and weight 1.00, and 0.25 gives about half the
            // blue and weight 0.40.
            text->append_("\" color=\"#0000%02x\" weight=\"%.2f\" len=\"%.2f\"]\n",
                          static_cast<unsigned>(saturate<int>(std::sqrt(p) * 255)),
                          static_cast<double>(p * 0.8f + 0.2f),
                          static_cast<double>(arc.getToX(*this) - frame));
        }
    }
    // Groups the nodes by frame. Nodes that punctuation joins can't stand side by side.
    Array<Array<int>> beside(static_cast<unsigned>(getFrameN() + 1));
    for (int i = 0; i < getNodeN(); ++i) {
        const int frame = nodes[i].frameX;
        if (frame < firstFrame || frame > lastFrame) continue;
        const Array<int>& out = nodes[i].outArcs;
        // none_of holds for an empty list, so a node without outgoing arcs is kept.
        if (std::none_of(out.begin(), out.end(), [&](int a) {
                return arcs[a].rightX != LatticeIndexNULL && arcs[a].getToX(*this) <= frame;
            })) {
            beside[frame].pushBack(i);
        }
    }
    for (const Array<int>& list : beside) {
        if (list.size() < 2) continue;
        text->append("{ rank=same");
        for (int i : list) text->append_("; %d", i);
        text->append(" }\n");
    }
    text->append("}\n");
    writer->write(text->utf8());
}

}  // namespace QEL
