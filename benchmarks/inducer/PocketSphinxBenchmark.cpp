/*
 * Gives PocketSphinx the tasks of the dictionary and tree benchmarks: finding triphones, looking
 * up words and adding words. Sphinx loads the settings, the model definition and the English words
 * for each benchmark, before its timed loop starts. The model files must be in
 * EnglishWords::kFolder.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <random>

#include "hmm/EnglishWords.h"

// Declared here, since no package installs the headers. Objects are only used through pointers.
extern "C" {
void const* ps_args();
void* cmd_ln_init(void* config, void const* definitions, int strict, ...);
void err_set_logfp(std::FILE* log);
void* bin_mdef_read(void* config, char const* path);
int bin_mdef_ciphone_id(void* mdef, char const* phone);
int bin_mdef_phone_id(void* mdef, int centre, int left, int right, int position);
void* dict_init(void* config, void* mdef);
int dict_free(void* dict);
int dict_wordid(void* dict, char const* word);
void* ps_init(void* config);
int ps_add_word(void* decoder, char const* word, char const* phones, int update);
}

namespace {

struct Sphinx {
    explicit Sphinx(benchmark::State& state) {
        const std::string folder(EnglishWords::kFolder);
        config =
            cmd_ln_init(nullptr, ps_args(), 1, "-dict", (folder + "cmudict-en-us.dict").c_str(),
                        "-hmm", (folder + "en-us").c_str(), "-logfn", "/dev/null", nullptr);
        // Comes before the model is read, so that loading it writes no log.
        err_set_logfp(nullptr);
        mdef = bin_mdef_read(config, (folder + "en-us/mdef").c_str());
        if (!mdef) state.SkipWithError("pocketsphinx-en-us is missing");
    }

    EnglishWords english;
    void* config;
    void* mdef;
};

/// Finds every triphone inside the words.
void findTriphonesSphinx(benchmark::State& state) {
    const Sphinx sphinx(state);
    std::vector<int> phones;
    for (const std::string& phone : sphinx.english.phones) {
        // Translates places in the English phone list into the model's own phone numbers, which
        // the lookup expects.
        phones.push_back(bin_mdef_ciphone_id(sphinx.mdef, phone.c_str()));
    }
    std::vector<std::vector<int>> words;
    std::int64_t triphoneN = 0;
    for (const auto& word : sphinx.english.words) {
        words.emplace_back();
        for (int p : word) words.back().push_back(phones[static_cast<std::size_t>(p)]);
        triphoneN += std::max<std::int64_t>(static_cast<std::int64_t>(word.size()) - 2, 0);
    }
    for (auto _ : state) {
        for (const std::vector<int>& word : words) {
            // Covers the phones that have a neighbour on both sides, the same ones that triphoneN
            // counts. A word of five phones has three.
            for (std::size_t i = 1; i + 1 < word.size(); ++i) {
                benchmark::DoNotOptimize(
                    bin_mdef_phone_id(sphinx.mdef, word[i], word[i - 1], word[i + 1], 0));
            }
        }
    }
    state.SetItemsProcessed(state.iterations() * triphoneN);
}
BENCHMARK(findTriphonesSphinx)->Unit(benchmark::kMillisecond);

void findWordSphinx(benchmark::State& state) {
    const Sphinx sphinx(state);
    void* dict = dict_init(sphinx.config, sphinx.mdef);
    // A copy, since shuffling changes the order and sphinx is const.
    std::vector<std::string> words = sphinx.english.spellings;
    std::shuffle(words.begin(), words.end(), std::mt19937(1));
    for (auto _ : state) {
        for (const std::string& word : words) {
            benchmark::DoNotOptimize(dict_wordid(dict, word.c_str()));
        }
    }
    state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(words.size()));
}
BENCHMARK(findWordSphinx)->Unit(benchmark::kMillisecond);

void addWordsSphinx(benchmark::State& state) {
    const Sphinx sphinx(state);
    // One decoder serves all rounds, so its dictionary keeps the words of earlier ones.
    void* decoder = ps_init(sphinx.config);
    std::vector<std::string> prons;
    for (std::size_t i = 0; i < 20000; ++i) prons.push_back(sphinx.english.pron(i));
    int round = 0;
    for (auto _ : state) {
        state.PauseTiming();
        std::vector<std::string> words;
        for (std::size_t i = 0; i < prons.size(); ++i) {
            // A word that the decoder already has can't be added again. The number of the round
            // makes the spelling new: "+0" is appended in the first round and "+1" in the second.
            // This happens while the clock is stopped.
            words.push_back(sphinx.english.spellings[i] + "+" + std::to_string(round));
        }
        ++round;
        state.ResumeTiming();
        for (std::size_t i = 0; i < prons.size(); ++i) {
            // The last argument is 0, so the search isn't updated after each word.
            ps_add_word(decoder, words[i].c_str(), prons[i].c_str(), 0);
        }
    }
}
// The dictionary grows by up to 20,000 words in a round. A fixed count of ten limits that growth
// to 200,000 and makes runs comparable.
BENCHMARK(addWordsSphinx)->Unit(benchmark::kMillisecond)->Iterations(10);

}  // namespace
