#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "base/CharSetProvider.h"
#include "base/FileInputStream.h"
#include "base/InputStreamReader.h"
#include "base/StreamBytes.h"
#include "grammar/RuleGrammarJsgf.h"
#include "recognition/RecognizerSync.h"
#include "recognition/ResourceManager.h"
#include "recognition/TessaronInit.h"
#include "training/SampleVector.h"

// The recognizer that is shipped, and what to say to it.
namespace QEL::sample {

/// Of a file in the repository.
inline std::string path(const char* name) {
    const std::filesystem::path data(TEST_DATA);
    return (data.parent_path().parent_path().parent_path() / name).string();
}

/// Said by a synthetic voice, at 16000 Hz.
inline std::vector<short> speech(const std::string& name = "four-seven-two") {
    std::ifstream file(TEST_DATA "/" + name + ".wav", std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    std::vector<short> samples;
    for (std::size_t i = 44; i + 1 < bytes.size(); i += 2) {
        const auto low = static_cast<unsigned char>(bytes[i]);
        const auto high = static_cast<unsigned char>(bytes[i + 1]);
        samples.push_back(static_cast<short>(high << 8 | low));
    }
    return samples;
}

/// The same speech by somebody else: below 1 from a longer throat.
inline std::vector<short> fromTract(const std::vector<short>& samples, double step) {
    std::vector<short> other;
    for (double at = 0; at + 1 < static_cast<double>(samples.size()); at += step) {
        const auto i = static_cast<std::size_t>(at);
        const double share = at - static_cast<double>(i);
        other.push_back(static_cast<short>(samples[i] * (1 - share) + samples[i + 1] * share));
    }
    return other;
}

inline Ref<RecognizerSync> recognizer() {
    TessaronInit();
    return RecognizerSync::construct("en",
                                     ResourceManager::construct(path("recognizer").c_str()).get());
}

/// The numbers that may be said, as a grammar of the set.
inline Ref<IRuleGrammar> loadNumbers(IGrammarSet* grammars) {
    const Ref<FileInputStream> file(
        new FileInputStream(path("training/data/numbers.jsgf").c_str()));
    const auto text =
        InputStreamReader::construct(file.get(), CharSetProvider::getUtf8CharSet().get());
    const Ref<IRuleGrammar> grammar = RuleGrammarJsgf::loadJsgf(text.get(), false, grammars);
    grammar->setEnabled(true);
    return grammar;
}

inline std::string textOf(const IRecognizerContext& heard) {
    std::string text;
    for (int i = 0; i < heard.getTokenN(); ++i) {
        text += heard.getWrittenForm(static_cast<unsigned>(i)).utf8();
        text += ' ';
    }
    return text;
}

/// All final results, taken in pieces of so many milliseconds.
inline std::string hear(RecognizerSync& recognizer, const std::vector<short>& samples,
                        int ms = -1) {
    const Ref<training::SampleVector> source(new training::SampleVector(samples, 16000));
    recognizer.setAudioSource(source.get());
    std::string text;
    while (!recognizer.isFinished()) {
        const Array<Ref<IRecognizerContext>> heard = recognizer.decode(ms, false);
        if (recognizer.getState() == IRecognizer::IDLE && !heard.empty()) {
            text += textOf(*heard[0]);
        }
    }
    return text;
}

/// A copy that scores frames ahead of the search, or on a thread of its own.
inline Ref<RecognizerSync> withScoring(RecognizerSync& recognizer, int aheadN, bool threaded) {
    // The version comes first; how frames are scored follows the penalty.
    recognizer.setWildcardModelPenalty(ModelScore(1234.5f));
    std::string bytes = written([&](ObjectOutputStream* out) { recognizer.write(out, false); });
    const std::size_t penalty = bytes.find(std::string("\x44\x9a\x50\x00", 4));
    bytes[3] = 13;
    bytes.insert(penalty + 4,
                 std::string{0, 0, 0, static_cast<char>(aheadN), threaded ? 'T' : 'F'});
    return RecognizerSync::readAndConstruct(streamOver(bytes).get());
}

}  // namespace QEL::sample
