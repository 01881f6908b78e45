#pragma once

#include <vector>

#include "training/ContextTrees.h"
#include "training/Mixture.h"
#include "training/Noise.h"
#include "training/Tract.h"

namespace training {

/// Fits the models of a recognizer to frames that are drawn from the public model, some of them in
/// noise. One speaker's recordings may add to them.
class Trainer {
public:
    Trainer(const PublicModel& source, const ContextTrees& trees, const Lexicon& lexicon,
            unsigned seed);

    /// Fits each model to so many frames. Silence gets twice as many Gaussians.
    void fit(int frameN, int gaussN);
    /// Finds out which model each frame belongs to, for the next `fit`. Both hold the same
    /// recordings, the second in noise.
    void learnSpeaker(std::vector<Utterance> clean, std::vector<Utterance> noisy);

    /// Of the values behind the front end.
    std::vector<Mixture> models;

private:
    struct Phone {
        int phone;
        Place place;
        std::array<int, ContextTrees::kStateN> ends;  // By state the frame behind it.
    };

    void normalise(std::vector<Utterance>& utterances) const;
    /// The phones that were said; none when the recording is shorter than its words.
    std::vector<Phone> align(const Utterance& utterance) const;
    void addFrames(const Utterance& utterance, const std::vector<Phone>& phones);
    void drawFrame(int model, std::mt19937& random, float* x) const;

    const PublicModel& source_;
    const ContextTrees& trees_;
    const Lexicon& lexicon_;
    const unsigned seed_;
    const Noise noise_;
    const Tract tract_;
    std::vector<std::vector<float>> speakerFrames_;  // By model.
};

}  // namespace training
