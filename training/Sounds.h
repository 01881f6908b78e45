#pragma once

#include <vector>

namespace training {

/// A made-up sound that is no speech: a cry of an animal, a tone of an instrument, a knock, a hum
/// or a beep. Each seed gives another one, at 16 kHz.
std::vector<short> drawSound(int seed);

}  // namespace training
