/*
 * Builds and searches the layers of an N-gram tree, in which an entry stores only where its
 * children end in the next layer. They begin where those of the entry before end, so children must
 * be appended in the order of their parents. Entries are appended first; once the children are
 * counted, setKgramIndices turns the counts into ends. The children of an entry are sorted by
 * word, and find relies on that order.
 */
#include "lm/NgramLayers.h"

#include <cstdint>

#include "base/MemoryReport.h"

namespace QEL {

namespace {

template <class T>
void report(const RefObject* owner, MemoryReport* report, const Array<T>& array) {
    report->increment(owner, array.capacity() * static_cast<int>(sizeof(T)), 1);
}

/// The first of n sorted numbers that is not below x. Written without branches that depend on the
/// numbers: the processor couldn't foretell them.
const unsigned short* lowerBound(const unsigned short* first, int n, unsigned short x) {
    // Each round drops half of the range. For 2, 5, 7 and x = 6, half is 2 and 5 < 6, so first
    // moves on to 7. Then half is 1, 7 is not below 6, and first stays there. With n = 0 nothing
    // is read.
    while (n > 0) {
        const int half = (n + 1) / 2;
        first += -static_cast<int>(first[half - 1] < x) & half;
        n -= half;
    }
    return first;
}

}  // namespace

void LmNgramBaseUnigrams::resize(unsigned int n) {
    // New words take the last end as their own, so their range of children is empty and the ends
    // stay in ascending order.
    const int end = kgramIndices.empty() ? 0 : kgramIndices.back();
    unigramCosts.resize_(static_cast<int>(n), LanguageModel::kZeroCost);
    unigramBackoffs.resize_(static_cast<int>(n), -LanguageModel::kZeroCost);
    kgramIndices.resize_(static_cast<int>(n), end);
}

void LmNgramBaseUnigrams::setKgramIndices(const Array<int>& childCounts) {
    if (childCounts.size() != size()) {
        QEL_THROW(IllegalArgumentException, "Size of bigramN doesn't match size of unigram layer.");
    }
    kgramIndices.resize(size());
    int end = 0;
    // Counts of 2, 0, 3 become the ends 2, 2, 5: the second word has the empty range from 2 to 2.
    for (int i = 0; i < size(); ++i) kgramIndices[i] = end += childCounts[i];
}

void LmNgramBaseUnigrams::reportMemoryLocal(const RefObject* owner, MemoryReport* report) const {
    QEL::report(owner, report, unigramCosts);
    QEL::report(owner, report, unigramBackoffs);
    QEL::report(owner, report, kgramIndices);
}

void LinearScores::setScale(ModelScore scale) {
    scale_ = scale;
    // valueOf looks codes up as unsigned bytes, so -1 lands at 255. The product needs 64 bits, as
    // a large scale times 128 may not fit into an int. With a raw scale of 100, code -64 gives
    // -50.
    for (int code = -128; code < 128; ++code) {
        // Rounds toward 0.
        values_[code & 0xFF] = static_cast<int>(std::int64_t{code} * scale.raw() / 128);
    }
}

template <class Scores>
int NgramLeaves<Scores>::append(unsigned int word, Code score) {
    const int position = wordIds.size();
    if constexpr (Scores::kHasWordMap) {
        // kWordInMap itself must go to the map too, or wordAt would take its id for the marker.
        if (word >= kWordInMap) {
            wordXMap.put(static_cast<unsigned int>(position), word);
            word = kWordInMap;
        }
    }
    // Without a map, a larger number would be cut to 16 bits and turn into another word, as 65537
    // into 1.
    if (word > 0xFFFF) {
        QEL_THROW(IllegalArgumentException,
                  "N-gram models hold words up to 65535, not " + String::valueOf(word));
    }
    scores.pushBack(score);
    return wordIds.pushBack(static_cast<unsigned short>(word));
}

template <class Scores>
void NgramLeaves<Scores>::ensureCapacity(int n) {
    wordIds.ensureCapacity(static_cast<std::size_t>(n));
    scores.ensureCapacity(static_cast<std::size_t>(n));
}

template <class Scores>
int NgramLeaves<Scores>::find(int first, int last, unsigned int word) const {
    if (Scores::kHasWordMap && word >= kWordInMap) {
        // Words whose numbers don't fit into 16 bits come last among the children of an entry.
        const int end = last;
        while (first < last) {
            const int middle = first + (last - first) / 2;
            if (wordAt(middle) < word) {
                first = middle + 1;
            } else {
                last = middle;
            }
        }
        return first < end && wordAt(first) == word ? first : -1;
    }
    if (word > 0xFFFF) return -1;
    const auto id = static_cast<unsigned short>(word);
    const unsigned short* end = wordIds.begin() + last;
    const unsigned short* found = lowerBound(wordIds.begin() + first, last - first, id);
    return found < end && *found == id ? static_cast<int>(found - wordIds.begin()) : -1;
}

template <class Scores>
int NgramNodes<Scores>::append(unsigned int word, Code score, Code backoff) {
    const int position = NgramLeaves<Scores>::append(word, score);
    // A placeholder: childEnd has no meaning for this entry until setKgramIndices has run.
    kgramIndices.pushBack(0);
    backoffs.pushBack(backoff);
    return position;
}

template <class Scores>
void NgramNodes<Scores>::ensureCapacity(int n) {
    NgramLeaves<Scores>::ensureCapacity(n);
    kgramIndices.ensureCapacity(static_cast<std::size_t>(n));
    backoffs.ensureCapacity(static_cast<std::size_t>(n));
    blockBases.ensureCapacity(static_cast<std::size_t>((n >> blockShift) + 1));
}

template <class Scores>
void NgramNodes<Scores>::setKgramIndices(const Array<int>& childCounts) {
    const int n = size();
    if (childCounts.size() != n) {
        QEL_THROW(IllegalArgumentException, "Size of kgramN doesn't match size of node-layer.");
    }
    // Finds the largest size for blocks with which there are at least two, and the children of each
    // can be numbered.
    const auto fits = [&](int shift) {
        std::uint64_t sum = 0;
        for (int i = 0; i < n; ++i) {
            if ((i & ((1 << shift) - 1)) == 0) sum = 0;
            sum += static_cast<unsigned int>(childCounts[i]);
            if (sum > 4294967293u) return false;
        }
        return true;
    };
    // For n = 1000, floorLog2(500) is 8, which gives four blocks of up to 256 entries.
    int shift = n < 2 ? 0 : floorLog2(static_cast<unsigned int>(n) / 2);
    while (!fits(shift)) {
        if (shift == 0) {
            QEL_THROW(IllegalArgumentException,
                      "There can be at most 65534 k-grams for each k-1 gram, re-compile with "
                      "bigger KGramIndex.");
        }
        --shift;
    }
    blockShift = shift;
    blockSize = 1 << shift;
    blockBases.resize(n == 0 ? 0 : ((n - 1) >> shift) + 1);
    unsigned int end = 0;
    // Counts of 3, 1, 2, 4 with shift 1 give the bases 0 and 4 and the ends 3, 4, 2, 6, so
    // childEnd(3) is 4 + 6 = 10. An end beyond the range of int is stored as a negative number,
    // which childEnd casts back.
    for (int i = 0; i < n; ++i) {
        unsigned int& base = blockBases[i >> shift];
        if ((i & (blockSize - 1)) == 0) base = end;
        end += static_cast<unsigned int>(childCounts[i]);
        kgramIndices[i] = static_cast<int>(end - base);
    }
}

template <class Scores>
void NgramNodes<Scores>::reportMemoryLocal(const RefObject* owner, MemoryReport* report) const {
    QEL::report(owner, report, blockBases);
    QEL::report(owner, report, kgramIndices);
    QEL::report(owner, report, this->wordIds);
    QEL::report(owner, report, this->scores);
    QEL::report(owner, report, backoffs);
}

// The bodies of these templates are visible only here, so a new kind of scores needs its lines
// here and the extern ones in the header.
template class NgramLeaves<LinearScores>;
template class NgramLeaves<TableScores<unsigned char>>;
template class NgramLeaves<TableScores<unsigned short>>;
template class NgramLeaves<TableScores<float>>;
template class NgramNodes<LinearScores>;
template class NgramNodes<TableScores<unsigned char>>;
template class NgramNodes<TableScores<unsigned short>>;
template class NgramNodes<TableScores<float>>;

}  // namespace QEL
