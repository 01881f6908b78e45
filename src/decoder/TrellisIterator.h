#pragma once

#include "base/IndexIterator.h"
#include "decoder/TrellisTree.h"

namespace QEL {

class TrellisNodeIterator : public MapIterator<int, const TrellisTree, &TrellisTree::getNodeN> {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/TrellisNodeIterator", RefObject)

public:
    using MapIterator::MapIterator;
    String toString() const override;
};

class TrellisLeafIterator : public MapIterator<int, const TrellisTree, &TrellisTree::getLeafN> {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/TrellisLeafIterator", RefObject)

public:
    using MapIterator::MapIterator;
    String toString() const override;
};

class TrellisRootIterator : public MapIterator<int, const TrellisTree, &TrellisTree::getRootN> {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/TrellisRootIterator", RefObject)

public:
    using MapIterator::MapIterator;
    String toString() const override;
};

class TrellisStubIterator : public MapIterator<int, const TrellisTree, &TrellisTree::getStubN> {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/TrellisStubIterator", RefObject)

public:
    using MapIterator::MapIterator;
    String toString() const override;
};

}  // namespace QEL
