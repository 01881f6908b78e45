/*
 * Gives PocketSphinx the same kind of work as the HMM benchmarks of the recognizer. The first
 * benchmark evaluates 500 HMMs on the models and costs of SearchSteps, the second looks up the
 * triphones inside the English words. The second needs the model files in EnglishWords::kFolder
 * and is skipped with an error without them.
 */
#include <benchmark/benchmark.h>

#include <cstdio>
#include <vector>

#include "hmm/EnglishWords.h"
#include "hmm/SearchSteps.h"

// Declared here, since no package installs the headers. Objects are only used through pointers.
extern "C" {
void const* ps_args();
// Takes names and values in pairs after `strict`. A null pointer ends the list.
void* cmd_ln_init(void* config, void const* definitions, int strict, ...);
void err_set_logfp(std::FILE* log);
void* hmm_context_init(int stateN, unsigned char** const* transitions, short const* senoneScores,
                       unsigned short* const* senones);
void hmm_init(void* context, void* hmm, int multiplex, int senoneSequence, int transitionMatrix);
void hmm_enter(void* hmm, int score, int history, int frame);
int hmm_vit_eval(void* hmm);
void* bin_mdef_read(void* config, char const* path);
int bin_mdef_ciphone_id(void* mdef, char const* phone);
int bin_mdef_phone_id_nearest(void* mdef, int centre, int left, int right, int position);
void* dict_init(void* config, void* mdef);
void* dict2pid_build(void* mdef, void* dict);
int dict2pid_free(void* pids);
}

namespace {

/// Evaluates a frame of an HMM with three states.
void evaluateSphinx(benchmark::State& state) {
    const SearchSteps steps;
    // Three rows of four, one for each state: 1 for staying, 2 for moving to the next state, 255
    // elsewhere. Row 1 is 255, 1, 2, 255.
    unsigned char row[12] = {1, 2, 255, 255, 255, 1, 2, 255, 255, 255, 1, 2};
    unsigned char* rows[] = {row, row + 4, row + 8};
    unsigned char** matrices[] = {rows};
    std::vector<std::vector<unsigned short>> sequences(SearchSteps::kHmmN);
    std::vector<unsigned short*> senones;
    for (int h = 0; h < SearchSteps::kHmmN; ++h) {
        auto& sequence = sequences[static_cast<std::size_t>(h)];
        for (int s = 0; s < 3; ++s) {
            sequence.push_back(static_cast<unsigned short>(steps.modelOf(h, s)));
        }
        // The address is taken after the three pushes, since a push may move the data.
        senones.push_back(sequence.data());
    }
    // The row of scores stays at the same address, since the context keeps a pointer to it.
    std::vector<short> scores(SearchSteps::kModelN);
    void* context = hmm_context_init(3, matrices, scores.data(), senones.data());
    // Room for the library's own struct, whose layout isn't declared here. It must be at least as
    // large and as strictly aligned as that struct.
    struct alignas(16) Hmm {
        char bytes[256];
    };
    std::vector<Hmm> hmms(SearchSteps::kHmmN);
    for (int h = 0; h < SearchSteps::kHmmN; ++h) {
        // Sequence h gives the HMM its own three models. The matrix is 0, as there is just one.
        hmm_init(context, &hmms[static_cast<std::size_t>(h)], 0, h, 0);
    }
    for (auto _ : state) {
        for (Hmm& hmm : hmms) hmm_enter(&hmm, 0, 0, 0);
        for (int t = 0; t < SearchSteps::kFrameN; ++t) {
            for (int m = 0; m < SearchSteps::kModelN; ++m) {
                // Costs are below 90, so they fit into a short.
                scores[static_cast<std::size_t>(m)] = static_cast<short>(steps.costOf(t, m));
            }
            for (Hmm& hmm : hmms) benchmark::DoNotOptimize(hmm_vit_eval(&hmm));
        }
    }
    state.SetItemsProcessed(state.iterations() * SearchSteps::kHmmN * SearchSteps::kFrameN);
}
BENCHMARK(evaluateSphinx);

/// Finds the HMMs of all words.
void findHmmsSphinx(benchmark::State& state) {
    const EnglishWords english;
    const std::string folder(EnglishWords::kFolder);
    void* config =
        cmd_ln_init(nullptr, ps_args(), 1, "-dict", (folder + "cmudict-en-us.dict").c_str(),
                    "-logfn", "/dev/null", nullptr);
    err_set_logfp(nullptr);
    void* mdef = bin_mdef_read(config, (folder + "en-us/mdef").c_str());
    // A missing model also leaves dict null, so one check covers both files.
    void* dict = mdef ? dict_init(config, mdef) : nullptr;
    if (!dict) {
        state.SkipWithError("pocketsphinx-en-us is missing");
        return;
    }
    std::vector<int> phones;
    for (const std::string& phone : english.phones) {
        // Words hold places in english.phones, while the model has its own numbers. This table
        // leads from one to the other.
        phones.push_back(bin_mdef_ciphone_id(mdef, phone.c_str()));
    }
    std::vector<std::vector<int>> words;
    for (const auto& word : english.words) {
        words.emplace_back();
        for (int p : word) words.back().push_back(phones[static_cast<std::size_t>(p)]);
    }
    for (auto _ : state) {
        // Builds and frees the table in each round, so that its cost counts.
        dict2pid_free(dict2pid_build(mdef, dict));
        for (const std::vector<int>& word : words) {
            // Adding to i instead of subtracting from the size keeps an empty word from wrapping
            // around. A word of four phones gives two lookups, one of two phones none.
            for (std::size_t i = 1; i + 1 < word.size(); ++i) {
                benchmark::DoNotOptimize(
                    bin_mdef_phone_id_nearest(mdef, word[i], word[i - 1], word[i + 1], 0));
            }
        }
    }
}
BENCHMARK(findHmmsSphinx)->Unit(benchmark::kMillisecond);

}  // namespace
