#pragma once

#include "base/Array.h"
#include "base/FixedPointNumber.h"
#include "fsm/FsmPath.h"

namespace QEL {

/// A state of the input and one of the grammar.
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
    ModelScore cost;           ///< Since the start.
    FsmPath::Operation edit;   ///< Not set for the start.
    unsigned int previousFree;
    unsigned int nextInBucket;
    int referenceCount;  ///< Items of the queue and entries behind this one.
    int matchRun;        ///< How many matches in a row end here.
};

/// The hypotheses of one search. With reference counting, entries that nothing needs become free:
/// they can come back at a lower cost, and serve other states once memory runs out.
class FsmBackPtrTableEx {
public:
    static constexpr unsigned int none = 0xFFFFFFFF;

    explicit FsmBackPtrTableEx(bool countReferences) : countReferences_(countReferences) {}

    /// Returns the entry, which has one reference more, or none when the table knows a way that is
    /// no dearer.
    unsigned int put(unsigned long long tokenState, unsigned long long grammarState,
                     unsigned int backPointer, unsigned int label, ModelScore cost,
                     unsigned char edit, unsigned int inputLabel);
    void incrementReferenceCount(unsigned int i) { ++entries_[i].referenceCount; }
    void decrementReferenceCount(unsigned int i);

    int size() const { return entries_.size(); }
    /// Changes its place at the next `put`.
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
    bool mayHaveCycles_ = false;  ///< Only steps that cost less than nothing lead back.
    unsigned int freeHead_ = none;
    Array<ParserBackPtr> entries_;
    Array<unsigned int> buckets_;
    Array<unsigned int> freed_;
};

}  // namespace QEL
