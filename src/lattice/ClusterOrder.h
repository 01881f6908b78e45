#pragma once

#include <cstdint>

#include "lattice/WordClusterSet.h"

namespace QEL::detail {

/// Which clusters of a graph come before which. Each one comes before all that are far behind it,
/// so only the order among neighbours takes room.
class ClusterOrder {
public:
    /// From the clusters right behind each one.
    explicit ClusterOrder(const Array<Array<int>>& successors);

    /// The order among the clusters [from, to).
    PrecFunc part(int from, int to) const;
    /// The ends of parts of at least so many clusters, the last one aside. All clusters of a part
    /// come before all of the next.
    Array<int> findParts(int minSize) const;

private:
    /// The clusters that one comes before, and itself, in words of 32 bits.
    struct Row {
        bool isKnown() const { return first >= 0; }
        int end() const { return first + near.size(); }
        std::uint32_t word(int w) const {
            return w < first ? 0 : w < end() ? near[w - first] : ~0u;
        }
        int lowest() const;
        /// From there on it has all.
        int allFrom() const;
        bool operator==(const Row&) const = default;

        int first = -1;
        Array<std::uint32_t> near;  // All bits behind are set.
    };

    Row makeRow(int cluster, const Array<int>& successors) const;

    int clusterN_;
    Array<Row> rows_;
};

}  // namespace QEL::detail
