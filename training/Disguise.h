#pragma once

#include <vector>

namespace training {

/// Changes a recording at 16 kHz so that it sounds like another speaker with another microphone.
/// Each seed stands for a different speaker.
std::vector<short> disguise(const std::vector<short>& samples, int seed);
/// Returns how much faster than in the recording the speaker with this seed speaks, as a factor.
/// The voice is higher by the same factor.
float speedOfDisguise(int seed);
/// Plays the recording faster by the factor `speed`.
std::vector<short> atSpeed(const std::vector<short>& samples, float speed);

}  // namespace training
