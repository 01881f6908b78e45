/*
 * Times a large English dictionary: reading it from bytes, looking up words, adding words and
 * finding written forms. EnglishDict builds the units and the dictionary once for a benchmark,
 * outside the timed loop. The loops then work on that dictionary, or on a new one that shares its
 * units.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>

#include "base/StreamBytes.h"
#include "hmm/EnglishWords.h"
#include "recognition/DictionaryBase.h"
#include "recognition/RedovaVe.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

/// The dictionary of 134,723 English pronunciations.
struct EnglishDict {
    EnglishDict() {
        RedovaVe::initMinimal();
        std::vector<build::Unit> inventory;
        for (std::size_t p = 0; p < english.phones.size(); ++p) {
            // Phones come first, so that a phone's place in the list is also its unit number. The
            // pronunciations below use it as such, and the marks must therefore follow.
            inventory.push_back({english.phones[p], {static_cast<int>(p), 255}});
        }
        const std::vector<std::string> marks{"wi", "ws", "wf"};
        for (std::size_t m = 0; m < marks.size(); ++m) {
            inventory.push_back({marks[m], {255, static_cast<int>(m)}});
        }
        units = build::makeInstMap({{"phone", english.phones}, {"position", marks}}, inventory);
        dict = new DictBase(Ref<Vocab>(new VocabBase(true)).get(), units.get());
        for (std::size_t i = 0; i < english.words.size(); ++i) {
            Array<unsigned short> pron;
            for (int p : english.words[i]) pron.pushBack(static_cast<unsigned short>(p));
            dict->append(dict->getVocab()->put(english.spellings[i].c_str()), pron, ModelScore(0));
        }
    }

    EnglishWords english;
    Ref<AbstractInstMap> units;
    Ref<DictBase> dict;
};

void loadDict(benchmark::State& state) {
    const EnglishDict english;
    // Written once before the loop, so that only reading is timed. Each round opens a new stream
    // over the same bytes.
    const std::string bytes =
        written([&](ObjectOutputStream* out) { out->writeReference(english.dict); });
    for (auto _ : state) {
        Ref<Dict> dict;
        read(streamOver(bytes).get(), dict);
        benchmark::DoNotOptimize(dict.get());
    }
}
BENCHMARK(loadDict)->Unit(benchmark::kMillisecond);

/// Finds the first pronunciation of words, in random order.
void findWord(benchmark::State& state) {
    const EnglishDict english;
    std::vector<String> words;
    for (const std::string& word : english.english.spellings) words.emplace_back(word.c_str());
    // In list order, neighbouring lookups could profit from memory that is already cached. The
    // fixed seed keeps the order the same between runs.
    std::shuffle(words.begin(), words.end(), std::mt19937(1));
    const Dict& dict = *english.dict;
    for (auto _ : state) {
        for (const String& word : words) {
            // A lookup has two steps: the vocabulary turns the spelling into an index, and the
            // dictionary turns that into the place of the pronunciation.
            benchmark::DoNotOptimize(dict.getDictIndex(dict.getVocab()->getIndex(word)));
        }
    }
    state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(words.size()));
}
BENCHMARK(findWord)->Unit(benchmark::kMillisecond);

/// Adds 20,000 words with their phones.
void addWords(benchmark::State& state) {
    const EnglishDict english;
    std::vector<Ref<IWord>> words;
    for (int i = 0; i < 20000; ++i) {
        // The words are made before the loop, so that their construction isn't timed. The list of
        // spellings must have at least 20,000 entries.
        words.push_back(WordFactory::construct(
            english.english.spellings[static_cast<std::size_t>(i)].c_str(), String(),
            Array<String>{String(english.english.pron(static_cast<std::size_t>(i)).c_str())}));
    }
    for (auto _ : state) {
        // An empty dictionary in each round keeps the words new. The units don't change, so they
        // are shared.
        const Ref<Dict> dict(
            new DictBase(Ref<Vocab>(new VocabBase(true)).get(), english.units.get()));
        const Ref<DictionaryBase> dictionary(
            new DictionaryBase("words", dict.get(), nullptr, Ref(new DictExt(dict.get())).get()));
        for (const Ref<IWord>& word : words) dictionary->addWord(word.get());
    }
}
BENCHMARK(addWords)->Unit(benchmark::kMillisecond);

/// Finds the words that have a certain written form.
void findInternalForms(benchmark::State& state) {
    const EnglishDict english;
    const DictExt forms(english.dict.get());
    std::size_t i = 0;
    for (auto _ : state) {
        const Ref<IWord> word(new WordInfo(english.english.spellings[i].c_str()));
        benchmark::DoNotOptimize(forms.getInternalForms(word.get()));
        // Jumps through the list and wraps at its end: with 134,723 words, 134,623 is followed by
        // 7,819. Since 7919 is prime and doesn't divide that count, every word has its turn before
        // one repeats.
        i = (i + 7919) % english.english.spellings.size();
    }
}
BENCHMARK(findInternalForms);

}  // namespace
}  // namespace QEL
