#pragma once

namespace ORV {

inline constexpr char kVersion[] = "1.2.15";
/// Names this build.
inline constexpr char kInternalVersion[] = "main";

}  // namespace ORV
