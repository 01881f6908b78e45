#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "training/Chance.h"
#include "training/Corpus.h"

namespace training {

/// Samples with 16 kHz.
using Signal = std::vector<float>;

/// Noises to hear speech in: real ones, babble of the people who speak, and made-up ones.
class Backgrounds {
public:
    /// The real ones are the WAV files of a folder.
    Backgrounds(const std::vector<Voice>& people, const std::string& directory);

    /// Adds a piece of one of them, so loud in the mean. It has another speed and another colour
    /// each time.
    void addTo(Signal& signal, float loudness, Chance& chance) const;

private:
    std::vector<Signal> noises_;
    std::vector<std::size_t> ends_;  ///< Of each kind among them.
};

/// The power of a recording's louder parts.
double powerOfSpeech(const std::vector<short>& samples);

}  // namespace training
