/*
 * Scores words with a back-off tree of N-grams, and reads, checks and writes its layers. Scoring
 * first grows the single words to the size of the vocabulary, then copies the words that matter
 * into context_ and walks down the tree; where an N-gram is lacking, a shorter history takes over.
 * Calls overwrite context_ and found_, so one tree can't score in two threads at once. After
 * reading, finishReading must come last, as scoring follows the stored positions and codes without
 * checking them.
 */
#include "lm/NgramTree.h"

#include <algorithm>
#include <cmath>

#include "base/Log.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

namespace {

constexpr int kNodeMarker = -2;

[[noreturn]] void throwDamaged(const char* what) {
    QEL_THROW(IOException, String("Damaged N-gram model: ") + what);
}

template <class Convert>
void readScores(ObjectInputStream* in, Array<ModelScore>& scores, Convert convert) {
    scores.removeAllElements();
    readElements<float>(in, scores, in->readCount(),
                        [&](float x) { return ModelScore(convert(x)); });
}

template <class T>
void checkLogs(Array<T>& values, float (*checked)(float)) {
    for (float& x : values) x = checked(x);
}

}  // namespace

// vocab may be null, which leaves the tree without words and without "<UNK>". Words that join a
// given vocabulary after this have numbers from modelWordCount on and count as unknown.
template <class Scores>
NgramTree<Scores>::NgramTree(Vocab* vocab)
    : LanguageModel(vocab),
      unkIndex(vocab ? vocab->getIndex("<UNK>") : VOCABINDEXNULL),
      modelWordCount(vocab ? vocab->getSize() : 0) {}

template <class Scores>
void NgramTree<Scores>::refuseSubModels(const Array<Ref<LanguageModel>>& subModels) {
    if (subModels.empty()) return;
    QEL_THROW(IllegalArgumentException, "LmNgram does not have sub-language models.");
}

template <class Scores>
float NgramTree<Scores>::checkedLog(float value) {
    if (std::isnan(value)) throwDamaged("a score is not a number");
    // A limit for values from damaged files, so that sums of them don't wrap.
    constexpr float kLimit = 1 << 20;
    if (std::isinf(value)) return kZeroScore;
    // Raw scores have 256 steps to a unit, so the limit is 2^28 there, and a sum of up to seven
    // such values fits into an int.
    return std::clamp(value, -kLimit, kLimit);
}

template <class Scores>
void NgramTree<Scores>::setUnkProb(float p) {
    logUnkClassProb = ModelScore(p > 0 ? std::log10(p) : kZeroScore);
}

template <class Scores>
float NgramTree<Scores>::scoreStat(const unsigned int*, int, int&) {
    QEL_THROW(NotImplementedException, "Function not available without _TESSARON_DEVELOPER.");
}

template <class Scores>
typename NgramTree<Scores>::Range NgramTree<Scores>::childrenOf(int length, int position) const {
    if (length == 1) {
        // findNgram takes the first word as a position without a check, so a word beyond the layer
        // must get an empty range here. The cast makes negative positions fail the test too.
        if (static_cast<unsigned int>(position) >= static_cast<unsigned int>(unigrams.size())) {
            return {0, 0};
        }
        return {position == 0 ? 0 : unigrams.childEnd(position - 1), unigrams.childEnd(position)};
    }
    const Nodes& layer = nodes[length - 2];
    return {position == 0 ? 0 : layer.childEnd(position - 1), layer.childEnd(position)};
}

template <class Scores>
typename Scores::Sum NgramTree<Scores>::scoreAt(int length, int position) const {
    if (length == 1) return Scores::sumOf(-unigrams.unigramCosts[position]);
    const Leaves& layer = layerOf(length);
    return scores_.valueOf(layer.scores[position], layer.scoreTable);
}

template <class Scores>
typename Scores::Sum NgramTree<Scores>::backoffAt(int length, int position) const {
    if (length == 1) return Scores::sumOf(unigrams.unigramBackoffs[position]);
    const Nodes& layer = nodes[length - 2];
    return scores_.valueOf(layer.backoffs[position], layer.backoffTable);
}

// Walks down from the first word, one layer for each further word. If the tree has "a b" but not
// "a b c", the result is 2 and position is that of "a b". k must be at least 1. The first word
// counts as found without a check, so the result is never below 1.
template <class Scores>
int NgramTree<Scores>::findNgram(int k, const unsigned int* words, int& position) const {
    position = static_cast<int>(words[0]);
    const int longest = std::min(k, orderN);
    for (int length = 1; length < longest; ++length) {
        const Range children = childrenOf(length, position);
        if (children.first == children.last) return length;
        const int child = layerOf(length + 1).find(children.first, children.last, words[length]);
        if (child < 0) return length;
        position = child;
    }
    return std::max(longest, 1);
}

// Goes backwards from end, which points behind the last word, and fills context_ from its end too.
// Callers therefore find the k words at context_.end() - k. If the middle one of three words stops
// the copy, the result is 1 and only the last element has been set.
template <class Scores>
int NgramTree<Scores>::takeContext(const unsigned int* end, int n) {
    n = std::min(n, std::max(orderN, 1));
    context_.resize(n);
    for (int i = 1; i <= n; ++i) {
        unsigned int word = end[-i];
        if (word >= modelWordCount) {
            if (unkIndex != VOCABINDEXNULL) {
                word = unkIndex;
            } else if (word >= static_cast<unsigned int>(unigrams.size())) {
                // Nothing is known of this word, so only the words after it count.
                return i - 1;
            }
        }
        context_[n - i] = word;
    }
    return n;
}

template <class Scores>
typename Scores::Sum NgramTree<Scores>::scoreOf(const unsigned int* words, int k) const {
    int position;
    const int found = findNgram(k, words, position);
    if (found == k) return scoreAt(k, position);
    const Sum rest = scoreOf(words + 1, k - 1);
    return found == k - 1 ? backoffAt(found, position) + rest : rest;
}

template <class Scores>
float NgramTree<Scores>::score(const unsigned int* words, int n) {
    updateIfGrown();
    float penalty = 0.0f;
    if (words[n] >= modelWordCount) {
        // This return also ensures that takeContext keeps at least the last word, as scoreOf needs
        // one.
        if (unkIndex == VOCABINDEXNULL) return kZeroScore;
        penalty = logUnkClassProb.toFloat();
    }
    const int k = takeContext(words + n + 1, n + 1);
    return Scores::toScore(scoreOf(context_.end() - k, k)) + penalty;
}

template <class Scores>
void NgramTree<Scores>::negScoreLine(const Array<unsigned int>& history, Array<ModelScore>& costs) {
    updateIfGrown();
    // Leaves room for the word to predict: at most orderN - 1 words of an N-gram are history.
    const int k = std::min(takeContext(history.end(), history.size()), std::max(orderN - 1, 0));
    // For each number of last words, finds their entry. `backoffCost` becomes the cost of using
    // none of them.
    found_.resize(k + 1);
    Sum backoffCost{};
    for (int length = 1; length <= k; ++length) {
        int position;
        const bool isKnown = findNgram(length, context_.end() - length, position) == length;
        found_[length] = isKnown ? position : -1;
        if (isKnown) backoffCost -= backoffAt(length, position);
    }

    const int size = unigrams.size();
    if (costs.size() < size) costs.extend_(size - costs.size());
    costs.resize(size);
    const int wordCount = static_cast<int>(modelWordCount);
    const ModelScore* from = unigrams.unigramCosts.data();
    ModelScore* to = costs.data();
    // Each word starts with its cost as a single word plus the weights of all known histories.
    for (int w = 0; w < wordCount; ++w) {
        to[w] = Scores::toCost(backoffCost + Scores::sumOf(from[w]));
    }

    // The scores of longer histories replace those of shorter ones.
    for (int length = 1; length <= k; ++length) {
        if (found_[length] < 0) continue;
        // Takes back the weight of this history before its own N-grams are entered. If "b" has the
        // weight -0.2 and "a b" has -0.3, backoffCost starts at 0.5. Words that follow "b" are
        // entered with 0.3 on top, those that follow "a b" with 0.
        backoffCost += backoffAt(length, found_[length]);
        const Range children = childrenOf(length, found_[length]);
        const Leaves& layer = layerOf(length + 1);
        // With the longest histories all weights have been taken back. A plain 0 avoids what the
        // rounding of floats may leave.
        const Sum base = length + 1 == orderN ? Sum{} : backoffCost;
        for (int i = children.first; i < children.last; ++i) {
            to[layer.wordAt(i)] =
                Scores::toCost(base - scores_.valueOf(layer.scores[i], layer.scoreTable));
        }
    }
    // Must come after the loops, when the cost of "<UNK>" for this history is final. The logarithm
    // is subtracted since these are costs: a share of 0.1 adds 1.
    const ModelScore unknown =
        unkIndex == VOCABINDEXNULL ? kZeroCost : costs[unkIndex] - logUnkClassProb;
    std::fill(costs.begin() + wordCount, costs.end(), unknown);
}

template <class Scores>
void NgramTree<Scores>::readVocab(ObjectInputStream* in, Vocab* given) {
    Ref<Vocab> stored;
    readNonNull(in, stored);
    vocab = chooseVocab(stored.get(), given);
    if (vocab == stored) return;
    // The layers refer to words by number, so each stored word must have the same number in the
    // chosen vocabulary, which may have further words.
    for (unsigned int i = 0, n = stored->getSize(); i < n; ++i) {
        if (vocab->getIndex(stored->getWord(i)) != i) {
            QEL_THROW(NotImplementedException,
                      "Binary read: specified vocab must preserve vocab indices for all words "
                      "defined in the language model.");
        }
    }
}

template <class Scores>
void NgramTree<Scores>::readNodes(ObjectInputStream* in, Nodes& layer, int wordIdWidth) {
    // A positive number is the shift itself. For 0 and -1 the shift follows, and below -1 the
    // width of the child indices comes after the block size. Without a stored width it is 2.
    const int marker = in->readInt();
    layer.blockShift = marker > 0 ? marker : in->readInt();
    layer.blockSize = in->readInt();
    const int width = marker < -1 ? in->readInt() : 2;
    if (width < 0 || width > 4) {
        QEL_THROW(IllegalArgumentException,
                  "Cannot read LM generated with 32-bit Vocab version with 16-bit.");
    }
    if constexpr (Scores::kHasTables) {
        *Log::getInfo() << "LmNgramBaseNodes::read segSize " << layer.blockSize
                        << " serialized kGramIndexSize=" << width
                        << " current kGramIndexSize=4 USE_WORD_X_MAP=true\n";
    }
    read(in, layer.blockBases);
    if (width == 4) {
        read(in, layer.kgramIndices);
    } else {
        layer.kgramIndices.removeAllElements();
        readElements<unsigned short>(in, layer.kgramIndices, in->readCount(),
                                     [](unsigned short x) { return int{x}; });
    }
    readWordXArray(in, layer.wordIds, layer.wordXMap, wordIdWidth);
    read(in, layer.scores);
    if constexpr (Scores::kHasTables) read(in, layer.scoreTable);
    read(in, layer.backoffs);
    if constexpr (Scores::kHasTables) read(in, layer.backoffTable);
    if constexpr (Scores::kHasWordMap) {
        readWordIndexMap(in, layer.wordIds, layer.wordXMap, wordIdWidth);
    }
}

template <class Scores>
void NgramTree<Scores>::readLayers(ObjectInputStream* in, const LayerForm& form) {
    if (orderN < 0) throwDamaged("negative order");
    const int wordIdWidth = form.wordIdWidth;
    // checkedLog expects logarithms, so a stored cost is negated before and after. A cost of 2.5
    // and a logarithm of -2.5 both become the cost 2.5.
    readScores(in, unigrams.unigramCosts,
               [&](float x) { return -checkedLog(form.storesLogs ? x : -x); });
    readScores(in, unigrams.unigramBackoffs, checkedLog);
    read(in, unigrams.kgramIndices);
    nodes.removeAllElements();
    // orderN must be set before. Up to an order of 2 there are no layers in between, but the
    // leaves are read in any case.
    for (int k = 2; k < orderN; ++k) {
        nodes.pushBack(Nodes());
        readNodes(in, nodes.back(), wordIdWidth);
    }
    leaves = Leaves();
    readWordXArray(in, leaves.wordIds, leaves.wordXMap, wordIdWidth);
    read(in, leaves.scores);
    if constexpr (Scores::kHasTables) read(in, leaves.scoreTable);
    if constexpr (Scores::kHasWordMap) {
        readWordIndexMap(in, leaves.wordIds, leaves.wordXMap, wordIdWidth);
    }
}

template <class Scores>
void NgramTree<Scores>::checkEntries(const Leaves& layer) const {
    const int n = layer.size();
    if (layer.scores.size() != n) throwDamaged("a layer has arrays of different lengths");
    // negScoreLine uses these numbers as indices into the costs, so one beyond the vocabulary
    // would write outside the array.
    const unsigned int wordCount = vocab->getSize();
    for (int i = 0; i < n; ++i) {
        if (layer.wordAt(i) >= wordCount) throwDamaged("unknown word");
    }
}

template <class Scores>
void NgramTree<Scores>::finishReading() {
    // Linear codes need no check, as all 256 have a value. For tables the highest code is enough,
    // since the codes are unsigned. Plain logarithms are limited in place.
    const auto checkCodes = [](auto& codes, auto& table) {
        if constexpr (Scores::kHasTables) {
            checkLogs(table, checkedLog);
            const auto* highest = std::max_element(codes.begin(), codes.end());
            if (highest != codes.end() && *highest >= table.size()) {
                throwDamaged("a code lies outside its table");
            }
        } else if constexpr (Scores::kHasWordMap) {
            checkLogs(codes, checkedLog);
        }
    };
    const auto checkEnds = [&](const auto& layer, const Leaves& children) {
        // Ends that never fall and stay within the next layer make each range from childrenOf
        // valid.
        int previous = 0;
        for (int i = 0; i < layer.size(); ++i) {
            const int end = layer.childEnd(i);
            if (end < previous || end > children.size()) {
                throwDamaged("children outside their layer");
            }
            previous = end;
        }
    };

    if (unigrams.unigramBackoffs.size() != unigrams.size() ||
        unigrams.kgramIndices.size() != unigrams.size()) {
        throwDamaged("the words have arrays of different lengths");
    }
    checkEnds(unigrams, nodes.empty() ? leaves : nodes[0]);
    for (int j = 0; j < nodes.size(); ++j) {
        Nodes& layer = nodes[j];
        const int n = layer.size();
        checkEntries(layer);
        if (layer.backoffs.size() != n || layer.kgramIndices.size() != n) {
            throwDamaged("a layer has arrays of different lengths");
        }
        if (layer.blockShift < 0 || layer.blockShift > 30 ||
            (n > 0 && (n - 1) >> layer.blockShift >= layer.blockBases.size())) {
            throwDamaged("a layer lacks blocks");
        }
        // childEnd adds in 32 bits, where a sum could wrap to a small number that checkEnds would
        // accept, so this test must come first. It reads blockBases for each entry and thus needs
        // the check of the blocks above.
        for (int i = 0; i < n; ++i) {
            const std::int64_t end = std::int64_t{layer.blockBases[i >> layer.blockShift]} +
                                     static_cast<unsigned int>(layer.kgramIndices[i]);
            if (end > INT_MAX) throwDamaged("children outside their layer");
        }
        checkEnds(layer, j + 1 < nodes.size() ? nodes[j + 1] : leaves);
        checkCodes(layer.scores, layer.scoreTable);
        checkCodes(layer.backoffs, layer.backoffTable);
    }
    checkEntries(leaves);
    checkCodes(leaves.scores, leaves.scoreTable);
    if (modelWordCount > vocab->getSize()) throwDamaged("more words than the vocabulary has");

    // If "<UNK>" joined the vocabulary after the model's words, the model has no score for it, so
    // unknown words must not be mapped to it.
    unkIndex = vocab->getIndex("<UNK>");
    if (unkIndex >= modelWordCount) unkIndex = VOCABINDEXNULL;
    updateVocabSize();
}

template <class Scores>
void NgramTree<Scores>::writeNodes(ObjectOutputStream* out, const Nodes& layer) {
    // Ends of 2^31 and more are held as negative ints, so the test for end >= 0 keeps them in the
    // wide form.
    const bool isNarrow =
        Scores::kHasTables && std::all_of(layer.kgramIndices.begin(), layer.kgramIndices.end(),
                                          [](int end) { return end >= 0 && end <= 65534; });
    out->write(kNodeMarker);
    out->write(layer.blockShift);
    out->write(layer.blockSize);
    out->write(isNarrow ? 2 : 4);
    QEL::write(out, layer.blockBases);
    if (isNarrow) {
        out->write(layer.kgramIndices.size());
        for (int end : layer.kgramIndices) out->write(static_cast<unsigned short>(end));
    } else {
        QEL::write(out, layer.kgramIndices);
    }
    QEL::write(out, layer.wordIds);
    QEL::write(out, layer.scores);
    if constexpr (Scores::kHasTables) QEL::write(out, layer.scoreTable);
    QEL::write(out, layer.backoffs);
    if constexpr (Scores::kHasTables) QEL::write(out, layer.backoffTable);
    if constexpr (Scores::kHasWordMap) writeWordIndexMap(out, layer.wordXMap);
}

// Writes neither orderN, modelWordCount nor the vocabulary, so a caller must store what a reader
// needs of them. The order of the arrays must match readLayers.
template <class Scores>
void NgramTree<Scores>::writeLayers(ObjectOutputStream* out) const {
    QEL::write(out, unigrams.unigramCosts);
    QEL::write(out, unigrams.unigramBackoffs);
    QEL::write(out, unigrams.kgramIndices);
    for (const Nodes& layer : nodes) writeNodes(out, layer);
    QEL::write(out, leaves.wordIds);
    QEL::write(out, leaves.scores);
    if constexpr (Scores::kHasTables) QEL::write(out, leaves.scoreTable);
    if constexpr (Scores::kHasWordMap) writeWordIndexMap(out, leaves.wordXMap);
}

template class NgramTree<LinearScores>;
template class NgramTree<TableScores<unsigned char>>;
template class NgramTree<TableScores<unsigned short>>;
template class NgramTree<TableScores<float>>;

}  // namespace QEL
