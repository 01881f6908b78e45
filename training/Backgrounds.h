#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "training/Chance.h"
#include "training/Corpus.h"

namespace training {

/// Samples at 16 kHz.
using Signal = std::vector<float>;

/// Noises behind speech: recorded ones, the voices of many people, artificial ones, and music.
class Backgrounds {
public:
    enum Kind { kReal, kVoices, kMadeUp, kMusic };

    /// Recorded noises are the WAV files in the folder `noise` of `data`, music those in `music`.
    Backgrounds(const std::vector<Voice>& people, const std::string& data);

    /// Adds a part of a noise to the signal, with this mean loudness. Speed and sound of the noise
    /// are changed at random.
    void addTo(Signal& signal, float loudness, Chance& chance,
               const std::vector<Kind>& kinds = {kReal, kVoices, kMadeUp}) const;

private:
    std::vector<Signal> noises_;
    std::vector<std::size_t> ends_;  ///< For each `Kind` the end of its noises in `noises_`.
};

/// The power of speech in a recording, measured in its louder parts.
double powerOfSpeech(const std::vector<short>& samples);

}  // namespace training
