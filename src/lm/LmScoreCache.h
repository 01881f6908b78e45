#pragma once

#include <array>

#include "lm/LanguageModel.h"

namespace QEL {

/// Remembers the scores that another model gave last.
class LmScoreCache : public LanguageModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmScoreCache", LanguageModel)

public:
    static constexpr int kMaxCacheSize = 16777199;
    /// The most words by which scores are remembered. Models of a higher order aren't cached.
    static constexpr int kMaxOrder = 4;

    LmScoreCache(LanguageModel* lm, int cacheSize, int orderN);
    static Ref<LanguageModel> readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels);
    static void registerClassForDeserialization() { registerReader<LmScoreCache>(); }

    Ref<LanguageModel> getLm() const { return lm_; }
    /// Forgets all scores. Returns the new size, which may be a little larger than was asked for.
    int setCacheSize(int size);

    String toString() const override;
    void replaceVocab(Vocab* newVocab) override;
    float score(const unsigned int* words, int n) override;
    float scoreStat(const unsigned int* words, int n, int& order) override {
        return lm_->scoreStat(words, n, order);
    }
    void negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) override {
        lm_->negScoreLine(history, costs);
    }
    /// Forgets all scores. The model behind keeps those that it remembers itself.
    void resetCache(int orderN) override;
    void save(IWriter*) override {}
    void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                       bool stopAtMatch) override;
    void write(ObjectOutputStream* out, bool partial) const override;

private:
    static constexpr int kVersion = 0;
    static constexpr const char* kName = "LmScoreCache";

    struct Slot {
        std::array<unsigned int, kMaxOrder> words;  ///< Oldest first.
        int wordCount = 0;                          ///< 0 for an empty slot.
        float score;
    };

    Ref<LanguageModel> lm_;
    int orderN_;
    int cacheSize_ = 0;
    Array<Slot> slots_;
};

}  // namespace QEL
