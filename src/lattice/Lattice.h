#pragma once

#include "base/Array.h"
#include "inducer/Dict.h"

namespace QEL {

class LatticeArcIterator;
class LatticeNodeIterator;

inline constexpr int LatticeIndexNULL = static_cast<int>(0x80000001);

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

    int getNode(int frame, unsigned long long state, unsigned short inst, unsigned short final,
                int autoPunctTokenIndex) const;
    int getFrameN() const { return firstNodeOfFrame_.size(); }
    /// With removed ones.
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
