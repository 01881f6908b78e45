/*
 * Holds what language models share: scoring a query word by word, perplexity, and the choice or
 * exchange of a vocabulary. Scoring maps words to numbers, then calls the derived model's
 * `scoreStat` for each word to be scored. Results go partly into the query's counters, which
 * `perplexity` reads afterwards.
 */
#include "lm/LanguageModel.h"

#include <cmath>

#include "lm/LmWordQuery.h"

namespace QEL {

Ref<LanguageModel> LanguageModel::readAndConstruct(ObjectInputStream*, Vocab*,
                                                   const Array<Ref<LanguageModel>>&) {
    return nullptr;
}

// All words are checked before the change, so a throw leaves the old vocabulary in place.
// Additional words in the new one are allowed.
void LanguageModel::replaceVocab(Vocab* newVocab) {
    if (vocab == newVocab) return;
    for (unsigned int i = 0, n = vocab->getSize(); i < n; ++i) {
        if (newVocab->getIndex(vocab->getWord(i)) != i) {
            QEL_THROW(IllegalArgumentException,
                      "New vocab must preserve vocab indices for all words defined in the language "
                      "model.");
        }
    }
    vocab = newVocab;
}

float LanguageModel::query(LmWordQuery* query) {
    const unsigned int unk = vocab->getIndex("<UNK>");
    Array<unsigned int> indices;
    for (int p = query->firstIndex; p < query->endIndex; ++p) {
        unsigned int index = vocab->getIndex(query->getWord(p));
        if (index == VOCABINDEXNULL) index = unk;
        if (index == VOCABINDEXNULL) {
            QEL_THROW(NoSuchElementException,
                      "Query required <UNK> mapping, but <UNK> not in vocabulary.");
        }
        indices.pushBack(index);
    }
    float total = 0.0f;
    // Earlier words serve only as history. With `firstIndex` 2 and `scoreFrom` 4, scoring starts
    // at position 2 of `indices`.
    for (int j = std::max(query->scoreFrom - query->firstIndex, 0); j < indices.size(); ++j) {
        if (indices[j] == unk) {
            ++query->unkN;
            if (query->unkHandling == 1 || query->unkHandling == 2) {
                ++query->skippedN;
                continue;
            }
        }
        int order = 0;
        const float score = scoreStat(indices.data(), j, order);
        if (query->unkHandling == 2) {
            // The words that the score rests on: for `j` 5 and order 3, positions 3 to 5. The
            // order is known only after scoring, so this test can't come earlier.
            const ArrayRange<unsigned int> ngram{indices.begin() + std::max(0, j - order + 1),
                                                 indices.begin() + j + 1};
            if (find(ngram, unk) >= 0) {
                ++query->skippedN;
                continue;
            }
        }
        query->incrHit(order);
        ++query->scoredN;
        total += score;
    }
    return total;
}

double LanguageModel::perplexity(LmWordQuery* query) {
    const float score = this->query(query);
    // Avoids a division by zero. Otherwise a total of -6 over 3 words gives 10 to the power of 2,
    // or 100.
    if (query->scoredN == 0) return 1.0;
    return std::pow(10.0, static_cast<double>(-score / static_cast<float>(query->scoredN)));
}

double LanguageModel::perplexity(CountsStream*) {
    QEL_THROW(Exception, "LanguageModel::perplexity disabled");
}

Vocab* chooseVocab(Vocab* stored, Vocab* given) {
    if (given && given->getSize() > 0) return given;
    if (given) stored->setExtendable(given->isExtendable());
    return stored;
}

Ref<Vocab> readVocabOfModel(ObjectInputStream* in, Vocab* given) {
    Ref<Vocab> stored;
    // Read even if the given vocabulary wins, so that the stream moves past it.
    readNonNull(in, stored);
    return chooseVocab(stored.get(), given);
}

}  // namespace QEL
