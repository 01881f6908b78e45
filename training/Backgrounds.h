#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "training/Chance.h"
#include "training/Corpus.h"

namespace training {

/// Samples with 16 kHz.
using Signal = std::vector<float>;

/// Noises to hear speech in: real ones, babble of the people who speak, made-up ones, and music.
class Backgrounds {
public:
    enum Kind { kReal, kVoices, kMadeUp, kMusic };

    /// The real ones are the WAV files of the folder `noise` in `data`, the music those of `music`.
    Backgrounds(const std::vector<Voice>& people, const std::string& data);

    /// Adds a piece of one of them, so loud in the mean. It has another speed and another colour
    /// each time.
    void addTo(Signal& signal, float loudness, Chance& chance,
               const std::vector<Kind>& kinds = {kReal, kVoices, kMadeUp}) const;

private:
    std::vector<Signal> noises_;
    std::vector<std::size_t> ends_;  ///< Of each `Kind` among them.
};

/// The power of a recording's louder parts.
double powerOfSpeech(const std::vector<short>& samples);

}  // namespace training
