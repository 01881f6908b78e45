#pragma once

#include <vector>

#include "training/ContextTrees.h"
#include "training/Contrast.h"
#include "training/Mixture.h"
#include "training/Noise.h"
#include "training/Tract.h"

namespace training {

/// Fits the models of a recognizer to frames that are drawn from the public model, some of them in
/// noise. One speaker's recordings may add to them, and then those of many people.
class Trainer {
public:
    Trainer(const PublicModel& source, const ContextTrees& trees, const Lexicon& lexicon,
            unsigned seed);

    /// Fits each model to so many frames. Silence gets twice as many Gaussians.
    void fit(int frameN, int gaussN);
    /// Finds out which model each frame belongs to, for the next `fit`. Both hold the same
    /// recordings, the second in noise.
    void learnSpeaker(std::vector<Utterance> clean, std::vector<Utterance> noisy);
    /// Moves the models towards real speech of many people, each of whom counts the same, and then
    /// away from words that sound like those that were said.
    void learnPeople(const std::vector<Voice>& people);

    /// Of the values behind the front end.
    std::vector<Mixture> models;
    /// The same before they learnt what tells words apart: how phones sound.
    std::vector<Mixture> phoneModels;

    /// What these people said, some of it in noise.
    std::vector<Spoken> recordings;

private:
    using FramesByModel = std::vector<std::vector<float>>;
    struct Heard {
        FramesByModel frames;  // With all differences.
        std::vector<Spoken> recordings;
    };

    void normalise(std::vector<Utterance>& utterances) const;
    /// What models know of a frame with all differences.
    void pick(const float* whole, float* x) const;
    void addNoise(std::mt19937& random, float* whole) const;
    /// How recordings are changed before models learn from them. Each number other than 0 stands
    /// for another speaker, noise or room. Every recording gets a room of its own, from this number
    /// on.
    struct Scene {
        int speaker = 0;
        int noise = 0;
        int room = 0;
        bool isOnTelephone = false;
    };
    /// Adds some frames of a person for each model, and some recordings.
    void addPerson(const Voice& person, const Scene& scene, Heard& heard) const;
    /// The phones that were said; none when the recording is shorter than its words.
    std::vector<SpokenPhone> align(const Utterance& utterance) const;
    /// Calls f(model, from, to) for the frames of each state.
    template <class F>
    void forStates(const std::vector<SpokenPhone>& phones, int frameN, F&& f) const;
    void drawFrame(int model, std::mt19937& random, float* x) const;
    /// Sometimes draws one of the known speaker's frames, else returns false.
    bool drawKnown(int model, std::mt19937& random, float* x) const;

    const PublicModel& source_;
    const ContextTrees& trees_;
    const Lexicon& lexicon_;
    const unsigned seed_;
    const Noise noise_;
    const Tract tract_;
    FramesByModel speakerFrames_;
};

}  // namespace training
