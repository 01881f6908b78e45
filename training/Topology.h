#pragma once

#include <string>

namespace training {

/// What it costs a phone to stay in its states and to go on.
struct Topology {
    float stay;  ///< The cost of another frame in the same state.
    float go;    ///< The cost of going to the next state.
};

inline constexpr Topology kShortTopology{0.3f, 1.4f};
// Each state is there twice, one behind the other.
inline constexpr Topology kLongTopology{0.5f, 0.9f};
/// Used for all phones in free text, since fast speakers shorten even long phones.
inline constexpr Topology kFluentTopology{0.3f, 0.4f};

/// Whether a phone has the long topology, because it lasts longer than others. Words that weren't
/// said fit worse then.
inline bool isLong(const std::string& phone) {
    constexpr const char* kLongPhones = " AA AE AO AW AY ER EY IY OW OY UW ";
    return std::string(kLongPhones).find(" " + phone + " ") != std::string::npos;
}

}  // namespace training
