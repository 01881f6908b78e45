/*
 * Lets each word of its vocabulary stand for one or more words of the model below. `maps_` holds
 * these sequences. Scoring writes the history into `expansion_` with its words replaced, asks the
 * model below for the elements of the new word and sums up the results, less a compensation for
 * the added words. The scoring methods share `expansion_`, so calls on one object must not
 * overlap. `resetCache` may put an `LmScoreCache` around the model below.
 */
#include "lm/LmMultiwordMap.h"

#include <cmath>

#include "base/Log.h"
#include "base/ObjectOutputStream.h"
#include "lm/LmComposite.h"
#include "lm/LmScoreCache.h"

namespace QEL {

namespace {

constexpr int kMultiwordsForCache = 100;
constexpr long long kSlotsForMultiword = 100;

void checkWord(unsigned int word, const Vocab& vocab) {
    if (word < vocab.getSize()) return;
    QEL_THROW(IndexOutOfBoundsException, "Illegal word index " + String::valueOf(word));
}

}  // namespace

LmMultiwordMap::LmMultiwordMap(Vocab* vocab, LanguageModel* lm, float lmWeight, float lmPenalty)
    : LanguageModel(vocab), lmWeight(lmWeight), lmPenalty(lmPenalty), lm_(lm) {
    init();
}

void LmMultiwordMap::init() {
    // `updateVocabSize` only adds entries past the end of `maps_`, so it takes this clearing to
    // bring words back to their first mapping.
    maps_.removeAllElements();
    updateVocabSize();
}

void LmMultiwordMap::updateVocabSize() {
    const unsigned int unk = lm_->vocab->getIndex("<UNK>");
    for (unsigned int n = vocab->getSize(); static_cast<unsigned int>(maps_.size()) < n;) {
        const unsigned int own =
            lm_->vocab->getIndex(vocab->getWord(static_cast<unsigned int>(maps_.size())));
        maps_.pushBack({own == VOCABINDEXNULL ? unk : own});
    }
}

void LmMultiwordMap::setMap(unsigned int word, const Array<unsigned int>& sequence) {
    updateIfGrown();
    checkWord(word, *vocab);
    // Sequences in `maps_` are never empty: `negScoreLine` reads the first element without a
    // check.
    if (sequence.empty()) return;
    for (unsigned int element : sequence) checkWord(element, *lm_->vocab);
    maps_[word] = sequence;
}

void LmMultiwordMap::append(unsigned int word) {
    // An unknown word still takes one place, so that its neighbours in the history don't move next
    // to each other.
    if (word >= static_cast<unsigned int>(maps_.size())) {
        expansion_.pushBack(VOCABINDEXNULL);
        return;
    }
    for (unsigned int element : maps_[word]) expansion_.pushBack(element);
}

void LmMultiwordMap::expand(const unsigned int* words, int n) {
    updateIfGrown();
    expansion_.resize(0);
    for (int i = 0; i < n; ++i) append(words[i]);
}

// Multiplied by `lmWeight`, the result is `lmPenalty` for each word beyond the first. With 3
// words, penalty 2 and weight 4 it is 2 * 2 / 4 = 1; a single word gives 0.
float LmMultiwordMap::compensationFor(int wordCount) const {
    const float compensation = static_cast<float>(wordCount - 1) * lmPenalty / lmWeight;
    // With the weight 0 there is nothing to compensate.
    return std::isfinite(compensation) ? compensation : 0.0f;
}

template <class ScoreBy>
float LmMultiwordMap::scoreSequence(const unsigned int* words, int n, ScoreBy scoreBy) {
    expand(words, n);
    // By the chain rule, the score is a sum over the elements of the new word, each one given the
    // history and the elements before it. With 4 elements of history and a word of 3, i runs from
    // 4 to 6.
    const int first = expansion_.size();
    append(words[n]);
    float sum = 0.0f;
    for (int i = first; i < expansion_.size(); ++i) sum += scoreBy(i);
    return sum - compensationFor(expansion_.size() - first);
}

float LmMultiwordMap::score(const unsigned int* words, int n) {
    return scoreSequence(words, n, [&](int i) { return lm_->score(expansion_.data(), i); });
}

float LmMultiwordMap::scoreStat(const unsigned int* words, int n, int& order) {
    bool isFirst = true;
    return scoreSequence(words, n, [&](int i) {
        int ofLater;
        // The caller gets the order of the first element. Those of the later elements are dropped.
        int& found = isFirst ? order : ofLater;
        isFirst = false;
        return lm_->scoreStat(expansion_.data(), i, found);
    });
}

void LmMultiwordMap::negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) {
    expand(history.data(), history.size());
    const int historySize = expansion_.size();
    // One call gives the costs of all first elements. It must come before the loop, which changes
    // `expansion_`.
    lm_->negScoreLine(expansion_, lmCosts_);
    costs.resize(maps_.size());
    for (int word = 0; word < maps_.size(); ++word) {
        const Array<unsigned int>& sequence = maps_[word];
        ModelScore cost = sequence[0] == VOCABINDEXNULL ? kZeroCost : lmCosts_[sequence[0]];
        if (sequence.size() > 1) {
            // Cuts off what an earlier word has left behind, then adds the whole sequence as
            // context. The first element is already in the cost, so i starts one later.
            expansion_.resize(historySize);
            append(static_cast<unsigned int>(word));
            for (int i = historySize + 1; i < expansion_.size(); ++i) {
                cost -= ModelScore(lm_->score(expansion_.data(), i));
            }
            // Added where `scoreSequence` subtracts, since a cost is a negative score.
            cost += ModelScore(compensationFor(sequence.size()));
        }
        costs[word] = cost;
    }
}

void LmMultiwordMap::resetCache(int orderN) {
    if (dynamicCast<LmScoreCache>(lm_)) {
        lm_->resetCache(orderN);
    } else {
        addScoreCache(orderN);
    }
}

void LmMultiwordMap::addScoreCache(int orderN) {
    if (const auto* cache = dynamicCast<LmScoreCache>(lm_)) {
        *Log::getInfo() << "Dumping existing LmScoreCache on LmMultiwordMap\n";
        // The old cache comes off first, so that caches don't nest.
        lm_ = cache->getLm();
    }
    long long count = 0;
    for (const Array<unsigned int>& sequence : maps_) count += sequence.size() > 1;
    if (count < kMultiwordsForCache) return;
    *Log::getInfo() << "Wrapping LmMultiwordMap in an LmScoreCache of orderN=" << orderN << "\n";
    // For 250 words with longer sequences this gives 25000 slots, if the limit allows it.
    const long long size =
        std::min<long long>(kSlotsForMultiword * count, LmScoreCache::kMaxCacheSize);
    lm_ = new LmScoreCache(lm_.get(), static_cast<int>(size), orderN);
}

void LmMultiwordMap::findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                                   bool stopAtMatch) {
    if (detail::findLmObject(this, cls, found, stopAtMatch)) return;
    lm_->findLmObjects(cls, found, stopAtMatch);
}

void LmMultiwordMap::save(IWriter*) { QEL_THROW(NotImplementedException, nullptr); }

String LmMultiwordMap::toString() const {
    return "<LmMultiwordMap lmWeight=\"" + String::valueOf(lmWeight) + "\" lmPenalty=\"" +
           String::valueOf(lmPenalty) + "\"> <args> " + lm_->toString() +
           "</args> </LmMultiwordMap>";
}

// vocabulary and model (full form only), weight, penalty, words that stand for others, null
void LmMultiwordMap::write(ObjectOutputStream* out, bool partial) const {
    if (!partial) {
        // Only the model inside a cache is stored; `resetCache` can add a new cache later.
        const auto* cache = dynamicCast<LmScoreCache>(lm_);
        out->writeReference(vocab);
        out->writeReference(cache ? cache->getLm() : lm_, false);
    }
    out->write(lmWeight);
    out->write(lmPenalty);
    const Vocab& below = *lm_->vocab;
    const unsigned int unk = below.getIndex("<UNK>");
    for (int word = 0; word < maps_.size(); ++word) {
        const String text = vocab->getWord(static_cast<unsigned int>(word));
        const Array<unsigned int>& sequence = maps_[word];
        // Left out, since they stand for themselves. A word that the model below lacks may have
        // been added before the model had "<UNK>".
        if (sequence.size() == 1 && (sequence[0] == unk || sequence[0] == VOCABINDEXNULL ||
                                     below.getWord(sequence[0]) == text)) {
            continue;
        }
        out->write(text);
        out->write(sequence.size());
        for (unsigned int element : sequence) out->write(below.getWord(element));
    }
    // Ends the loop in `read`, which has no count to go by.
    out->write(String());
}

void LmMultiwordMap::read(ObjectInputStream* in) {
    const unsigned int unk = lm_->vocab->getIndex("<UNK>");
    for (String text = in->readString(); !text.isNull(); text = in->readString()) {
        Array<unsigned int> sequence;
        readElements<String>(in, sequence, in->readCount(), [&](const String& element) {
            const unsigned int index = lm_->vocab->getIndex(element);
            return index == VOCABINDEXNULL ? unk : index;
        });
        const unsigned int word = vocab->getIndex(text);
        // The sequence has been read by now, so a word that the vocabulary lacks can be skipped
        // without losing the place in the stream.
        if (word != VOCABINDEXNULL) setMap(word, sequence);
    }
}

Ref<LanguageModel> LmMultiwordMap::readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                                    const Array<Ref<LanguageModel>>& subModels) {
    const auto [words, lm] = detail::readMappedModel(kName, in, vocab, subModels);
    const float lmWeight = in->readFloat();
    const float lmPenalty = in->readFloat();
    // The constructor gives all words their first mapping, and `read` then changes just those that
    // were stored.
    const Ref<LmMultiwordMap> map(new LmMultiwordMap(words.get(), lm.get(), lmWeight, lmPenalty));
    map->read(in);
    return map;
}

}  // namespace QEL
