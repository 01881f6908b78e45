/*
 * Groups alternatives into slots by merging, again and again, the two most similar slots that have
 * no order between them. Each alternative starts as a slot of its own. The constructor prepares
 * order, bands and word similarities; `run` adds the slot similarities, merges until findWinner
 * finds no pair, and returns the slots in order. A merged slot lives on under the lower index.
 * Best partners and block winners are cached, so a change to the order or to a similarity must
 * mark what depends on it as stale.
 */
#include "lattice/SlotMerger.h"

#include "base/IndexSet.h"
#include "lattice/WordSimilarity.h"

namespace QEL::detail {

namespace {

// Above 0 on purpose: findBestPartner takes only positive values, so even very unlike slots are
// merged in the end if nothing orders them.
constexpr float kLeastSimilarity = 1e-5f;

/// Remembers how alike two units are.
class UnitSimilarities {
public:
    UnitSimilarities(const Array<Array<unsigned short>>& words, AbstractInstMap& instMap)
        : instMap_(instMap) {
        for (const Array<unsigned short>& word : words) {
            for (unsigned short unit : word) units_.put(unit);
        }
        const auto n = static_cast<unsigned>(units_.getSize());
        // The table has at most 512 * 512 = 262144 entries. With more units there is none, and
        // each call computes its value anew.
        if (n <= kMaxTableSize) table_ = Array<float>(n * n, kUnknown);
    }

    /// Replaces the units of words by their places in the table, if there is one.
    Array<Array<unsigned short>> translate(const Array<Array<unsigned short>>& words) const {
        Array<Array<unsigned short>> result = words;
        if (table_.empty()) return result;
        for (Array<unsigned short>& word : result) {
            for (unsigned short& unit : word) {
                unit = static_cast<unsigned short>(units_.getIndex(unit));
            }
        }
        return result;
    }
    // With a table, p and q are places given by `translate`, otherwise the units themselves, so
    // words must go through `translate` first. Among 10 units, the pair 3 and 7 is at 37.
    float operator()(unsigned short p, unsigned short q) {
        if (table_.empty()) return CnfNet::phoneSimilarity(p, q, &instMap_);
        float& known = table_[p * units_.getSize() + q];
        if (known == kUnknown) {
            known = CnfNet::phoneSimilarity(units_.keyAt(p), units_.keyAt(q), &instMap_);
        }
        return known;
    }

private:
    static constexpr unsigned kMaxTableSize = 512;
    static constexpr float kUnknown = -1;

    AbstractInstMap& instMap_;
    IndexSet<int, unsigned short> units_;
    Array<float> table_;
};

/// How well two alternatives go together by their times and probabilities.
double timeSimilarity(const CnfNetArc& a, const CnfNetArc& b) {
    // The overlap is measured against the mean length: 10 to 20 and 15 to 25 share 5 frames, which
    // gives 2 * 5 / 20 = 0.5. With probabilities of 0.5 and 0.4 the result is 0.1. A positive
    // overlap means that both lengths are positive, so the division can't be by zero.
    const int overlap = std::min(a.toX, b.toX) - std::max(a.fromX, b.fromX);
    const double t = overlap > 0 ? 2.0 * overlap / (a.toX - a.fromX + (b.toX - b.fromX)) : 1e-05;
    return t * static_cast<double>(a.post * b.post);
}

}  // namespace

SlotMerger::SlotMerger(const Array<CnfNetArc>& alternatives,
                       const Array<Array<unsigned short>>& units, AbstractInstMap& instMap,
                       PrecFunc order)
    : alternatives_(alternatives),
      n_(alternatives.size()),
      after_(std::move(order.rows)),
      before_(static_cast<unsigned>(n_), BitSet(n_)),
      isAlive_(n_),
      slots_(static_cast<unsigned>(n_)),
      best_(static_cast<unsigned>(n_), 0.0f),
      bestPartner_(static_cast<unsigned>(n_), kStale),
      isBlockStale_(static_cast<unsigned>((n_ + kBlockSize - 1) / kBlockSize), true),
      blockWinner_(static_cast<unsigned>(isBlockStale_.size()), kNone) {
    for (int i = 0; i < n_; ++i) {
        isAlive_.set(i);
        slots_[i].pushBack(i);
        // Keeps before_ as the mirror of after_, so that forEachFree can test both directions 32
        // slots at a time.
        after_[i].forEach([&](int j) { before_[j].set(i); });
    }
    // Must come first, since it lays out and sizes the arrays that computeWordSimilarities fills.
    findBands();
    computeWordSimilarities(units, instMap);
}

template <class F>
void SlotMerger::forEachFree(int i, int from, int to, F f) const {
    const std::uint32_t* after = after_[i].words().data();
    const std::uint32_t* before = before_[i].words().data();
    const std::uint32_t* alive = isAlive_.words().data();
    // The first and last words are cut to the range: for 30 to 35, word 0 keeps bits 30 and 31,
    // and word 1 keeps bits 0 to 3.
    for (int w = from >> 5; w <= to >> 5; ++w) {
        std::uint32_t word = alive[w] & ~(after[w] | before[w]);
        if (w == from >> 5) word &= ~0u << (from & 31);
        if (w == to >> 5) word &= ~0u >> (31 - (to & 31));
        // Each round drops the lowest set bit, so f gets the slots in rising order. findBands and
        // the choice among equal partners depend on that.
        for (; word; word &= word - 1) f(w * 32 + std::countr_zero(word));
    }
}

// Both marks are needed: findWinner looks into a block only if it is stale, and searches a partner
// anew only where it finds kStale.
void SlotMerger::setStale(int i) {
    bestPartner_[i] = kStale;
    isBlockStale_[i / kBlockSize] = true;
}

void SlotMerger::findBands() {
    std::size_t size = 0;
    for (int i = 0; i < n_; ++i) {
        bandStart_.pushBack(size);
        // The band is open to the end for the scan below, then shrinks to the last partner found.
        // Merging only adds order, so no partner can turn up beyond it later.
        bandEnd_.pushBack(n_ - 1);
        int last = i;
        forEachPartner(i, [&](int j) { last = j; });
        bandEnd_[i] = last;
        size += static_cast<std::size_t>(last - i);
    }
    wordSimilarity_.resize(size);
    slotSimilarity_.resize(size);
}

void SlotMerger::computeWordSimilarities(const Array<Array<unsigned short>>& units,
                                         AbstractInstMap& instMap) {
    UnitSimilarities similarityOfUnits(units, instMap);
    const Array<Array<unsigned short>> words = similarityOfUnits.translate(units);
    Array<double> row;
    for (int i = 0; i < n_; ++i) {
        forEachPartner(i, [&](int j) {
            const CnfNetArc& a = alternatives_[i];
            const CnfNetArc& b = alternatives_[j];
            // The value stays unset, which does no harm: slotSimilarity returns -1 for such a pair
            // before reading it.
            if (a.isAutoPunct != b.isAutoPunct) return;
            const float alike = wordSimilarity(words[i], words[j], row, similarityOfUnits);
            wordSimilarity_[at(i, j)] =
                static_cast<float>(timeSimilarity(a, b) * static_cast<double>(alike));
        });
    }
}

float SlotMerger::slotSimilarity(int i, int j) const {
    double sum = 0;
    for (int x : slots_[i]) {
        for (int y : slots_[j]) {
            // A negative value is never chosen, so punctuation and words don't come into one slot.
            if (alternatives_[x].isAutoPunct != alternatives_[y].isAutoPunct) return -1;
            // A merged slot may hold higher numbers than its partner: if slot 2 has taken in 9,
            // its pair with 5 is found under (5, 9).
            sum += static_cast<double>(wordSimilarity_[at(std::min(x, y), std::max(x, y))]);
        }
    }
    // The mean is over all pairs, so slots of 2 and 3 alternatives divide by 6.
    const int pairN = slots_[i].size() * slots_[j].size();
    const auto mean = static_cast<float>(sum / pairN);
    // Written so that not-a-number ends here, too: it comes from units that no attribute tells
    // apart.
    return !(mean >= kLeastSimilarity) ? kLeastSimilarity : mean;
}

void SlotMerger::findBestPartner(int i) {
    float best = 0;
    int partner = kNone;
    forEachPartner(i, [&](int j) {
        const float similarity = slotSimilarity_[at(i, j)];
        // Being strict, this gives a tie to the lowest index, and leaves kNone if no partner has a
        // positive similarity.
        if (similarity > best) {
            best = similarity;
            partner = j;
        }
    });
    best_[i] = best;
    bestPartner_[i] = partner;
}

/// Updates the order for two merged slots. All that comes before one of them now comes before all
/// that comes after the other. Slots before both are in order already.
void SlotMerger::orderAnew(const BitSet& before, const BitSet& otherBefore,
                           const BitSet& otherAfter) {
    // The merged slot gets its own new relations here too, which relies on each slot standing in
    // its own rows of before_ and after_.
    BitSet changed = before;
    changed.andNot(otherBefore);
    changed.forEach([&](int x) {
        if (!isAlive_.test(x)) return;
        BitSet added = otherAfter;
        added.andNot(after_[x]);
        added.forEach([&](int y) {
            after_[x].set(y);
            before_[y].set(x);
            const int lower = std::min(x, y);
            // These two may no longer be merged, so a choice of one for the other is void.
            if (bestPartner_[lower] == std::max(x, y)) setStale(lower);
        });
    });
}

void SlotMerger::merge(int i, int j) {
    // Copies, since the first orderAnew changes these rows and the second must still see the order
    // as it was.
    const BitSet beforeI = before_[i], beforeJ = before_[j];
    const BitSet afterI = after_[i], afterJ = after_[j];
    orderAnew(beforeI, beforeJ, afterJ);
    orderAnew(beforeJ, beforeI, afterI);
    isAlive_.clear(j);
    for (int a : slots_[j]) slots_[i].pushBack(a);
    slots_[j].removeAllElements();
    setStale(i);
    // Marks the block, as j may have been its winner. The lines below then leave j without a
    // partner, so it is neither searched nor chosen again.
    setStale(j);
    best_[j] = 0;
    bestPartner_[j] = kNone;
    // Slots that the merge put in order with j were marked by orderAnew; this finds the ones that
    // are still free.
    forEachFree(j, 0, j - 1, [&](int k) {
        if (bestPartner_[k] == j) setStale(k);
    });
    forEachPartner(i, [&](int k) { slotSimilarity_[at(i, k)] = slotSimilarity(i, k); });
    forEachFree(i, 0, i - 1, [&](int k) {
        // An equal similarity counts as a change, too, because the full search would prefer the
        // lower index.
        const float similarity = slotSimilarity_[at(k, i)] = slotSimilarity(k, i);
        // Otherwise the best partner stays the same.
        if (bestPartner_[k] == i || similarity >= best_[k]) setStale(k);
    });
}

/// Finds the slot with the most similar partner. Works in blocks, and looks only into those that
/// have changed.
int SlotMerger::findWinner() {
    float best = 0;
    int winner = kNone;
    for (int b = 0; b < blockWinner_.size(); ++b) {
        if (isBlockStale_[b]) {
            isBlockStale_[b] = false;
            float bestOfBlock = 0;
            blockWinner_[b] = kNone;
            for (int i = b * kBlockSize; i < std::min(n_, (b + 1) * kBlockSize); ++i) {
                if (bestPartner_[i] == kStale) findBestPartner(i);
                if (best_[i] <= bestOfBlock) continue;
                bestOfBlock = best_[i];
                blockWinner_[b] = i;
            }
        }
        // Strict here as within the block, so ties go to the lowest index, just as in one pass
        // over all slots.
        if (blockWinner_[b] == kNone || best_[blockWinner_[b]] <= best) continue;
        winner = blockWinner_[b];
        best = best_[winner];
    }
    return winner;
}

Array<CnfNetNode> SlotMerger::run() {
    for (int i = 0; i < n_; ++i) {
        forEachPartner(i, [&](int j) { slotSimilarity_[at(i, j)] = slotSimilarity(i, j); });
    }
    while (true) {
        const int winner = findWinner();
        if (winner == kNone) return inOrder();
        // The partner is up to date, since findWinner has just renewed the stale ones. Each round
        // removes one slot, so there are at most n_ - 1 merges.
        merge(winner, bestPartner_[winner]);
    }
}

Array<CnfNetNode> SlotMerger::inOrder() {
    struct Slot {
        int followerN;
        int index;
    };
    Array<Slot> slots;
    isAlive_.forEach([&](int i) {
        int followerN = 0;
        for (int w = 0; w < isAlive_.words().size(); ++w) {
            // The rows keep the bits of slots that were merged away, so only living followers are
            // counted. If A comes before B and B before C, A counts one more than B, and B one
            // more than C.
            followerN += std::popcount(isAlive_.words()[w] & after_[i].words()[w]);
        }
        slots.pushBack({followerN, i});
    });
    // Puts slots into order: those that come before more others come first. A stable sort would
    // leave equal ones in another order.
    for (int p = 0; p < slots.size(); ++p) {
        int first = p;
        for (int q = p + 1; q < slots.size(); ++q) {
            if (slots[q].followerN > slots[first].followerN) first = q;
        }
        std::swap(slots[p], slots[first]);
    }
    Array<CnfNetNode> nodes(static_cast<unsigned>(slots.size()));
    // Swapping empties slots_, so `run` can be used only once on an object.
    for (int p = 0; p < slots.size(); ++p) nodes[p].arcXs.swap(slots_[slots[p].index]);
    return nodes;
}

}  // namespace QEL::detail
