#pragma once

#include "decoder/ResultContainer.h"
#include "inducer/AbstractInstMap.h"

namespace QEL {

/// Judges how sure a result is. Sees every frame that its context decodes. This one knows nothing.
class RejectionModel : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/tools/RejectionModel", RefObject)

public:
    static Ref<RejectionModel> readAndConstruct(ObjectInputStream*, AbstractInstMap*) {
        return new RejectionModel;
    }
    static void registerClassForDeserialization() { registerReader<RejectionModel>(); }

    /// Begins an utterance.
    virtual void reset(int) {}
    /// Asks for the models whose costs `nextFrame` needs.
    virtual void registerModels(ScoreCache*) {}
    virtual void nextFrame(ScoreCache*, int) {}
    /// Writes a confidence into each word of the result's hypothesis and returns that of the whole.
    virtual float acceptHypo(ResultContainer*, ModelScore) { return 0.5001f; }
    virtual void write(ObjectOutputStream*) const {}
};

}  // namespace QEL
