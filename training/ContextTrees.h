#pragma once

#include <string>
#include <vector>

#include "training/PublicModel.h"

namespace training {

/// A place in a phone's decision tree: a question, or a model.
struct TreeNode {
    enum Question { kLeft = -1, kPlace = 0, kRight = 1, kNone = 2 };

    int model = -1;
    Question question = kNone;
    std::uint64_t values = 0;  // The phones, or the places, that lead to `yes`.
    int yes = -1;
    int no = -1;
};

/// Which model a phone's state has beside its neighbours. States that sound alike in the public
/// model share one.
class ContextTrees {
public:
    static constexpr int kStateN = PublicModel::kStateN;

    /// What a model stands for.
    struct Model {
        std::string name;
        /// States of the public model, and how often each occurs among all up to it.
        std::vector<int> states;
        std::vector<double> counts;
    };

    /// Counts how often phones meet in the words of the lexicon.
    ContextTrees(const PublicModel& source, const Lexicon& lexicon, int modelN);

    /// Silence has one model for all states, the last one.
    int modelOf(const Triphone& t, int state) const;
    const std::vector<TreeNode>& treeOf(int phone, int state) const {
        return trees_[std::size_t(phone * kStateN + state)];
    }

    std::vector<Model> models;
    /// Of all frames.
    std::vector<float> deviation;

private:
    std::vector<std::vector<TreeNode>> trees_;  // By phone and state.
    int silence_;
};

}  // namespace training
