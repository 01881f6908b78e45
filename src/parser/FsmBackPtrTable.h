#pragma once

#include "base/Array.h"
#include "base/FixedPointNumber.h"
#include "fsm/FsmPath.h"

namespace QEL {

/// A pair of states: one of the input, one of the grammar.
struct BackPtrKey {
    unsigned long long tokenState;
    unsigned long long grammarState;

    bool operator==(const BackPtrKey&) const = default;
};

/// The cheapest known way to a pair of states.
struct ParserBackPtr {
    BackPtrKey key;
    unsigned int backPointer;  ///< The entry before, or the next free one.
    unsigned int label;        ///< The word of the grammar, if any.
    unsigned int inputLabel;   ///< The word of the input, if any.
    ModelScore cost;           ///< The cost of the whole way since the start.
    FsmPath::Operation edit;   ///< How this step was made. `NotSet` for the start.
    unsigned int previousFree;
    unsigned int nextInBucket;
    /// How many need this entry: items of the queue, and entries that come after it on their ways.
    int referenceCount;
    int matchRun;  ///< How many matches in a row end with this entry.
};

/// The hypotheses of a search. With reference counting, entries that nobody needs become free: the
/// same pair of states can come back at a lower cost, and other pairs can use the memory once it
/// runs out.
class FsmBackPtrTableEx {
public:
    static constexpr unsigned int none = 0xFFFFFFFF;

    explicit FsmBackPtrTableEx(bool countReferences) : countReferences_(countReferences) {}

    /// Adds a way to a pair of states. Returns its entry with one more reference. Returns none when
    /// the table knows a way that costs no more.
    unsigned int put(unsigned long long tokenState, unsigned long long grammarState,
                     unsigned int backPointer, unsigned int label, ModelScore cost,
                     unsigned char edit, unsigned int inputLabel);
    void incrementReferenceCount(unsigned int i) { ++entries_[i].referenceCount; }
    void decrementReferenceCount(unsigned int i);

    int size() const { return entries_.size(); }
    /// The entry. The next `put` may move it.
    const ParserBackPtr& operator[](unsigned int i) const { return entries_[i]; }
    unsigned int getFreeHead() const { return freeHead_; }

private:
    unsigned int& bucketOf(const BackPtrKey& key);
    unsigned int find(const BackPtrKey& key);
    unsigned int newEntry(const BackPtrKey& key);
    void grow();
    void unlinkFree(unsigned int i);
    bool isFree(unsigned int i) const { return i == freeHead_ || entries_[i].previousFree != none; }
    bool leadsTo(unsigned int from, unsigned int entry) const;

    const bool countReferences_;
    bool reuseFreed_ = false;
    /// Whether there are steps with negative costs. Only these can lead back to an earlier pair.
    bool mayHaveCycles_ = false;
    unsigned int freeHead_ = none;
    Array<ParserBackPtr> entries_;
    Array<unsigned int> buckets_;
    Array<unsigned int> freed_;
};

}  // namespace QEL
