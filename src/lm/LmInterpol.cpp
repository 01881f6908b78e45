/*
 * Mixes the scores of a main and an optional second language model, with a weight that may depend
 * on the last word of the history. Words have the main model's numbers, and `mapping_` translates
 * them for the second model. `score` and `scoreStat` share `mix` for one word, while
 * `negScoreLine` handles the whole vocabulary in fixed-point costs, negative base-10 logarithms
 * times 256. These methods first call `updateIfGrown`, since the tables indexed by word must keep
 * up with a growing vocabulary.
 */
#include "lm/LmInterpol.h"

#include <array>
#include <cmath>

#include "base/ObjectOutputStream.h"
#include "lm/LmComposite.h"

namespace QEL {

namespace {

constexpr double kRoughLn10 = 2.302585;
constexpr int kTableSize = 512;
// How many entries the table has for a factor of ten.
constexpr float kTableScale = 134.0314178466797f;

/// 256 * log10(1 + 10^x) for x from -2 to 1.81.
const std::array<int, kTableSize>& logAddTable() {
    // Built at the first call, then shared by all models. Entry i belongs to x = -2 + i /
    // `kTableScale`, so entry 268 is near x = 0 and holds about 256 * log10(2) = 77.
    static const auto table = [] {
        std::array<int, kTableSize> entries;
        float x = -2.0f;
        for (int& entry : entries) {
            entry = saturate<int>(256 * std::log10(1 + std::exp(x * 2.302585092994046)));
            x += 0.0074609373696148396f;
        }
        return entries;
    }();
    return table;
}

bool isShared(float lambda) { return lambda > 0 && lambda < 1; }

float probabilityOf(float score) { return static_cast<float>(std::exp(score * kRoughLn10)); }

}  // namespace

LmInterpol::LmInterpol(LanguageModel* lm1, LanguageModel* lm2, float lambda, bool logInt,
                       MissingWords missing)
    : LanguageModel(lm1->vocab.get()), lm2(lm2), lm1_(lm1), logInt_(logInt) {
    setDefaultLambda(lambda);
    wordLambdas.resize_(static_cast<int>(vocab->getSize()), kNoLambda);
    if (lm2) {
        lm2UnkIndex_ = lm2->vocab->getIndex("<UNK>");
        mapping_ = mapWords(*lm2, lm2UnkIndex_, missing);
    }
}

Array<unsigned int> LmInterpol::mapWords(const LanguageModel& lm, unsigned int unk,
                                         MissingWords missing) const {
    // Filled apart from `mapping_`, so that an exception leaves the caller's old table as it was.
    Array<unsigned int> mapping(vocab->getSize());
    for (int i = 0; i < mapping.size(); ++i) {
        const String word = vocab->getWord(static_cast<unsigned int>(i));
        mapping[i] = lm.vocab->getIndex(word);
        if (mapping[i] != VOCABINDEXNULL) continue;
        if (unk == VOCABINDEXNULL && missing == MissingWords::Refused) {
            QEL_THROW(NoSuchElementException, "Word '" + word + "' and <UNK> undefined in LM 2.");
        }
        mapping[i] = unk;
    }
    return mapping;
}

void LmInterpol::setMapping(unsigned int word) {
    if (!lm2) return;
    if (word == VOCABINDEXNULL) {
        mapping_ = mapWords(*lm2, lm2UnkIndex_, MissingWords::Refused);
        return;
    }
    const String text = vocab->getWord(word);
    unsigned int index = lm2->vocab->getIndex(text);
    if (index == VOCABINDEXNULL) index = lm2UnkIndex_;
    if (index == VOCABINDEXNULL) {
        QEL_THROW(NoSuchElementException, "Word '" + text + "' and <UNK> undefined in LM 2.");
    }
    updateIfGrown();
    mapping_[word] = index;
}

void LmInterpol::updateVocabSize() {
    wordLambdas.resize_(static_cast<int>(vocab->getSize()), kNoLambda);
    if (!lm2) return;
    // Words that have joined the vocabulary may be unknown to both models. That is no reason to
    // stop decoding.
    while (mapping_.size() < wordLambdas.size()) {
        const unsigned int index =
            lm2->vocab->getIndex(vocab->getWord(static_cast<unsigned int>(mapping_.size())));
        mapping_.pushBack(index == VOCABINDEXNULL ? lm2UnkIndex_ : index);
    }
}

void LmInterpol::setLm2(LanguageModel* lm) {
    if (!lm) {
        lm2 = nullptr;
        return;
    }
    Array<Ref<LanguageModel>> inside;
    // Asks for all matches, not just the outermost, since this model may sit deep inside another
    // one. If it held itself, scoring would call itself without end.
    lm->findLmObjects(classInfo(), inside, false);
    for (const Ref<LanguageModel>& model : inside) {
        if (model.get() != this) continue;
        QEL_THROW(IllegalArgumentException, "LmInterpol: a model can't be its own second model");
    }
    const unsigned int unk = lm->vocab->getIndex("<UNK>");
    mapping_ = mapWords(*lm, unk, MissingWords::Refused);
    lm2UnkIndex_ = unk;
    lm2 = lm;
}

// Needs 0 < lambda < 1, or a logarithm isn't finite. For 0.25 the share gives about -154 and the
// ratio, which is 3, about 122.
LmInterpol::Logs LmInterpol::logsOf(float lambda) {
    const float ratio = (1 - lambda) / lambda;
    return {saturate<int>(256 * std::log10(static_cast<double>(lambda))),
            saturate<int>(256 * std::log10(static_cast<double>(ratio)))};
}

void LmInterpol::setDefaultLambda(float value) {
    if (std::isnan(value)) return;
    lambda = value;
    // At 0 or 1 `logs_` keeps its old values. They aren't read then, as only one model is used at
    // that weight.
    if (isShared(value)) logs_ = logsOf(value);
}

void LmInterpol::setWordLambda(const String& word, float value) {
    const unsigned int index = vocab->getIndex(word);
    if (index == VOCABINDEXNULL) return;
    updateIfGrown();
    wordLambdas[index] = std::isnan(value) ? kNoLambda : value;
}

float LmInterpol::weightAfter(unsigned int word) const {
    if (word >= static_cast<unsigned int>(wordLambdas.size())) return lambda;
    return wordLambdas[word] == kNoLambda ? lambda : wordLambdas[word];
}

void LmInterpol::mapHistory(const unsigned int* words, int n) {
    mappedHistory_.resize(n);
    for (int i = 0; i < n; ++i) mappedHistory_[i] = mapped(words[i]);
}

float LmInterpol::mixScores(float score1, float score2, float weight) const {
    // With p2 = 0 the mix is weight * p1, so the logarithm of the weight is just added. This must
    // come before the `logInt_` case, where `kZeroScore` would enter the average.
    if (score2 == kZeroScore) {
        const double log =
            weight == lambda ? logs_.lambda / 256.0 : std::log10(static_cast<double>(weight));
        return static_cast<float>(score1 + log);
    }
    if (logInt_) return score2 * (1 - weight) + score1 * weight;
    if (weight != lambda) {
        // Computes log10(w * p1 + (1 - w) * p2) with the higher probability taken out as a factor.
        // The exponent is then at most 0, so `std::exp` can't overflow. The last factor is 1 / ln
        // 10 and leads back to base 10.
        const bool isFirst = score1 >= score2;
        const double higher = isFirst ? score1 : score2;
        const double lower = isFirst ? score2 : score1;
        const double share = isFirst ? weight : 1.0 - weight;
        return static_cast<float>(
            higher + std::log(share + (1 - share) * std::exp((lower - higher) * kRoughLn10)) *
                         0.4342944994430173);
    }
    // The same sum by table: base is log10(w * p1), x is the logarithm of the second part divided
    // by the first, and the result is base + log10(1 + 10^x). With the weight 0.5 and both scores
    // -2, base is about -2.30, x is 0 and the table adds about 0.30, which gives -2 again.
    const float base = score1 + static_cast<float>(logs_.lambda) / 256;
    const float x = static_cast<float>(logs_.ratio) / 256 - score1 + score2;
    // Here log10(1 + 10^x) is taken as x, with an error below 0.007. The bound also keeps the
    // index inside the table: 3.8 * 134.03 is about 509.
    if (static_cast<double>(x) > 1.8) return base + x;
    // Here the second part would add less than 0.0044 and is dropped. The negated test also
    // catches not-a-number, which must not become an index.
    if (!(x > -2.0f)) return base;
    const int entry = logAddTable()[static_cast<std::size_t>((x + 2.0f) * kTableScale)];
    return base + static_cast<float>(entry) / 256;
}

// `words` holds n words of history and then the word to score, so n + 1 entries are needed. The
// order is the higher one of the models that were asked.
template <class ScoreBy>
float LmInterpol::mix(const unsigned int* words, int n, int& order, ScoreBy scoreBy) {
    updateIfGrown();
    const float weight = n > 0 ? weightAfter(words[n - 1]) : lambda;
    const bool usesSecond = lm2 && weight < 1;
    float score1 = kZeroScore;
    int order1 = 0;
    // At the weight 0 the main model isn't asked, unless there is no second one to answer.
    if (weight > 0 || !usesSecond) score1 = scoreBy(*lm1_, words, order1);
    order = order1;
    if (!usesSecond) return score1;

    mapHistory(words, n + 1);
    float score2 = kZeroScore;
    int order2 = 0;
    if (!isUnknown(mappedHistory_[n])) score2 = scoreBy(*lm2, mappedHistory_.data(), order2);
    order = std::max(order1, order2);
    return weight <= 0 ? score2 : mixScores(score1, score2, weight);
}

float LmInterpol::score(const unsigned int* words, int n) {
    int order;
    return mix(words, n, order, [n](LanguageModel& lm, const unsigned int* sequence, int&) {
        return lm.score(sequence, n);
    });
}

float LmInterpol::scoreStat(const unsigned int* words, int n, int& order) {
    return mix(words, n, order, [n](LanguageModel& lm, const unsigned int* sequence, int& found) {
        return lm.scoreStat(sequence, n, found);
    });
}

void LmInterpol::negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) {
    updateIfGrown();
    const float weight = history.empty() ? lambda : weightAfter(history.back());
    const bool usesSecond = lm2 && weight < 1;
    costs.resize(static_cast<int>(vocab->getSize()));
    if (weight > 0 || !usesSecond) lm1_->negScoreLine(history, costs);
    if (!usesSecond) return;

    mapHistory(history.data(), history.size());
    lm2->negScoreLine(mappedHistory_, costs2_);
    const int n = mapping_.size();
    const unsigned int unk = lm2UnkIndex_;
    const unsigned int* mapping = mapping_.data();
    const ModelScore* from = costs2_.data();
    ModelScore* to = costs.data();
    if (weight <= 0) {
        // Without "<UNK>" in the second model, `unk` is `VOCABINDEXNULL`, and so are the entries
        // of missing words. One comparison thus covers both cases and keeps `VOCABINDEXNULL` from
        // being used as an index.
        for (int i = 0; i < n; ++i) to[i] = mapping[i] == unk ? kZeroCost : from[mapping[i]];
        return;
    }
    const Logs logs = logsFor(weight);
    const ModelScore logLambda = ModelScore::fromRaw(logs.lambda);
    if (logInt_) {
        // The shares count in steps of 1/256, and the products are 64 bits wide so that they can't
        // overflow. With the weight 0.75 the shares are 192 and 64, and raw costs of 512 and 1024
        // give 384 + 256 = 640.
        const std::int64_t share1 = saturate<int>(weight * 256);
        const std::int64_t share2 = saturate<int>((1 - weight) * 256);
        for (int i = 0; i < n; ++i) {
            if (mapping[i] == unk) {
                to[i] -= logLambda;
            } else {
                // Each product is rounded.
                to[i] = ModelScore::fromRaw(static_cast<int>(share1 * to[i].raw() >> 8)) +
                        ModelScore::fromRaw(static_cast<int>(share2 * from[mapping[i]].raw() >> 8));
            }
        }
        return;
    }
    const ModelScore ratio = ModelScore::fromRaw(logs.ratio);
    const int* table = logAddTable().data();
    for (int i = 0; i < n; ++i) {
        const ModelScore base = to[i] - logLambda;
        int gain = 0;
        if (mapping[i] != unk) {
            // This is 256 times the x of `mixScores`, with the signs turned since these are costs.
            // The limits match too: 460 is 1.8 * 256 rounded down, and 512 is 2 * 256.
            const int d = (to[i] + ratio - from[mapping[i]]).raw();
            if (d > 460) {
                gain = d;
            } else if (d > -kTableSize) {
                // 34312 / 65536 is `kTableScale` / 256 in integers. For d = 0 the index is 268;
                // for 460, the highest d that gets here, it is 508.
                gain = table[(d + kTableSize) * 34312 >> 16];
            }
        }
        to[i] = base - ModelScore::fromRaw(gain);
    }
}

// Takes one step of expectation maximization. A word's share is the probability that it came from
// the main model, w * p1 / (w * p1 + (1 - w) * p2), and the new weight is the mean of the shares
// and the old weight. With the weight 0.5, p1 = 0.03 and p2 = 0.01 the share is 0.75; for this one
// word and `priorCount` 3 the result is (0.75 + 1.5) / 4 = 0.5625. The weights of single words
// play no part.
float LmInterpol::adaptLambda(const unsigned int* words, int from, int to, int priorCount) {
    const std::int64_t count = std::int64_t{priorCount} + to - from;
    if (!lm2 || to < from || count <= 0) return lambda;
    updateIfGrown();
    mapHistory(words, to);
    float shares = 0.0f;
    for (int i = from; i < to; ++i) {
        const float p1 = probabilityOf(lm1_->score(words, i));
        const float p2 = isUnknown(mappedHistory_[i])
                             ? 1.0000023E-25f
                             : probabilityOf(lm2->score(mappedHistory_.data(), i));
        const float share1 = lambda * p1;
        const float sum = share1 + (1 - lambda) * p2;
        // A word that has the probability 0 in both models says nothing about the weight.
        shares += sum == 0 ? lambda : share1 / sum;
    }
    setDefaultLambda((shares + lambda * static_cast<float>(priorCount)) /
                     static_cast<float>(count));
    return lambda;
}

double LmInterpol::perplexity(CountsStream*, const Array<float>&) {
    QEL_THROW(Exception, "LmInterpol::perplexity disabled");
}

void LmInterpol::resetCache(int orderN) {
    lm1_->resetCache(orderN);
    if (lm2) lm2->resetCache(orderN);
}

void LmInterpol::replaceVocab(Vocab* newVocab) {
    LanguageModel::replaceVocab(newVocab);
    lm1_->replaceVocab(newVocab);
}

void LmInterpol::findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                               bool stopAtMatch) {
    if (detail::findLmObject(this, cls, found, stopAtMatch)) return;
    lm1_->findLmObjects(cls, found, stopAtMatch);
    if (lm2) lm2->findLmObjects(cls, found, stopAtMatch);
}

String LmInterpol::toString() const {
    return "<LmInterpol lambda=\"" + String::valueOf(lambda) + "\" logInt=\"" +
           (logInt_ ? "T" : "F") + "\"> <args> " + lm1_->toString() +
           (lm2 ? "   " + lm2->toString() : String("")) + "</args> </LmInterpol>";
}

void LmInterpol::save(IWriter* out) {
    *out << "\\interpol:\n";
    for (unsigned int i = 0; i < static_cast<unsigned int>(wordLambdas.size()); ++i) {
        if (wordLambdas[i] == kNoLambda || !vocab->defined(i)) continue;
        *out << String::valueOf(wordLambdas[i]) << " " << vocab->getWord(i) << "\n";
    }
    *out << "\\end\\\n";
}

void LmInterpol::load(IReader* in) {
    detail::readTextSection(
        in, "\\interpol:", 1, "Format error, can't parse interpol line:",
        [&](float value, const Array<String>& words) { setWordLambda(words[0], value); });
}

// version, both models (full form only), weight, kind, weights of words
void LmInterpol::write(ObjectOutputStream* out, bool partial) const {
    // The order must match `readAndConstruct` and `read`. The partial form lacks the models, so
    // its reader must be given both.
    out->write(kVersion);
    if (!partial) {
        out->writeReference(lm1_, false);
        out->write(static_cast<bool>(lm2));
        if (lm2) out->writeReference(lm2, false);
    }
    out->write(lambda);
    out->write(logInt_);
    int count = 0;
    for (float value : wordLambdas) count += value != kNoLambda;
    out->write(count);
    for (int i = 0; i < wordLambdas.size(); ++i) {
        if (wordLambdas[i] == kNoLambda) continue;
        out->write(vocab->getWord(static_cast<unsigned int>(i)));
        out->write(wordLambdas[i]);
    }
}

void LmInterpol::read(ObjectInputStream* in) {
    setDefaultLambda(in->readFloat());
    logInt_ = in->readBoolean();
    for (int n = in->readCount(); n > 0; --n) {
        const String word = in->readString();
        setWordLambda(word, in->readFloat());
    }
}

Ref<LanguageModel> LmInterpol::readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                                const Array<Ref<LanguageModel>>& subModels) {
    detail::checkSubModelCount(kName, 2, subModels);
    if (subModels.size() == 1) detail::throwSubModelCount(kName, 2, 1);
    if (in->readInt() != kVersion) {
        QEL_THROW(IOException, "Outdated format: LmInterpol. Re-compile recognizer.");
    }
    Ref<LanguageModel> lm1;
    Ref<LanguageModel> lm2;
    if (subModels.empty()) {
        detail::readStoredParts(kName, [&] {
            lm1 = detail::readSubModel(in, vocab);
            if (in->readBoolean()) lm2 = detail::readSubModelWithVocab(in);
        });
    } else {
        lm1 = subModels[0];
        lm2 = subModels[1];
    }
    // The 0.5 and false hold only until `read` sets the stored values. Unlike with the public
    // constructor, words missing from the second model don't stop the loading.
    const Ref<LmInterpol> lm(
        new LmInterpol(lm1.get(), lm2.get(), 0.5f, false, MissingWords::Unknown));
    lm->read(in);
    return lm;
}

}  // namespace QEL
