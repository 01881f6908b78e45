#pragma once

#include "base/IndexMap.h"
#include "lm/LanguageModel.h"

namespace QEL {

/// A pair of words that have followed each other.
struct Bigram {
    unsigned int first;
    unsigned int second;

    bool operator==(const Bigram&) const = default;
    std::uint32_t hashCode() const { return first ^ second << 16; }
};

/// Gives words and pairs of words that were said lately a higher probability than the model below
/// does.
class LmBigramCache : public LanguageModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmBigramCache", LanguageModel)

public:
    /// Remembers `n` pairs, at most 65535. A full cache has the share `lambda` in the probability,
    /// of which the part `a1` goes to single words. Words with a number below `commonCutoff` are so
    /// frequent that only the model below judges them.
    LmBigramCache(LanguageModel* lm, unsigned int n, float a1, float lambda,
                  unsigned int commonCutoff);
    static Ref<LanguageModel> readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels);
    static void registerClassForDeserialization() { registerReader<LmBigramCache>(); }

    /// Forgets all pairs.
    void reset();
    void addWordPair(unsigned int first, unsigned int second);
    /// Adds the pairs of words in a text. `sentenceStart` tells whether the text begins a sentence.
    void addContext(const Array<unsigned int>& words, bool sentenceStart);
    void addContext(const Array<String>& words, bool sentenceStart);
    // The words of all pairs one after the other, the oldest pair first. Setting them adds pairs
    // and forgets none.
    void setCacheContent(const Array<String>& words);
    Array<String> getCacheContent() const;

    String toString() const override;
    void replaceVocab(Vocab* newVocab) override;
    float score(const unsigned int* words, int n) override;
    float scoreStat(const unsigned int* words, int n, int& order) override;
    void negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) override;
    void resetCache(int orderN) override { lm_->resetCache(orderN); }
    /// Writes the pairs as text, for debugging.
    void save(IWriter* out) override;
    void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                       bool stopAtMatch) override;
    void read(ObjectInputStream*) {}
    void write(ObjectOutputStream* out, bool partial) const override;

private:
    static constexpr int kVersion = 0;
    static constexpr int kMagic = 1234567;
    static constexpr const char* kName = "LmBigramCache";

    unsigned int getTotal() const { return full_ ? n_ : nextSlot_; }
    void updateIfGrown();
    void evictOldest();
    /// The word, or "<UNK>" for one that the model has no number for. Throws when there is no
    /// "<UNK>".
    unsigned int wordOrUnk(unsigned int word, const char* message) const;

    float weight() const;
    /// The probability that the cache gives to a word, which must not be a common one.
    float uncommonProbability(unsigned int word) const;
    float cacheProbability(const unsigned int* words, int n);
    float mixedScore(const unsigned int* words, int n, float score);
    void mixExactly(unsigned int history, Array<ModelScore>& costs);
    void mixFast(unsigned int history, Array<ModelScore>& costs);
    /// The part of a word's probability that comes from pairs. `count` is how often the word has
    /// followed `history`.
    float pairPart(unsigned int history, unsigned int count) const {
        return (1 - a1_) * static_cast<float>(count) / static_cast<float>(historyCounts_[history]);
    }
    void countFollowers(unsigned int history, int step);

    Ref<LanguageModel> lm_;
    unsigned int n_;
    unsigned int nextSlot_ = 0;
    float a1_;
    float lambda_;
    bool full_ = false;  // Whether all slots are in use. Then the oldest pair is at `nextSlot_`.
    unsigned int commonCutoff_;
    unsigned int commonTokens_ = 0;
    float uncommonMass_ = 1.0f;
    Array<unsigned short> unigramCounts_;
    Array<unsigned short> historyCounts_;
    Array<unsigned int> firstWords_;
    Array<unsigned int> secondWords_;
    IndexMap<unsigned int, Bigram, unsigned short> pairCounts_;
    // How often each word has followed the history word. All 0 between calls.
    Array<unsigned short> followers_;
    // For words that weren't said lately, the new cost for each old one. Valid for a single weight.
    Array<int> costMemo_;
    float memoWeight_ = 0.0f;
};

}  // namespace QEL
