#pragma once

#include "base/IReader.h"
#include "lm/LanguageModel.h"

namespace QEL {

/// Mixes two models: a main one, whose vocabulary it uses, and another one with words of its own,
/// mostly those of a user.
class LmInterpol : public LanguageModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmInterpol", LanguageModel)

public:
    /// Stands among the weights of words for those without a weight of their own.
    static constexpr float kNoLambda = 99999.0f;

    /// `lambda` is the share of the main model. `lm2` may be null; otherwise it must have all words
    /// of the main one, or "<UNK>". With `logInt` the logarithms are mixed, not the probabilities.
    LmInterpol(LanguageModel* lm1, LanguageModel* lm2, float lambda, bool logInt)
        : LmInterpol(lm1, lm2, lambda, logInt, MissingWords::Refused) {}
    static Ref<LanguageModel> readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels);
    static void registerClassForDeserialization() { registerReader<LmInterpol>(); }

    String toString() const override;
    void replaceVocab(Vocab* newVocab) override;
    float score(const unsigned int* words, int n) override;
    float scoreStat(const unsigned int* words, int n, int& order) override;
    void negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) override;
    void resetCache(int orderN) override;
    /// Writes the weights of words as text.
    void save(IWriter* out) override;
    void load(IReader* in);
    void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                       bool stopAtMatch) override;
    void read(ObjectInputStream* in);
    void write(ObjectOutputStream* out, bool partial) const override;

    /// Not-a-number changes nothing.
    void setDefaultLambda(float value);
    /// Null leaves the main model alone. Throws, and changes nothing, when the model lacks words or
    /// contains this one.
    void setLm2(LanguageModel* lm);
    /// Looks up a word of the second model, or all of them with `VOCABINDEXNULL`.
    void setMapping(unsigned int word);
    void updateVocabSize();
    /// Moves the weight to where the words `from` to `to` - 1 want it. The old one counts as much
    /// as `priorCount` words. Returns the new one.
    float adaptLambda(const unsigned int* words, int from, int to, int priorCount);
    float adaptLambda(const Array<unsigned int>& words, int from, int to, int priorCount) {
        return adaptLambda(words.data(), from, to, priorCount);
    }
    using LanguageModel::perplexity;
    /// Throws.
    double perplexity(CountsStream* counts, const Array<float>& lambdas);

    /// The share of the main model. To be set by `setDefaultLambda`.
    float lambda = 1.0f;
    Ref<LanguageModel> lm2;
    /// The shares after single words, or `kNoLambda`.
    Array<float> wordLambdas;

private:
    static constexpr int kVersion = 3;
    static constexpr const char* kName = "LmInterpol";

    /// What becomes of words that the second model doesn't know in any way.
    enum class MissingWords { Refused, Unknown };
    /// 256 * log10 of a share, and of the other one divided by it.
    struct Logs {
        int lambda;
        int ratio;
    };

    LmInterpol(LanguageModel* lm1, LanguageModel* lm2, float lambda, bool logInt,
               MissingWords missing);

    static Logs logsOf(float lambda);
    Logs logsFor(float weight) const { return weight == lambda ? logs_ : logsOf(weight); }
    Array<unsigned int> mapWords(const LanguageModel& lm, unsigned int unk,
                                 MissingWords missing) const;
    void updateIfGrown() {
        if (static_cast<unsigned int>(wordLambdas.size()) != vocab->getSize()) updateVocabSize();
    }
    void setWordLambda(const String& word, float value);
    float weightAfter(unsigned int word) const;
    unsigned int mapped(unsigned int word) const {
        return word < static_cast<unsigned int>(mapping_.size()) ? mapping_[word] : VOCABINDEXNULL;
    }
    bool isUnknown(unsigned int mappedWord) const {
        return mappedWord == lm2UnkIndex_ || mappedWord == VOCABINDEXNULL;
    }
    void mapHistory(const unsigned int* words, int n);
    template <class ScoreBy>
    float mix(const unsigned int* words, int n, int& order, ScoreBy scoreBy);
    float mixScores(float score1, float score2, float weight) const;

    Ref<LanguageModel> lm1_;
    unsigned int lm2UnkIndex_ = VOCABINDEXNULL;
    Array<unsigned int> mapping_;  // By words of this model; filled while there is a second one.
    Logs logs_{0, 0};              // Of `lambda`, when both models have a share.
    bool logInt_;
    Array<unsigned int> mappedHistory_;
    Array<ModelScore> costs2_;
};

/// Puts the second model and the weights of an interpolation back at its end, so that it can be
/// stored without them. Until then it must not be asked for scores.
class LmInterpolRestorer {
public:
    explicit LmInterpolRestorer(LmInterpol* lm)
        : lm_(lm), lm2_(lm->lm2), lambda_(lm->lambda), wordLambdas_(lm->wordLambdas) {}
    ~LmInterpolRestorer() {
        // It still knows the model's words. `setLm2` may refuse those that have joined since.
        lm_->lm2 = lm2_;
        lm_->setDefaultLambda(lambda_);
        lm_->wordLambdas = wordLambdas_;
    }
    LmInterpolRestorer(const LmInterpolRestorer&) = delete;
    LmInterpolRestorer& operator=(const LmInterpolRestorer&) = delete;

private:
    Ref<LmInterpol> lm_;
    Ref<LanguageModel> lm2_;
    float lambda_;
    Array<float> wordLambdas_;
};

}  // namespace QEL
