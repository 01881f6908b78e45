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
    /// Answers null: only the classes below can be read.
    static Ref<LanguageModel> readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels);

    String toString() const override = 0;
    /// Takes a vocabulary that has all words of the present one at the same numbers.
    virtual void replaceVocab(Vocab* newVocab);
    /// The score of words[n] after words[0] to words[n - 1].
    virtual float score(const unsigned int* words, int n) = 0;
    /// The same, and the length of the N-gram that gave the score.
    virtual float scoreStat(const unsigned int* words, int n, int& order) = 0;
    /// The cost of each word of the vocabulary after the history.
    virtual void negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) = 0;
    /// Parameters have changed, or another pass begins. `orderN` is that of the machine that walks
    /// the model.
    virtual void resetCache(int /*orderN*/) {}
    virtual void save(IWriter* out) = 0;
    /// Adds all models of the class, from this one down. With `stopAtMatch` those inside a model
    /// that was found are left out.
    virtual void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                               bool stopAtMatch) = 0;
    /// A model that is stored partially leaves its models out; its reader must be given them.
    virtual void write(ObjectOutputStream* out, bool partial) const = 0;

    /// The sum of the scores that the query asks for.
    float query(LmWordQuery* query);
    float queryLine(LmWordQuery* /*query*/) { return 0.0f; }
    double perplexity(LmWordQuery* query);
    double perplexity(CountsStream* counts);

    /// The cost of a score: fractions are cut off.
    static constexpr ModelScore toCost(float score) {
        return ModelScore::fromRaw(saturate<int>(score * -256.0f));
    }
    /// What one model passes on to another for a word that may have come from elsewhere.
    unsigned int wordOrNull(unsigned int word) const {
        return word < vocab->getSize() ? word : VOCABINDEXNULL;
    }

    Ref<Vocab> vocab;
};

/// The vocabulary for a model that is read: the given one, unless it is null or empty. The stored
/// one then takes its flag over.
Vocab* chooseVocab(Vocab* stored, Vocab* given);
/// Reads the vocabulary that is stored with a model, and chooses.
Ref<Vocab> readVocabOfModel(ObjectInputStream* in, Vocab* given);

}  // namespace QEL
