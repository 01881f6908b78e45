#pragma once

#include <cstdint>

#include "base/Array.h"
#include "base/IndexSet.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "fsm/Fsm.h"
#include "inducer/Dict.h"
#include "lattice/Hypo.h"
#include "lattice/Lattice.h"

namespace QEL {

class IWriter;
class XLattice;
class XLatticeNodeIterator;

/// The cost of what can't be reached or wasn't computed yet, in natural units.
inline constexpr double kUnreachableCost = 4194304.0;

/// A boundary between words in time.
struct XLatticeNode {
    int frameX = 0;                   ///< The first frame of the words that leave the node.
    double alpha = kUnreachableCost;  ///< The cost of all ways from the start to here.
    double beta = kUnreachableCost;   ///< The cost of all ways from here to the end.
    Array<int> inArcs;
    Array<int> outArcs;
};

/// What a path pays for each word of a kind.
struct XLatticePenalties {
    float lmPenalty = 0;
    float fillerPenalty = 0;
    float autoPunctPenalty = 0;
};

/// A word between two nodes. Scores and costs are in natural units, lower is better.
struct XLatticeArc {
    /// The dictionary entry. None for an arc that only ends the utterance.
    int dictX = LatticeIndexNULL;
    float score = 0;  ///< The acoustic cost.
    /// The cost of the language model or grammar, without weight and penalty.
    float cost = 0;
    float logpost = static_cast<float>(kUnreachableCost);  ///< Natural logarithm of the posterior.
    int leftX = LatticeIndexNULL;
    int rightX = LatticeIndexNULL;
    std::int8_t wordN = 1;
    bool isFiller = false;
    bool isAutoPunct = false;

    bool hasWord() const { return dictX != LatticeIndexNULL; }
    int getFromX(const XLattice& graph) const;
    /// The last frame of the word. None for an arc that leads to no node.
    int getToX(const XLattice& graph) const;
    float getPenalty(const XLatticePenalties& penalties) const {
        if (isFiller && wordN != 0) return penalties.fillerPenalty;
        return isAutoPunct ? penalties.autoPunctPenalty : penalties.lmPenalty;
    }
};

/// The words that may have been said as a graph in time: node 0 is the start, the last node the
/// end, and arcs lead from lower to higher nodes. After `computePosteriors` each arc knows how
/// probable its word is there.
///
///     const Ref<XLattice> graph(new XLattice(lattice, 1, lmWeight, 0, fillerCost, 0, true));
///     graph->computePosteriors(scale);
///     graph->prune(1e-5f);
class XLattice : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/XLattice", RefObject)

public:
    XLattice(Lattice* lattice, float dictWeight, float lmWeight, float lmPenalty,
             float fillerPenalty, float autoPunctPenalty, bool includeExitCosts);
    /// Makes a graph with the words of a hypothesis as its only path.
    XLattice(Hypo* hypo, Dict* dict, float dictWeight, float lmWeight, float lmPenalty,
             float fillerPenalty, float autoPunctPenalty);
    /// Makes a graph of all paths of a lattice that a machine accepts, with the costs of the
    /// machine. `stateLimit` is how many states are kept for each node of the lattice, 0 for all.
    XLattice(Lattice* lattice, Fsm* fsm, float dictWeight, float lmWeight, float lmPenalty,
             float fillerPenalty, float autoPunctPenalty, float beam, int stateLimit,
             bool includeExitCosts, unsigned long long startState);
    /// Takes over the settings of another graph, with `copyGraph` also its nodes and arcs.
    XLattice(XLattice* other, bool copyGraph);
    static Ref<XLattice> readAndConstruct(ObjectInputStream* in, Dict* dict);
    static void registerClassForDeserialization() { registerReader<XLattice>(); }
    void write(ObjectOutputStream* out) const;
    void read(ObjectInputStream* in);
    String toString() const override;

    void build(Lattice* lattice, float dictWeight, float lmWeight, float lmPenalty,
               float fillerPenalty, float autoPunctPenalty, bool includeExitCosts);
    void build(Hypo* hypo, float dictWeight, float lmWeight, float lmPenalty, float fillerPenalty,
               float autoPunctPenalty);
    void buildFull(Lattice* lattice, Fsm* fsm, float dictWeight, float lmWeight, float lmPenalty,
                   float fillerPenalty, float autoPunctPenalty, float beam, int stateLimit,
                   bool includeExitCosts, unsigned long long startState);

    int getNodeN() const { return nodes.size(); }
    int getArcN() const { return arcs.size(); }
    XLatticeNode& getNode(int i) { return nodes[checkedNode(i)]; }
    const XLatticeNode& getNode(int i) const { return nodes[checkedNode(i)]; }
    XLatticeArc& getArc(int i) { return arcs[checkedArc(i)]; }
    const XLatticeArc& getArc(int i) const { return arcs[checkedArc(i)]; }
    Ref<XLatticeNodeIterator> getNodeIterator(int i);
    int getStartFrameX() const { return nodes.empty() ? 0 : nodes[0].frameX; }
    int getFrameN() const { return nodes.empty() ? 0 : nodes.back().frameX; }
    /// The cost of all paths together. Valid after `calcLikelihood` or `computePosteriors`.
    double getLikelihood() const { return getNode(getNodeN() - 1).alpha; }
    XLatticePenalties getPenalties() const { return {lmPenalty, fillerPenalty, autoPunctPenalty}; }
    /// The text of the arc's word, or "(exit cost)".
    String getWord(const XLatticeArc& arc) const;

    /// Appends an arc and adds it to the lists of its nodes. Takes it by value, since it may be in
    /// this graph.
    int addArc(XLatticeArc arc);
    void clearAlphasAndBetas();
    void checkInvariants() const {}
    bool isConnected(int from, int to) const;
    bool isConnected() const { return isConnected(0, getNodeN() - 1); }
    /// Whether both arcs are the same, or arc B can follow arc A.
    bool isPrecedent(int arcA, int arcB) const;
    /// Marks the arcs that can be reached from a node. The last node is never entered.
    void leftToRightSweep(int node, Array<bool>& removed, Array<bool>& reached,
                          Array<bool>& visited) const;
    /// Marks the arcs that lead to a node. Node 0 is never entered.
    void rightToLeftSweep(int node, Array<bool>& removed, Array<bool>& reached,
                          Array<bool>& visited) const;
    void markAsFiller(const String& word);
    /// Finds the last unit before each arc and the first unit behind it, in the most probable words
    /// there.
    void findLeftRightCtxs(Array<unsigned short>& leftCtx, Array<unsigned short>& rightCtx) const;
    /// Numbers the nodes so that arcs lead upwards, in the order of frames.
    void sortNodes();

    void computeTotalArcScore(Array<double>& scores, float scale) const;
    void computeAlphas(const Array<double>& scores);
    void computeBetas(const Array<double>& scores);
    /// Computes the cost of all paths together, at this scale.
    double calcLikelihood(float scale);
    /// Computes `logpost` of all arcs. Costs are divided by the scale first.
    virtual void computePosteriors(float scale);
    /// Finds roughly the n-th largest posterior. At least returns `floor`.
    float posteriorOfNthArc(int n, float tolerance, float floor) const;
    /// Removes arcs whose posterior is below the threshold, and all that lies on no path then.
    /// Returns how many arcs were removed.
    int prune(float threshold);

    /// Appends the numbers of the arcs on the cheapest path.
    void bestPath(Array<int>* path, float lmWeight, float lmPenalty, float fillerPenalty,
                  float autoPunctPenalty) const;
    Ref<Hypo> bestHypo(float lmWeight, float lmPenalty, float fillerPenalty,
                       float autoPunctPenalty) const;
    /// Finds the path whose words are closest to a text. The weight and the penalties are only used
    /// for its costs.
    Ref<Hypo> bestMatch(const String& reference, float lmWeight, float lmPenalty,
                        float fillerPenalty, float autoPunctPenalty) const;
    /// Gives each word of a hypothesis the mean posterior that it has over its frames. Returns how
    /// many got more than 0.
    int setHypoConfidences(Hypo* hypo) const;
    void toGraphvizFormat(IWriter* writer, int firstFrame, int lastFrame) const;

    /// Adds the nodes and arcs of another graph of the same utterance.
    void merge(const Ref<XLattice>& other, bool useContexts);
    /// Adds an arc for each sequence of 2 to `maxWords` words.
    void addMultiWords(int maxWords);

    Array<XLatticeNode> nodes;
    Array<XLatticeArc> arcs;
    Ref<Dict> dict;
    float lmWeight = 1;
    float lmPenalty = 0;
    float fillerPenalty = 0;
    float autoPunctPenalty = 0;
    float posteriorScale = 1;  ///< The scale of the last `computePosteriors`.

private:
    explicit XLattice(Dict* dict) : dict(dict) {}

    int checkedNode(int i) const;
    int checkedArc(int i) const;
    /// Lists the nodes by frame, each behind those from which arcs lead to it. Leaves out nodes on
    /// a circle.
    Array<int> nodeOrder() const;
    void storePenalties(float lmWeight, const XLatticePenalties& penalties);
    int appendNode(int frameX);
    void readParts(ObjectInputStream* in, int version);
    /// Adds an arc to the hypothesis of a path. An arc without a word ends the hypothesis.
    void putInto(Hypo& hypo, const XLatticeArc& arc, float lmWeight,
                 const XLatticePenalties& penalties, ModelScore confidence) const;
};

}  // namespace QEL
