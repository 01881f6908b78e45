#pragma once

#include "base/Array.h"
#include "base/IndexSet.h"
#include "inducer/Dict.h"

namespace QEL {

class Fsm;
class Hypo;
class LatticeArcIterator;
class LatticeNodeIterator;

inline constexpr int LatticeIndexNULL = static_cast<int>(0x80000001);
/// Of stored graphs. Each frame takes memory, also one without nodes.
inline constexpr int kMaxLatticeFrameN = 1 << 24;

/// A boundary between words: a frame, and where the search stood there.
struct LatticeNode {
    int frame;
    unsigned long long state;
    unsigned short inst;   ///< The first unit behind the boundary that matters, or none.
    unsigned short final;  ///< The last one before it.
    int fanIn;
    int autoPunctTokenIndex;
    ModelScore cost;  ///< Of ending here, or `WORSTSCORE`.
    int firstArc;
    int next;  ///< Of the same frame, or of the free ones.
};

/// A word between two boundaries.
struct LatticeArc {
    int word;  ///< The dictionary entry.
    bool isFiller;
    ModelScore score;
    ModelScore cost;
    int to;
    bool isAutoPunct;
    int next;  ///< From the same node, or of the free ones.
};

/// Where a search for words stands: at a node, with this word the next one.
struct FindWordSequenceSearchState {
    int node = 0;
    int position = 0;

    bool operator==(const FindWordSequenceSearchState&) const = default;
    std::uint32_t hashCode() const {
        return static_cast<std::uint32_t>(node) ^ static_cast<std::uint32_t>(position) << 20;
    }
};

/// What else may have been said. Nodes and arcs keep their numbers; those of removed ones are used
/// again.
class Lattice : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/Lattice", RefObject)

public:
    explicit Lattice(Dict* dict) : dict(dict) {}
    static Ref<Lattice> readAndConstruct(ObjectInputStream* in, Dict* dict);
    static void registerClassForDeserialization() { registerReader<Lattice>(); }
    void write(ObjectOutputStream* out) const;
    void read(ObjectInputStream* in);
    String toString() const override;

    /// The node, which is made when it is new.
    int putNode(int frame, unsigned long long state, unsigned short inst, unsigned short final,
                int autoPunctTokenIndex);
    /// Of equal arcs the one with the best score stays.
    int putArc(int from, int word, bool isFiller, ModelScore score, ModelScore cost, int to,
               bool isAutoPunct);
    /// Removes a node that no arc leads to, and all that can then not be reached any more.
    bool removeNode(int node);

    /// Adds the nodes and arcs of another lattice. False when that has another number of frames.
    bool merge(Lattice* other);
    /// Joins the nodes that only the unit before them tells apart.
    void mergeCrossWordContexts();
    /// Joins the nodes that only the state tells apart.
    void mergeFsmStates();
    /// Gives nodes the states of another machine, and arcs its costs.
    void changeFsmStates(Fsm* fsm, ModelScore dictWeight, ModelScore lmWeight, ModelScore lmPenalty,
                         ModelScore fillerPenalty);

    /// The cheapest sentence that the machine accepts, by the machine's costs; empty without any.
    /// `startState` may be `FSMSTATENULL` for the machine's own.
    Ref<Hypo> bestPath(Fsm* fsm, ModelScore dictWeight, ModelScore lmWeight, ModelScore lmPenalty,
                       ModelScore fillerPenalty, ModelScore autoPunctPenalty,
                       unsigned long long startState) const;
    /// Whether the words follow each other somewhere, with nothing but noises between.
    bool findWordSequence(const Array<String>& words) const;
    /// The same for the words from a position on, behind a node. `failed` is where that led
    /// nowhere.
    bool findNext(const Array<unsigned int>& words, int node, int position,
                  IndexSet<int, FindWordSequenceSearchState>& failed) const;
    /// Does nothing.
    void bestMatch(const Array<String>&) const {}

    int getNode(int frame, unsigned long long state, unsigned short inst, unsigned short final,
                int autoPunctTokenIndex) const;
    int getFrameN() const { return firstNodeOfFrame_.size(); }
    /// Counts removed nodes, too.
    int getNodeN() const { return nodes_.size(); }
    /// From there `next` leads to the others of the frame.
    int getFirstNode(int frame) const {
        return frame < getFrameN() ? firstNodeOfFrame_[frame] : LatticeIndexNULL;
    }
    int getStartFrameX() const;
    Ref<LatticeNodeIterator> nodesAt(int frame) const;
    /// All nodes of the same frame.
    Ref<LatticeNodeIterator> nodes(int node) const;
    Ref<LatticeArcIterator> arcs(int node) const;
    const LatticeNode& nodeAt(int i) const { return nodes_[i]; }
    LatticeNode& nodeAt(int i) { return nodes_[i]; }
    const LatticeArc& arcAt(int i) const { return arcs_[i]; }
    LatticeArc& arcAt(int i) { return arcs_[i]; }

    Ref<Dict> dict;

private:
    static constexpr int kVersion = 1;

    /// Calls f(node) in the order of frames and chains.
    template <class F>
    void forEachNode(F f) const {
        for (int i : firstNodeOfFrame_) {
            for (; i != LatticeIndexNULL; i = nodes_[i].next) f(i);
        }
    }
    template <class F>
    void forEachArc(int node, F f) const {
        for (int a = nodes_[node].firstArc; a != LatticeIndexNULL; a = arcs_[a].next) f(arcs_[a]);
    }
    template <class F>
    void rebuild(F drop);
    /// Whether arcs that take no time lead from one node to the other.
    bool leadsAtOnce(int from, int to) const;
    /// Adds an arc of another lattice, whose nodes have other numbers here. By value, since that
    /// may be this one.
    void copyArc(LatticeArc arc, int from, const Array<int>& newIndex);
    bool hasCircle() const;
    bool isLive(int node) const;
    void unlink(int node);

    int freeNode_ = LatticeIndexNULL;
    int freeArc_ = LatticeIndexNULL;
    Array<LatticeNode> nodes_;
    Array<int> firstNodeOfFrame_;
    Array<LatticeArc> arcs_;
};

}  // namespace QEL
