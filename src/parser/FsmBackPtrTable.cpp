/*
 * Keeps the cheapest known way to each pair of states in one array, with hash buckets that chain
 * entries by index. A caller puts a step, owns one reference to the entry it gets back, and
 * returns it through decrementReferenceCount. A freed entry stays in its bucket with its cost, so
 * a dearer way to the pair is still refused and a cheaper one revives it. It also joins a free
 * list, which newEntry draws on only after the array could not grow.
 */
#include "parser/FsmBackPtrTable.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "base/String.h"

namespace QEL {

unsigned int& FsmBackPtrTableEx::bucketOf(const BackPtrKey& key) {
    std::uint64_t h = key.tokenState * 0x9E3779B97F4A7C15 + key.grammarState;
    h = (h ^ h >> 32) * 0xC2B2AE3D27D4EB4F;
    // The mask works as a remainder because the number of buckets is a power of two: with 64
    // buckets it is 63.
    return buckets_[static_cast<std::ptrdiff_t>(h >> 32 & (unsigned(buckets_.size()) - 1))];
}

unsigned int FsmBackPtrTableEx::find(const BackPtrKey& key) {
    // Before the first grow there are no buckets, and the mask in bucketOf would let any index
    // through.
    if (buckets_.empty()) return none;
    unsigned int i = bucketOf(key);
    while (i != none && !(entries_[i].key == key)) i = entries_[i].nextInBucket;
    return i;
}

void FsmBackPtrTableEx::grow() {
    constexpr unsigned int kLeastBuckets = 64;
    // Allocates both before it changes any, or an entry could be left without a bucket.
    Array<unsigned int> buckets;
    // Ends above twice the number of entries: 100 entries need 201, so it doubles from 64 to 128
    // to 256.
    unsigned int bucketCount = kLeastBuckets;
    while (bucketCount < 2 * static_cast<unsigned int>(entries_.size()) + 1) bucketCount *= 2;
    buckets.resize_(static_cast<int>(bucketCount), none);
    entries_.increaseCapacity_();
    buckets_.swap(buckets);
    // The old links belong to the old buckets, so each entry is linked anew, the free ones too,
    // since find must still meet them.
    for (unsigned int i = 0; i < static_cast<unsigned int>(entries_.size()); ++i) {
        unsigned int& bucket = bucketOf(entries_[i].key);
        entries_[i].nextInBucket = bucket;
        bucket = i;
    }
}

void FsmBackPtrTableEx::unlinkFree(unsigned int i) {
    const ParserBackPtr& entry = entries_[i];
    (i == freeHead_ ? freeHead_ : entries_[entry.previousFree].backPointer) = entry.backPointer;
    if (entry.backPointer != none) entries_[entry.backPointer].previousFree = entry.previousFree;
    entries_[i].previousFree = none;
}

/// Makes an entry for a key that has none, and links it into its bucket.
unsigned int FsmBackPtrTableEx::newEntry(const BackPtrKey& key) {
    if (!reuseFreed_ && entries_.size() == entries_.capacity()) {
        try {
            grow();
        } catch (const Exception&) {
            if (!countReferences_ || freeHead_ == none) throw;
            Log::getInfo()->write(
                ("RobustFsmParser backpointer array resize failed, current size=" +
                 String::valueOf(entries_.size()) + ", reusing freed backpointers\n")
                    .utf8());
            reuseFreed_ = true;
        }
    }
    unsigned int i = freeHead_;
    if (reuseFreed_ && i != none) {
        unlinkFree(i);
        // The entry still hangs in the bucket of its old key and has to leave it before the key
        // changes.
        unsigned int* link = &bucketOf(entries_[i].key);
        while (*link != i) link = &entries_[*link].nextInBucket;
        *link = entries_[i].nextInBucket;
    } else {
        if (entries_.size() == entries_.capacity()) grow();
        i = static_cast<unsigned int>(entries_.pushBack(ParserBackPtr{}));
    }
    unsigned int& bucket = bucketOf(key);
    entries_[i].key = key;
    entries_[i].previousFree = none;
    entries_[i].referenceCount = 0;
    entries_[i].nextInBucket = bucket;
    bucket = i;
    return i;
}

bool FsmBackPtrTableEx::leadsTo(unsigned int from, unsigned int entry) const {
    while (from != none && from != entry) from = entries_[from].backPointer;
    return from == entry;
}

unsigned int FsmBackPtrTableEx::put(unsigned long long tokenState, unsigned long long grammarState,
                                    unsigned int backPointer, unsigned int label, ModelScore cost,
                                    unsigned char edit, unsigned int inputLabel) {
    const BackPtrKey key{tokenState, grammarState};
    const bool hasPredecessor = backPointer != none;
    // This step makes the way cheaper, so the way could return to a pair it has passed at a lower
    // cost than before. From now on, put checks for that.
    if (hasPredecessor && cost < entries_[backPointer].cost) mayHaveCycles_ = true;
    int matchRun = 0;
    if (edit == FsmPath::Match) {
        matchRun = hasPredecessor ? entries_[backPointer].matchRun + 1 : 1;
    }
    unsigned int i = find(key);
    unsigned int oldPredecessor = none;
    if (i != none) {
        const ParserBackPtr& known = entries_[i];
        // Also when the entry is free: what led nowhere at a lower cost leads nowhere at a higher
        // one. Else, with negative costs in the input, all ways from each such entry would be tried
        // again.
        if (known.cost <= cost) return none;
        if (isFree(i)) {
            unlinkFree(i);
        } else {
            // Linking the entry behind one that came from it would close a ring, and a walk along
            // the way would never end.
            if (mayHaveCycles_ && leadsTo(backPointer, i)) return none;
            oldPredecessor = known.backPointer;
        }
        if (hasPredecessor) incrementReferenceCount(backPointer);
    } else {
        // Takes the reference first, or the entry before could be the one that is reused.
        if (hasPredecessor) incrementReferenceCount(backPointer);
        i = newEntry(key);
    }
    ParserBackPtr& entry = entries_[i];
    entry.backPointer = backPointer;
    entry.label = label;
    entry.inputLabel = inputLabel;
    entry.cost = cost;
    entry.edit = static_cast<FsmPath::Operation>(edit);
    entry.matchRun = matchRun;
    ++entry.referenceCount;
    // Comes last, because the old and the new predecessor can be the same entry, which must not
    // drop to zero in between.
    if (oldPredecessor != none) decrementReferenceCount(oldPredecessor);
    return i;
}

/// Frees the entry and then the ones before it that only it has needed.
void FsmBackPtrTableEx::decrementReferenceCount(unsigned int i) {
    freed_.resize(0);
    // The condition also takes one reference from each entry before, so the walk stops at the
    // first that is still needed. Without counting, it lowers just the first count and frees
    // nothing.
    while (i != none && --entries_[i].referenceCount == 0 && countReferences_) {
        freed_.pushBack(i);
        i = entries_[i].backPointer;
    }
    for (int k = freed_.size(); k > 0; --k) {
        const unsigned int entry = freed_[k - 1];
        entries_[entry].backPointer = freeHead_;
        entries_[entry].previousFree = none;
        if (freeHead_ != none) entries_[freeHead_].previousFree = entry;
        freeHead_ = entry;
    }
}

}  // namespace QEL
