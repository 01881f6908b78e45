#pragma once

#include "base/BitSet.h"
#include "base/IndexSet.h"
#include "lattice/XLattice.h"

namespace QEL {

/// The numbers by which two words are compared.
struct VocabAndDictIndex {
    unsigned int vocabX = VOCABINDEXNULL;
    int dictX = LatticeIndexNULL;
};

/// Tells which clusters of a graph come before which.
class PrecFunc {
public:
    virtual ~PrecFunc() = default;

    bool isSet(int i, int j) const { return rows[i].test(j); }

    int clusterN = 0;
    Array<BitSet> rows;  ///< Bit j of row i: i comes before j, or is j.
};

/// Arcs of a graph that stand for the same word at about the same time.
struct WordCluster {
    bool isEmpty() const { return headArcX == LatticeIndexNULL; }

    unsigned int vocabX = VOCABINDEXNULL;
    int dictX = LatticeIndexNULL;  ///< The dictionary entry of the most probable pronunciation.
    bool isFiller = false;
    bool isAutoPunct = false;
    int headArcX = LatticeIndexNULL;
    int tailArcX = LatticeIndexNULL;
    int minFromX = LatticeIndexNULL;
    int maxToX = LatticeIndexNULL;
    int maxFromX = LatticeIndexNULL;
    int minToX = LatticeIndexNULL;
    float post = 0;
    float score = 0;  ///< The lowest acoustic score for a frame.
    float cost = 0;
};

/// The first and the last frame of an arc.
struct ArcSpan {
    int fromX;
    int toX;
};

/// The clusters of a graph while a network is built from it.
class WordClusterSet {
public:
    explicit WordClusterSet(XLattice* graph);

    /// Makes a cluster of a single arc.
    int newSeedCluster(int arcX);
    void assignArcToCluster(int arcX, int clusterX);
    /// Moves all arcs to the cluster with the lower number. The other one is empty then.
    void mergeClusters(int a, int b);
    /// Removes empty clusters.
    void squeeze();
    /// Whether an arc of one cluster can follow an arc of the other.
    bool clustersContainSuccessors(int a, int b) const;
    void registerArcs(const WordCluster& cluster, IndexSet<int, int>& arcXs,
                      IndexSet<int, int>& rightNodes) const;
    void computePrecFunc(PrecFunc& order) const;
    /// Finds for each cluster those that can follow it directly. Arcs that are in no cluster may
    /// lie between.
    Array<Array<int>> findSuccessors() const;
    void checkInvariants() const {}

    template <class F>
    void forEachArc(const WordCluster& cluster, F f) const {
        for (int a = cluster.headArcX; a != LatticeIndexNULL; a = arc2nextArcX[a]) f(a);
    }

    Ref<XLattice> lattice;
    Ref<Dict> dict;
    int arcN;
    Array<WordCluster> clusters;
    Array<int> arc2clusterX;  ///< -1 for an arc in no cluster.
    Array<int> arc2nextArcX;
    Array<ArcSpan> spans;  ///< The frames of each arc.
};

}  // namespace QEL
