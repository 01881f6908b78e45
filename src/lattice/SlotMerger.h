#pragma once

#include <vector>

#include "inducer/AbstractInstMap.h"
#include "lattice/CnfNet.h"
#include "lattice/WordClusterSet.h"

namespace QEL::detail {

/// Puts words that exclude each other into common slots. Always merges the two slots that are most
/// alike among those that the order leaves free, until none are left.
///
/// Words stand about in the order of time, so each has its free partners with higher numbers in a
/// short band behind it. Similarities are kept for these only, and each slot remembers its best
/// partner.
class SlotMerger {
public:
    /// Slot i begins as alternative i, whose units and order are those with its number.
    SlotMerger(const Array<CnfNetArc>& alternatives, const Array<Array<unsigned short>>& units,
               AbstractInstMap& instMap, PrecFunc order);

    /// The slots in the order of time.
    Array<CnfNetNode> run();

private:
    void findBands();
    void computeWordSimilarities(const Array<Array<unsigned short>>& units,
                                 AbstractInstMap& instMap);
    /// The place of a pair, i < j, in the tables.
    std::size_t at(int i, int j) const {
        return bandStart_[i] + static_cast<std::size_t>(j - i - 1);
    }
    /// Calls f(j), upwards, for the slots of a range that the order leaves free to merge with i.
    template <class F>
    void forEachFree(int i, int from, int to, F f) const;
    /// Calls f(j), upwards, for the slots behind i that are free to merge with it.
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
    Array<BitSet> before_;  // The same with i and j exchanged.
    BitSet isAlive_;
    Array<Array<int>> slots_;
    Array<std::size_t> bandStart_;
    Array<int> bandEnd_;                 // The last partner.
    std::vector<float> wordSimilarity_;  // Of pairs of alternatives.
    std::vector<float> slotSimilarity_;  // Of pairs of slots; below 0 when they can't merge.
    Array<float> best_;                  // 0 for a slot without partner.
    Array<int> bestPartner_;             // Or one of these:
    static constexpr int kNone = -1;
    static constexpr int kStale = -2;  // To be found anew.
    static constexpr int kBlockSize = 64;
    Array<bool> isBlockStale_;
    Array<int> blockWinner_;
};

}  // namespace QEL::detail
