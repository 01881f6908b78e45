#include "decoder/ActiveTrellisLeafs.h"

namespace QEL {

ActiveTrellisLeafs::Leaf& ActiveTrellisLeafs::add(int leaf, int mpx, int fastMatchIndex,
                                                  const WordEndPaths* paths) {
    if (size_ == slots_.size()) slots_.pushBack(leafs_.pushBack(Leaf()));
    const int slot = slots_[size_++];
    Leaf& added = leafs_[slot];
    // If slots kept the memory of large leaves, which are few, each would in time have as much as
    // the largest one needs.
    if (added.items.capacity() > kMostSpareItems) added = {};
    added.leaf = leaf;
    added.mpx = mpx;
    added.fastMatchIndex = fastMatchIndex;
    added.bestScore = WORSTSCORE;
    added.followers = 0;
    added.paths = paths;
    added.items.resize(0);
    added.tokens.resize(0);
    if (2 * size_ > places_.size()) {
        listPlaces();
    } else {
        places_[placeFor(leaf)] = {leaf, slot};
    }
    return added;
}

void ActiveTrellisLeafs::listPlaces() {
    // The table is larger than needed now, since other leaves will come.
    int bits = 6;
    while (1 << bits < 3 * size_) ++bits;
    places_.resize(0);
    places_.resize_(1 << bits, Place{kNone, kNone});
    shift_ = 32 - bits;
    for (int i = 0; i < size_; ++i) {
        const int leaf = leafs_[slots_[i]].leaf;
        places_[placeFor(leaf)] = {leaf, slots_[i]};
    }
}

}  // namespace QEL
