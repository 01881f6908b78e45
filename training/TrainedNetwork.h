#pragma once

#include <string>
#include <vector>

#include "base/Ref.h"
#include "connect/ShortLayer.h"
#include "feature/Feature.h"
#include "training/RecognizerBuilder.h"

namespace training {

/// What the logarithms of likelihoods count: neighbouring frames say much the same again.
inline constexpr float kLikelihoodScale = 0.25f;

/// A recording as the Gaussians see it, and what was said.
struct SpokenFrames {
    std::vector<float> values;  ///< In rows.
    std::vector<int> models;    ///< By frame.
    std::vector<int> phones;
};

/// What `fit-gaussians` wrote: a network, and the Gaussians of what it makes of frames.
class TrainedNetwork {
public:
    explicit TrainedNetwork(const std::string& path);

    /// From samples to the values that the Gaussians know.
    QEL::Ref<QEL::Feature> frontEnd;
    std::vector<float> cepstralMean;
    int dimN;
    /// From the values to how probable each state of each phone is, and last silence: logarithms
    /// but for what they have in common.
    QEL::ShortLayer states;
    using Mixture = std::vector<QEL::build::Gauss>;
    /// By model: how frames are spread, and what tells the models apart.
    std::vector<Mixture> fitted;
    std::vector<Mixture> taught;
    /// Some of what it learnt from, without the phones.
    std::vector<SpokenFrames> examples;
};

}  // namespace training
