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

// The shipped recognizer, and speech for it.
namespace QEL::sample {

/// Returns the path of a file in the repository.
inline std::string path(const char* name) {
    const std::filesystem::path data(TEST_DATA);
    return (data.parent_path().parent_path().parent_path() / name).string();
}

/// Reads a recording of a synthetic voice, at 16000 Hz.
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

/// Changes speech as if somebody else had spoken it. With a step below 1, the speaker has a longer
/// throat.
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

/// Adds a grammar with numbers to the set.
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

/// Returns the text of all final results. The audio is decoded in pieces of `ms` milliseconds.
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

/// Returns a copy of the recognizer that scores frames ahead of the search, or in another thread.
inline Ref<RecognizerSync> withScoring(RecognizerSync& recognizer, int aheadN, bool threaded) {
    // In the stored form, the version comes first, and the settings for scoring come behind the
    // penalty. A special value makes the penalty easy to find.
    recognizer.setWildcardModelPenalty(ModelScore(1234.5f));
    std::string bytes = written([&](ObjectOutputStream* out) { recognizer.write(out, false); });
    const std::size_t penalty = bytes.find(std::string("\x44\x9a\x50\x00", 4));
    bytes[3] = 13;
    bytes.insert(penalty + 4,
                 std::string{0, 0, 0, static_cast<char>(aheadN), threaded ? 'T' : 'F'});
    return RecognizerSync::readAndConstruct(streamOver(bytes).get());
}

}  // namespace QEL::sample
