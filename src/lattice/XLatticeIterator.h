#pragma once

#include "base/IndexIterator.h"
#include "lattice/XLattice.h"

namespace QEL {

/// Walks the nodes of a posterior graph.
class XLatticeNodeIterator : public MapIterator<int, const XLattice, &XLattice::getNodeN> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/XLatticeNodeIterator", RefObject)

public:
    using MapIterator::MapIterator;

    const XLatticeNode& getNode() const;
    String toString() const override;
};

/// Walks a list of arcs of a posterior graph, as its nodes have them. The list must stay where it
/// is.
class XLatticeArcIterator : public IndexIterator<int> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/XLatticeArcIterator", RefObject)

public:
    XLatticeArcIterator(const XLattice* graph, const Array<int>& list)
        : graph_(graph), list_(list) {
        setIndex(0);
    }

    int getSize() const override { return list_.size(); }
    const XLatticeArc& getArc() const;
    /// "(exit cost)" for an arc without a word.
    String getWord() const { return graph_->getWord(getArc()); }
    String toString() const override;

private:
    Ref<const XLattice> graph_;
    const Array<int>& list_;
};

}  // namespace QEL
