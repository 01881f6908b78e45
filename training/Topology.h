#pragma once

#include <string>

namespace training {

/// How a phone goes through its states.
struct Topology {
    float stay;  ///< What another frame in the same state costs.
    float go;    ///< What the step to the next state costs.
};

inline constexpr Topology kShortTopology{0.3f, 1.4f};
inline constexpr Topology kLongTopology{0.5f, 0.9f};  // Each state stands twice in a row.
/// In free text, all phones have this one: fast readers swallow long ones, too.
inline constexpr Topology kFluentTopology{0.3f, 0.4f};

/// Whether a phone has the long topology: it lasts longer than others. Words that weren't said fit
/// worse that way.
inline bool isLong(const std::string& phone) {
    constexpr const char* kLongPhones = " AA AE AO AW AY ER EY IY OW OY UW ";
    return std::string(kLongPhones).find(" " + phone + " ") != std::string::npos;
}

}  // namespace training
