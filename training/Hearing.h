#pragma once

#include <string>
#include <vector>

#include "training/Corpus.h"

namespace training {

/// The words that a recognizer made of a recording, and how well they fit.
struct Hearing {
    int frameN() const { return static_cast<int>(costs.size()); }

    bool isRight = false;  ///< Else it was no speech.
    // By frame.
    std::vector<float> costs;     ///< Of the words' models.
    std::vector<float> weights;   ///< All together they are 1.
    std::vector<float> features;  ///< In rows of `kDimN`.
};

/// Phones of fewer frames weigh as much as if they had so many.
inline constexpr int kShortPhone = 10;

/// Lets the recognizer of a folder hear each voice, as it is and as others, near and across a room,
/// with and without getting used to it, and sounds between its phrases. The grammars are all its
/// phrases and `numbers`.
std::vector<Hearing> hear(const std::string& recognizers, const Lexicon& lexicon,
                          const std::string& numbers, const std::vector<Voice>& voices,
                          const std::vector<std::vector<short>>& sounds);

}  // namespace training
