#pragma once

#include <array>
#include <cstdint>

#include "training/Mixture.h"

namespace training {

/// A place in a phone's decision tree: a question about a neighbour, or a model.
struct TreeNode {
    int model = -1;
    int side = 0;              // -1 for the phone before, 1 for the one behind.
    std::uint64_t phones = 0;  // Those that lead to `yes`.
    int yes = -1;
    int no = -1;
};

/// Trains the models of a recognizer on utterances, which it normalises.
class Trainer {
public:
    static constexpr int kStateN = 3;

    Trainer(std::vector<Utterance>& utterances, const Lexicon& lexicon);

    /// Models of phones, whatever stands beside them.
    void trainPhones();
    /// Models that know their neighbours, with up to n Gaussians.
    void trainContexts(double minGain, int minFrameN, int n);

    /// The model of a phone's state. Silence has one for all states.
    int modelOf(int left, int phone, int right, int state) const;
    const std::vector<TreeNode>& treeOf(int phone, int state) const {
        return trees_[std::size_t(phone * kStateN + state)];
    }
    std::string nameOf(int model) const { return names_[std::size_t(model)]; }

    const Lexicon& lexicon;
    std::vector<Mixture> models;
    std::vector<float> mean;
    std::vector<float> deviation;

private:
    struct Alignment {
        std::vector<int> phones;  // With silence, in their order.
        std::vector<int> ends;    // By state of each phone the frame behind it.
        double cost = 0;
    };

    void normalise();
    void resetTrees();
    void flatStart(const std::vector<int>& utterances);
    /// Chooses among pronunciations and silences.
    void alignWords(int u);
    /// Moves the bounds of the phones that were chosen.
    void alignPhones(int u);
    void round(const std::vector<int>& utterances, int gaussN, bool wordsToo);
    void estimate(const std::vector<int>& utterances, int gaussN);
    template <class F>
    void forEachState(int u, F f) const;
    int silenceModel() const { return static_cast<int>(models.size()) - 1; }

    std::vector<Utterance>& utterances_;
    std::vector<Alignment> alignments_;
    std::vector<std::vector<TreeNode>> trees_;  // By phone and state.
    std::vector<std::string> names_;
};

}  // namespace training
