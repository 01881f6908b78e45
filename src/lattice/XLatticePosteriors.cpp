/*
 * Works out how probable the arcs of a lattice are and cuts away the improbable ones.
 * Probabilities are held as costs, negative natural logs, so ways are joined by adding costs and
 * alternatives by summing exponentials. computeTotalArcScore gives the arc costs, computeAlphas
 * carries them forward from the first node and computeBetas backward from the last, and
 * computePosteriors joins the three into logpost. posteriorOfNthArc and prune only read logpost,
 * so it must be filled in before they are called.
 */
#include <cmath>

#include "base/Exception.h"
#include "base/Log.h"
#include "lattice/XLattice.h"

namespace QEL {

namespace {

// A sum of exponentials has to be above this before its log is taken, since the log runs to minus
// infinity near 0.
constexpr double kMinExpSum = 1e-10;

// Tests the cost as a ModelScore, the same way sumWays caps it, and not against the double
// kUnreachableCost.
bool isUnreachable(double cost) { return ModelScore(cost) == WORSTSCORE; }

/// The cost of all ways to a node together, or `kUnreachableCost`. `arcEnd` is the end of an arc
/// from which a way comes, `costAt` the cost of getting there.
template <int XLatticeArc::*arcEnd, double XLatticeNode::*costAt>
void sumWays(XLatticeNode& node, const Array<int>& list, const XLattice& graph,
             const Array<double>& scores, Array<double>& ways) {
    ways.resize(list.size());
    double best = kUnreachableCost;
    for (int k = 0; k < list.size(); ++k) {
        const int from = graph.arcs[list[k]].*arcEnd;
        double cost = kUnreachableCost;
        if (from != LatticeIndexNULL) {
            cost = scores[list[k]] + graph.nodes[from].*costAt;
            if (ModelScore(cost) > WORSTSCORE) cost = kUnreachableCost;
        }
        if (cost < best) best = cost;
        ways[k] = cost;
    }
    // Taking the cheapest cost out of the sum keeps the exponentials from vanishing. For two ways
    // of cost 1000, exp(-1000) would be 0 as a double, while here the sum is 2 and the node gets
    // 1000 - ln 2, about 999.307.
    double sum = 0;
    for (double cost : ways) sum += cost == best ? 1 : std::exp(best - cost);
    // A node without arcs on this side can't be reached. If the sum is too small for a log, the
    // node keeps the value it had before the call.
    if (ways.empty()) {
        node.*costAt = kUnreachableCost;
    } else if (sum > kMinExpSum) {
        node.*costAt = best - std::log(sum);
    }
}

}  // namespace

// Gives each arc (lmWeight * cost + score + penalty) / scale. With lmWeight 10, cost 3, score 100,
// penalty 4 and scale 2, that is 15 + 50 + 2 = 67. A larger scale brings the costs closer together
// and so flattens the posteriors.
void XLattice::computeTotalArcScore(Array<double>& scores, float scale) const {
    scores.resize(getArcN());
    const float reciprocal = 1 / scale;
    const double scoreFactor = 1 / static_cast<double>(scale);
    const double costFactor = static_cast<double>(lmWeight * reciprocal);
    const XLatticePenalties penalties = getPenalties();
    for (int a = 0; a < getArcN(); ++a) {
        const XLatticeArc& arc = arcs[a];
        scores[a] = costFactor * static_cast<double>(arc.cost) +
                    static_cast<double>(arc.score) * scoreFactor +
                    static_cast<double>(arc.getPenalty(penalties) * reciprocal);
    }
}

// Goes up through the node numbers, so arcs must lead from lower to higher numbers: the alpha of
// an arc's left node has to be final when sumWays reads it. The first node starts with cost 0,
// which is probability 1.
void XLattice::computeAlphas(const Array<double>& scores) {
    Array<double> ways;
    for (int i = 0; i < getNodeN(); ++i) {
        if (i == 0) {
            nodes[i].alpha = 0;
            continue;
        }
        sumWays<&XLatticeArc::leftX, &XLatticeNode::alpha>(nodes[i], nodes[i].inArcs, *this, scores,
                                                           ways);
    }
}

// The mirror image of computeAlphas: goes down from the last node, so that the beta of an arc's
// right node is final before it is read.
void XLattice::computeBetas(const Array<double>& scores) {
    Array<double> ways;
    for (int i = getNodeN() - 1; i >= 0; --i) {
        if (i == getNodeN() - 1) {
            nodes[i].beta = 0;
            continue;
        }
        sumWays<&XLatticeArc::rightX, &XLatticeNode::beta>(nodes[i], nodes[i].outArcs, *this,
                                                           scores, ways);
    }
}

// Needs only the forward pass, so it does not fill in betas or posteriors as computePosteriors
// does.
double XLattice::calcLikelihood(float scale) {
    Array<double> scores;
    computeTotalArcScore(scores, scale);
    clearAlphasAndBetas();
    computeAlphas(scores);
    return getLikelihood();
}

void XLattice::computePosteriors(float scale) {
    if (nodes.empty()) return;
    Array<double> scores;
    computeTotalArcScore(scores, scale);
    clearAlphasAndBetas();
    computeAlphas(scores);
    computeBetas(scores);
    // The beta of the first node covers all ways from start to end, so it is the cost that the
    // arcs are measured against.
    const double total = nodes[0].beta;
    for (int a = 0; a < getArcN(); ++a) {
        XLatticeArc& arc = arcs[a];
        arc.logpost = static_cast<float>(kUnreachableCost);
        if (arc.leftX == LatticeIndexNULL || arc.rightX == LatticeIndexNULL) continue;
        const double before = nodes[arc.leftX].alpha;
        const double behind = nodes[arc.rightX].beta;
        if (isUnreachable(before) || isUnreachable(behind)) continue;
        // The posterior is the share of all ways that pass through this arc. With a total of 10
        // and 12 through the arc, logpost is -2, a share of about 0.135. The maximum keeps
        // rounding from giving a logpost above 0, which posteriorOfNthArc would take for the mark
        // of an arc on no path.
        arc.logpost = static_cast<float>(total - std::max(behind + before + scores[a], total));
    }
    posteriorScale = scale;
}

// Narrows a range that holds the n-th value. Each time, a guessed value parts the range in two.
float XLattice::posteriorOfNthArc(int n, float tolerance, float floor) const {
    const int arcN = getArcN();
    // Ranks count from 0 at the highest posterior. A rank in the last part, as large as the
    // tolerance, gets the floor without a search: with 100 arcs and a tolerance of 0.1, rank 95
    // does.
    if (n < 0 || n >= arcN || static_cast<float>(n) > static_cast<float>(arcN) * (1 - tolerance)) {
        return floor;
    }
    const float logFloor = std::log(floor);
    Array<float> values;
    values.ensureCapacity(static_cast<std::size_t>(arcN));
    float sum = 0;
    float highest = static_cast<float>(-kUnreachableCost);
    float lowest = 0;
    for (const XLatticeArc& arc : arcs) {
        // An arc on no path has no posterior. Its mark for that would look like the highest one.
        const float logpost = arc.logpost > 0 ? static_cast<float>(-kUnreachableCost) : arc.logpost;
        values.pushBack(logpost);
        sum += logpost;
        if (logpost > highest) {
            highest = logpost;
        } else if (logpost < lowest) {
            lowest = logpost;
        }
    }
    const auto result = [&](int i) {
        return static_cast<float>(
            std::max(std::exp(static_cast<double>(values[i])), static_cast<double>(floor)));
    };
    const auto mean = [&](int from, int to) {
        float total = 0;
        for (int i = from; i <= to; ++i) total += values[i];
        return total / static_cast<float>(to - from + 1);
    };
    const Ref<IWriter> log = Log::getInfo();
    float pivot = sum / static_cast<float>(arcN);
    int lo = 0;
    int hi = arcN - 1;
    while (true) {
        // Moves values that aren't below the pivot to the front, up to j.
        int i = lo;
        int j = hi;
        while (true) {
            while (j >= lo && values[j] < pivot) --j;
            while (i <= hi && !(values[i] < pivot)) ++i;
            // i and j can't stop on the same value, since it is either below the pivot or not.
            // After this, lo to j holds the values not below the pivot and j + 1 to hi those below
            // it.
            if (i > j) break;
            std::swap(values[i], values[j]);
        }
        if (j < lo) {
            if (n == lo) return result(n);
            log->write("  pivot > all values\n");
            pivot = mean(lo, hi);
            ++lo;
            continue;
        }
        // Happens when all values are equal, for example. The pivot can't part such a range, so
        // the range loses one place each round, which makes the loop end.
        if (j == hi) {
            if (n == hi) return result(hi);
            log->write("  pivot <= all values\n");
            pivot = mean(lo, hi);
            --hi;
            continue;
        }
        // Accepts a border whose rank is near enough to the wanted one. For n = 1000 and a
        // tolerance of 0.01, a border at j = 1005 will do.
        if (static_cast<float>(std::abs(j - n)) * (1 / static_cast<float>(n)) <= tolerance) {
            log->write("close enough\n");
            return result(j);
        }
        int distance;
        float partMean;
        if (j >= n) {
            partMean = mean(lo, j);
            hi = j;
            lowest = pivot;
            distance = j - n;
        } else {
            // The wanted value is among those below the pivot, so once the pivot is under the
            // floor, the result can only be the floor.
            if (pivot < logFloor) return floor;
            partMean = mean(j + 1, hi);
            lo = j + 1;
            highest = pivot;
            distance = hi - n;
        }
        // Guesses the next pivot from the place of n in the part that is left. With ten values, n
        // seven places from the low end, highest -1 and lowest -5, t is 0.7 and the straight line
        // gives -2.2. Halfway to a mean of -3, the pivot becomes -2.6.
        const float t = static_cast<float>(static_cast<double>(distance) / (hi - lo + 1));
        pivot = static_cast<float>((static_cast<double>(t * highest) +
                                    static_cast<double>((1 - t) * lowest) +
                                    static_cast<double>(partMean)) *
                                   0.5);
        // Stops when the values left lie close together, or when ten or fewer are left. The result
        // is then the value at the last border, which is an estimate for rank n.
        if ((lowest - highest) / pivot <= tolerance || hi - lo <= 9) return result(j);
    }
}

// Removes arcs with a posterior below the threshold, then those that no longer lie on a way from
// start to end, and returns how many went. Throws unless the threshold lies strictly between 0 and
// 1, which also turns down NaN.
int XLattice::prune(float threshold) {
    if (!(threshold > 0 && threshold < 1)) {
        QEL_THROW(IllegalArgumentException, "0 < threshold < 1");
    }
    if (nodes.empty()) return 0;
    checkInvariants();
    const auto arcN = static_cast<unsigned>(getArcN());
    Array<bool> removed(arcN, false);
    Array<bool> fromStart(arcN, false);
    Array<bool> toEnd(arcN, false);
    Array<bool> visited(static_cast<unsigned>(getNodeN()), false);
    int removedN = 0;
    const double logThreshold = std::log(static_cast<double>(threshold));
    const auto removeIf = [&](auto isUnwanted) {
        for (int a = 0; a < getArcN(); ++a) {
            if (removed[a] || !isUnwanted(a)) continue;
            removed[a] = true;
            ++removedN;
        }
    };
    // An arc on no path passes the threshold, as its mark is positive, and is left to the sweeps.
    // Arcs without a right node must go here, because the renumbering below uses rightX as an
    // index.
    removeIf([&](int a) {
        return logThreshold > static_cast<double>(arcs[a].logpost) ||
               arcs[a].rightX == LatticeIndexNULL;
    });
    leftToRightSweep(0, removed, fromStart, visited);
    // Both sweeps use the same array, so the marks of the first must be gone before the second
    // starts.
    std::fill(visited.begin(), visited.end(), false);
    rightToLeftSweep(getNodeN() - 1, removed, toEnd, visited);
    removeIf([&](int a) { return !fromStart[a] || !toEnd[a]; });

    Array<XLatticeNode> oldNodes;
    Array<XLatticeArc> oldArcs;
    // Sets the old graph aside, so that appendNode and addArc build the new one from nothing.
    oldNodes.swap(nodes);
    oldArcs.swap(arcs);
    Array<bool> survives(static_cast<unsigned>(oldNodes.size()), false);
    Array<int> newIndex(static_cast<unsigned>(oldNodes.size()), LatticeIndexNULL);
    // The start stays even if all arcs go, so the new graph has at least one node. The loop passes
    // survival on along the kept arcs, which works in one pass only if arcs lead to higher
    // numbers. If node 1 of four drops out, nodes 0, 2 and 3 become 0, 1 and 2.
    survives[0] = true;
    for (int i = 0; i < oldNodes.size(); ++i) {
        if (!survives[i]) continue;
        newIndex[i] = appendNode(oldNodes[i].frameX);
        for (int arcX : oldNodes[i].outArcs) {
            if (!removed[arcX]) survives[oldArcs[arcX].rightX] = true;
        }
    }
    arcs.ensureCapacity(static_cast<std::size_t>(oldArcs.size() - removedN));
    for (int a = 0; a < oldArcs.size(); ++a) {
        if (removed[a]) continue;
        // The copy takes its logpost along. Nodes are made anew from their frame alone, so old
        // alphas and betas are not carried over.
        XLatticeArc arc = oldArcs[a];
        arc.leftX = newIndex[arc.leftX];
        arc.rightX = newIndex[arc.rightX];
        arc.wordN = 1;
        if (arc.leftX != LatticeIndexNULL && arc.rightX != LatticeIndexNULL) addArc(arc);
    }
    // If the last frame has changed, the old end was lost. This is only reported, and the cut
    // graph stays in place.
    if (nodes.back().frameX != oldNodes.back().frameX) {
        Log::getErr()->write("!!! WARNING: Lattice is not connected anymore !!!\n");
    }
    checkInvariants();
    return removedN;
}

}  // namespace QEL
