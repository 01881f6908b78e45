#pragma once

#include <string>

namespace training {

/// How a phone goes through its states. Each stands `repeatN` times in a row.
struct Topology {
    int repeatN;
    float stay;  ///< What another frame in the same place costs,
    float go;    ///< and the step to the next one.
};

inline constexpr Topology kShortTopology{1, 0.3f, 1.4f};
inline constexpr Topology kLongTopology{2, 0.5f, 0.9f};

/// Some phones last longer. Words that weren't said fit worse that way.
inline bool isLong(const std::string& phone) {
    constexpr const char* kLongPhones = " AA AE AO AW AY ER EY IY OW OY UW ";
    return std::string(kLongPhones).find(" " + phone + " ") != std::string::npos;
}

/// Silence costs so much less than its model says. With more, words in noise lose their last
/// consonants; with less, noise adds words.
inline constexpr float kSilenceBonus = 1;

}  // namespace training
