#pragma once

#include "decoder/ResultContainer.h"
#include "inducer/AbstractInstMap.h"
#include "util/InterpolatedArray.h"

namespace QEL {

/// The interface of rejection models that can recognise noise.
class NoiseJudge {
public:
    /// What the last scored frame costs if it is noise, or speech that wasn't asked for.
    /// `WORSTSCORE` when that is not known.
    virtual ModelScore noiseCost(const ScoreCache& cache) const = 0;

protected:
    ~NoiseJudge() = default;
};

/// Tells how likely it is that a result is right. It sees every frame that its context decodes.
/// This base class gives every result the same confidence.
class RejectionModel : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/tools/RejectionModel", RefObject)

public:
    /// The rejection level: how much worse the words of a result fit than what they are compared
    /// with.
    struct RejectionResultTupel {
        bool valid = false;
        float rejectionLevel = 0;
    };

    static Ref<RejectionModel> readAndConstruct(ObjectInputStream*, AbstractInstMap*) {
        return new RejectionModel;
    }
    static void registerClassForDeserialization() { registerReader<RejectionModel>(); }
    /// Looks up the confidence for a rejection level. The table has the levels by confidence. For
    /// levels above those of the table the result is 0, for levels below them 1, in whatever order
    /// the table is.
    static float forcedGetInverse(const InterpolatedArray& table, float level);

    /// Begins an utterance.
    virtual void reset(int) {}
    /// Tells the cache which models `nextFrame` needs.
    virtual void registerModels(ScoreCache*) {}
    virtual void nextFrame(ScoreCache*, int) {}
    /// Writes a confidence into each word of the result's hypothesis, and returns the confidence of
    /// the whole result.
    virtual float acceptHypo(ResultContainer*, ModelScore) { return 0.5001f; }
    virtual void write(ObjectOutputStream*) const {}
    /// Calls `NoiseJudge::noiseCost` if this is a `NoiseJudge`, else returns `WORSTSCORE`. It isn't
    /// virtual, since hosts call the operations of `IConfidenceGraphGenerator` by their places in
    /// the table of functions, which must stay the same.
    ModelScore noiseCost(const ScoreCache& cache) const {
        const auto* judge = dynamic_cast<const NoiseJudge*>(this);
        return judge ? judge->noiseCost(cache) : WORSTSCORE;
    }
};

}  // namespace QEL
