#pragma once

inline constexpr char kVersion[] = "1.2.15";
/// Names this build.
inline constexpr char kInternalVersion[] = "main";
