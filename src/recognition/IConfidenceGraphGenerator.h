#pragma once

#include "fsm/IGraphIterator.h"
#include "inducer/DictExt.h"
#include "tools/RejectionModel.h"

namespace QEL {

class EngineResultContainer;
class RecognizerContextConfig;

/// Judges a result by its alternatives, and shows them.
class IConfidenceGraphGenerator : public RejectionModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/IConfidenceGraphGenerator", RejectionModel)

public:
    /// Gives the words of the result's hypothesis the graph's confidences. Returns 1, or 0 when
    /// there is no graph.
    float acceptHypo(ResultContainer* result, ModelScore weight) override;
    virtual Ref<IConfidenceGraphIterator> createGraph(EngineResultContainer* result) = 0;
    virtual void setRecognizerContextConfig(RecognizerContextConfig* config) = 0;
    virtual void setDictExt(DictExt* ext) = 0;
    /// One for another context, which shares what never changes.
    virtual Ref<IConfidenceGraphGenerator> copy() const = 0;

    /// Whose words and settings it has. Only for comparison.
    const void* servedContext = nullptr;
};

}  // namespace QEL
