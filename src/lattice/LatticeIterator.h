/*
 * Lets callers walk the nodes of a frame and the arcs of a node by way of lists of indexes that
 * `Lattice` fills. Only the indexes are fixed: the contents are fetched from the lattice at each
 * call, so a number that has been used again shows its new element.
 */
#pragma once

#include "base/IndexIterator.h"
#include "lattice/Lattice.h"

namespace QEL {

/// Walks a list of nodes. It was made together with the iterator, and doesn't follow later changes.
class LatticeNodeIterator : public IndexIterator<int> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/LatticeNodeIterator", RefObject)

public:
    LatticeNodeIterator(const Lattice* lattice, int frame, Array<int> list)
        : lattice_(lattice), frame_(frame), list_(std::move(list)) {
        setIndex(0);
    }
    int getSize() const override { return list_.size(); }
    String toString() const override;
    int getNodeIndex() const;
    // The reference points into the lattice's array, so don't keep it while nodes are added.
    const LatticeNode& getNode() const { return lattice_->nodeAt(getNodeIndex()); }
    Ref<LatticeArcIterator> arcs() const { return lattice_->arcs(getNodeIndex()); }

private:
    // Keeps the lattice alive as long as the iterator.
    Ref<const Lattice> lattice_;
    int frame_;
    Array<int> list_;
};

class LatticeArcIterator : public IndexIterator<int> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/LatticeArcIterator", RefObject)

public:
    LatticeArcIterator(const Lattice* lattice, Array<int> list)
        : lattice_(lattice), list_(std::move(list)) {
        setIndex(0);
    }
    int getSize() const override { return list_.size(); }
    String toString() const override;
    int getArcIndex() const;
    const LatticeArc& getArc() const { return lattice_->arcAt(getArcIndex()); }

private:
    Ref<const Lattice> lattice_;
    Array<int> list_;
};

}  // namespace QEL
