#pragma once

#include <vector>

namespace training {

/// Makes a sound that isn't speech, at 16 kHz: the cry of an animal, the tone of an instrument, a
/// knock, a hum or a beep. Each seed gives a different one.
std::vector<short> drawSound(int seed);

}  // namespace training
