#pragma once

#include <type_traits>

#include "lm/LanguageModel.h"
#include "lm/WordIndexMap.h"

namespace QEL {

/// The first layer of a tree of N-grams: single words, by their numbers in the vocabulary.
class LmNgramBaseUnigrams {
public:
    int size() const { return unigramCosts.size(); }
    /// Adds new words, which have the probability 0 and no children.
    void resize(unsigned int n);
    /// Sets where each word's children are, from how many it has.
    void setKgramIndices(const Array<int>& childCounts);
    /// Where the children of a word end in the next layer.
    int childEnd(int word) const { return kgramIndices[word]; }
    void reportMemoryLocal(const RefObject* owner, MemoryReport* report) const;

    Array<ModelScore> unigramCosts;
    Array<ModelScore> unigramBackoffs;  ///< Logarithms, not costs.
    Array<int> kgramIndices;
};

// Two ways to store the scores of a layer. `Code` is the type of a stored score, `Sum` the type in
// which scores are added up.

/// Scores as signed codes, with one linear scale for the whole model. Sums are raw numbers.
class LinearScores {
public:
    using Code = signed char;
    using Sum = int;
    static constexpr bool kHasTables = false;
    static constexpr bool kHasWordMap = false;
    struct Table {};

    ModelScore getScale() const { return scale_; }
    void setScale(ModelScore scale);

    int valueOf(Code code, const Table&) const { return values_[static_cast<unsigned char>(code)]; }
    static int sumOf(ModelScore x) { return x.raw(); }
    static float toScore(int sum) { return ModelScore::fromRaw(sum).toFloat(); }
    static ModelScore toCost(int sum) { return ModelScore::fromRaw(sum); }

private:
    ModelScore scale_{0};
    int values_[256] = {};
};

/// Scores as numbers in a table that each layer has, or as plain logarithms.
template <class T>
class TableScores {
public:
    using Code = T;
    using Sum = float;
    static constexpr bool kHasTables = !std::is_same_v<T, float>;
    static constexpr bool kHasWordMap = true;
    struct NoTable {};
    using Table = std::conditional_t<kHasTables, Array<float>, NoTable>;

    static float valueOf(Code code, const Table& table) {
        if constexpr (kHasTables) {
            return table[code];
        } else {
            return code;
        }
    }
    static float sumOf(ModelScore x) { return x.toFloat(); }
    static float toScore(float sum) { return sum; }
    static ModelScore toCost(float sum) {
        // Has no call, so that loops over arrays vectorise.
        constexpr float kLimit = 0x40000000;
        const float raw = sum * 256.0f;
        return ModelScore::fromRaw(static_cast<int>(raw > kLimit    ? kLimit
                                                    : raw < -kLimit ? -kLimit
                                                                    : raw));
    }
};

/// The last layer: N-grams of full length, sorted by the words before the last one and then by the
/// last one.
template <class Scores>
class NgramLeaves {
public:
    using Code = typename Scores::Code;

    int size() const { return wordIds.size(); }
    /// Appends an entry. Returns its position.
    int append(unsigned int word, Code score);
    void ensureCapacity(int n);
    unsigned int wordAt(int position) const {
        const unsigned short id = wordIds[position];
        if constexpr (Scores::kHasWordMap) {
            if (id == kWordInMap) return wordXMap.get(static_cast<unsigned int>(position));
        }
        return id;
    }
    /// The position of a word among the entries from `first` to `last`, or -1.
    int find(int first, int last, unsigned int word) const;

    Array<unsigned short> wordIds;
    Array<Code> scores;
    [[no_unique_address]] typename Scores::Table scoreTable;
    WordIndexMap wordXMap;  ///< For words that don't fit into 16 bits.
};

/// A layer in between: N-grams of one length, which have children in the next layer.
template <class Scores>
class NgramNodes : public NgramLeaves<Scores> {
public:
    using Code = typename Scores::Code;
    using NgramLeaves<Scores>::size;

    /// Appends an entry without children. Returns its position.
    int append(unsigned int word, Code score, Code backoff);
    void ensureCapacity(int n);
    void minimize() { this->wordXMap.minimize(); }
    /// Sets where each entry's children are, from how many it has.
    void setKgramIndices(const Array<int>& childCounts);
    void reportMemoryLocal(const RefObject* owner, MemoryReport* report) const;
    int childEnd(int position) const {
        return static_cast<int>(blockBases[position >> blockShift] +
                                static_cast<unsigned int>(kgramIndices[position]));
    }

    // The ends of children are counted from the base of a block of 2^blockShift entries.
    int blockShift = 9;
    int blockSize = 512;
    Array<unsigned int> blockBases;
    Array<int> kgramIndices;
    Array<Code> backoffs;
    [[no_unique_address]] typename Scores::Table backoffTable;
};

extern template class NgramLeaves<LinearScores>;
extern template class NgramLeaves<TableScores<unsigned char>>;
extern template class NgramLeaves<TableScores<unsigned short>>;
extern template class NgramLeaves<TableScores<float>>;
extern template class NgramNodes<LinearScores>;
extern template class NgramNodes<TableScores<unsigned char>>;
extern template class NgramNodes<TableScores<unsigned short>>;
extern template class NgramNodes<TableScores<float>>;

}  // namespace QEL
