#pragma once

#include <cstddef>
#include <random>

namespace training {

/// Random choices for a recording. The same seed always gives the same choices.
class Chance {
public:
    explicit Chance(unsigned seed) : random_(seed) {}

    float between(float low, float high) {
        return std::uniform_real_distribution<float>(low, high)(random_);
    }
    /// Returns a normally distributed number with the mean 0 and the deviation 1.
    float normal() { return std::normal_distribution<float>()(random_); }
    bool isOneOf(float share) { return between(0, 1) < share; }
    std::size_t below(std::size_t n) { return random_() % n; }

private:
    std::mt19937 random_;
};

}  // namespace training
