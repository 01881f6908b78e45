#pragma once

#include "decoder/ResultContainer.h"
#include "inducer/AbstractInstMap.h"
#include "util/InterpolatedArray.h"

namespace QEL {

/// The interface of rejection models that know noise.
class NoiseJudge {
public:
    /// What the frame that was just scored costs at least if nobody says what is asked for: as
    /// noise, or in other sounds. `WORSTSCORE` when that is not known.
    virtual ModelScore noiseCost(const ScoreCache& cache) const = 0;

protected:
    ~NoiseJudge() = default;
};

/// Judges how sure a result is. Sees every frame that its context decodes. This one knows nothing.
class RejectionModel : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/tools/RejectionModel", RefObject)

public:
    /// How much worse the words of a result fit than what they are compared with.
    struct RejectionResultTupel {
        bool valid = false;
        float rejectionLevel = 0;
    };

    static Ref<RejectionModel> readAndConstruct(ObjectInputStream*, AbstractInstMap*) {
        return new RejectionModel;
    }
    static void registerClassForDeserialization() { registerReader<RejectionModel>(); }
    /// The confidence for a level, from a table of levels by confidence. Above the table's levels
    /// it is 0 and below them 1, whatever the table's order.
    static float forcedGetInverse(const InterpolatedArray& table, float level);

    /// Begins an utterance.
    virtual void reset(int) {}
    /// Asks for the models whose costs `nextFrame` needs.
    virtual void registerModels(ScoreCache*) {}
    virtual void nextFrame(ScoreCache*, int) {}
    /// Writes a confidence into each word of the result's hypothesis and returns that of the whole.
    virtual float acceptHypo(ResultContainer*, ModelScore) { return 0.5001f; }
    virtual void write(ObjectOutputStream*) const {}
    /// What a `NoiseJudge` says, or `WORSTSCORE`. Not virtual: that would move the operations of
    /// `IConfidenceGraphGenerator`, which hosts call by their places.
    ModelScore noiseCost(const ScoreCache& cache) const {
        const auto* judge = dynamic_cast<const NoiseJudge*>(this);
        return judge ? judge->noiseCost(cache) : WORSTSCORE;
    }
};

}  // namespace QEL
