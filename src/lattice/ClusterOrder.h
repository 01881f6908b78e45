#pragma once

#include <cstdint>

#include "lattice/WordClusterSet.h"

namespace QEL::detail {

/// Tells which clusters of a graph come before which others. Each comes before all that are far
/// behind it, so only the order among neighbours is stored.
class ClusterOrder {
public:
    /// `successors` has the clusters right behind each one.
    explicit ClusterOrder(const Array<Array<int>>& successors);

    /// The order among the clusters [from, to).
    PrecFunc part(int from, int to) const;
    /// Divides the clusters into parts of at least `minSize`, though the last may be smaller. All
    /// clusters of a part come before all of the next. Returns where each part ends.
    Array<int> findParts(int minSize) const;

private:
    /// The clusters before which a cluster comes, and the cluster itself, as bits in words of 32.
    struct Row {
        bool isKnown() const { return first >= 0; }
        int end() const { return first + near.size(); }
        std::uint32_t word(int w) const {
            return w < first ? 0 : w < end() ? near[w - first] : ~0u;
        }
        int lowest() const;
        /// From this cluster on, the row has all.
        int allFrom() const;
        bool operator==(const Row&) const = default;

        int first = -1;
        // The words from `first` on. In all later words, every bit is set.
        Array<std::uint32_t> near;
    };

    Row makeRow(int cluster, const Array<int>& successors) const;

    int clusterN_;
    Array<Row> rows_;
};

}  // namespace QEL::detail
