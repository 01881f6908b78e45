#pragma once

#include "tools/AcousticRejectionModel.h"

namespace QEL {

/// Judges words by how much worse they fit than the best row of any phones and pauses, which has to
/// stay with each phone for a while. What was said in place of the words fits such a row better.
class RejectionModelPhoneLoop : public AcousticRejectionModel, public NoiseJudge {
    QEL_OBJECT("com/velmorantigrix/tessaron/tools/RejectionModelPhoneLoop", RejectionModel)

public:
    /// What a row costs beside its models.
    struct Costs {
        ModelScore phone;  ///< For each phone and pause.
        ModelScore noise;  ///< For each frame of noise.
    };

    /// In noise, words fit worse that were said. It is taken for as loud as the quietest tenth.
    struct Tolerance {
        float clear;    ///< Words that are louder than noise by so much need none.
        float perUnit;  ///< How much worse they may fit for each unit that is missing.
    };

    /// What speaks against words. Such words have to fit better.
    struct Doubts {
        float brevity;    ///< For each compared frame that words lack to `kLongWord`, on average.
        float quietness;  ///< For the share of their frames that are hardly louder than noise.
    };

    /// `phones` are the names of `kStateN` models for each phone. Pauses have the model of silence
    /// or that of noise in each frame. The first value of a frame tells its loudness.
    RejectionModelPhoneLoop(Modeler* modeler, const String& phones, const String& silence,
                            const String& noise, Costs costs, const Array<float>& confidences,
                            const Array<float>& rejectionLevels, Tolerance tolerance = {0, 0},
                            Doubts doubts = {0, 0});
    static Ref<RejectionModel> readAndConstruct(ObjectInputStream* in, AbstractInstMap*);
    static void registerClassForDeserialization() { registerReader<RejectionModelPhoneLoop>(); }
    void write(ObjectOutputStream* out) const override;

    void registerModels(ScoreCache* cache) override;
    void reset(int firstFrame) override;
    void nextFrame(ScoreCache* cache, int frame) override;
    ModelScore noiseCost(const ScoreCache& cache) const override {
        const ModelScore noise = min(cache.getScores()[silence_], cache.getScores()[noise_]);
        // Behind a compared frame, the next one costs about as much.
        return rowCosts_.empty() ? noise : min(noise, ModelScore::fromRaw(rowCosts_.back()));
    }
    /// Writes the confidences of the words. That of the whole is lower when one of them hardly
    /// fits, and 0 when somebody speaks in its pauses.
    float acceptHypo(ResultContainer* result, ModelScore finalWeight) override;

    static constexpr int kStateN = 3;
    /// It compares every second frame: that takes half the time, and tells as much.
    static constexpr int kStep = 2;
    /// Compared frames of a word that hardly fits by chance.
    static constexpr int kLongWord = 20;

private:
    static constexpr int kVersion = 2;

    /// How much more the words cost than the row in the compared frames.
    struct Excess {
        float level() const { return static_cast<float>(raw / frameN) / 256.0f; }

        std::int64_t raw = 0;
        int frameN = 0;
    };

    RejectionModelPhoneLoop() : AcousticRejectionModel("RejectionModelPhoneLoop") {}
    /// Whether each phone has all its models and the costs are within their range.
    bool isWhole() const;
    /// What the frame that was just scored costs as a pause.
    int pauseCost(const ScoreCache& cache) const;
    /// Returns what it costs in the best row.
    int extendRows(ScoreCache* cache);
    Excess excessOf(const HypoItem& item, LabelItemIterator& alignment, ScoreCache* cache) const;
    /// Whether there are other words before, between or behind those of the result.
    bool isSpokenInPauses(const Hypo& hypo) const;
    /// How much better the words have to fit than long and clear ones. In noise it is less.
    float demandOn(const Hypo& hypo, int wildcard) const;

    int silence_ = 0;
    int noise_ = 0;
    Costs costs_{ModelScore(0), ModelScore(0)};
    Tolerance tolerance_{0, 0};
    Doubts doubts_{0, 0};
    // Raw costs of the best rows, above the best of all:
    Array<int> states_;      // by their last model, and those that end in a pause,
    int end_ = 0;            // and the best one behind which a phone may begin.
    Array<int> rowCosts_;    // Of each compared frame, in the best row: raw.
    Array<int> pauseCosts_;  // The same as a pause.
    Array<int> loudnesses_;  // Of each compared frame, in 16.16 format.
    // What a frame costs in the models that it may continue.
    Array<int> nearModels_;
    Array<ModelScore> scores_;
};

}  // namespace QEL
