// What a host waits for when it changes what a recognizer listens to, beside PocketSphinx. What is
// put off until somebody speaks counts as well.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <string>
#include <vector>

#ifdef HAVE_POCKETSPHINX
#include <pocketsphinx.h>
#endif

#include "base/IReader.h"
#include "base/StreamBytes.h"
#include "grammar/RuleGrammarJsgf.h"
#include "recognition/Dictionary.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/RecognizerSync.h"
#include "recognition/ResourceManager.h"
#include "recognition/TessaronInit.h"
#include "training/Corpus.h"
#include "training/SampleVector.h"

using namespace QEL;

namespace {

// File names are appended directly, so the slash at the end is needed.
constexpr const char* kModels = "/usr/share/pocketsphinx/model/en-us/";

/// A second of speech at 16 kHz.
std::vector<short> speech() {
    std::vector<short> samples(16000);
    std::ifstream file("/usr/share/pocketsphinx/test/data/goforward.raw", std::ios::binary);
    // A raw file has no header, so this skips exactly 8000 samples, or half a second.
    file.seekg(8000 * sizeof(short));
    file.read(reinterpret_cast<char*>(samples.data()), samples.size() * sizeof(short));
    // A file that is missing or too short sets the stream's fail state. The caller then gets no
    // samples at all, never a second that is partly silence.
    return file ? samples : std::vector<short>();
}

/// Several commands of a card game. If the same one were used again and again, everything would be
/// cached.
std::vector<std::vector<short>> commands() {
    std::vector<std::vector<short>> all;
    for (const char* name : {"001", "002", "003", "004", "005"}) {
        const std::string path =
            std::string("/usr/share/pocketsphinx/test/data/cards/") + name + ".wav";
        // Missing files are left out, so callers have to check for an empty result.
        if (std::filesystem::exists(path)) all.push_back(training::readWav(path));
    }
    return all;
}

/// Words from the dictionary of Debian's package `pocketsphinx-en-us`, with their pronunciations.
/// They are from all parts of the alphabet.
struct KnownWords {
    // Picks n words at even distances and writes a grammar in which each is a phrase of its own.
    // Both members stay empty if the dictionary is missing or has fewer than n usable words.
    explicit KnownWords(std::size_t n) {
        std::ifstream file(std::string(kModels) + "cmudict-en-us.dict");
        std::map<std::string, Array<String>> all;
        for (std::string line; std::getline(file, line);) {
            const std::size_t end = line.find(' ');
            // Further pronunciations have a number in parentheses behind the word.
            const std::string word = line.substr(0, std::min(end, line.find('(')));
            const bool isPlain =
                std::all_of(word.begin(), word.end(), [](char c) { return c >= 'a' && c <= 'z'; });
            // This drops single lines, not words: a word stays if another of its pronunciations
            // has no ZH.
            if (!isPlain || line.find("ZH") != line.npos) continue;
            all[word].pushBack(line.c_str() + end + 1);
        }
        if (all.size() < n) return;
        std::size_t i = 0;
        for (const auto& [word, prons] : all) {
            // The division rounds down, so the limit on the size is needed. With 25 words and n =
            // 10, every second word is taken, which would give 13; the limit stops at 10.
            if (i++ % (all.size() / n) == 0 && words.size() < n) words[word] = prons;
        }
        text = "#JSGF V1.0;\ngrammar words;\npublic <word> = ";
        for (const auto& entry : words) {
            // The text ends in a blank only before the first word, so that one gets no separator.
            text += (text.back() == ' ' ? "" : "\n | ") + entry.first;
        }
        text += ";\n";
    }

    std::map<std::string, Array<String>> words;
    std::string text;
};

/// Makes a grammar of n phrases with one to four words each, like the titles that a music player
/// knows.
std::string phrasesOf(const KnownWords& known, std::int64_t n) {
    std::vector<std::string> words;
    for (const auto& entry : known.words) words.push_back(entry.first);
    // The fixed seed gives the same phrases in every run, so that times can be compared. The words
    // mustn't be empty, because the index is a remainder of their number.
    std::mt19937 random(1);
    std::string text = "#JSGF V1.0;\ngrammar phrases;\npublic <phrase> = ";
    for (std::int64_t i = 0; i < n; ++i) {
        if (i > 0) text += "\n | ";
        for (auto left = random() % 4 + 1; left > 0; --left) {
            text += words[random() % words.size()] + ' ';
        }
    }
    return text + ";\n";
}

/// The shipped recognizer, and a stored context that knows the words.
struct Engine {
    explicit Engine(const KnownWords& known) {
        TessaronInit();
        recognizer = RecognizerSync::construct("en", ResourceManager::construct(RECOGNIZERS).get());
        context = RecognizerContextGrammar::construct(recognizer.get());
        for (const auto& [word, prons] : known.words) {
            context->getDictionary()->addWord(
                WordFactory::construct(word.c_str(), String(), prons, {}).get());
        }
        // Must come before the context is saved. Then each context that renewContext() loads lacks
        // the HMMs too, and the work of making them is measured again.
        checkedCast<Dictionary>(context->getDictionary().get())->leaveOutHmms();
        stored = written([&](ObjectOutputStream* out) { context->saveObject(out); });
    }

    // Puts a context as it was before any grammar in place of the used one. The old one is removed
    // first, so that the recognizer doesn't go on listening to its grammar.
    void renewContext() {
        recognizer->removeContext(context.get());
        context = RecognizerContextGrammar::loadObject(streamOver(stored).get(), recognizer.get(),
                                                       nullptr);
    }
    void activate(const std::string& text) {
        RuleGrammarJsgf::loadJsgf(StringReader::construct(text.c_str()).get(), false,
                                  context->getGrammarSet().get())
            ->setEnabled(true);
        context->setActive(true);
    }
    void listen(const std::vector<short>& samples) {
        // This reference ends with the statement, but decoding goes on below. So the recognizer
        // has to hold one of its own.
        recognizer->setAudioSource(Ref(new training::SampleVector(samples, 16000)).get());
        while (!recognizer->isFinished()) recognizer->decode(-1, false);
    }

    // Declared before the context, so it is destroyed after it.
    Ref<RecognizerSync> recognizer;
    std::string stored;
    Ref<IRecognizerContextGrammar> context;
};

/// Measures the time from reading the text to the end of the first second of speech. As in the
/// shipped recognizers, the words have no HMMs yet.
void activateGrammar(benchmark::State& state) {
    const KnownWords known(static_cast<std::size_t>(state.range(0)));
    if (known.words.empty()) return state.SkipWithError("pocketsphinx-en-us is missing");
    Engine engine(known);
    const std::vector<short> samples = speech();
    if (samples.empty()) return state.SkipWithError("pocketsphinx-testdata is missing");
    for (auto _ : state) {
        state.PauseTiming();
        // Without a new context, later iterations would find the grammar and the HMMs of the
        // first. A host doesn't wait for this step, so the clock is stopped.
        engine.renewContext();
        state.ResumeTiming();
        engine.activate(known.text);
        engine.listen(samples);
    }
    // Checked after the loop, on the context of the last iteration. Reporting an error here marks
    // the whole run as failed, since a time without some of the words would mislead.
    if (!engine.context->getProblemWords().empty()) state.SkipWithError("some words are unknown");
}
BENCHMARK(activateGrammar)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

/// Measures what each further utterance costs.
void activateUnchangedGrammar(benchmark::State& state) {
    const KnownWords known(static_cast<std::size_t>(state.range(0)));
    if (known.words.empty()) return state.SkipWithError("pocketsphinx-en-us is missing");
    Engine engine(known);
    // The grammar is read and first activated before the loop. No audio follows, so the time is
    // that of switching the context off and on.
    engine.activate(known.text);
    for (auto _ : state) {
        engine.context->setActive(false);
        engine.context->setActive(true);
    }
}
BENCHMARK(activateUnchangedGrammar)->Arg(10000)->Unit(benchmark::kMicrosecond);

/// Recognises ten seconds of commands, when the grammar was used before.
void hearPhrases(benchmark::State& state) {
    // The dictionary has the same size for each argument, so the runs differ just in the number of
    // phrases.
    const KnownWords known(20000);
    if (known.words.empty()) return state.SkipWithError("pocketsphinx-en-us is missing");
    Engine engine(known);
    const std::vector<std::vector<short>> recordings = commands();
    if (recordings.empty()) return state.SkipWithError("pocketsphinx-testdata is missing");
    engine.activate(phrasesOf(known, state.range(0)));
    // Work that is put off until the first speech happens here, outside the timed loop.
    engine.listen(recordings[0]);
    for (auto _ : state) {
        for (const std::vector<short>& samples : recordings) engine.listen(samples);
    }
}
BENCHMARK(hearPhrases)->Arg(10)->Arg(50000)->Unit(benchmark::kMillisecond);

#ifdef HAVE_POCKETSPHINX
// Returns null if the models can't be loaded, which the callers check. The log goes to /dev/null
// to keep it out of the benchmark's output.
ps_decoder_t* makeSphinx() {
    const std::string folder(kModels);
    cmd_ln_t* config =
        cmd_ln_init(nullptr, ps_args(), 1, "-hmm", (folder + "en-us").c_str(), "-dict",
                    (folder + "cmudict-en-us.dict").c_str(), "-logfn", "/dev/null", nullptr);
    return ps_init(config);
}

// The counterpart of activateGrammar: it reads the same text, selects the grammar and decodes the
// same second of speech.
void setJsgfStringOfSphinx(benchmark::State& state) {
    const KnownWords known(static_cast<std::size_t>(state.range(0)));
    ps_decoder_t* decoder = makeSphinx();
    const std::vector<short> samples = speech();
    if (!decoder || samples.empty()) return state.SkipWithError("PocketSphinx's data are missing");
    for (auto _ : state) {
        if (ps_set_jsgf_string(decoder, "words", known.text.c_str()) != 0 ||
            ps_set_search(decoder, "words") != 0) {
            return state.SkipWithError("PocketSphinx refuses the grammar");
        }
        ps_start_utt(decoder);
        // The last argument says that this is the whole utterance, so PocketSphinx can normalise
        // over all of it.
        ps_process_raw(decoder, samples.data(), samples.size(), 0, 1);
        ps_end_utt(decoder);
        state.PauseTiming();
        // Removes the compiled grammar, so that the next iteration builds it from the text again.
        // This is cleaning up and isn't timed.
        ps_unset_search(decoder, "words");
        state.ResumeTiming();
    }
    ps_free(decoder);
}
BENCHMARK(setJsgfStringOfSphinx)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

void setSearchOfSphinx(benchmark::State& state) {
    const KnownWords known(static_cast<std::size_t>(state.range(0)));
    ps_decoder_t* decoder = makeSphinx();
    if (!decoder) return state.SkipWithError("pocketsphinx-en-us is missing");
    ps_set_jsgf_string(decoder, "words", known.text.c_str());
    // The grammar was compiled above, so this times just its selection, as
    // activateUnchangedGrammar does for a context.
    for (auto _ : state) benchmark::DoNotOptimize(ps_set_search(decoder, "words"));
    ps_free(decoder);
}
BENCHMARK(setSearchOfSphinx)->Arg(10000)->Unit(benchmark::kMicrosecond);
#endif

}  // namespace
