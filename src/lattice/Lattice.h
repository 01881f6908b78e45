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
/// The most frames that a stored graph may have. Each takes memory, even without nodes.
inline constexpr int kMaxLatticeFrameN = 1 << 24;

/// A boundary between words: a frame, and where the search stood there.
struct LatticeNode {
    int frame;
    unsigned long long state;
    /// The first unit behind the boundary, if it matters for the words before; else none.
    unsigned short inst;
    unsigned short final;  ///< The last unit before the boundary.
    int fanIn;
    int autoPunctTokenIndex;
    ModelScore cost;  ///< The cost of ending here; `WORSTSCORE` where that can't be.
    int firstArc;
    int next;  ///< The next node of the same frame, or the next unused one.
};

/// A word between two boundaries.
struct LatticeArc {
    int word;  ///< The dictionary entry.
    bool isFiller;
    ModelScore score;
    ModelScore cost;
    int to;
    bool isAutoPunct;
    int next;  ///< The next arc from the same node, or the next unused one.
};

/// Where a search for words stands: at a node, looking for the word at this position.
struct FindWordSequenceSearchState {
    int node = 0;
    int position = 0;

    bool operator==(const FindWordSequenceSearchState&) const = default;
    std::uint32_t hashCode() const {
        return static_cast<std::uint32_t>(node) ^ static_cast<std::uint32_t>(position) << 20;
    }
};

/// All that may have been said, as a graph of words. Nodes and arcs keep their numbers. The numbers
/// of removed ones are used again.
class Lattice : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/Lattice", RefObject)

public:
    explicit Lattice(Dict* dict) : dict(dict) {}
    static Ref<Lattice> readAndConstruct(ObjectInputStream* in, Dict* dict);
    static void registerClassForDeserialization() { registerReader<Lattice>(); }
    void write(ObjectOutputStream* out) const;
    void read(ObjectInputStream* in);
    String toString() const override;

    /// Returns the node with these marks, which is made when it is new.
    int putNode(int frame, unsigned long long state, unsigned short inst, unsigned short final,
                int autoPunctTokenIndex);
    /// Adds an arc. If there is an equal one, keeps that with the better score.
    int putArc(int from, int word, bool isFiller, ModelScore score, ModelScore cost, int to,
               bool isAutoPunct);
    /// Removes a node to which no arc leads, and all that can't be reached without it.
    bool removeNode(int node);

    /// Adds the nodes and arcs of another lattice. False when that has another number of frames.
    bool merge(Lattice* other);
    /// Joins nodes that differ only in the unit before them.
    void mergeCrossWordContexts();
    /// Joins nodes that differ only in their state.
    void mergeFsmStates();
    /// Replaces the states of nodes by those of another machine, and the costs of arcs by its
    /// costs.
    void changeFsmStates(Fsm* fsm, ModelScore dictWeight, ModelScore lmWeight, ModelScore lmPenalty,
                         ModelScore fillerPenalty);

    /// Finds the sentence that costs least with the costs of a machine. Empty when the machine
    /// accepts none. `startState` may be `FSMSTATENULL`, which means the machine's own start.
    Ref<Hypo> bestPath(Fsm* fsm, ModelScore dictWeight, ModelScore lmWeight, ModelScore lmPenalty,
                       ModelScore fillerPenalty, ModelScore autoPunctPenalty,
                       unsigned long long startState) const;
    /// Whether these words follow each other somewhere, with nothing but noises in between.
    bool findWordSequence(const Array<String>& words) const;
    /// Looks for the words from `position` on, behind a node. `failed` collects the nodes and
    /// positions from which that is impossible.
    bool findNext(const Array<unsigned int>& words, int node, int position,
                  IndexSet<int, FindWordSequenceSearchState>& failed) const;
    /// Does nothing.
    void bestMatch(const Array<String>&) const {}

    int getNode(int frame, unsigned long long state, unsigned short inst, unsigned short final,
                int autoPunctTokenIndex) const;
    int getFrameN() const { return firstNodeOfFrame_.size(); }
    /// The number of nodes, with removed ones.
    int getNodeN() const { return nodes_.size(); }
    /// The first node of a frame. `next` leads to the others.
    int getFirstNode(int frame) const {
        return frame < getFrameN() ? firstNodeOfFrame_[frame] : LatticeIndexNULL;
    }
    int getStartFrameX() const;
    Ref<LatticeNodeIterator> nodesAt(int frame) const;
    /// Walks all nodes of this node's frame.
    Ref<LatticeNodeIterator> nodes(int node) const;
    Ref<LatticeArcIterator> arcs(int node) const;
    const LatticeNode& nodeAt(int i) const { return nodes_[i]; }
    LatticeNode& nodeAt(int i) { return nodes_[i]; }
    const LatticeArc& arcAt(int i) const { return arcs_[i]; }
    LatticeArc& arcAt(int i) { return arcs_[i]; }

    Ref<Dict> dict;

private:
    static constexpr int kVersion = 1;

    /// Calls f(node) for all nodes, frame by frame.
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
    /// Whether one node leads to the other by arcs that take no time.
    bool leadsAtOnce(int from, int to) const;
    /// Copies an arc of another lattice, whose nodes have new numbers here. Takes the arc by value,
    /// since it may be in this lattice.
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
