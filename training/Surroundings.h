#pragma once

#include <vector>

namespace training {

/// Changes a recording at 16 kHz so that it sounds like a telephone: frequencies above 3.6 kHz are
/// removed.
std::vector<short> overTelephone(const std::vector<short>& samples);

/// Changes a recording at 16 kHz as if the microphone were some metres away from the speaker, by
/// adding the echoes of a room. Each number stands for a different room.
std::vector<short> acrossRoom(const std::vector<short>& samples, int room);

enum class Keep { High, Low };

/// Removes all frequencies on one side of `frequency`, with a Butterworth filter of second order.
void cut(std::vector<float>& signal, float frequency, Keep keep);

/// Changes samples as microphones do, which make some frequencies louder than others and don't hear
/// the highest and lowest ones. Each number stands for a different microphone.
void colour(std::vector<float>& samples, int microphone);

}  // namespace training
