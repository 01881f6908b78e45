#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <fstream>
#include <istream>
#include <sstream>
#include <stdexcept>
#include <string>
#include <unordered_map>
#include <vector>

#include "lm/LmNgram8Linear.h"

/// Makes language models out of tables of N-grams, for the trainer and for tests.
///
///     const Ref<LmNgram8Linear> lm = build::makeLanguageModel(build::readArpa("english.arpa"));
namespace QEL::build {

/// An N-gram with its logarithms to the base 10, as in the ARPA format.
struct Ngram {
    static constexpr int kMaxOrder = 5;

    std::array<unsigned int, kMaxOrder> words{};  ///< The indices of the words in the table.
    float score = 0.0f;
    float backoff = 0.0f;
};

struct NgramTable {
    std::vector<std::string> words;
    /// All N-grams by length, beginning with single words.
    std::vector<std::vector<Ngram>> ngrams;
};

inline NgramTable readArpa(std::istream& in) {
    NgramTable table;
    std::unordered_map<std::string, unsigned int> numbers;
    std::string line;
    int order = 0;
    while (std::getline(in, line) && line != "\\end\\") {
        if (line.size() > 1 && line[0] == '\\') {
            order = std::atoi(line.c_str() + 1);
            if (order < 0 || order > Ngram::kMaxOrder) {
                throw std::runtime_error("no length of N-grams: " + line);
            }
            if (order > 0) table.ngrams.resize(static_cast<std::size_t>(order));
            continue;
        }
        std::istringstream fields(line);
        Ngram ngram;
        if (order == 0 || !(fields >> ngram.score)) continue;
        for (int i = 0; i < order; ++i) {
            std::string word;
            if (!(fields >> word)) throw std::runtime_error("not an N-gram: " + line);
            if (order == 1) numbers.emplace(word, static_cast<unsigned int>(numbers.size()));
            const auto found = numbers.find(word);
            if (found == numbers.end()) throw std::runtime_error("unknown word in: " + line);
            ngram.words[static_cast<std::size_t>(i)] = found->second;
            if (found->second == table.words.size()) table.words.push_back(word);
        }
        fields >> ngram.backoff;
        if (!fields) ngram.backoff = 0.0f;
        table.ngrams[static_cast<std::size_t>(order) - 1].push_back(ngram);
    }
    if (table.ngrams.empty()) throw std::runtime_error("no ARPA text");
    return table;
}

inline NgramTable readArpa(const std::string& path) {
    std::ifstream in(path);
    if (!in) throw std::runtime_error("can't read " + path);
    return readArpa(in);
}

/// Turns a table into the layers of a language model.
class LanguageModelBuilder {
public:
    /// A word that the user adds costs the sum of this and `kUnkCost`. Decoders can still recognise
    /// it; they wouldn't if it cost more than 7.
    static constexpr float kAddedWordCost = 3.0f;
    static constexpr float kUnkCost = 3.0f;

    explicit LanguageModelBuilder(NgramTable table) : table_(std::move(table)) {
        numberWords();
        addMissingPrefixes();
    }

    Ref<LmNgram8Linear> build() const {
        const Ref<LmNgram8Linear> lm(new LmNgram8Linear(vocab_.get()));
        const int order = static_cast<int>(table_.ngrams.size());
        lm->orderN = order;
        lm->logUnkClassProb = ModelScore(-kAddedWordCost);
        lm->setScale(ModelScore(findScale()));
        lm->unigrams.resize(vocab_->getSize());
        for (const Ngram& ngram : table_.ngrams[0]) {
            const unsigned int word = ngram.words[0];
            const float cost = -std::max(ngram.score, LanguageModel::kZeroScore);
            lm->unigrams.unigramCosts[word] =
                ModelScore(word == unk_ ? std::min(cost, kUnkCost) : cost);
            lm->unigrams.unigramBackoffs[word] = ModelScore(ngram.backoff);
        }
        lm->nodes.resize(std::max(order - 2, 0));
        for (int k = 2; k <= order; ++k) {
            const std::vector<Ngram>& ngrams = ngramsOf(k);
            const int n = static_cast<int>(ngrams.size());
            if (k == order) {
                lm->leaves.ensureCapacity(n);
            } else {
                lm->nodes[k - 2].ensureCapacity(n);
            }
            for (const Ngram& ngram : ngrams) {
                const unsigned int word = ngram.words[static_cast<std::size_t>(k) - 1];
                const signed char score = codeOf(*lm, ngram.score);
                if (k == order) {
                    lm->leaves.append(word, score);
                } else {
                    lm->nodes[k - 2].append(word, score, codeOf(*lm, ngram.backoff));
                }
            }
            const Array<int> counts = countChildren(k);
            if (k == 2) {
                lm->unigrams.setKgramIndices(counts);
            } else {
                lm->nodes[k - 3].setKgramIndices(counts);
            }
        }
        return lm;
    }

private:
    static constexpr unsigned int kWordLimit = 65536;  // Entries have 16 bits for a word.

    const std::vector<Ngram>& ngramsOf(int length) const {
        return table_.ngrams[static_cast<std::size_t>(length) - 1];
    }

    static auto isBefore(int length) {
        return [length](const Ngram& a, const Ngram& b) {
            return std::lexicographical_compare(a.words.begin(), a.words.begin() + length,
                                                b.words.begin(), b.words.begin() + length);
        };
    }

    static bool haveSameStart(const Ngram& a, const Ngram& b, int length) {
        return std::equal(a.words.begin(), a.words.begin() + length, b.words.begin());
    }

    /// Gives low numbers to frequent words if there are more words than N-grams can hold.
    void numberWords() {
        std::vector<std::string>& words = table_.words;
        std::replace(words.begin(), words.end(), std::string("<unk>"), std::string("<UNK>"));
        if (std::find(words.begin(), words.end(), "<UNK>") == words.end()) {
            Ngram unk;
            unk.words[0] = static_cast<unsigned int>(words.size());
            unk.score = -kUnkCost;
            table_.ngrams[0].push_back(unk);
            words.push_back("<UNK>");
        }
        std::vector<unsigned int> order(words.size());
        for (unsigned int i = 0; i < order.size(); ++i) order[i] = i;
        if (words.size() > kWordLimit) {
            std::vector<float> scores(words.size(), LanguageModel::kZeroScore);
            for (const Ngram& ngram : table_.ngrams[0]) scores[ngram.words[0]] = ngram.score;
            std::stable_sort(order.begin(), order.end(),
                             [&](unsigned int a, unsigned int b) { return scores[a] > scores[b]; });
        }
        std::vector<unsigned int> numbers(words.size());
        for (unsigned int i : order) numbers[i] = vocab_->put(String(words[i].c_str()));
        unk_ = vocab_->getIndex("<UNK>");

        for (int k = 1; k <= static_cast<int>(table_.ngrams.size()); ++k) {
            std::vector<Ngram>& ngrams = table_.ngrams[static_cast<std::size_t>(k) - 1];
            for (Ngram& ngram : ngrams) {
                for (int i = 0; i < k; ++i) {
                    unsigned int& word = ngram.words[static_cast<std::size_t>(i)];
                    word = numbers[word];
                }
            }
            if (k > 1) {
                std::erase_if(ngrams, [&](const Ngram& ngram) {
                    return std::any_of(ngram.words.begin(), ngram.words.begin() + k,
                                       [](unsigned int word) { return word >= kWordLimit; });
                });
            }
            std::sort(ngrams.begin(), ngrams.end(), isBefore(k));
        }
    }

    const Ngram* find(const Ngram& ngram, int length) const {
        const std::vector<Ngram>& ngrams = ngramsOf(length);
        const auto found = std::lower_bound(ngrams.begin(), ngrams.end(), ngram, isBefore(length));
        return found != ngrams.end() && haveSameStart(*found, ngram, length) ? &*found : nullptr;
    }

    float scoreOf(const Ngram& ngram, int length) const {
        if (const Ngram* found = find(ngram, length)) return found->score;
        if (length == 1) return LanguageModel::kZeroScore;
        const Ngram* history = find(ngram, length - 1);
        Ngram rest;
        std::copy(ngram.words.begin() + 1, ngram.words.end(), rest.words.begin());
        return (history ? history->backoff : 0.0f) + scoreOf(rest, length - 1);
    }

    /// Adds N-grams that are missing: the tree needs the beginning of each N-gram, but pruned
    /// models may lack it.
    void addMissingPrefixes() {
        for (int k = static_cast<int>(table_.ngrams.size()); k > 2; --k) {
            std::vector<Ngram> missing;
            for (const Ngram& ngram : ngramsOf(k)) {
                if (!missing.empty() && haveSameStart(missing.back(), ngram, k - 1)) continue;
                if (find(ngram, k - 1)) continue;
                missing.push_back(ngram);
                missing.back().score = scoreOf(ngram, k - 1);
                missing.back().backoff = 0.0f;
            }
            std::vector<Ngram>& ngrams = table_.ngrams[static_cast<std::size_t>(k) - 2];
            ngrams.insert(ngrams.end(), missing.begin(), missing.end());
            std::sort(ngrams.begin(), ngrams.end(), isBefore(k - 1));
        }
    }

    /// Counts for each (length - 1)-gram the N-grams that continue it.
    Array<int> countChildren(int length) const {
        const std::vector<Ngram>& children = ngramsOf(length);
        if (length == 2) {
            Array<int> counts(vocab_->getSize(), 0);
            for (const Ngram& child : children) ++counts[child.words[0]];
            return counts;
        }
        const std::vector<Ngram>& parents = ngramsOf(length - 1);
        Array<int> counts(static_cast<unsigned int>(parents.size()), 0);
        std::size_t parent = 0;
        for (const Ngram& child : children) {
            while (!haveSameStart(parents[parent], child, length - 1)) ++parent;
            ++counts[static_cast<std::ptrdiff_t>(parent)];
        }
        return counts;
    }

    /// The scale must be large enough for the lowest logarithm.
    float findScale() const {
        float highest = 1.0f;
        for (std::size_t i = 1; i < table_.ngrams.size(); ++i) {
            for (const Ngram& ngram : table_.ngrams[i]) {
                highest = std::max({highest, std::abs(ngram.score), std::abs(ngram.backoff)});
            }
        }
        return std::min(highest, -LanguageModel::kZeroScore);
    }

    static signed char codeOf(const LmNgram8Linear& lm, float value) {
        const float code = std::round(value * 128.0f / lm.getScale().toFloat());
        return static_cast<signed char>(std::clamp(code, -128.0f, 127.0f));
    }

    NgramTable table_;
    const Ref<Vocab> vocab_{VocabBase::construct(true)};
    unsigned int unk_ = VOCABINDEXNULL;
};

/// Makes the language model of a table. The vocabulary has the table's words in their order, and
/// "<UNK>".
inline Ref<LmNgram8Linear> makeLanguageModel(NgramTable table) {
    return LanguageModelBuilder(std::move(table)).build();
}

}  // namespace QEL::build
