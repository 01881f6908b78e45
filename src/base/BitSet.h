#pragma once

#include <bit>
#include <cstdint>

#include "base/Array.h"

namespace QEL {

/// A fixed number of bits in 32-bit words: bit i is bit i mod 32 of word i / 32. Indexes are not
/// checked.
class BitSet {
public:
    explicit BitSet(int size = 0) { resize(size); }

    int size() const { return size_; }
    /// Changes the number of bits. New ones are 0.
    void resize(int size) {
        words_.resize_((size + 31) / 32, 0);
        size_ = size;
        if (size % 32) words_.back() &= (1u << size % 32) - 1;
    }

    bool test(int i) const { return words_[i >> 5] >> (i & 31) & 1; }
    void set(int i) { words_[i >> 5] |= 1u << (i & 31); }
    void clear(int i) { words_[i >> 5] &= ~(1u << (i & 31)); }
    void clearAll() { std::fill(words_.begin(), words_.end(), 0); }
    int count() const {
        int n = 0;
        for (std::uint32_t word : words_) n += std::popcount(word);
        return n;
    }

    // Both sets must have the same size.
    BitSet& operator|=(const BitSet& other) {
        for (int w = 0; w < words_.size(); ++w) words_[w] |= other.words_[w];
        return *this;
    }
    BitSet& andNot(const BitSet& other) {
        for (int w = 0; w < words_.size(); ++w) words_[w] &= ~other.words_[w];
        return *this;
    }

    /// Calls f(i) for each bit that is set, in ascending order.
    template <class F>
    void forEach(F f) const {
        for (int w = 0; w < words_.size(); ++w) {
            for (std::uint32_t word = words_[w]; word; word &= word - 1) {
                f(w * 32 + std::countr_zero(word));
            }
        }
    }

    Array<std::uint32_t>& words() { return words_; }
    const Array<std::uint32_t>& words() const { return words_; }

    bool operator==(const BitSet&) const = default;

private:
    Array<std::uint32_t> words_;
    int size_ = 0;
};

}  // namespace QEL
