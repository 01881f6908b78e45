#pragma once

#include "base/IndexMap.h"
#include "lm/LanguageModel.h"

namespace QEL {

/// Two words that followed each other.
struct Bigram {
    unsigned int first;
    unsigned int second;

    bool operator==(const Bigram&) const = default;
    std::uint32_t hashCode() const { return first ^ second << 16; }
};

/// Expects the words and pairs of words that were said lately more than the model below does.
class LmBigramCache : public LanguageModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmBigramCache", LanguageModel)

public:
    /// Remembers n pairs, 65535 at most, and gives them the share `lambda` once it is full. Within
    /// that share `a1` is the part of single words. Words below `commonCutoff` are so frequent that
    /// the model below knows them best.
    LmBigramCache(LanguageModel* lm, unsigned int n, float a1, float lambda,
                  unsigned int commonCutoff);
    static Ref<LanguageModel> readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels);
    static void registerClassForDeserialization() { registerReader<LmBigramCache>(); }

    /// Forgets all pairs.
    void reset();
    void addWordPair(unsigned int first, unsigned int second);
    /// Adds the pairs of a text, which begins a sentence or goes on with one.
    void addContext(const Array<unsigned int>& words, bool sentenceStart);
    void addContext(const Array<String>& words, bool sentenceStart);
    // The pairs, oldest first, one word after the other. Setting them forgets none.
    void setCacheContent(const Array<String>& words);
    Array<String> getCacheContent() const;

    String toString() const override;
    void replaceVocab(Vocab* newVocab) override;
    float score(const unsigned int* words, int n) override;
    float scoreStat(const unsigned int* words, int n, int& order) override;
    void negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) override;
    void resetCache(int orderN) override { lm_->resetCache(orderN); }
    /// Writes the pairs for the eyes of people.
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
    /// The word, or "<UNK>" for one without number; throws without that.
    unsigned int wordOrUnk(unsigned int word, const char* message) const;

    float weight() const;
    /// The cache's probability of a word that isn't common.
    float uncommonProbability(unsigned int word) const;
    float cacheProbability(const unsigned int* words, int n);
    float mixedScore(const unsigned int* words, int n, float score);
    void mixExactly(unsigned int history, Array<ModelScore>& costs);
    void mixFast(unsigned int history, Array<ModelScore>& costs);
    /// What pairs give to the words that followed the history word, by `followers_`.
    float pairPart(unsigned int history, unsigned int count) const {
        return (1 - a1_) * static_cast<float>(count) / static_cast<float>(historyCounts_[history]);
    }
    void countFollowers(unsigned int history, int step);

    Ref<LanguageModel> lm_;
    unsigned int n_;
    unsigned int nextSlot_ = 0;
    float a1_;
    float lambda_;
    bool full_ = false;  // The oldest pair is then at `nextSlot_`.
    unsigned int commonCutoff_;
    unsigned int commonTokens_ = 0;
    float uncommonMass_ = 1.0f;
    Array<unsigned short> unigramCounts_;
    Array<unsigned short> historyCounts_;
    Array<unsigned int> firstWords_;
    Array<unsigned int> secondWords_;
    IndexMap<unsigned int, Bigram, unsigned short> pairCounts_;
    Array<unsigned short> followers_;  // By word; all 0 between calls.
    // New costs of words that weren't said lately, by their old ones. They hang on the weight.
    Array<int> costMemo_;
    float memoWeight_ = 0.0f;
};

}  // namespace QEL
