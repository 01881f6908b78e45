#pragma once

#include <vector>

#include "inducer/AbstractInstMap.h"
#include "lattice/CnfNet.h"
#include "lattice/WordClusterSet.h"

namespace QEL::detail {

/// Puts words that exclude each other into common slots. Again and again merges the two slots that
/// are most alike, as long as the order allows some pair to merge.
///
/// Words stand about in the order of time, so a slot can only merge with those in a short band
/// behind it. Similarities are kept for these only, and each slot remembers its best partner.
class SlotMerger {
public:
    /// Slot i begins with only alternative i in it. `units` and `order` have the same numbers.
    SlotMerger(const Array<CnfNetArc>& alternatives, const Array<Array<unsigned short>>& units,
               AbstractInstMap& instMap, PrecFunc order);

    /// Merges the slots. Returns them in the order of time.
    Array<CnfNetNode> run();

private:
    void findBands();
    void computeWordSimilarities(const Array<Array<unsigned short>>& units,
                                 AbstractInstMap& instMap);
    /// The index in the tables for a pair of slots. i must be below j.
    std::size_t at(int i, int j) const {
        return bandStart_[i] + static_cast<std::size_t>(j - i - 1);
    }
    /// Calls f(j), in ascending order, for all slots of a range that may merge with slot i.
    template <class F>
    void forEachFree(int i, int from, int to, F f) const;
    /// Calls f(j), in ascending order, for all slots behind slot i that may merge with it.
    template <class F>
    void forEachPartner(int i, F f) const {
        forEachFree(i, i + 1, bandEnd_[i], f);
    }
    float slotSimilarity(int i, int j) const;
    void findBestPartner(int i);
    void setStale(int i);
    int findWinner();
    void merge(int i, int j);
    void orderAnew(const BitSet& before, const BitSet& otherBefore, const BitSet& otherAfter);
    Array<CnfNetNode> inOrder();

    const Array<CnfNetArc>& alternatives_;
    int n_;
    Array<BitSet> after_;   // Bit j of row i: i comes before j, or is j.
    Array<BitSet> before_;  // Bit j of row i: j comes before i, or is i.
    BitSet isAlive_;
    Array<Array<int>> slots_;
    Array<std::size_t> bandStart_;
    Array<int> bandEnd_;                 // For each slot, where its partners end.
    std::vector<float> wordSimilarity_;  // How alike two alternatives are, for each pair.
    // How alike two slots are, for each pair. Below 0 when they can't merge.
    std::vector<float> slotSimilarity_;
    // How alike each slot and its best partner are. 0 for a slot without one.
    Array<float> best_;
    Array<int> bestPartner_;  // The best partner of each slot, or one of these:
    static constexpr int kNone = -1;
    static constexpr int kStale = -2;  // The partner has to be found again.
    static constexpr int kBlockSize = 64;
    Array<bool> isBlockStale_;
    Array<int> blockWinner_;
};

}  // namespace QEL::detail
