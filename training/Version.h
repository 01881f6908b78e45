#pragma once

#include <vector>

#include "training/Backgrounds.h"
#include "training/Corpus.h"

namespace training {

/// The version with music in the background.
inline constexpr int kInMusic = 14;
/// Versions from this one on have another voice, but no noise.
inline constexpr int kFirstReader = 20;
/// Versions from this one on have no speech, only noise or music.
inline constexpr int kFirstWithoutSpeech = 30;

/// Tells how a recording is changed. Version 0 is the original, 1 has another voice, and those from
/// 2 to 19 have noise. All recordings of a person in the same version have the same place and
/// voice.
struct Version {
    int person;
    int version;
    int number;  ///< The number of the recording among those of the person.
};

struct HeardVersion {
    std::vector<short> samples;
    int lead = 0;  ///< How many frames come before the recording.
    float speed = 1;
};

HeardVersion hear(const Voice& person, const Version& version, const Backgrounds& backgrounds);
/// Does the same with samples, such as a part of the recording.
HeardVersion hear(std::vector<short> samples, const Version& version,
                  const Backgrounds& backgrounds);

}  // namespace training
