#include "lattice/ClusterOrder.h"

namespace QEL::detail {

namespace {

constexpr int kWordSize = 32;

}  // namespace

int ClusterOrder::Row::lowest() const {
    return first * kWordSize + (near.empty() ? 0 : std::countr_zero(near[0]));
}

int ClusterOrder::Row::allFrom() const {
    return end() * kWordSize - (near.empty() ? 0 : std::countl_one(near.back()));
}

ClusterOrder::ClusterOrder(const Array<Array<int>>& successors)
    : clusterN_(successors.size()), rows_(static_cast<unsigned>(clusterN_)) {
    // Goes through the clusters from the end. That takes one pass when they stand in the order of
    // time, as merged ones don't always.
    bool isSorted = true;
    for (int i = 0; i < clusterN_; ++i) {
        for (int next : successors[i]) isSorted &= next > i;
    }
    bool hasChanged;
    do {
        hasChanged = false;
        for (int i = clusterN_ - 1; i >= 0; --i) {
            Row row = makeRow(i, successors[i]);
            hasChanged |= row != rows_[i];
            rows_[i] = std::move(row);
        }
    } while (hasChanged && !isSorted);
}

ClusterOrder::Row ClusterOrder::makeRow(int cluster, const Array<int>& successors) const {
    const int own = cluster / kWordSize;
    const int wordN = (clusterN_ + kWordSize - 1) / kWordSize;
    Row row;
    row.first = own;
    int end = wordN;
    for (int next : successors) {
        if (!rows_[next].isKnown()) continue;
        row.first = std::min(row.first, rows_[next].first);
        end = std::min(end, rows_[next].end());
    }
    row.near = Array<std::uint32_t>(static_cast<unsigned>(end - row.first), 0u);
    if (own < end) row.near[own - row.first] |= 1u << cluster % kWordSize;
    // Bits behind the last cluster are set, too.
    if (end == wordN && clusterN_ % kWordSize) row.near.back() |= ~0u << clusterN_ % kWordSize;
    for (int next : successors) {
        if (!rows_[next].isKnown()) continue;
        for (int w = rows_[next].first; w < end; ++w)
            row.near[w - row.first] |= rows_[next].word(w);
    }
    while (!row.near.empty() && row.near.back() == ~0u) row.near.resize(row.near.size() - 1);
    return row;
}

PrecFunc ClusterOrder::part(int from, int to) const {
    PrecFunc order;
    order.clusterN = to - from;
    order.rows = Array<BitSet>(static_cast<unsigned>(order.clusterN), BitSet(order.clusterN));
    for (int i = 0; i < order.clusterN; ++i) {
        const Row& row = rows_[from + i];
        BitSet& bits = order.rows[i];
        int w = from / kWordSize;
        for (std::uint32_t& word : bits.words()) {
            const std::uint64_t two = std::uint64_t{row.word(w + 1)} << kWordSize | row.word(w);
            word = static_cast<std::uint32_t>(two >> from % kWordSize);
            ++w;
        }
        // Clears the bits behind the part.
        bits.resize(order.clusterN);
    }
    return order;
}

Array<int> ClusterOrder::findParts(int minSize) const {
    // For each cluster i, the first one before which i or any later one comes.
    Array<int> lowest(static_cast<unsigned>(clusterN_), clusterN_);
    for (int i = clusterN_ - 1, first = clusterN_; i >= 0; --i) {
        lowest[i] = first = std::min(first, rows_[i].lowest());
    }
    Array<int> ends;
    int begin = 0;
    int allFrom = 0;
    for (int i = 1; i < clusterN_; ++i) {
        allFrom = std::max(allFrom, rows_[i - 1].allFrom());
        if (i - begin < minSize || allFrom > i || lowest[i] < i) continue;
        ends.pushBack(i);
        begin = i;
    }
    ends.pushBack(clusterN_);
    return ends;
}

}  // namespace QEL::detail
