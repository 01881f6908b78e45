#pragma once

#include "decoder/ResultContainer.h"
#include "inducer/AbstractInstMap.h"
#include "util/InterpolatedArray.h"

namespace QEL {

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
};

}  // namespace QEL
