#pragma once

#include <vector>

#include "training/Backgrounds.h"
#include "training/Corpus.h"

namespace training {

/// In music.
inline constexpr int kInMusic = 14;
/// Versions from this one on have other voices, too, but no noise.
inline constexpr int kFirstReader = 20;
/// From this one on nobody speaks: there is only noise or music.
inline constexpr int kFirstWithoutSpeech = 30;

/// A recording as it is heard once: 0 is as it was made, 1 has another voice, and from 2 on there
/// is noise. Each version of a person is one place with one voice.
struct Version {
    int person;
    int version;
    int number;  ///< Of the person's recordings.
};

struct HeardVersion {
    std::vector<short> samples;
    int lead = 0;  ///< Frames before the recording begins.
    float speed = 1;
};

HeardVersion hear(const Voice& person, const Version& version, const Backgrounds& backgrounds);
/// The same for a part of the recording.
HeardVersion hear(std::vector<short> samples, const Version& version,
                  const Backgrounds& backgrounds);

}  // namespace training
