#pragma once

#include <random>
#include <vector>

/// The steps of a small search. It has HMMs of three states that live for some frames. Costs change
/// from time to time which path is best.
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
