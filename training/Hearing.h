#pragma once

#include <string>
#include <vector>

#include "training/Corpus.h"

namespace training {

/// The words that a recognizer made of a recording, and how well they fit.
struct Hearing {
    enum class Kind { RightWords, OtherWords, Sound };

    int frameN() const { return static_cast<int>(bestCosts.size()); }

    Kind kind = Kind::Sound;
    float cost = 0;                ///< Of the words, in all their frames.
    std::vector<float> bestCosts;  ///< Of the best model in each frame.
    std::vector<float> features;   ///< A row of `kDimN` for each frame.
};

/// Recordings of one voice.
struct Voice {
    std::string wavs;
    std::vector<Utterance> utterances;
};

/// Lets the recognizer of a folder hear each voice twice, with and without getting used to it, and
/// sounds between its phrases. Half of the phrases aren't in the grammar; `numbers` is.
std::vector<Hearing> hear(const std::string& recognizers, const Lexicon& lexicon,
                          const std::string& numbers, const std::vector<Voice>& voices,
                          const std::vector<std::vector<short>>& sounds);

}  // namespace training
