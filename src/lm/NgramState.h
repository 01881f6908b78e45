#pragma once

#include <array>

#include "word/Vocab.h"

namespace QEL {

// The states of N-gram machines: the last words, the oldest first. `VOCABINDEXNULL` stands for no
// word.

namespace detail {

String historyText(const unsigned int* words, int n, const Vocab* vocab);

}  // namespace detail

struct UnigramState {
    static constexpr int kWordCount = 0;

    UnigramState() = default;
    explicit UnigramState(unsigned long long) {}
    unsigned long long id() const { return 0; }

    std::array<unsigned int, kWordCount> words{};
};

struct BigramState {
    static constexpr int kWordCount = 1;

    BigramState() = default;
    explicit BigramState(unsigned long long id) : words{static_cast<unsigned int>(id)} {}
    unsigned long long id() const { return words[0]; }

    std::array<unsigned int, kWordCount> words{};
};

/// Two words. The older one is in the low 32 bits.
struct TrigramState {
    static constexpr int kWordCount = 2;

    TrigramState() = default;
    explicit TrigramState(unsigned long long id)
        : words{static_cast<unsigned int>(id), static_cast<unsigned int>(id >> 32)} {}
    TrigramState(unsigned int older, unsigned int newer) : words{older, newer} {}
    unsigned long long id() const {
        return words[0] | static_cast<unsigned long long>(words[1]) << 32;
    }
    String toString(const Vocab* vocab) const {
        return detail::historyText(words.data(), kWordCount, vocab);
    }

    std::array<unsigned int, kWordCount> words{};
};

/// Three words of 21 bits each. The oldest is in the lowest bits. All bits set means no word.
struct FourGramState {
    static constexpr int kWordCount = 3;
    static constexpr int kWordBits = 21;
    static constexpr unsigned int kNoWord = (1u << kWordBits) - 1;

    FourGramState() = default;
    explicit FourGramState(unsigned long long id)
        : words{unpack(id), unpack(id >> kWordBits), unpack(id >> 2 * kWordBits)} {}
    FourGramState(unsigned int oldest, unsigned int middle, unsigned int newest)
        : words{oldest, middle, newest} {}
    unsigned long long id() const {
        return pack(words[0]) | pack(words[1]) << kWordBits | pack(words[2]) << 2 * kWordBits;
    }
    String toString(const Vocab* vocab) const {
        return detail::historyText(words.data(), kWordCount, vocab);
    }

    std::array<unsigned int, kWordCount> words{};

private:
    static unsigned long long pack(unsigned int word) { return word & kNoWord; }
    static unsigned int unpack(unsigned long long field) {
        const unsigned int word = static_cast<unsigned int>(field) & kNoWord;
        return word == kNoWord ? VOCABINDEXNULL : word;
    }
};

}  // namespace QEL
