/*
 * Mixes the probabilities of a language model with those of a cache of recent word pairs. A ring
 * of n_ slots holds the pairs, and addWordPair keeps the counts of first words, second words and
 * whole pairs in step with it. score and scoreStat judge one word, negScoreLine a whole line of
 * costs; while the ring is empty they pass on the model's own result. The counts are indexed by
 * word number, so updateIfGrown has to run before scoring or adding uses them.
 */
#include "lm/LmBigramCache.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/Log.h"
#include "base/ObjectOutputStream.h"
#include "lm/LmComposite.h"

namespace QEL {

namespace {

constexpr unsigned int kMaxPairs = 65535;  // The highest number that the counters can hold.
constexpr double kLn10 = 2.302585092994046;
/// The memo has a place for each cost below 32.0.
constexpr int kMemoSize = 8192;
constexpr int kNoCost = -1;

using Table = std::array<float, 1001>;

/// The logarithms of i / 1000.
const Table& log10Table() {
    static const Table table = [] {
        Table entries;
        // The logarithm of 0 isn't finite. fastLog10 doesn't reach this entry, since it raises p
        // to at least 0.001 before the lookup.
        entries[0] = 0.0f;
        entries[1] = -3.0f;
        for (std::size_t i = 2; i < entries.size(); ++i) {
            entries[i] = std::log10(static_cast<float>(i) * 0.001f);
        }
        return entries;
    }();
    return table;
}

/// 10 to the power -i / 100.
const Table& pow10Table() {
    static const Table table = [] {
        Table entries;
        for (std::size_t i = 0; i < entries.size(); ++i) {
            // The factor is -ln(10) / 100, so entry 25 holds 10^-0.25, about 0.562.
            entries[i] =
                static_cast<float>(std::exp(static_cast<double>(i) * -0.023025850929940462));
        }
        return entries;
    }();
    return table;
}

double powerOf10(double x) { return std::exp(x * kLn10); }

// Cuts the score to steps of 0.01: -0.256 uses entry 25 and gives about 0.562 instead of 0.555.
// Positive scores, those from -10 down and NaN go to powerOf10.
float fastPow10(float x) {
    if (x > 0) {
        *Log::getInfo() << "WARNING: LmBigramCache::fastPow10() expects val<=0, but val="
                        << String::valueOf(x) << "\n";
    } else if (x > -10) {
        return pow10Table()[static_cast<std::size_t>(-(x * 100))];
    }
    return static_cast<float>(powerOf10(x));
}

float fastLog10(float p) {
    // The negated comparison also catches NaN, which can't be turned into a table index.
    if (!(p > 0)) return LanguageModel::kZeroScore;
    if (p > 1) {
        *Log::getErr() << "WARNING: LmBigramCache::fastLog10() expects val<=1 but val="
                       << String::valueOf(p) << "\n";
        return static_cast<float>(std::log(static_cast<double>(p)) * 0.43429448190325176);
    }
    float thousands = 0.0f;
    // Moves p up by three decimal places a round: 0.0002505 becomes 0.2505 with -3 set aside, and
    // entry 250 adds about -0.602, which makes -3.602.
    while (p < 0.001f) {
        p *= 1000;
        thousands -= 3;
    }
    return thousands + log10Table()[static_cast<std::size_t>(p * 1000)];
}

}  // namespace

// Shares the vocabulary of `lm`, so word numbers mean the same in both. If the model gives the
// common words 0.6 in total without a history, uncommonMass_ becomes 0.4, to be divided among the
// other words in the cache.
LmBigramCache::LmBigramCache(LanguageModel* lm, unsigned int n, float a1, float lambda,
                             unsigned int commonCutoff)
    : LanguageModel(lm->vocab.get()),
      lm_(lm),
      n_(n),
      a1_(a1),
      lambda_(lambda),
      commonCutoff_(std::min(commonCutoff, vocab->getSize())) {
    if (!(a1 >= 0.0f && a1 <= 1.0f)) {
        QEL_THROW(IllegalArgumentException,
                  "Unigram/bigram weighting factor a1 needs to be in range [0.0,1.0]");
    }
    // One word may fill all n slots, so n must fit into the counters. With no slots, weight()
    // would divide by zero.
    if (n < 1 || n > kMaxPairs) {
        QEL_THROW(IllegalArgumentException,
                  "LmBigramCache holds 1 to 65535 pairs, not " + String::valueOf(n));
    }
    reset();
    if (commonCutoff_ == 0) return;
    Array<ModelScore> costs;
    lm->negScoreLine({}, costs);
    float sum = 0.0f;
    for (unsigned int word = 0; word < commonCutoff_; ++word) {
        sum = static_cast<float>(sum + powerOf10(-costs[word].toFloat()));
    }
    // Rounding can lift the sum above 1, and a negative mass would make negative probabilities.
    uncommonMass_ = std::max(1 - sum, 0.0f);
}

void LmBigramCache::reset() {
    nextSlot_ = 0;
    full_ = false;
    commonTokens_ = 0;
    // Emptied first, because updateIfGrown returns at once when the size is right and the old
    // counts would survive.
    unigramCounts_.resize(0);
    historyCounts_.resize(0);
    updateIfGrown();
    firstWords_.resize(static_cast<int>(n_));
    secondWords_.resize(static_cast<int>(n_));
    pairCounts_ = IndexMap<unsigned int, Bigram, unsigned short>(n_);
}

void LmBigramCache::updateIfGrown() {
    const int n = static_cast<int>(vocab->getSize());
    if (unigramCounts_.size() == n) return;
    unigramCounts_.resize_(n, 0);
    historyCounts_.resize_(n, 0);
    followers_.resize_(n, 0);
}

// Takes the pair at `nextSlot_` out of the counts, but leaves the slot itself to be overwritten by
// the caller. Valid only when the ring is full, as only then is this the oldest pair.
void LmBigramCache::evictOldest() {
    const Bigram oldest{firstWords_[nextSlot_], secondWords_[nextSlot_]};
    --unigramCounts_[oldest.second];
    if (oldest.second < commonCutoff_) --commonTokens_;
    --historyCounts_[oldest.first];
    const unsigned int pair = pairCounts_.getIndex(oldest);
    if (pair == pairCounts_.none) {
        *Log::getErr() << "Implementation bug\n";
    } else if (--pairCounts_.valueAt(pair) == 0) {
        // Otherwise pairs long gone would pile up in the map, and save() would list them with a
        // count of 0.
        pairCounts_.remove(oldest);
    }
}

void LmBigramCache::addWordPair(unsigned int first, unsigned int second) {
    updateIfGrown();
    if (std::max(first, second) >= vocab->getSize()) {
        QEL_THROW(IndexOutOfBoundsException,
                  "Illegal word index " + String::valueOf(std::max(first, second)));
    }
    // The old pair goes before the new one is counted. With 65535 slots that all hold the same
    // word, counting first would make the counter wrap to 0.
    if (full_) evictOldest();
    firstWords_[nextSlot_] = first;
    secondWords_[nextSlot_] = second;
    ++unigramCounts_[second];
    if (second < commonCutoff_) ++commonTokens_;
    ++historyCounts_[first];
    const unsigned int pair = pairCounts_.getIndex({first, second});
    if (pair == pairCounts_.none) {
        pairCounts_.put({first, second}, 1);
    } else {
        ++pairCounts_.valueAt(pair);
    }
    if (++nextSlot_ == n_) {
        full_ = true;
        nextSlot_ = 0;
    }
}

unsigned int LmBigramCache::wordOrUnk(unsigned int word, const char* message) const {
    if (word < vocab->getSize()) return word;
    const unsigned int unk = vocab->getIndex("<UNK>");
    if (unk == VOCABINDEXNULL) QEL_THROW(NoSuchElementException, message);
    return unk;
}

void LmBigramCache::addContext(const Array<unsigned int>& words, bool sentenceStart) {
    constexpr const char* kMessage = "Unknown words in 'addContext', but '<UNK>' not defined";
    if (words.empty()) return;
    const int size = words.size();
    const int most = static_cast<int>(n_);
    const unsigned int start = vocab->getIndex("<s>");
    // Earlier pairs would be pushed out of the ring anyway. With ten words and n_ = 4, `next` is 6
    // and the loop adds the pairs 5-6 to 8-9, counted from 0. `next` is at least 1, which the
    // index below needs.
    int next = size - 1 > most ? size - most : 1;
    unsigned int history = words[next - 1];
    if (sentenceStart) {
        history = start;
        --next;
    }
    history = wordOrUnk(history, kMessage);
    for (; next < size; ++next) {
        const unsigned int word = wordOrUnk(words[next], kMessage);
        // A "<s>" within the text isn't counted as a follower, but it becomes the history of the
        // next word.
        if (word != start) addWordPair(history, word);
        history = word;
    }
}

void LmBigramCache::addContext(const Array<String>& words, bool sentenceStart) {
    Array<unsigned int> indices;
    for (const String& word : words) indices.pushBack(vocab->getIndex(word));
    addContext(indices, sentenceStart);
}

void LmBigramCache::setCacheContent(const Array<String>& words) {
    constexpr const char* kMessage = "Unknown words in 'setCacheContent', but '<UNK>' not defined";
    // The pairs don't overlap as in addContext: a b c d gives a-b and c-d. A last word without a
    // partner is ignored.
    for (int i = 0; i + 1 < words.size(); i += 2) {
        const unsigned int first = wordOrUnk(vocab->getIndex(words[i]), kMessage);
        addWordPair(first, wordOrUnk(vocab->getIndex(words[i + 1]), kMessage));
    }
}

Array<String> LmBigramCache::getCacheContent() const {
    Array<String> words;
    for (unsigned int i = 0, total = getTotal(); i < total; ++i) {
        // With n_ = 4 and nextSlot_ = 1, a full ring is read in the order 1, 2, 3, 0.
        const unsigned int slot = full_ ? (nextSlot_ + i) % n_ : i;
        words.pushBack(vocab->getWord(firstWords_[slot]));
        words.pushBack(vocab->getWord(secondWords_[slot]));
    }
    return words;
}

// With lambda_ = 0.2 and 50 of 200 slots in use, the cache has a share of 0.05.
float LmBigramCache::weight() const {
    if (full_) return lambda_;
    return lambda_ * (static_cast<float>(nextSlot_) / static_cast<float>(n_));
}

// Divides uncommonMass_ by frequency among the uncommon second words in the ring: 3 of 40 with a
// mass of 0.4 give 0.03. If the ring holds only common ones, the result is 0.
float LmBigramCache::uncommonProbability(unsigned int word) const {
    const unsigned int tokens = getTotal() - commonTokens_;
    if (tokens == 0 || word >= static_cast<unsigned int>(unigramCounts_.size())) return 0.0f;
    return static_cast<float>(unigramCounts_[word]) * uncommonMass_ / static_cast<float>(tokens);
}

// Judges words[n] after words[n - 1]. With a1_ = 0.3, a single probability of 0.03 and a word that
// came after 2 of 5 uses of its history, the result is 0.009 + 0.7 * 0.4 = 0.289. Without a
// history the single probability counts in full.
float LmBigramCache::cacheProbability(const unsigned int* words, int n) {
    const unsigned int word = words[n];
    const float single = word < commonCutoff_ ? static_cast<float>(powerOf10(lm_->score(&word, 0)))
                                              : uncommonProbability(word);
    if (n == 0) return single;
    const unsigned int history = words[n - 1];
    const unsigned int pair = pairCounts_.getIndex({history, word});
    const float rest =
        pair == pairCounts_.none ? 0.0f : pairPart(history, pairCounts_.valueAt(pair));
    return a1_ * single + rest;
}

// The mix is made of probabilities, so the model's log10 score is converted before it and the sum
// after it.
float LmBigramCache::mixedScore(const unsigned int* words, int n, float score) {
    updateIfGrown();
    const float share = weight();
    return fastLog10(share * cacheProbability(words, n) + (1 - share) * fastPow10(score));
}

float LmBigramCache::score(const unsigned int* words, int n) {
    const float score = lm_->score(words, n);
    return getTotal() == 0 ? score : mixedScore(words, n, score);
}

float LmBigramCache::scoreStat(const unsigned int* words, int n, int& order) {
    const float score = lm_->scoreStat(words, n, order);
    if (getTotal() == 0) return score;
    // The cache judges by pairs, so the order is 2 at least.
    if (n > 0) order = std::max(order, 2);
    return mixedScore(words, n, score);
}

void LmBigramCache::negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) {
    lm_->negScoreLine(history, costs);
    if (getTotal() == 0) return;
    updateIfGrown();
    unsigned int last = history.empty() ? VOCABINDEXNULL : wordOrNull(history.back());
    // A word that starts no pair in the ring has no followers, so both scans below can be left
    // out.
    if (last != VOCABINDEXNULL && historyCounts_[last] == 0) last = VOCABINDEXNULL;
    if (last != VOCABINDEXNULL) countFollowers(last, 1);
    if (commonCutoff_ != 0) {
        mixExactly(last, costs);
    } else {
        mixFast(last, costs);
    }
    // Takes back the counts of the first scan, which spares clearing an array as long as the
    // vocabulary. The ring must not change between the two calls, and leaving the method there
    // would spoil the next line.
    if (last != VOCABINDEXNULL) countFollowers(last, -1);
}

void LmBigramCache::countFollowers(unsigned int history, int step) {
    const int total = static_cast<int>(getTotal());
    for (int i = 0; i < total; ++i) {
        if (firstWords_[i] != history) continue;
        unsigned short& count = followers_[secondWords_[i]];
        count = static_cast<unsigned short>(count + step);
    }
}

// Uses exact powers and logarithms instead of the tables. The model is asked for a second line
// without history, from which the common words take their single probability.
void LmBigramCache::mixExactly(unsigned int history, Array<ModelScore>& costs) {
    Array<ModelScore> singleCosts;
    lm_->negScoreLine({}, singleCosts);
    const float share = weight();
    for (unsigned int word = 0; word < static_cast<unsigned int>(costs.size()); ++word) {
        const float single = word < commonCutoff_
                                 ? static_cast<float>(powerOf10(-singleCosts[word].toFloat()))
                                 : uncommonProbability(word);
        float cached = a1_ * single;
        // `history` may be VOCABINDEXNULL, but then followers_ holds only zeros and pairPart isn't
        // called.
        if (followers_[word] != 0) cached += pairPart(history, followers_[word]);
        const double below = powerOf10(-costs[word].toFloat());
        const auto p = static_cast<float>(share * cached + (1 - share) * below);
        costs[word] = p > 0 ? ModelScore(-std::log10(static_cast<double>(p))) : kZeroCost;
    }
}

void LmBigramCache::mixFast(unsigned int history, Array<ModelScore>& costs) {
    const float share = weight();
    // The new cost of a word outside the cache depends only on its old cost and on the weight,
    // which can change with each pair until the ring is full.
    if (costMemo_.empty() || memoWeight_ != share) {
        costMemo_.resize(0);
        costMemo_.resize_(kMemoSize, kNoCost);
        memoWeight_ = share;
    }
    const auto mixed = [share](ModelScore cost, float cached) {
        return toCost(fastLog10(share * cached + (1 - share) * fastPow10(-cost.toFloat())));
    };
    for (int word = 0; word < costs.size(); ++word) {
        ModelScore& cost = costs[word];
        // A word with no count here is the second word of no slot, so it has no followers_ entry
        // above 0 either and can use the memo.
        if (unigramCounts_[word] != 0) {
            float cached = a1_ * uncommonProbability(static_cast<unsigned int>(word));
            if (followers_[word] != 0) cached += pairPart(history, followers_[word]);
            cost = mixed(cost, cached);
        } else if (static_cast<unsigned int>(cost.raw()) < kMemoSize) {
            // 8192 places for costs below 32.0 make 256 steps to 1.0, so a cost of 2.0 is found at
            // 512. The cast in the condition turns negative costs into huge numbers, which keeps
            // them out of the memo.
            int& known = costMemo_[cost.raw()];
            if (known == kNoCost) known = mixed(cost, 0.0f).raw();
            cost = ModelScore::fromRaw(known);
        } else {
            cost = mixed(cost, 0.0f);
        }
    }
}

void LmBigramCache::replaceVocab(Vocab* newVocab) {
    LanguageModel::replaceVocab(newVocab);
    lm_->replaceVocab(newVocab);
}

void LmBigramCache::findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                                  bool stopAtMatch) {
    if (detail::findLmObject(this, cls, found, stopAtMatch)) return;
    lm_->findLmObjects(cls, found, stopAtMatch);
}

String LmBigramCache::toString() const {
    return "<LmBigramCache a1=\"" + String::valueOf(a1_) + "\" lambda=\"" +
           String::valueOf(lambda_) + "\" n=\"" + String::valueOf(n_) + "\" commonCutoff=\"" +
           String::valueOf(commonCutoff_) + "\"> <args> " + lm_->toString() +
           "</args> </LmBigramCache>";
}

void LmBigramCache::save(IWriter* out) {
    *out << "\\LmCache:\n";
    pairCounts_.forEachByBucket([&](unsigned int i) {
        const Bigram& pair = pairCounts_.keyAt(i);
        *out << vocab->getWord(pair.first) << " " << vocab->getWord(pair.second) << " = "
             << int{pairCounts_.valueAt(i)} << "\n";
    });
    *out << "@&#%@&%@&^%@#*^%@*&^%@&^%*@^#%*&^@%#&*@^#%@*&^#%@#*&^%@#&*^%\n";
    // Goes by slot and not by age, so in a full ring the first line needn't be the oldest pair,
    // unlike in getCacheContent.
    for (unsigned int i = 0; i < getTotal(); ++i) {
        *out << vocab->getWord(firstWords_[i]) << " " << vocab->getWord(secondWords_[i]) << "\n";
    }
    *out << "\\end\\\n";
}

// version, model (full form only), pair count, weights, common words, magic number
void LmBigramCache::write(ObjectOutputStream* out, bool partial) const {
    // readAndConstruct relies on this order of fields. The pairs aren't written, so a cache that
    // is read back starts empty; setCacheContent can fill it again.
    out->write(kVersion);
    if (!partial) out->writeReference(lm_, false);
    out->write(n_);
    out->write(lambda_);
    out->write(a1_);
    out->write(commonCutoff_);
    out->write(kMagic);
}

Ref<LanguageModel> LmBigramCache::readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                                   const Array<Ref<LanguageModel>>& subModels) {
    in->readInt();
    const Ref<LanguageModel> lm = detail::readWrappedModel(kName, in, vocab, subModels);
    const auto n = static_cast<unsigned int>(in->readInt());
    const float lambda = in->readFloat();
    const float a1 = in->readFloat();
    const auto commonCutoff = static_cast<unsigned int>(in->readInt());
    const Ref<LmBigramCache> cache(new LmBigramCache(lm.get(), n, a1, lambda, commonCutoff));
    cache->read(in);
    // Another number here shows that the fields before it weren't read the way they were written.
    if (in->readInt() != kMagic) {
        QEL_THROW(IOException, "Illegal binary format, didn't find magic.");
    }
    return cache;
}

}  // namespace QEL
