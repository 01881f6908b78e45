#pragma once

#include "fsm/IGraphIterator.h"
#include "inducer/DictExt.h"
#include "tools/RejectionModel.h"

namespace QEL {

class EngineResultContainer;
class RecognizerContextConfig;

/// Finds the alternatives of a result, and judges the result by them.
class IConfidenceGraphGenerator : public RejectionModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/IConfidenceGraphGenerator", RejectionModel)

public:
    /// Writes the graph's confidences into the words of the result's hypothesis. Returns 1, or 0
    /// when there is no graph.
    float acceptHypo(ResultContainer* result, ModelScore weight) override;
    virtual Ref<IConfidenceGraphIterator> createGraph(EngineResultContainer* result) = 0;
    virtual void setRecognizerContextConfig(RecognizerContextConfig* config) = 0;
    virtual void setDictExt(DictExt* ext) = 0;
    /// A copy for another context. Data that never change are shared.
    virtual Ref<IConfidenceGraphGenerator> copy() const = 0;

    /// The context whose words and settings this generator uses. The pointer is only compared,
    /// never followed.
    const void* servedContext = nullptr;
};

}  // namespace QEL
