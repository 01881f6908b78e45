#include "lattice/WordClusterSet.h"

#include "lattice/ClusterOrder.h"

namespace QEL {

WordClusterSet::WordClusterSet(XLattice* graph)
    : lattice(graph),
      dict(graph->dict),
      arcN(graph->getArcN()),
      arc2clusterX(static_cast<unsigned>(arcN), -1),
      arc2nextArcX(static_cast<unsigned>(arcN), LatticeIndexNULL) {
    spans.ensureCapacity(static_cast<std::size_t>(arcN));
    for (const XLatticeArc& arc : graph->arcs) {
        spans.pushBack({arc.getFromX(*graph), arc.getToX(*graph)});
    }
}

int WordClusterSet::newSeedCluster(int arcX) {
    const XLatticeArc& arc = lattice->getArc(arcX);
    WordCluster cluster;
    cluster.vocabX = dict->getVocabIndex(arc.dictX);
    cluster.isFiller = arc.isFiller;
    cluster.isAutoPunct = arc.isAutoPunct;
    cluster.headArcX = cluster.tailArcX = arcX;
    cluster.minFromX = cluster.maxFromX = spans[arcX].fromX;
    cluster.minToX = cluster.maxToX = spans[arcX].toX;
    return arc2clusterX[arcX] = clusters.pushBack(cluster);
}

void WordClusterSet::assignArcToCluster(int arcX, int clusterX) {
    const auto [fromX, toX] = spans[arcX];
    WordCluster& cluster = clusters[clusterX];
    arc2nextArcX[arcX] = cluster.headArcX;
    cluster.headArcX = arcX;
    arc2clusterX[arcX] = clusterX;
    cluster.minFromX = std::min(cluster.minFromX, fromX);
    cluster.maxFromX = std::max(cluster.maxFromX, fromX);
    cluster.minToX = std::min(cluster.minToX, toX);
    cluster.maxToX = std::max(cluster.maxToX, toX);
}

void WordClusterSet::mergeClusters(int a, int b) {
    const int keptX = std::min(a, b);
    WordCluster& kept = clusters[keptX];
    WordCluster& other = clusters[std::max(a, b)];
    if (kept.post < other.post) kept.dictX = other.dictX;
    forEachArc(other, [&](int arcX) { arc2clusterX[arcX] = keptX; });
    arc2nextArcX[kept.tailArcX] = other.headArcX;
    kept.tailArcX = other.tailArcX;
    kept.minFromX = std::min(kept.minFromX, other.minFromX);
    kept.maxFromX = std::max(kept.maxFromX, other.maxFromX);
    kept.minToX = std::min(kept.minToX, other.minToX);
    kept.maxToX = std::max(kept.maxToX, other.maxToX);
    kept.post += other.post;
    other.headArcX = other.tailArcX = LatticeIndexNULL;
    other.minFromX = other.maxFromX = other.minToX = other.maxToX = LatticeIndexNULL;
    other.post = 0;
}

void WordClusterSet::squeeze() {
    int n = 0;
    for (int i = 0; i < clusters.size(); ++i) {
        if (clusters[i].isEmpty()) continue;
        if (i != n) {
            clusters[n] = clusters[i];
            forEachArc(clusters[n], [&](int arcX) { arc2clusterX[arcX] = n; });
        }
        ++n;
    }
    clusters.resize(n);
}

void WordClusterSet::registerArcs(const WordCluster& cluster, IndexSet<int, int>& arcXs,
                                  IndexSet<int, int>& rightNodes) const {
    forEachArc(cluster, [&](int arcX) {
        arcXs.put(arcX);
        rightNodes.put(lattice->arcs[arcX].rightX);
    });
}

bool WordClusterSet::clustersContainSuccessors(int a, int b) const {
    IndexSet<int, int> arcXs(16);
    IndexSet<int, int> open(16);
    registerArcs(clusters[a], arcXs, open);
    registerArcs(clusters[b], arcXs, open);
    const int end = std::max(clusters[a].maxToX, clusters[b].maxToX);
    for (int i = 0; i < open.getHighWater(); ++i) {
        const int nodeX = open.keyAt(i);
        if (nodeX == LatticeIndexNULL || lattice->nodes[nodeX].frameX >= end) continue;
        for (int arcX : lattice->nodes[nodeX].outArcs) {
            if (arcXs.contains(arcX)) return true;
            open.put(lattice->arcs[arcX].rightX);
        }
    }
    return false;
}

Array<Array<int>> WordClusterSet::findSuccessors() const {
    const int n = clusters.size();
    Array<Array<int>> successors(static_cast<unsigned>(n));
    // For each node, the cluster from which it was met last.
    Array<int> nodeMetBy(static_cast<unsigned>(lattice->getNodeN()), -1);
    Array<int> clusterMetBy(static_cast<unsigned>(n), -1);
    Array<int> open;
    for (int i = 0; i < n; ++i) {
        const auto visit = [&](int nodeX) {
            if (nodeX == LatticeIndexNULL || nodeMetBy[nodeX] == i) return;
            nodeMetBy[nodeX] = i;
            open.pushBack(nodeX);
        };
        forEachArc(clusters[i], [&](int arcX) { visit(lattice->arcs[arcX].rightX); });
        while (!open.empty()) {
            for (int arcX : lattice->nodes[open.takeBack()].outArcs) {
                const int next = arc2clusterX[arcX];
                if (next == -1) {
                    visit(lattice->arcs[arcX].rightX);
                } else if (clusterMetBy[next] != i) {
                    clusterMetBy[next] = i;
                    successors[i].pushBack(next);
                }
            }
        }
    }
    return successors;
}

void WordClusterSet::computePrecFunc(PrecFunc& order) const {
    order = detail::ClusterOrder(findSuccessors()).part(0, clusters.size());
}

}  // namespace QEL
