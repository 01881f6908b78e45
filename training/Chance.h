#pragma once

#include <cstddef>
#include <random>

namespace training {

/// What chance decides about a recording. Each seed gives the same again.
class Chance {
public:
    explicit Chance(unsigned seed) : random_(seed) {}

    float between(float low, float high) {
        return std::uniform_real_distribution<float>(low, high)(random_);
    }
    /// About a mean of 0, with a deviation of 1.
    float normal() { return std::normal_distribution<float>()(random_); }
    bool isOneOf(float share) { return between(0, 1) < share; }
    std::size_t below(std::size_t n) { return random_() % n; }

private:
    std::mt19937 random_;
};

}  // namespace training
