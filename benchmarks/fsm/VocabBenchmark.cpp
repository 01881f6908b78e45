/*
 * Compares VocabBase with a standard hash map at numbering words and at finding their numbers, and
 * also times reading a stored vocabulary. The same random words go into both containers, each in
 * its own string type, converted before the loop. Bulk benchmarks report words per second, while
 * look-ups are timed one by one.
 */
#include <benchmark/benchmark.h>

#include <random>
#include <string>
#include <unordered_map>
#include <vector>

#include "../../tests/base/StreamBytes.h"
#include "word/Vocab.h"

using namespace QEL;

namespace {

constexpr int kWordN = 100000;

// The fixed seed gives the same list on every call. Words have 4 to 11 letters, and a word may
// occur twice.
std::vector<std::string> randomWords() {
    std::mt19937 random(1);
    std::vector<std::string> words(kWordN);
    for (std::string& word : words) {
        for (int n = 4 + static_cast<int>(random() % 8); n > 0; --n) {
            word += static_cast<char>('a' + random() % 26);
        }
    }
    return words;
}

std::vector<String> asStrings(const std::vector<std::string>& words) {
    std::vector<String> result;
    for (const std::string& word : words) result.emplace_back(word.c_str());
    return result;
}

Ref<VocabBase> vocabOf(const std::vector<String>& words) {
    const Ref<VocabBase> vocab = VocabBase::construct(true);
    for (const String& word : words) vocab->put(word);
    return vocab;
}

std::unordered_map<std::string, unsigned> mapOf(const std::vector<std::string>& words) {
    std::unordered_map<std::string, unsigned> map;
    // The size is taken before the insertion, and emplace leaves a known word alone. So "x", "y",
    // "x", "z" get 0, 1, 0 and 2, without gaps.
    for (const std::string& word : words) map.emplace(word, static_cast<unsigned>(map.size()));
    return map;
}

void putWords(benchmark::State& state) {
    const std::vector<String> words = asStrings(randomWords());
    for (auto _ : state) benchmark::DoNotOptimize(vocabOf(words)->size);
    state.SetItemsProcessed(state.iterations() * kWordN);
}
BENCHMARK(putWords)->Unit(benchmark::kMillisecond);

void putWordsStandardMap(benchmark::State& state) {
    const std::vector<std::string> words = randomWords();
    for (auto _ : state) benchmark::DoNotOptimize(mapOf(words).size());
    state.SetItemsProcessed(state.iterations() * kWordN);
}
BENCHMARK(putWordsStandardMap)->Unit(benchmark::kMillisecond);

void getIndex(benchmark::State& state) {
    const std::vector<String> words = asStrings(randomWords());
    const Ref<VocabBase> vocab = vocabOf(words);
    std::size_t i = 0;
    // 7919 and 100,000 share no factor, so this reaches all words in a scattered order: 0, 7919,
    // 15838, and 2947 at step 13.
    for (auto _ : state) benchmark::DoNotOptimize(vocab->getIndex(words[i++ * 7919 % kWordN]));
}
BENCHMARK(getIndex);

void getIndexStandardMap(benchmark::State& state) {
    const std::vector<std::string> words = randomWords();
    const auto map = mapOf(words);
    std::size_t i = 0;
    for (auto _ : state) benchmark::DoNotOptimize(map.find(words[i++ * 7919 % kWordN])->second);
}
BENCHMARK(getIndexStandardMap);

void readVocab(benchmark::State& state) {
    const Ref<VocabBase> vocab = vocabOf(asStrings(randomWords()));
    // Written once before the loop; each pass then opens a new stream over the same bytes.
    const std::string bytes = written([&](ObjectOutputStream* out) { vocab->write(out); });
    for (auto _ : state) {
        benchmark::DoNotOptimize(VocabBase::readAndConstruct(streamOver(bytes).get())->size);
    }
    state.SetItemsProcessed(state.iterations() * kWordN);
}
BENCHMARK(readVocab)->Unit(benchmark::kMillisecond);

}  // namespace
