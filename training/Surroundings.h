#pragma once

#include <vector>

namespace training {

/// Lets a recording with 16 kHz sound as if it came over a telephone: nothing higher than 3.6 kHz
/// is left.
std::vector<short> overTelephone(const std::vector<short>& samples);

/// Lets a recording with 16 kHz sound as if it was made some metres away from the speaker: walls
/// send the voice back, many times and from all sides. Each number stands for another room.
std::vector<short> acrossRoom(const std::vector<short>& samples, int room);

/// Microphones hear some pitches louder than others. Each number stands for another microphone.
void colour(std::vector<float>& samples, int microphone);

}  // namespace training
