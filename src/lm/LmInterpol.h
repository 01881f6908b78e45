#pragma once

#include "base/IReader.h"
#include "lm/LanguageModel.h"

namespace QEL {

/// Mixes two models. The main one gives the vocabulary; the second one has words of its own and
/// mostly is that of a speaker.
class LmInterpol : public LanguageModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmInterpol", LanguageModel)

public:
    /// Marks words without a weight of their own.
    static constexpr float kNoLambda = 99999.0f;

    /// `lambda` is the share of the main model. `lm2` may be null; else it must know all words of
    /// the main model, or have "<UNK>". With `logInt`, logarithms are mixed in place of
    /// probabilities.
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
    /// Writes the weights of single words as text.
    void save(IWriter* out) override;
    void load(IReader* in);
    void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                       bool stopAtMatch) override;
    void read(ObjectInputStream* in);
    void write(ObjectOutputStream* out, bool partial) const override;

    /// Sets the share of the main model. Not-a-number changes nothing.
    void setDefaultLambda(float value);
    /// Sets the second model. With null, only the main one is used. When the model lacks words or
    /// contains this one, throws and changes nothing.
    void setLm2(LanguageModel* lm);
    /// Finds a word in the second model, or with `VOCABINDEXNULL` all words.
    void setMapping(unsigned int word);
    void updateVocabSize();
    /// Moves the weight toward the value that suits the words from index `from` up to before `to`.
    /// The old weight counts as much as `priorCount` words. Returns the new one.
    float adaptLambda(const unsigned int* words, int from, int to, int priorCount);
    float adaptLambda(const Array<unsigned int>& words, int from, int to, int priorCount) {
        return adaptLambda(words.data(), from, to, priorCount);
    }
    using LanguageModel::perplexity;
    /// Always throws.
    double perplexity(CountsStream* counts, const Array<float>& lambdas);

    /// The share of the main model. Use `setDefaultLambda` to change it.
    float lambda = 1.0f;
    Ref<LanguageModel> lm2;
    /// The main model's share after each word, or `kNoLambda`.
    Array<float> wordLambdas;

private:
    static constexpr int kVersion = 3;
    static constexpr const char* kName = "LmInterpol";

    /// What to do with words for which the second model has neither a number nor "<UNK>".
    enum class MissingWords { Refused, Unknown };
    /// 256 * log10 of a share, and of the ratio between the other share and it.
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
    // The number that each word of this model has in the second one. Only filled while there is a
    // second model.
    Array<unsigned int> mapping_;
    // The logarithms for `lambda`. Only valid when both models have a share.
    Logs logs_{0, 0};
    bool logInt_;
    Array<unsigned int> mappedHistory_;
    Array<ModelScore> costs2_;
};

/// Takes the second model and the weights out of an interpolation, so that it can be stored without
/// them. Puts them back in its destructor. Ask the model for no scores in between.
class LmInterpolRestorer {
public:
    explicit LmInterpolRestorer(LmInterpol* lm)
        : lm_(lm), lm2_(lm->lm2), lambda_(lm->lambda), wordLambdas_(lm->wordLambdas) {}
    ~LmInterpolRestorer() {
        // Set directly: the model still knows the same words, but `setLm2` may refuse it because of
        // words that have joined since.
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
