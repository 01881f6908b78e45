#pragma once

#include <string>
#include <vector>

#include "training/PublicModel.h"

namespace training {

/// A node in a phone's decision tree. It is either a question or a model.
struct TreeNode {
    enum Question { kLeft = -1, kPlace = 0, kRight = 1, kNone = 2 };

    int model = -1;
    Question question = kNone;
    std::uint64_t values = 0;  // The values that lead to `yes`: phones, or places in the word.
    int yes = -1;
    int no = -1;
};

/// Decision trees that tell which model the state of a phone has between certain neighbours. States
/// that sound alike in the public model share a model.
class ContextTrees {
public:
    static constexpr int kStateN = PublicModel::kStateN;

    /// Tells which speech a model stands for.
    struct Model {
        std::string name;
        /// The states of the public model, and for each one how often it and all before it occur.
        std::vector<int> states;
        std::vector<double> counts;
    };

    /// Makes the trees with `modelN` models. The words of the lexicon tell how often phones meet.
    ContextTrees(const PublicModel& source, const Lexicon& lexicon, int modelN);

    /// For all states of silence this is the last model.
    int modelOf(const Triphone& t, int state) const;
    const std::vector<TreeNode>& treeOf(int phone, int state) const {
        return trees_[std::size_t(phone * kStateN + state)];
    }

    std::vector<Model> models;
    /// The deviation of the features over all frames.
    std::vector<float> deviation;

private:
    std::vector<std::vector<TreeNode>> trees_;  // By phone and state.
    int silence_;
};

}  // namespace training
