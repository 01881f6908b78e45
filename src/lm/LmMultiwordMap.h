#pragma once

#include "lm/LanguageModel.h"

namespace QEL {

/// Lets single words stand for several words of the model below, like "new york" for "new" and
/// "york". All other words stand for themselves.
class LmMultiwordMap : public LanguageModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmMultiwordMap", LanguageModel)

public:
    LmMultiwordMap(Vocab* vocab, LanguageModel* lm, float lmWeight, float lmPenalty);
    static Ref<LanguageModel> readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels);
    static void registerClassForDeserialization() { registerReader<LmMultiwordMap>(); }

    String toString() const override;
    float score(const unsigned int* words, int n) override;
    float scoreStat(const unsigned int* words, int n, int& order) override;
    void negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) override;
    /// Empties the cache of the model below. Also decides whether there has to be one.
    void resetCache(int orderN) override;
    /// Always throws.
    void save(IWriter* out) override;
    void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                       bool stopAtMatch) override;
    void read(ObjectInputStream* in);
    void write(ObjectOutputStream* out, bool partial) const override;

    /// Makes all words stand for themselves.
    void init();
    void updateVocabSize();
    /// Makes a word stand for a sequence of words of the model below. An empty sequence changes
    /// nothing.
    void setMap(unsigned int word, const Array<unsigned int>& sequence);
    /// Puts a cache before the model below, if many words stand for several.
    void addScoreCache(int orderN);

    // The weight by which the decoder multiplies scores, and the penalty that it adds for each word.
    // A word that stands for several only pays a single penalty.
    float lmWeight;
    float lmPenalty;

private:
    static constexpr const char* kName = "LmMultiwordMap";

    void updateIfGrown() {
        if (static_cast<unsigned int>(maps_.size()) != vocab->getSize()) updateVocabSize();
    }
    /// Writes the words for which these stand into `expansion_`.
    void expand(const unsigned int* words, int n);
    void append(unsigned int word);
    float compensationFor(int wordCount) const;
    template <class ScoreBy>
    float scoreSequence(const unsigned int* words, int n, ScoreBy scoreBy);

    Array<Array<unsigned int>> maps_;  // For each word the words for which it stands, at least one.
    Ref<LanguageModel> lm_;
    Array<unsigned int> expansion_;
    Array<ModelScore> lmCosts_;
};

}  // namespace QEL
