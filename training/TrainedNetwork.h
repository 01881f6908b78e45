#pragma once

#include <string>
#include <vector>

#include "base/Ref.h"
#include "connect/ShortLayer.h"
#include "feature/Feature.h"
#include "training/RecognizerBuilder.h"

namespace training {

/// The weight of logarithms of likelihoods. It is low, since neighbouring frames are similar and
/// tell little new.
inline constexpr float kLikelihoodScale = 0.25f;

/// The frames of a recording, as the Gaussians get them, and what was said.
struct SpokenFrames {
    std::vector<float> values;  ///< A row for each frame.
    std::vector<int> models;    ///< The model of each frame.
    std::vector<int> phones;
};

/// The result of `fit-gaussians`: a network, and Gaussians for the network's outputs.
class TrainedNetwork {
public:
    explicit TrainedNetwork(const std::string& path);

    /// Turns samples into the values for the Gaussians.
    QEL::Ref<QEL::Feature> frontEnd;
    std::vector<float> cepstralMean;
    int dimN;
    /// Computes from these values the probability of each state of each phone, and last of silence.
    /// The results are logarithms, up to a constant that is the same for all states.
    QEL::ShortLayer states;
    using Mixture = std::vector<QEL::build::Gauss>;
    /// One for each model, trained to tell the models apart.
    std::vector<Mixture> mixtures;
    /// Some of the frames for training. Their phones are missing.
    std::vector<SpokenFrames> examples;
};

}  // namespace training
