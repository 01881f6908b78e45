#pragma once

#include <cstdint>

namespace ORV {

// The generator behind all scrambled texts: state * factor + step, of which the top byte is used.
inline constexpr std::uint32_t kScrambleFactor = 1103515245;
inline constexpr std::uint32_t kScrambleStep = 12345;

}  // namespace ORV
