#include "recognition/IConfidenceGraphGenerator.h"

#include "recognition/ConfidenceGraphIterator.h"
#include "recognition/EngineResultContainer.h"

namespace QEL {

float IConfidenceGraphGenerator::acceptHypo(ResultContainer* result, ModelScore weight) {
    auto* container = checkedCast<EngineResultContainer>(result);
    Ref<IConfidenceGraphIterator> graph = container->getConfidenceGraph();
    if (!graph) graph = createGraph(container);
    if (!graph) return 0;
    // The confidences stay, since the result keeps this hypothesis and makes its tokens of it.
    checkedCast<ConfidenceGraphIterator>(graph.get())
        ->setHypoConfidences(container->getHypo(weight).get());
    return 1;
}

}  // namespace QEL
