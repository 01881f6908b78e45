/*
 * Keeps recent answers of another model in a table where each key has exactly one slot, so a new
 * entry overwrites the old one there. Only score uses the table; scoreStat and negScoreLine go
 * straight to the model. The constructor goes through setCacheSize and resetCache, so the slots
 * exist before the first score.
 */
#include "lm/LmScoreCache.h"

#include <algorithm>

#include "base/Log.h"
#include "base/ObjectOutputStream.h"
#include "lm/LmComposite.h"

namespace QEL {

namespace {

constexpr int kMaxStoredSize = 1 << 18;

}  // namespace

LmScoreCache::LmScoreCache(LanguageModel* lm, int cacheSize, int orderN)
    : LanguageModel(lm->vocab.get()), lm_(lm), orderN_(orderN) {
    setCacheSize(cacheSize);
}

int LmScoreCache::setCacheSize(int size) {
    if (size <= 0 || size > kMaxCacheSize) {
        QEL_THROW(IllegalArgumentException, "Illegal cache size");
    }
    cacheSize_ = size;
    resetCache(orderN_);
    return cacheSize_;
}

void LmScoreCache::resetCache(int orderN) {
    // With a size of 65536, for example, the remainder in score would depend on the last word
    // alone; a prime lets the earlier words count too. A size of 10 becomes 11, and a prime stays,
    // so repeated resets don't make the table grow.
    cacheSize_ =
        static_cast<int>(Hash::getPrimeGreaterOrEqual(static_cast<unsigned int>(cacheSize_)));
    *Log::getInfo() << "Resetting LmScoreCache - cacheSize=" << cacheSize_ << " orderN=" << orderN
                    << "\n";
    // Shrinking to 0 first makes the slots start anew with wordCount 0, which matches no query.
    slots_.resize(0);
    slots_.resize(cacheSize_);
    orderN_ = orderN;
}

float LmScoreCache::score(const unsigned int* words, int n) {
    if (orderN_ > kMaxOrder) return lm_->score(words, n);
    // The word to score is words[n], after n words of history. With orderN_ 3 and n = 5, wordCount
    // is 3 and first points at words[3]. The model below is then asked with n = 2.
    const int wordCount = std::min(n + 1, std::max(orderN_, 1));
    const unsigned int* first = words + n + 1 - wordCount;
    std::uint64_t key = 0;
    // Four words of 16 bits fill the key. Larger word numbers overlap in it, so a hit is decided
    // by comparing the words and not the keys.
    for (int i = 0; i < wordCount; ++i) key = key << 16 | first[i];
    Slot& slot = slots_[static_cast<std::ptrdiff_t>(key % static_cast<unsigned int>(cacheSize_))];
    if (slot.wordCount != wordCount || !std::equal(first, first + wordCount, slot.words.begin())) {
        // Asks with the words of the key only: with more words, the answer would depend on who has
        // asked first.
        slot.score = lm_->score(first, wordCount - 1);
        std::copy(first, first + wordCount, slot.words.begin());
        slot.wordCount = wordCount;
    }
    return slot.score;
}

void LmScoreCache::replaceVocab(Vocab* newVocab) {
    LanguageModel::replaceVocab(newVocab);
    lm_->replaceVocab(newVocab);
}

void LmScoreCache::findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                                 bool stopAtMatch) {
    if (detail::findLmObject(this, cls, found, stopAtMatch)) return;
    lm_->findLmObjects(cls, found, stopAtMatch);
}

String LmScoreCache::toString() const {
    return "<LmScoreCache cacheSize=\"" + String::valueOf(cacheSize_) + "\" orderN=\"" +
           String::valueOf(orderN_) + "\"> <args> " + lm_->toString() + "</args> </LmScoreCache>";
}

// version, model (full form only), order, size
void LmScoreCache::write(ObjectOutputStream* out, bool partial) const {
    out->write(kVersion);
    if (!partial) out->writeReference(lm_, false);
    out->write(orderN_);
    out->write(cacheSize_);
}

Ref<LanguageModel> LmScoreCache::readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                                  const Array<Ref<LanguageModel>>& subModels) {
    // The version is read only to get to the next field.
    in->readInt();
    const Ref<LanguageModel> lm = detail::readWrappedModel(kName, in, vocab, subModels);
    const int orderN = in->readInt();
    // Limited, so that a damaged size can't take all memory. The size changes no score.
    const int cacheSize = std::min(in->readInt(), kMaxStoredSize);
    return new LmScoreCache(lm.get(), cacheSize, orderN);
}

}  // namespace QEL
