/*
 * Scores the text and vocabulary of EnglishModel with sphinxbase, for comparison with our own
 * model in LmBenchmark.cpp. SphinxModel hands the N-grams over through a temporary file and
 * translates the word numbers once. Both benchmarks share one such model, which sphinx() makes at
 * the first call.
 */
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <cstdio>

#include "lm/EnglishModel.h"

// Declared here, since the headers are in a folder that differs between machines.
extern "C" {
// With C linkage, neither compiler nor linker notices a signature that differs from the library's,
// so these must be kept equal by hand.
void* logmath_init(double base, int shift, int useTable);
void* ngram_model_read(void* config, char const* path, int type, void* logmath);
int ngram_model_free(void* model);
int ngram_wid(void* model, char const* word);
int ngram_ng_score(void* model, int word, int* history, int historySize, int* used);
void err_set_logfp(std::FILE* log);
}

namespace QEL {
namespace {

constexpr double kBase = 1.0001;

/// The same N-grams in sphinxbase, the language model of PocketSphinx.
class SphinxModel {
public:
    explicit SphinxModel(const EnglishModel& english) {
        err_set_logfp(nullptr);
        // An array and not a literal, because mkstemp writes the unique name over the X's. The
        // file it opens is closed at once, since write opens it again by name.
        char path[] = "/tmp/lmBenchmarkXXXXXX";
        close(mkstemp(path));
        english.write(path);
        constexpr int kArpa = 1;
        model_ = ngram_model_read(nullptr, path, kArpa, logmath_init(kBase, 0, 0));
        unlink(path);
        // The library has its own word numbers. Looking them up here keeps this out of the timing.
        for (unsigned int word : english.text) {
            text.push_back(ngram_wid(model_, english.table.words[word].c_str()));
        }
        for (const std::string& word : english.table.words) {
            words.push_back(ngram_wid(model_, word.c_str()));
        }
    }
    ~SphinxModel() { ngram_model_free(model_); }
    // A copy would free model_ a second time.
    SphinxModel(const SphinxModel&) = delete;

    int score(int word, int before, int beforeThat) const {
        // The history begins with the nearest word, the reverse of the order in the text.
        int history[] = {before, beforeThat};
        int used;
        return ngram_ng_score(model_, word, history, 2, &used);
    }

    std::vector<int> text;
    std::vector<int> words;

private:
    void* model_;
};

const SphinxModel* sphinx(benchmark::State& state) {
    const EnglishModel* english = EnglishModel::get();
    if (!english) {
        state.SkipWithError("pocketsphinx-en-us is missing");
        return nullptr;
    }
    static const SphinxModel model(*english);
    return &model;
}

void scoreSphinx(benchmark::State& state) {
    const SphinxModel* model = sphinx(state);
    if (!model) return;
    const std::vector<int>& text = model->text;
    double sum = 0;
    for (auto _ : state) {
        sum = 0;
        for (std::size_t i = 2; i < text.size(); ++i) {
            sum += model->score(text[i], text[i - 1], text[i - 2]);
        }
    }
    const auto n = static_cast<std::int64_t>(text.size()) - 2;
    state.SetItemsProcessed(state.iterations() * n);
    // Turns the library's whole-number logarithms into base 10, to match the label of score. A sum
    // of -23027 becomes about -1.
    state.SetLabel(std::to_string(sum * std::log10(kBase) / static_cast<double>(n)));
}
BENCHMARK(scoreSphinx);

void scoreAllSphinx(benchmark::State& state) {
    const SphinxModel* model = sphinx(state);
    if (!model) return;
    std::size_t i = 1;
    for (auto _ : state) {
        // One pass scores the whole vocabulary after one pair of words, which can be compared with
        // a line of costs in negScoreLine.
        for (int word : model->words) {
            benchmark::DoNotOptimize(model->score(word, model->text[i], model->text[i - 1]));
        }
        if (++i == model->text.size()) i = 1;
    }
}
BENCHMARK(scoreAllSphinx);

}  // namespace
}  // namespace QEL
