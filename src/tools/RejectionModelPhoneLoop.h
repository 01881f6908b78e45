#pragma once

#include "tools/AcousticRejectionModel.h"

namespace QEL {

/// Judges words by comparing them with the best row of any phones and pauses. If something else was
/// said, such a row fits much better than the words. Each phone in the row has a minimum length.
class RejectionModelPhoneLoop : public AcousticRejectionModel, public NoiseJudge {
    QEL_OBJECT("com/velmorantigrix/tessaron/tools/RejectionModelPhoneLoop", RejectionModel)

public:
    /// What a row costs besides the costs of its models.
    struct Costs {
        ModelScore phone;  ///< Added for each phone and pause.
        ModelScore noise;  ///< Added for each frame of noise.
    };

    /// How much worse words may fit in noise, where even right ones fit badly. The noise is taken
    /// to be as loud as the quietest tenth of the frames.
    struct Tolerance {
        /// Words that are louder than the noise by this much are judged without tolerance.
        float clear;
        float perUnit;  ///< How much worse words may fit for each 1 that is missing to `clear`.
    };

    /// How much better words must fit when they are short or quiet.
    struct Doubts {
        /// For each compared frame by which words are shorter than `kLongWord`, on average.
        float brevity;
        /// Multiplied by the share of frames that are hardly louder than the noise.
        float quietness;
    };

    /// `phones` are the names of the models, `kStateN` for each phone. In each frame of a pause,
    /// the better one of the models of silence and noise counts. The first value of a frame must be
    /// its loudness.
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
        // Only every second frame is compared. The one behind it costs about as much.
        return rowCosts_.empty() ? noise : min(noise, ModelScore::fromRaw(rowCosts_.back()));
    }
    /// Writes the confidences into the words. The confidence of the whole result is lower when one
    /// word fits badly, and 0 when somebody speaks in the pauses.
    float acceptHypo(ResultContainer* result, ModelScore finalWeight) override;

    static constexpr int kStateN = 3;
    /// Every second frame is compared. This takes half the time and is as good.
    static constexpr int kStep = 2;
    /// A word with so many compared frames hardly fits by chance.
    static constexpr int kLongWord = 20;

private:
    static constexpr int kVersion = 2;

    /// How much more words cost than the best row, over their compared frames.
    struct Excess {
        float level() const { return static_cast<float>(raw / frameN) / 256.0f; }

        std::int64_t raw = 0;
        int frameN = 0;
    };

    RejectionModelPhoneLoop() : AcousticRejectionModel("RejectionModelPhoneLoop") {}
    /// Whether all phones have all models, and the costs are in their range.
    bool isWhole() const;
    /// What the last scored frame costs as a part of a pause.
    int pauseCost(const ScoreCache& cache) const;
    /// Extends all rows by the last scored frame. Returns what the frame costs in the best row.
    int extendRows(ScoreCache* cache);
    Excess excessOf(const HypoItem& item, LabelItemIterator& alignment, ScoreCache* cache) const;
    /// Whether other words were said before, between or behind those of the result.
    bool isSpokenInPauses(const Hypo& hypo) const;
    /// How much better these words must fit than long and clear ones. Below 0 in noise.
    float demandOn(const Hypo& hypo, int wildcard) const;

    int silence_ = 0;
    int noise_ = 0;
    Costs costs_{ModelScore(0), ModelScore(0)};
    Tolerance tolerance_{0, 0};
    Doubts doubts_{0, 0};
    // Rows are compared by their raw costs, minus that of the best row.
    Array<int> states_;
    int end_ = 0;            // The best row behind which a new phone may begin.
    Array<int> rowCosts_;    // For each compared frame its raw cost in the best row.
    Array<int> pauseCosts_;  // For each compared frame its raw cost as a part of a pause.
    Array<int> loudnesses_;  // For each compared frame its loudness in 16.16 format.
    // The models that a good row may use in the present frame, and their scores
    Array<int> nearModels_;
    Array<ModelScore> scores_;
};

}  // namespace QEL
