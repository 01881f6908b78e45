#pragma once

#include <vector>

namespace training {

/// Lets a recording with 16 kHz sound as if somebody else had spoken it, into another device. Each
/// seed stands for another speaker.
std::vector<short> disguise(const std::vector<short>& samples, int seed);
/// How many times as fast as before such a speaker speaks, and how many times as high.
float speedOfDisguise(int seed);
/// The recording played so many times as fast.
std::vector<short> atSpeed(const std::vector<short>& samples, float speed);

}  // namespace training
