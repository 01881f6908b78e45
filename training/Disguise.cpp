#include "training/Disguise.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <random>

#include "training/Surroundings.h"

namespace training {

namespace {

using Signal = std::vector<float>;

/// Plays the recording faster and so higher, or slower and lower.
Signal changePitch(const std::vector<short>& samples, float factor) {
    if (samples.empty()) return {};
    Signal changed(static_cast<std::size_t>(static_cast<float>(samples.size()) / factor));
    const std::size_t last = samples.size() - 1;
    for (std::size_t i = 0; i < changed.size(); ++i) {
        const double place = static_cast<double>(i) * factor;
        const auto left = std::min(static_cast<std::size_t>(place), last);
        const auto part = static_cast<float>(place - std::floor(place));
        changed[i] = static_cast<float>(samples[left]) * (1 - part) +
                     static_cast<float>(samples[std::min(left + 1, last)]) * part;
    }
    return changed;
}

float drawSpeed(std::mt19937& random) {
    return std::exp(std::clamp(0.09f * std::normal_distribution<float>()(random), -0.2f, 0.2f));
}

}  // namespace

float speedOfDisguise(int seed) {
    std::mt19937 random(static_cast<unsigned>(seed));
    return drawSpeed(random);
}

std::vector<short> atSpeed(const std::vector<short>& samples, float speed) {
    std::vector<short> changed;
    for (const float sample : changePitch(samples, speed)) {
        changed.push_back(static_cast<short>(sample));
    }
    return changed;
}

std::vector<short> disguise(const std::vector<short>& samples, int seed) {
    std::mt19937 random(static_cast<unsigned>(seed));
    const auto between = [&](float low, float high) {
        return std::uniform_real_distribution<float>(low, high)(random);
    };
    std::normal_distribution<float> normal;
    Signal signal = changePitch(samples, drawSpeed(random));
    // Radios and telephones only transmit a narrow band.
    const bool isNarrow = between(0, 1) < 0.5f;
    cut(signal, isNarrow ? between(300, 1500) : between(20, 170), Keep::High);
    cut(signal, isNarrow ? between(2500, 5000) : between(5000, 7500), Keep::Low);

    const float loudness = between(0.3f, 1.3f);
    const float noise = std::exp(between(0, std::log(200.0f)));
    std::vector<short> changed;
    float hiss = 0;
    for (const float sample : signal) {
        hiss = 0.7f * hiss + noise * normal(random);
        changed.push_back(
            static_cast<short>(std::clamp(loudness * sample + hiss, -32767.0f, 32767.0f)));
    }
    return changed;
}

}  // namespace training
