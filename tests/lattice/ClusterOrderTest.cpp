/*
 * Compares `detail::ClusterOrder` with a slow but plain reachability matrix. Random successor
 * lists go both to `orderOf`, which searches from each cluster, and to the class. The cuts that
 * `parts` accepts in the matrix must equal those of `findParts`, and the relation inside a part
 * must match the matrix too. The seed is fixed, so a failing round can be repeated.
 */
#include <gtest/gtest.h>

#include <random>

#include "lattice/ClusterOrder.h"

namespace QEL {
namespace {

using Order = std::vector<std::vector<bool>>;

/// In this order, some clusters come before neighbours with a lower number, or even before each
/// other.
Array<Array<int>> randomSuccessors(std::mt19937& random, int n) {
    const auto below = [&](int limit) { return static_cast<int>(random() % unsigned(limit)); };
    Array<Array<int>> successors(static_cast<unsigned>(n));
    const int groupSize = 1 + below(4);
    const bool hasStrays = below(2) == 0;
    for (int i = 0; i < n; ++i) {
        // First cluster of the next group: with groups of 3, cluster 4 gets 6, 7 and 8 as
        // successors.
        const int next = (i / groupSize + 1) * groupSize;
        for (int j = next; j < std::min(n, next + groupSize); ++j) {
            if (!hasStrays || below(12) > 0) successors[i].pushBack(j);
        }
        // A stray points to the cluster itself or up to four places back, which can close a cycle.
        if (hasStrays && below(20) == 0) successors[i].pushBack(std::max(0, i - below(5)));
    }
    return successors;
}

Order orderOf(const Array<Array<int>>& successors) {
    const auto n = static_cast<std::size_t>(successors.size());
    Order order(n, std::vector<bool>(n));
    for (std::size_t i = 0; i < n; ++i) {
        std::vector<int> open{static_cast<int>(i)};
        order[i][i] = true;
        while (!open.empty()) {
            const int from = open.back();
            open.pop_back();
            for (int next : successors[from]) {
                if (order[i][std::size_t(next)]) continue;
                // Marking on entry rather than on removal lets a cluster into `open` once, so
                // cycles end.
                order[i][std::size_t(next)] = true;
                open.push_back(next);
            }
        }
    }
    return order;
}

/// Whether all clusters up to `cut` come before all others, and none of the others before them.
bool parts(const Order& order, std::size_t cut) {
    for (std::size_t i = 0; i < cut; ++i) {
        for (std::size_t j = cut; j < order.size(); ++j) {
            if (!order[i][j] || order[j][i]) return false;
        }
    }
    return true;
}

TEST(ClusterOrder, partsWhatIsInOrderAnyway) {
    std::mt19937 random(3);
    int partN = 0;
    for (int round = 0; round < 200; ++round) {
        const int n = static_cast<int>(random() % 150);
        const Array<Array<int>> successors = randomSuccessors(random, n);
        const Order expected = orderOf(successors);
        const detail::ClusterOrder order(successors);
        const int minSize = 1 + round % 40;
        std::vector<int> ends;
        for (int i = 1, begin = 0; i < n; ++i) {
            // Takes the first cut that leaves at least `minSize` clusters in the part; the last
            // part may be smaller.
            if (i - begin < minSize || !parts(expected, std::size_t(i))) continue;
            ends.push_back(begin = i);
        }
        // The end is listed even for n = 0, where the result is just 0.
        ends.push_back(n);
        const Array<int> found = order.findParts(minSize);
        ASSERT_EQ(std::vector<int>(found.begin(), found.end()), ends) << "round " << round;
        int from = 0;
        for (int to : found) {
            const PrecFunc part = order.part(from, to);
            ASSERT_EQ(part.clusterN, to - from);
            for (int i = from; i < to; ++i) {
                int behindN = 0;
                for (int j = from; j < to; ++j) {
                    const bool isBefore = expected[std::size_t(i)][std::size_t(j)];
                    ASSERT_EQ(part.isSet(i - from, j - from), isBefore) << "round " << round;
                    behindN += isBefore;
                }
                // Equal counts rule out entries in the row beyond those compared one by one above.
                ASSERT_EQ(part.rows[i - from].count(), behindN) << "round " << round;
            }
            from = to;
        }
        partN += found.size();
    }
    // A round adds at least 1, so 200 would come without a single real cut.
    EXPECT_GT(partN, 500);
}

}  // namespace
}  // namespace QEL
