/*
 * Gives the tests random N-gram tables and two ways to compare the models made from them.
 * RandomNgrams draws a table whose scores survive storage without rounding, PlainModel scores it
 * by looking N-grams up in a map, and withTables copies a finished LmNgram8Linear into a class
 * with another way of keeping scores. Because the numbers are exact, the results can be compared
 * for equality.
 */
#pragma once

#include <map>
#include <random>
#include <string>
#include <vector>

#include "lm/LmNgramBase.h"
#include "training/LanguageModelBuilder.h"

namespace QEL {

using Words = std::vector<unsigned int>;

/// Computes the scores of these N-grams by simple back-off, for comparison.
class PlainModel {
public:
    // The list at k - 1 holds the N-grams of k words, and only the first k entries of their word
    // array count.
    explicit PlainModel(const build::NgramTable& table) : order_(table.ngrams.size()) {
        for (std::size_t k = 1; k <= order_; ++k) {
            for (const build::Ngram& ngram : table.ngrams[k - 1]) {
                const Words words(ngram.words.begin(), ngram.words.begin() + std::ptrdiff_t(k));
                entries_[words] = {ngram.score, ngram.backoff};
            }
        }
    }

    /// Returns the score of the last word.
    float score(const Words& words) const {
        // Only the last order_ words matter. If they aren't stored together, the result is the
        // backoff of the history, or 0 if that isn't stored either, plus the score without the
        // first word: with a backoff of -0.5 and -1 for the shorter N-gram, -1.5. The words must
        // not be empty, and the last one needs an entry of its own, because the recursion ends
        // there.
        if (words.size() > order_)
            return score({words.end() - std::ptrdiff_t(order_), words.end()});
        const auto found = entries_.find(words);
        if (found != entries_.end()) return found->second.score;
        const auto history = entries_.find({words.begin(), words.end() - 1});
        return (history == entries_.end() ? 0.0f : history->second.backoff) +
               score({words.begin() + 1, words.end()});
    }

private:
    struct Entry {
        float score;
        float backoff;
    };

    std::map<Words, Entry> entries_;
    std::size_t order_;
};

/// Makes random N-grams. Their scores can be stored exactly with the scale 8.
class RandomNgrams {
public:
    explicit RandomNgrams(unsigned seed) : random_(seed) {}

    // Each longer N-gram extends a stored one, so its beginning is always present, but its ending
    // may be missing. The N-grams of each length come out sorted by their word numbers.
    build::NgramTable table(int order, int wordCount) {
        build::NgramTable table;
        table.words = {"<s>", "</s>", "<UNK>"};
        for (int i = 3; i < wordCount; ++i) table.words.push_back("w" + std::to_string(i));
        table.ngrams.resize(static_cast<std::size_t>(order));
        for (int i = 0; i < wordCount; ++i) {
            build::Ngram word;
            word.words[0] = static_cast<unsigned int>(i);
            fill(word);
            word.score = std::max(word.score, -3.0f);  // "<UNK>" costs no more.
            table.ngrams[0].push_back(word);
        }
        for (std::size_t k = 1; k < table.ngrams.size(); ++k) {
            for (const build::Ngram& parent : table.ngrams[k - 1]) {
                for (int i = 0; i < wordCount; ++i) {
                    // Keeps about a third of the possible children, which leaves enough gaps for
                    // backing off.
                    if (pick(3) != 0) continue;
                    build::Ngram child = parent;
                    child.words[k] = static_cast<unsigned int>(i);
                    fill(child);
                    table.ngrams[k].push_back(child);
                }
            }
            // With the scale 8, a code is a multiple of 8 / 128 = 1/16, and -8 is the lowest code,
            // -128. The other scores are at least -127/16.
            table.ngrams[k].front().score = -8.0f;  // This value makes the scale 8.
        }
        return table;
    }
    // Returns a number from 0 to n - 1, so n must be positive. The sequence of mt19937 is laid
    // down by the standard, so a seed stands for the same table on each platform.
    int pick(int n) { return static_cast<int>(random_() % static_cast<unsigned int>(n)); }

private:
    void fill(build::Ngram& ngram) {
        ngram.score = static_cast<float>(-pick(128)) / 16;
        // From -1.875 to 0.0625, so a backoff can also raise a score.
        ngram.backoff = static_cast<float>(pick(32) - 30) / 16;
    }

    std::mt19937 random_;
};

/// Makes the same model with tables of scores, or with the scores themselves.
template <class Model>
Ref<Model> withTables(const LmNgram8Linear& from) {
    using Code = typename Model::Leaves::Code;
    LinearScores scores;
    scores.setScale(from.getScale());
    const auto valueOf = [&](int code) {
        return LinearScores::toScore(scores.valueOf(static_cast<signed char>(code), {}));
    };
    const auto copyScores = [&](const Array<signed char>& codes, Array<Code>& to, auto& table) {
        for (signed char code : codes) {
            if constexpr (std::is_same_v<Code, float>) {
                to.pushBack(valueOf(code));
            } else {
                // A negative code becomes the index of its table entry: -4 turns into 252. The
                // table below is filled in that order, and entry 252 is turned back into -4, which
                // is -0.25 with the scale 8.
                to.pushBack(static_cast<unsigned char>(code));
            }
        }
        if constexpr (!std::is_same_v<Code, float>) {
            for (int code = 0; code < 256; ++code) table.pushBack(valueOf(code));
        }
    };
    const Ref<Model> to(new Model(from.vocab.get()));
    to->orderN = from.orderN;
    to->unigrams = from.unigrams;
    to->unkIndex = from.unkIndex;
    to->logUnkClassProb = from.logUnkClassProb;
    to->modelWordCount = from.modelWordCount;
    to->nodes.resize(from.nodes.size());
    for (int j = 0; j < from.nodes.size(); ++j) {
        const auto& source = from.nodes[j];
        auto& layer = to->nodes[j];
        layer.blockShift = source.blockShift;
        layer.blockSize = source.blockSize;
        layer.blockBases = source.blockBases;
        layer.kgramIndices = source.kgramIndices;
        layer.wordIds = source.wordIds;
        copyScores(source.scores, layer.scores, layer.scoreTable);
        copyScores(source.backoffs, layer.backoffs, layer.backoffTable);
    }
    // Just these numbers are copied, not the wordXMap of the leaves, so the words of the model
    // must fit into wordIds.
    to->leaves.wordIds = from.leaves.wordIds;
    copyScores(from.leaves.scores, to->leaves.scores, to->leaves.scoreTable);
    return to;
}

inline Array<unsigned int> toArray(const Words& words) {
    return Array<unsigned int>(ArrayRange<unsigned int>{words.data(), words.data() + words.size()});
}

}  // namespace QEL
