/*
 * Times the language model alone, its variants with interpolation and a cache, and its combination
 * with grammars. The benchmarks take their N-grams and text from the shared EnglishModel and give
 * up early when it is missing. The ones for lines of costs differ in the model that they hand to
 * fillLines. Those with grammars load and enable the rules first, then give the set to an
 * FsmHybrid and ask it for the arcs of its initial state.
 */
#include <benchmark/benchmark.h>

#include "grammar/RuleGrammarJsgf.h"
#include "lm/EnglishModel.h"
#include "lm/FsmHybrid.h"
#include "lm/LmBigramCache.h"
#include "lm/LmInterpol.h"

namespace QEL {
namespace {

// Returns null after marking the benchmark as skipped, so callers must return before they use the
// model.
const EnglishModel* englishModel(benchmark::State& state) {
    const EnglishModel* english = EnglishModel::get();
    if (!english) state.SkipWithError("pocketsphinx-en-us is missing");
    return english;
}

/// Scores words as the search does at each word end. The label tells the mean logarithm to the base
/// 10.
void score(benchmark::State& state) {
    const EnglishModel* english = englishModel(state);
    if (!english) return;
    const std::vector<unsigned int>& text = english->text;
    double sum = 0;
    for (auto _ : state) {
        // Starts again in each pass, so that the label is the mean of one pass, however many
        // passes there are.
        sum = 0;
        // Begins at 2, since a trigram needs two words before text[i].
        for (std::size_t i = 2; i < text.size(); ++i) sum += english->lm->score(&text[i - 2], 2);
    }
    const auto n = static_cast<std::int64_t>(text.size()) - 2;
    state.SetItemsProcessed(state.iterations() * n);
    state.SetLabel(std::to_string(sum / static_cast<double>(n)));
}
BENCHMARK(score);

/// Computes the costs that the look-ahead needs for each new state.
void fillLines(benchmark::State& state, LanguageModel* lm, const std::vector<unsigned int>& text) {
    Array<ModelScore> costs;
    // Walks through the pairs of neighbours and wraps before the end. A text of 4 words gives the
    // pairs 0 1, 1 2, 2 3 and then 0 1 again.
    std::size_t i = 1;
    for (auto _ : state) {
        lm->negScoreLine({text[i - 1], text[i]}, costs);
        benchmark::DoNotOptimize(costs.data());
        if (++i == text.size()) i = 1;
    }
}

void negScoreLine(benchmark::State& state) {
    const EnglishModel* english = englishModel(state);
    if (english) fillLines(state, english->lm.get(), english->text);
}
BENCHMARK(negScoreLine);

void negScoreLineInterpol(benchmark::State& state) {
    const EnglishModel* english = englishModel(state);
    if (!english) return;
    LanguageModel* lm = english->lm.get();
    // Both parts are the same model, so the difference to negScoreLine comes from combining them.
    const Ref<LmInterpol> both(new LmInterpol(lm, lm, 0.7f, false));
    fillLines(state, both.get(), english->text);
}
BENCHMARK(negScoreLineInterpol);

void negScoreLineBigramCache(benchmark::State& state) {
    const EnglishModel* english = englishModel(state);
    if (!english) return;
    // The cache is filled before the timing with the first 2000 words, which the text must have.
    const Ref<LmBigramCache> cache(new LmBigramCache(english->lm.get(), 1000, 0.3f, 0.2f, 0));
    cache->addContext(Array<unsigned int>(ArrayRange<unsigned int>{english->text.data(),
                                                                   english->text.data() + 2000}),
                      false);
    fillLines(state, cache.get(), english->text);
}
BENCHMARK(negScoreLineBigramCache);

/// Computes the look-ahead for all words, in a state where a grammar adds 2000 names.
void lookAheadWithGrammar(benchmark::State& state) {
    const EnglishModel* english = englishModel(state);
    if (!english) return;
    // Makes a separate model, so that nothing done through the grammar can touch english->lm,
    // which other benchmarks share.
    const Ref<LmNgram8Linear> lm = build::makeLanguageModel(english->table);
    std::string names = "grammar g; public <name> = name0";
    // Begins at 1 because name0 is already there without a bar before it, which makes 2000
    // alternatives.
    for (int i = 1; i < 2000; ++i) names += " | name" + std::to_string(i);
    const Ref<GrammarSet> set(new GrammarSet);
    RuleGrammarJsgf::loadJsgf(StringReader::construct((names + ";").c_str()).get(), false,
                              set.get())
        ->setEnabled(true);
    const Ref<FsmHybrid> fsm(new FsmHybrid(lm.get()));
    fsm->setGrammarSet(set.get(), false);
    Array<unsigned int> words;
    // Asks for the size after the grammar is set, so that words added up to here are included.
    for (unsigned int i = 0; i < lm->vocab->getSize(); ++i) words.pushBack(i);
    Array<ModelScore> costs;
    const Ref<FsmArcIterator> arcs = fsm->arcs(fsm->initial());
    // Compiles before the loop, to time minCost alone.
    arcs->compile();
    for (auto _ : state) {
        arcs->minCost(words, costs);
        benchmark::DoNotOptimize(costs.data());
    }
}
BENCHMARK(lookAheadWithGrammar);

/// Asks for the first state of a text when many rules can begin there.
void enterRules(benchmark::State& state) {
    const EnglishModel* english = englishModel(state);
    if (!english) return;
    const Ref<LmNgram8Linear> lm = build::makeLanguageModel(english->table);
    std::string rules = "grammar g;";
    // Each rule begins with another word, so that the first state has as many different beginnings
    // as there are rules.
    for (int i = 0; i < state.range(0); ++i) {
        rules += "public <r" + std::to_string(i) + "> = name" + std::to_string(i) + " now;";
    }
    const Ref<GrammarSet> set(new GrammarSet);
    RuleGrammarJsgf::loadJsgf(StringReader::construct(rules.c_str()).get(), false, set.get())
        ->setEnabled(true);
    const Ref<FsmHybrid> fsm(new FsmHybrid(lm.get()));
    for (auto _ : state) {
        // Sets the grammars again in each pass, so that the time includes entering them and not
        // just asking for arcs that were already made.
        fsm->setGrammarSet(set.get(), state.range(1) != 0);
        benchmark::DoNotOptimize(fsm->arcs(fsm->initial()).get());
    }
}
BENCHMARK(enterRules)
    ->ArgNames({"rules", "determinized"})
    ->Args({2000, 0})
    ->Args({20000, 0})
    ->Args({2000, 1})
    ->Args({20000, 1})
    ->Unit(benchmark::kMillisecond);

void makeModel(benchmark::State& state) {
    const EnglishModel* english = englishModel(state);
    if (!english) return;
    // The time includes freeing the model, as the temporary reference ends with the statement.
    for (auto _ : state) benchmark::DoNotOptimize(build::makeLanguageModel(english->table).get());
}
BENCHMARK(makeModel)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace QEL
