/*
 * Builds a tree over Gaussian leaves, either bottom-up, by merging the two nearest clusters until
 * one is left, or top-down, by dividing the leaves with k-means at each level. Both ways compare
 * clusters with `klDist` on statistics in the shared `accuPool_`, and both add Gaussians of their
 * own to that pool. The overloads that take names look up the leaves and return the name of the
 * new top node, while those without names cluster all leaves and also make the result the root.
 * `clusterBU` and `clusterTopDown` first drop leaves that have almost no mass.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "base/Log.h"
#include "base/Random.h"
#include "connect/HnnTree.h"

namespace QEL {

namespace {

// A leaf must have more mass than this to be clustered; a mass of exactly this value is dropped.
constexpr double kSmallestMass = 1e-06;
// Starting limit for every search of a nearest cluster, so only distances up to this value can
// win.
constexpr double kFarthest = 1e20;

void info(const String& text) { *Log::getInfo() << text; }

String shareText(const String& name, double share) {
    return name + " (" + String::valueOf(static_cast<float>(share)) + ")";
}

void copyStatistics(GaussAccuPoolDiag* pool, int from, int to) {
    const int dimN = static_cast<int>(pool->dimN);
    pool->accuMass[to] = pool->accuMass[from];
    std::copy_n(pool->accuMean[from], dimN, pool->accuMean[to]);
    std::copy_n(pool->accuVar[from], dimN, pool->accuVar[to]);
}

void clearStatistics(GaussAccuPoolDiag* pool, int g) {
    const int dimN = static_cast<int>(pool->dimN);
    pool->accuMass[g] = 0.0;
    std::fill_n(pool->accuMean[g], dimN, 0.0);
    std::fill_n(pool->accuVar[g], dimN, 0.0);
}

}  // namespace

void HnnTree::checkPool() const {
    if (!accuPool_) QEL_THROW(NoSuchElementException, "No GaussAccuPool available");
}

HnnLeaf* HnnTree::leafAt(int x) const { return checkedCast<HnnLeaf>(getItem(x)); }

// Returns `otherwise` when the leaf's index lies outside the pool: with a pool of 8, both -1 and 8
// give `otherwise`. The pool must exist, as it is not checked here.
int HnnTree::gaussOf(int leaf, int otherwise) const {
    const int g = leafAt(leaf)->gaussX;
    return g >= 0 && g < accuPool_->size ? g : otherwise;
}

double HnnTree::massOf(int leaf) const {
    const int g = gaussOf(leaf, INDEXNULL);
    return g == INDEXNULL ? 0.0 : accuPool_->accuMass[g];
}

Array<int> HnnTree::leavesOf(const Array<String>& names) const {
    checkPool();
    Array<int> leaves;
    for (const String& name : names) {
        const int x = map_.getIndex(name);
        if (x == INDEXNULL) {
            QEL_THROW(NoSuchElementException, "Can not find leaf node " + name);
        }
        // Called only for its cast, which insists that the named item is a leaf and not an inner
        // node.
        leafAt(x);
        leaves.pushBack(x);
    }
    return leaves;
}

Array<int> HnnTree::allLeaves() const {
    Array<int> leaves;
    map_.forEach([&](int i) {
        if (dynamicCast<HnnLeaf>(map_.valueAt(i))) leaves.pushBack(i);
    });
    return leaves;
}

// Rejects duplicates, because a leaf given twice would count its mass twice and end up below two
// parents.
void HnnTree::checkLeaves(const Array<int>& leaves) const {
    checkPool();
    std::vector<bool> isSeen(static_cast<std::size_t>(map_.values().size()));
    for (const int x : leaves) {
        const HnnLeaf* leaf = leafAt(x);
        if (isSeen[x]) {
            QEL_THROW(IllegalArgumentException, "The leaf " + leaf->name + " is given twice");
        }
        isSeen[x] = true;
    }
}

// Bottom-up: the two nearest clusters become one, until one is left.

IndexPriorityQueue<int, int, float> HnnTree::buildDPQ(const Array<int>& gaussA, int i, int k,
                                                      double penalty, double minMass) const {
    // Collects up to `k` nearest neighbours of cluster `i` as a queue of positions in `gaussA`,
    // with the negated distance as priority so that the nearest is on top.
    checkPool();
    if (i < 0 || i >= gaussA.size() || gaussA[i] == INDEXNULL) {
        QEL_THROW(IllegalArgumentException, "Illegal index into gaussA array");
    }
    IndexPriorityQueue<int, int, float> nearest;
    nearest.ensureCapacity(std::max(k, 0) + 1);
    const int g = gaussA[i];
    double limit = kFarthest;
    for (int j = 0; j < gaussA.size(); ++j) {
        // Only Gaussians with a lower index are compared, so a pair is kept by just one of its two
        // clusters, the one with the higher index. This also skips `i` itself.
        if (gaussA[j] == INDEXNULL || gaussA[j] >= g) continue;
        const double distance = accuPool_->klDist(g, gaussA[j], penalty, limit, minMass);
        // Written as a negation so that a NaN distance is rejected too.
        if (!(distance <= limit)) continue;
        nearest.push(j, -static_cast<float>(distance));
        if (nearest.size() <= k) continue;
        // The queue now holds one entry too many. The heap only knows its nearest entry, so the
        // farthest is found by a scan; of equal distances the lower slot goes.
        int farthest = nearest.topSlot();
        for (const int slot : nearest.heap()) {
            const float priority = nearest.priorityAt(slot);
            const float lowest = nearest.priorityAt(farthest);
            if (priority < lowest || (priority == lowest && slot < farthest)) farthest = slot;
        }
        // The dropped distance becomes the new limit. With k = 2 and distances 2, 5, 3, the third
        // push drops 5 and sets the limit to 5; a later 4 is still let in, is dropped at once and
        // lowers the limit to 4.
        limit = -static_cast<double>(nearest.priorityAt(farthest));
        // `pop` removes only the top, so the farthest entry is first raised above all others.
        nearest.setPriority(farthest, std::numeric_limits<float>::infinity());
        nearest.pop();
    }
    return nearest;
}

int HnnTree::clusterBU(const Array<int>& leaves, double penalty, double minMass,
                       const String& prefix) {
    // The negated comparison also refuses NaN.
    if (!(penalty >= 0)) QEL_THROW(IllegalArgumentException, "Penalty value must be >= 0");
    for (const int x : leaves) {
        // Bounds the item number of each leaf: 65535 passes, 65536 and negative numbers throw.
        if (x < 0 || x > 65535) {
            QEL_THROW(IllegalArgumentException, "Can not clusterBU more than 65535 leaf nodes");
        }
    }
    checkLeaves(leaves);
    const int n = leaves.size();
    // Each queue keeps about the square root of the leaf count, rounded down: 10 leaves give 3
    // neighbours. A queue that runs dry is rebuilt later.
    const int k = static_cast<int>(std::sqrt(static_cast<double>(n)));
    childBits_ = std::max(childBits_, 1);
    // Makes room up front for the merged Gaussians, of which there are at most n - 1. With size
    // 100, n = 10 and capacity 104, 6 more are requested.
    if (const int missing = accuPool_->size + n - accuPool_->capacity; missing > 0) {
        accuPool_->incrCapacity(missing);
    }

    // The number of each cluster's item: the given leaves come first, then the new nodes.
    // `INDEXNULL` where a cluster has become part of another one.
    Array<int> items;
    // Runs parallel to `items` and `queues`: one position stands for the same cluster in all
    // three, so they must grow together and positions are not reused.
    Array<int> gaussA;
    std::vector<IndexPriorityQueue<int, int, float>> queues;
    queues.reserve(2 * static_cast<std::size_t>(n));
    int clusterN = 0;
    for (const int x : leaves) {
        const HnnLeaf* leaf = leafAt(x);
        // A discarded leaf keeps its position but is marked `INDEXNULL`, so it gets no queue and
        // is offered to no other cluster.
        const bool hasMass = massOf(x) > kSmallestMass;
        clusterN += hasMass;
        items.pushBack(hasMass ? x : INDEXNULL);
        gaussA.pushBack(hasMass ? leaf->gaussX : INDEXNULL);
        if (!hasMass) {
            info("Discarding " + leaf->name + " (gaussX=" + String::valueOf(leaf->gaussX) +
                 ") due to zero mass\n");
        }
    }
    info("Precomputing truncated distance heaps...\n");
    for (int p = 0; p < n; ++p) {
        queues.emplace_back();
        if (items[p] != INDEXNULL) queues[p] = buildDPQ(gaussA, p, k, penalty, minMass);
    }
    info("Done with heaps, starting to cluster " + String::valueOf(clusterN) + " nodes...\n");

    Random random;
    double minShare = 1.0;
    int top = INDEXNULL;
    int counter = 1;
    // Each round turns two clusters into one, so `clusterN` clusters need `clusterN` - 1 rounds.
    for (int joinedN = 1; joinedN < clusterN; ++joinedN) {
        float best = static_cast<float>(-kFarthest);
        int bestP = INDEXNULL;
        for (int p = 0; p < items.size(); ++p) {
            auto& queue = queues[p];
            if (items[p] == INDEXNULL || queue.empty()) continue;
            // Merged clusters are not removed from other queues at once; they are skipped here
            // when they reach the top. If that empties the queue, it is rebuilt from the clusters
            // still alive. When the rebuilt queue is empty too, this cluster has no partner with a
            // lower Gaussian index left.
            while (!queue.empty() && items[queue.top()] == INDEXNULL) {
                queue.pop();
                if (queue.empty()) queue = buildDPQ(gaussA, p, k, penalty, minMass);
            }
            if (!queue.empty() && queue.topPriority() > best) {
                best = queue.topPriority();
                bestP = p;
            }
        }
        if (bestP == INDEXNULL) QEL_THROW(IllegalStateException, "Priority queue is empty");
        int first = bestP;
        int second = queues[bestP].top();
        queues[bestP].pop();
        // `bestP` has the higher Gaussian index of the two, so without this toss it would come
        // first in every node.
        if (random.uniform(-1.0, 1.0) > 0) std::swap(first, second);

        // Masses and names must be read before the two positions are cleared below. Masses of 3
        // and 1 give shares of 0.75 and 0.25.
        const double mass1 = accuPool_->accuMass[gaussA[first]];
        const double mass2 = accuPool_->accuMass[gaussA[second]];
        const double share1 = mass1 / (mass1 + mass2);
        const double share2 = mass2 / (mass1 + mass2);
        minShare = std::min({minShare, share1, share2});
        top = makeNode({items[first], items[second]}, counter, prefix,
                       "  <--  [ " + shareText(nameOf(items[first]), share1) + " , " +
                           shareText(nameOf(items[second]), share2) + " ]  " +
                           String::valueOf(-best));
        Log::getInfo()->flush();
        items.pushBack(top);
        gaussA.pushBack(accuPool_->addFrom(gaussA[first], gaussA[second]));
        // Clearing comes after `addFrom`, which needs both Gaussians, and before `buildDPQ`, which
        // would otherwise offer the merged clusters as neighbours of their own parent.
        for (const int merged : {first, second}) items[merged] = gaussA[merged] = INDEXNULL;
        // Pairs with the older clusters are found only through this queue, so the new Gaussian
        // must have a higher index than theirs.
        queues.push_back(buildDPQ(gaussA, items.size() - 1, k, penalty, minMass));
    }
    info("Min prior = " + String::valueOf(minShare) + "\n");
    update(top);
    return top;
}

String HnnTree::clusterBU(double penalty, double minMass, const String& prefix) {
    checkPool();
    setRootX(clusterBU(allLeaves(), penalty, minMass, prefix));
    return nameOf(rootX_);
}

String HnnTree::clusterBU(const Array<String>& names, double penalty, double minMass,
                          const String& prefix) {
    return nameOf(clusterBU(leavesOf(names), penalty, minMass, prefix));
}

// Top-down: k-means divides the leaves, then each cluster in the same way.

int HnnTree::clusterTD(const Array<int>& leaves, int meanX, int arity, int& counter, double penalty,
                       double minMass, double& minPrior, const String& prefix) {
    if (arity < 2) QEL_THROW(IllegalArgumentException, "Arity value must be >= 2");
    if (!(penalty >= 0)) QEL_THROW(IllegalArgumentException, "Penalty value must be >= 0");
    if (clusterIterN < 1) QEL_THROW(IllegalArgumentException, "clusterIterN must be >= 1");
    checkLeaves(leaves);
    // `meanX` starts a block of 2 * arity Gaussians: the current means, then the accumulators for
    // the next means. The sum is taken in 64 bits so that a huge arity can not wrap, and is tested
    // before `add` below enlarges the pool.
    if (meanX < 0 || meanX + 2LL * arity > accuPool_->size) {
        QEL_THROW(IllegalArgumentException, "No room for the means of clusters");
    }
    const bool haveAll = std::none_of(leaves.begin(), leaves.end(),
                                      [&](int leaf) { return gaussOf(leaf, INDEXNULL) < 0; });
    // One extra Gaussian stands in for all leaves whose index lies outside the pool.
    // `clusterTopDown` has dropped such leaves already, so no Gaussian is added on that path.
    const int emptyX = haveAll ? INDEXNULL : accuPool_->add();
    return clusterTD_(leaves, {meanX, emptyX, arity, penalty, minMass, prefix}, counter, minPrior);
}

int HnnTree::clusterTD_(const Array<int>& leaves, const TopDown& how, int& counter,
                        double& minPrior) {
    // A cluster of one leaf is that leaf; no node is made for it.
    if (leaves.size() == 1) return leaves[0];
    Array<int> members;
    Array<double> masses;
    double total = 0.0;
    if (leaves.size() <= how.arity) {
        for (const int leaf : leaves) {
            members.pushBack(leaf);
            masses.pushBack(massOf(leaf));
        }
    } else {
        // The clusters come back as lists of leaves, so the recursion can reuse the same block of
        // means at each level. Each cluster is smaller than `leaves`, which ends the recursion.
        // With arity 3, 7 leaves may split into 4, 2 and 1: the 4 are divided again, the 2 get a
        // node and the 1 stays a leaf.
        for (const Array<int>& cluster : divide(leaves, how, total)) {
            members.pushBack(clusterTD_(cluster, how, counter, minPrior));
            double mass = 0.0;
            // Summed from the leaves, since the recursion may have overwritten the accumulators.
            for (const int leaf : cluster) mass += massOf(leaf);
            masses.pushBack(mass);
        }
    }
    double sum = 0.0;
    for (const double mass : masses) sum += mass;
    String text(" <-- [ ");
    for (int k = 0; k < members.size(); ++k) {
        const double share = masses[k] * (1.0 / sum);
        if (share < minPrior) minPrior = share;
        text = text + (k > 0 ? " , " : "") + shareText(nameOf(members[k]), share);
    }
    return makeNode(members, counter, how.prefix, text + " ] " + String::valueOf(total));
}

std::vector<Array<int>> HnnTree::divide(const Array<int>& leaves, const TopDown& how,
                                        double& total) {
    const int n = leaves.size();
    const int arity = how.arity;
    GaussAccuPoolDiag* pool = accuPool_.get();
    Random random;
    std::vector<Array<int>> clusters(static_cast<std::size_t>(arity));

    const auto drawMeans = [&] {
        Array<int> seeds;
        // Ends only if there are at least `arity` different leaves; the caller divides only when
        // there are more than that.
        while (seeds.size() < arity) {
            // The small margin keeps the rounded-down index below n.
            const int leaf = leaves[static_cast<int>(random.uniform(0.0, n - 1e-05))];
            if (!pushBackUnique(seeds, leaf)) continue;
            copyStatistics(pool, gaussOf(leaf, how.emptyX), how.meanX + seeds.size() - 1);
        }
    };
    // Gives each leaf to the nearest cluster. False when a cluster stays empty.
    const auto assign = [&] {
        // The accumulators start from zero on each pass, while the means stay fixed until all
        // leaves are assigned.
        for (int c = 0; c < arity; ++c) {
            clusters[c].resize(0);
            clearStatistics(pool, how.meanX + arity + c);
        }
        total = 0.0;
        for (const int leaf : leaves) {
            const int g = gaussOf(leaf, how.emptyX);
            double best = kFarthest;
            int chosen = 0;
            for (int c = 0; c < arity; ++c) {
                const double distance =
                    pool->klDist(g, how.meanX + c, how.penalty, best, how.minMass);
                // On a tie the lower cluster wins. If no distance is below `kFarthest`, the leaf
                // goes to cluster 0.
                if (distance < best) {
                    best = distance;
                    chosen = c;
                }
            }
            clusters[chosen].pushBack(leaf);
            pool->accuFrom(pool, g, how.meanX + arity + chosen);
            total += best;
        }
        for (int c = 0; c < arity; ++c) {
            copyStatistics(pool, how.meanX + arity + c, how.meanX + c);
        }
        return std::none_of(clusters.begin(), clusters.end(),
                            [](const Array<int>& cluster) { return cluster.size() == 0; });
    };

    constexpr int kRestartLimit = 50;
    for (int restartN = 0; restartN <= kRestartLimit + 1; ++restartN) {
        // An attempt counts only if `clusterIterN` passes in a row leave no cluster empty;
        // otherwise new seeds are drawn. After 51 failed attempts, a last one needs just a single
        // pass.
        int passN = clusterIterN;
        drawMeans();
        if (restartN > kRestartLimit) {
            info("WARNING: Failed to find reasonable clusters... choosing random cluster means\n");
            passN = 1;
        }
        while (passN > 0 && assign()) --passN;
        if (passN == 0) return clusters;
    }
    // Leaves that are all alike have no clusters.
    for (int c = 0; c < arity; ++c) {
        clusters[c].resize(0);
        // Cuts the list into nearly equal runs: 7 leaves and arity 3 give borders 0, 2, 4, 7. As n
        // exceeds `arity`, no run is empty, which the recursion relies on.
        const auto border = [&](int at) { return static_cast<int>(1LL * n * at / arity); };
        for (int i = border(c); i < border(c + 1); ++i) clusters[c].pushBack(leaves[i]);
    }
    return clusters;
}

int HnnTree::clusterTopDown(const Array<int>& given, int arity, double penalty, double minMass,
                            const String& prefix) {
    checkPool();
    if (arity < 2) QEL_THROW(IllegalArgumentException, "Arity value must be >= 2");
    checkLeaves(given);
    Array<int> leaves;
    for (const int leaf : given) {
        if (massOf(leaf) > kSmallestMass) {
            leaves.pushBack(leaf);
        } else {
            info("Discarding " + nameOf(leaf) + " due to small mass\n");
        }
    }
    // Reserves the means and accumulators once for the whole tree. `arity` has to be tested before
    // it is used as a size here.
    const int meanX = accuPool_->add(2 * arity);
    int counter = 0;
    double minPrior = 1.0;
    raiseChildBits(arity);
    const int top = clusterTD(leaves, meanX, arity, counter, penalty, minMass, minPrior, prefix);
    info("Min prior = " + String::valueOf(minPrior) + "\n");
    return top;
}

String HnnTree::clusterTD(int arity, double penalty, double minMass, const String& prefix) {
    setRootX(clusterTopDown(allLeaves(), arity, penalty, minMass, prefix));
    return nameOf(rootX_);
}

String HnnTree::clusterTD(const Array<String>& names, int arity, double penalty, double minMass,
                          const String& prefix) {
    return nameOf(clusterTopDown(leavesOf(names), arity, penalty, minMass, prefix));
}

}  // namespace QEL
