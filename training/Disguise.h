#pragma once

#include <vector>

namespace training {

/// Lets a recording with 16 kHz sound as if somebody else had spoken it, into another device. Each
/// seed stands for another speaker.
std::vector<short> disguise(const std::vector<short>& samples, int seed);

}  // namespace training
