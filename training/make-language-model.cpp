// Makes a small language model from the large one of Debian's package pocketsphinx-en-us:
//
//     make-language-model LARGE LEXICON WORDS BIGRAMS TRIGRAMS > dictation.arpa
//
// It keeps that many of the most frequent words that the lexicon can say, and of their N-grams
// those that tell most: by how often they occur, and how wrong the shorter ones would be.

#include <sphinxbase/err.h>
#include <sphinxbase/logmath.h>
#include <sphinxbase/ngram_model.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <set>
#include <sstream>
#include <string>
#include <unordered_map>
#include <vector>

namespace {

/// The share of what none of the words is.
constexpr double kUnknown = 0.01;
constexpr int kStart = 0;
constexpr int kEnd = 1;
constexpr int kFirstWord = 2;

struct Ngram {
    int history;  // The word before, or the number of the bigram before.
    int word;
    float probability;
    float backoff;
    float gain;
};

/// The large model, by the numbers of the words that are kept.
class LargeModel {
public:
    explicit LargeModel(const char* path)
        : logmath_(logmath_init(1.0001, 0, 0)),
          model_(ngram_model_read(nullptr, path, NGRAM_AUTO, logmath_)) {
        if (!model_) throw std::runtime_error(std::string("can't read ") + path);
    }
    ~LargeModel() {
        ngram_model_free(model_);
        logmath_free(logmath_);
    }
    LargeModel(const LargeModel&) = delete;
    LargeModel& operator=(const LargeModel&) = delete;

    void chooseWords(const std::set<std::string>& sayable, std::size_t n) {
        std::vector<std::pair<double, std::string>> found;
        const unsigned int size = ngram_model_get_counts(model_)[0];
        for (unsigned int i = 0; i < size; ++i) {
            const char* text = ngram_word(model_, static_cast<int>(i));
            if (!sayable.contains(text)) continue;
            int used;
            found.emplace_back(-ngram_ng_prob(model_, static_cast<int>(i), nullptr, 0, &used),
                               text);
        }
        std::sort(found.begin(), found.end());
        found.resize(std::min(found.size(), n));
        words = {"<s>", "</s>"};
        for (const auto& [cost, text] : found) words.push_back(text);
        for (const std::string& word : words) ids_.push_back(ngram_wid(model_, word.c_str()));
    }

    /// Of a word after up to two others, the newest one first. `length` tells how much of that the
    /// model has seen.
    double probability(int word, std::initializer_list<int> history, int& length) const {
        int ids[2];
        int n = 0;
        for (int h : history) ids[n++] = ids_[static_cast<std::size_t>(h)];
        return logmath_exp(
            logmath_, ngram_ng_prob(model_, ids_[static_cast<std::size_t>(word)], ids, n, &length));
    }

    int wordN() const { return static_cast<int>(words.size()); }

    std::vector<std::string> words;

private:
    logmath_t* logmath_;
    ngram_model_t* model_;
    std::vector<int> ids_;
};

void keepBest(std::vector<Ngram>& ngrams, std::size_t n) {
    if (ngrams.size() > n) {
        std::nth_element(ngrams.begin(), ngrams.begin() + static_cast<std::ptrdiff_t>(n),
                         ngrams.end(),
                         [](const Ngram& a, const Ngram& b) { return a.gain > b.gain; });
        ngrams.resize(n);
    }
    std::sort(ngrams.begin(), ngrams.end(), [](const Ngram& a, const Ngram& b) {
        return a.history != b.history ? a.history < b.history : a.word < b.word;
    });
}

/// The weights of the shorter N-grams: all words after a history have the probability 1 together.
template <class ShortOf>
std::vector<float> backoffs(const std::vector<Ngram>& ngrams, int historyN, ShortOf shortOf) {
    std::vector<double> taken(static_cast<std::size_t>(historyN), 0.0);
    std::vector<double> shorter(static_cast<std::size_t>(historyN), 0.0);
    for (const Ngram& n : ngrams) {
        taken[static_cast<std::size_t>(n.history)] += n.probability;
        shorter[static_cast<std::size_t>(n.history)] += shortOf(n);
    }
    std::vector<float> weights;
    for (std::size_t h = 0; h < taken.size(); ++h) {
        weights.push_back(
            static_cast<float>(std::max(1 - taken[h], 1e-3) / std::max(1 - shorter[h], 1e-3)));
    }
    return weights;
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 6) {
        std::fprintf(stderr, "usage: %s LARGE LEXICON WORDS BIGRAMS TRIGRAMS\n", argv[0]);
        return 2;
    }
    std::set<std::string> sayable;
    std::ifstream lexicon(argv[2]);
    for (std::string line; std::getline(lexicon, line);) {
        sayable.insert(line.substr(0, line.find_first_of("( ")));
    }
    err_set_logfp(nullptr);
    LargeModel large(argv[1]);
    large.chooseWords(sayable, std::strtoul(argv[3], nullptr, 10));
    const int wordN = large.wordN();
    const auto at = [](auto& values, int i) -> auto& {
        return values[static_cast<std::size_t>(i)];
    };

    // Single words.
    std::vector<double> unigrams(static_cast<std::size_t>(wordN), 0.0);
    double sum = 0;
    int length;
    for (int w = kEnd; w < wordN; ++w) sum += at(unigrams, w) = large.probability(w, {}, length);
    for (double& p : unigrams) p *= (1 - kUnknown) / sum;

    // Pairs. What a word's history costs without one is taken from the large model.
    std::vector<Ngram> pairs;
    std::vector<std::vector<int>> followers(static_cast<std::size_t>(wordN));
    for (int h = kStart; h < wordN; ++h) {
        if (h == kEnd) continue;
        const double share = h == kStart ? at(unigrams, kEnd) : at(unigrams, h);
        std::vector<Ngram> found;
        double taken = 0;
        double shorter = 0;
        for (int w = kEnd; w < wordN; ++w) {
            const double p = large.probability(w, {h}, length);
            if (length < 2) continue;
            at(followers, h).push_back(w);
            found.push_back({h, w, static_cast<float>(p), 1, 0});
            taken += p;
            shorter += at(unigrams, w);
        }
        const double weight = std::max(1 - taken, 1e-3) / std::max(1 - shorter, 1e-3);
        for (Ngram& n : found) {
            const double without = weight * at(unigrams, n.word);
            n.gain = static_cast<float>(share * n.probability *
                                        std::abs(std::log(n.probability / without)));
            pairs.push_back(n);
        }
    }
    keepBest(pairs, std::strtoul(argv[4], nullptr, 10));
    const std::vector<float> pairWeights =
        backoffs(pairs, wordN, [&](const Ngram& n) { return at(unigrams, n.word); });
    std::unordered_map<long long, int> pairNumbers;
    const auto keyOf = [&](int h, int w) { return static_cast<long long>(h) * wordN + w; };
    for (std::size_t i = 0; i < pairs.size(); ++i) {
        pairNumbers[keyOf(pairs[i].history, pairs[i].word)] = static_cast<int>(i);
    }
    const auto pairProbability = [&](int h, int w) {
        const auto found = pairNumbers.find(keyOf(h, w));
        return found != pairNumbers.end()
                   ? static_cast<double>(at(pairs, found->second).probability)
                   : at(pairWeights, h) * at(unigrams, w);
    };

    // Rows of three.
    std::vector<Ngram> triples;
    for (std::size_t i = 0; i < pairs.size(); ++i) {
        const int older = pairs[i].history;
        const int newer = pairs[i].word;
        if (newer == kEnd) continue;
        const double share = (older == kStart ? at(unigrams, kEnd) : at(unigrams, older)) *
                             static_cast<double>(pairs[i].probability);
        if (share < 1e-8) continue;
        for (int w : at(followers, newer)) {
            const double p = large.probability(w, {newer, older}, length);
            if (length < 3) continue;
            const double without = pairProbability(newer, w);
            triples.push_back({static_cast<int>(i), w, static_cast<float>(p), 1,
                               static_cast<float>(share * p * std::abs(std::log(p / without)))});
        }
    }
    keepBest(triples, std::strtoul(argv[5], nullptr, 10));
    const std::vector<float> tripleWeights = backoffs(
        triples, static_cast<int>(pairs.size()),
        [&](const Ngram& n) { return pairProbability(at(pairs, n.history).word, n.word); });

    const auto text = [&](int w) { return at(large.words, w).c_str(); };
    std::printf("\\data\\\nngram 1=%d\nngram 2=%zu\nngram 3=%zu\n\n\\1-grams:\n", wordN + 1,
                pairs.size(), triples.size());
    std::printf("%.4f\t<UNK>\n", std::log10(kUnknown));
    for (int w = 0; w < wordN; ++w) {
        const double p = w == kStart ? 1e-99 : at(unigrams, w);
        std::printf("%.4f\t%s\t%.4f\n", std::log10(p), text(w), std::log10(at(pairWeights, w)));
    }
    std::printf("\n\\2-grams:\n");
    for (std::size_t i = 0; i < pairs.size(); ++i) {
        std::printf("%.4f\t%s %s\t%.4f\n", std::log10(pairs[i].probability), text(pairs[i].history),
                    text(pairs[i].word), std::log10(tripleWeights[i]));
    }
    std::printf("\n\\3-grams:\n");
    for (const Ngram& n : triples) {
        const Ngram& pair = at(pairs, n.history);
        std::printf("%.4f\t%s %s %s\n", std::log10(n.probability), text(pair.history),
                    text(pair.word), text(n.word));
    }
    std::printf("\n\\end\\\n");
    return 0;
} catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
}
