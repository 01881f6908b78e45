/*
 * Keeps each node's tokens in one unbroken run, found by index, so that the arrays may move when
 * they grow.
 */
#include "decoder/ActiveTrellisNodes.h"

namespace QEL {

void ActiveTrellisNodes::moveToEnd(Item& item) {
    const int first = tokens_.size();
    tokens_.extend_(item.size);
    // Looks up the old rows only now, since extending may have moved them.
    std::copy_n(rowsOf(item), item.size, tokens_.data() + first);
    item.first = first;
}

ActiveTrellisNodes::Heir::Heir(ActiveTrellisNodes& nodes, const ActiveTrellisNodes& from)
    : nodes_(nodes) {
    nodes.clear();
    // Makes room for more nodes than the last frame had, since paths will enter others.
    nodes.expect(from.size() + from.size() / 2);
    item_ = nodes.items_.extend_(from.size());
    token_ = nodes.tokens_.extend_(from.tokens_.size());
}

ActiveTrellisNodes::Heir::~Heir() {
    nodes_.items_.resize(static_cast<int>(item_ - nodes_.items_.data()));
    // Drops rows that were copied but given to no node.
    nodes_.tokens_.resize(first_);
}

void ActiveTrellisNodes::grow(int itemN) {
    // Gives the least power of two from 2 * itemN up, but at least 64: 33 nodes get 128 places.
    const int bits = std::max(6, floorLog2(2 * static_cast<unsigned>(itemN) - 1) + 1);
    places_.resize(0);
    places_.resize_(1 << bits, kNone);
    shift_ = 32 - bits;
    for (int i = 0; i < items_.size(); ++i) places_[placeFor(items_[i].node)] = i;
}

}  // namespace QEL
