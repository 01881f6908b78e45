#pragma once

#include "base/Array.h"
#include "base/FixedPointNumber.h"
#include "base/IWriter.h"
#include "base/NamedResource.h"
#include "base/ObjectInputStream.h"
#include "word/Vocab.h"

namespace QEL {

class CountsStream;
class LmWordQuery;

/// Tells how probable a word is after other words. Words are numbers of the model's vocabulary,
/// oldest first; scores are logarithms of base 10. Models may hold further ones. Serves one thread
/// at a time, since scoring fills caches.
///
///     const unsigned int words[] = {john, dashwood, said};
///     const float score = lm->score(words, 2);  // of "said" after "john dashwood"
class LanguageModel : public NamedResource {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LanguageModel", NamedResource)

public:
    /// The score of probability zero.
    static constexpr float kZeroScore = -25.0f;
    /// The cost of probability zero.
    static constexpr ModelScore kZeroCost = ModelScore::fromRaw(6400);

    explicit LanguageModel(Vocab* vocab) : vocab(vocab) {}
    /// Always returns null: only derived classes can be read.
    static Ref<LanguageModel> readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels);

    String toString() const override = 0;
    /// Replaces the vocabulary. The new one must have all words of the present one under the same
    /// numbers.
    virtual void replaceVocab(Vocab* newVocab);
    /// The score of words[n] after words[0] to words[n - 1].
    virtual float score(const unsigned int* words, int n) = 0;
    /// The same. Also sets `order` to the length of the N-gram that gave the score.
    virtual float scoreStat(const unsigned int* words, int n, int& order) = 0;
    /// Computes the cost of each word of the vocabulary after a history.
    virtual void negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) = 0;
    /// Called when parameters have changed, or another pass begins. `orderN` is the order of the
    /// machine that uses the model.
    virtual void resetCache(int /*orderN*/) {}
    virtual void save(IWriter* out) = 0;
    /// Adds all models of a class to `found`, among this one and those inside it. With
    /// `stopAtMatch`, doesn't look inside models that it has found.
    virtual void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                               bool stopAtMatch) = 0;
    /// Stores the model. With `partial`, leaves out the models inside it, which its reader then has
    /// to be given.
    virtual void write(ObjectOutputStream* out, bool partial) const = 0;

    /// The sum of all scores for which the query asks.
    float query(LmWordQuery* query);
    float queryLine(LmWordQuery* /*query*/) { return 0.0f; }
    double perplexity(LmWordQuery* query);
    double perplexity(CountsStream* counts);

    /// Turns a score into a cost. Fractions are cut off.
    static constexpr ModelScore toCost(float score) {
        return ModelScore::fromRaw(saturate<int>(score * -256.0f));
    }
    /// The word, or `VOCABINDEXNULL` for a number that this model's vocabulary doesn't have. Used
    /// for words that come from another model.
    unsigned int wordOrNull(unsigned int word) const {
        return word < vocab->getSize() ? word : VOCABINDEXNULL;
    }

    Ref<Vocab> vocab;
};

/// The vocabulary for a model that is being read: the given one, or the stored one if that is null
/// or empty. Then the stored one takes over the flag of the given one.
Vocab* chooseVocab(Vocab* stored, Vocab* given);
/// Reads the vocabulary that is stored with a model. Returns what `chooseVocab` chooses.
Ref<Vocab> readVocabOfModel(ObjectInputStream* in, Vocab* given);

}  // namespace QEL
