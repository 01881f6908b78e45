#pragma once

#include <algorithm>
#include <cstdio>
#include <set>

#include "lm/EnglishTrigrams.h"

namespace QEL {

/// A language model of ours, made of the trigrams of the most frequent words that have a
/// pronunciation.
struct EnglishModel {
    static constexpr std::size_t kWordN = 20000;

    /// Returns null when the package `pocketsphinx-en-us` is missing.
    static const EnglishModel* get() {
        static const EnglishTrigrams trigrams;
        if (trigrams.words.empty()) return nullptr;
        static const EnglishModel model(trigrams);
        return &model;
    }

    explicit EnglishModel(const EnglishTrigrams& trigrams) {
        std::set<std::string> pronounced;
        std::ifstream dict("/usr/share/pocketsphinx/model/en-us/cmudict-en-us.dict");
        for (std::string line; std::getline(dict, line);) {
            pronounced.insert(line.substr(0, line.find_first_of(" (")));
        }
        std::vector<std::pair<float, std::size_t>> byFrequency;
        for (std::size_t i = 0; i < trigrams.words.size(); ++i) {
            if (pronounced.count(trigrams.words[i])) {
                byFrequency.emplace_back(-trigrams.scoreOf(i), i);
            }
        }
        std::sort(byFrequency.begin(), byFrequency.end());
        byFrequency.resize(std::min(byFrequency.size(), kWordN));
        std::vector<bool> isKept(trigrams.words.size());
        for (const auto& [cost, i] : byFrequency) isKept[i] = true;
        for (std::size_t i = 0; i < trigrams.words.size(); ++i) {
            if (trigrams.words[i][0] == '<') isKept[i] = true;
        }
        table = trigrams.select(isKept);
        lm = build::makeLanguageModel(table);
        // Makes a text like speech, from words that follow each other in the trigrams.
        const std::vector<build::Ngram>& last = table.ngrams[2];
        for (std::size_t i = 0; i < last.size(); i += last.size() / kTextSize) {
            for (int k = 0; k < 3; ++k) {
                const unsigned int word = last[i].words[static_cast<std::size_t>(k)];
                if (table.words[word][0] != '<') text.push_back(word);
            }
        }
    }

    /// Writes the N-grams in the ARPA format.
    void write(const std::string& path) const {
        std::FILE* file = std::fopen(path.c_str(), "w");
        std::fputs("\\data\\\n", file);
        for (std::size_t k = 0; k < table.ngrams.size(); ++k) {
            std::fprintf(file, "ngram %zu=%zu\n", k + 1, table.ngrams[k].size());
        }
        for (std::size_t k = 0; k < table.ngrams.size(); ++k) {
            std::fprintf(file, "\n\\%zu-grams:\n", k + 1);
            for (const build::Ngram& ngram : table.ngrams[k]) {
                std::fprintf(file, "%.4f", static_cast<double>(ngram.score));
                for (std::size_t i = 0; i <= k; ++i) {
                    std::fprintf(file, " %s", table.words[ngram.words[i]].c_str());
                }
                const bool hasBackoff = k + 1 < table.ngrams.size();
                if (hasBackoff) std::fprintf(file, " %.4f", static_cast<double>(ngram.backoff));
                std::fputc('\n', file);
            }
        }
        std::fputs("\n\\end\\\n", file);
        std::fclose(file);
    }

    static constexpr std::size_t kTextSize = 10000;

    build::NgramTable table;
    Ref<LmNgram8Linear> lm;
    /// A text as numbers of words, which are the same in the table and the model.
    std::vector<unsigned int> text;
};

}  // namespace QEL
