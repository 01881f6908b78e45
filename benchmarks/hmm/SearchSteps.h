#pragma once

#include <random>
#include <vector>

/// The work of a small search: HMMs with three states each that live for some frames, and costs
/// that make them change their minds now and then.
struct SearchSteps {
    static constexpr int kHmmN = 500;
    static constexpr int kFrameN = 40;
    static constexpr int kModelN = 1000;

    SearchSteps() {
        std::mt19937 random(1);
        for (int i = 0; i < 3 * kHmmN; ++i) models.push_back(static_cast<int>(random() % kModelN));
        for (int i = 0; i < kFrameN * kModelN; ++i)
            costs.push_back(static_cast<int>(random() % 90));
    }

    int modelOf(int hmm, int state) const {
        return models[static_cast<std::size_t>(3 * hmm + state)];
    }
    int costOf(int frame, int model) const {
        return costs[static_cast<std::size_t>(frame * kModelN + model)];
    }

    std::vector<int> models;
    std::vector<int> costs;
};
