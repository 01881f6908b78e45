#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <vector>

#include "base/StreamBytes.h"
#include "feature/Feature.h"
#include "training/SampleVector.h"

namespace QEL {

/// The number 1.0 in frames, which have 16.16 format.
inline constexpr int kOne = 65536;

inline std::vector<std::vector<int>> framesOf(Feature* top, std::vector<short> samples,
                                              unsigned rate) {
    const Ref<training::SampleVector> stream(new training::SampleVector(std::move(samples), rate));
    top->reset(stream.get(), true);
    std::vector<std::vector<int>> frames;
    while (top->nextFrame()) {
        const FeatureFrame& frame = *top->getCurrentFrame();
        frames.emplace_back(frame.values(), frame.values() + frame.getValueN());
    }
    return frames;
}

inline std::vector<short> counting(int n) {
    std::vector<short> samples;
    for (int i = 1; i <= n; ++i) samples.push_back(static_cast<short>(i));
    return samples;
}

/// A sound like speech: gliding harmonics with pauses and noise. It is computed with whole numbers,
/// so it is the same on every processor.
inline std::vector<short> babble(int n) {
    std::vector<short> samples;
    std::uint32_t noise = 1;
    std::uint32_t phase = 0;
    for (int i = 0; i < n; ++i) {
        noise = noise * 1664525 + 1013904223;
        phase += static_cast<std::uint32_t>(30000000 + (i % 7000) * 900);
        const int pulse = static_cast<int>(phase >> 24) - 128;
        const int loud = i / 1600 % 4 == 3 ? 0 : pulse * pulse / 4 - 1500;
        samples.push_back(static_cast<short>(loud + static_cast<int>(noise >> 26)));
    }
    return samples;
}

/// A number that tells whether the values are the expected ones, on any processor.
inline std::uint32_t checksum(const std::vector<std::vector<int>>& frames) {
    std::uint32_t sum = 0;
    for (const auto& frame : frames) {
        for (int value : frame) sum = sum * 31 + static_cast<std::uint32_t>(value);
    }
    return sum;
}

/// Checks that a stored feature returns the same frames as a new one, and that damaged forms are
/// refused or work. The classes must be registered.
template <class Make>
void expectStoredAsItIs(Make makeGraph) {
    const std::string bytes =
        written([&](ObjectOutputStream* out) { out->writeReference(makeGraph()); });
    Ref<Feature> back;
    read(streamOver(bytes).get(), back);
    EXPECT_EQ(written([&](ObjectOutputStream* out) { out->writeReference(back); }), bytes);
    EXPECT_EQ(framesOf(back.get(), babble(32000), 16000),
              framesOf(makeGraph().get(), babble(32000), 16000));
    forEachDamage(bytes, [](const std::string& damaged) {
        Ref<Feature> read_;
        read(streamOver(damaged).get(), read_);
        if (read_) framesOf(read_.get(), babble(1600), 16000);
    });
}

}  // namespace QEL
