#include "base/Exception.h"
#include "hmm/LabelItemIterator.h"
#include "hmm/LabelMap.h"
#include "recognition/RecognizerContext.h"

namespace QEL {

Array<InstBound> RecognizerContext::getInstBounds() const {
    const EngineResultContainer& current = result();
    const double secondsPerFrame = 1.0 / static_cast<double>(current.framesPerSecond);
    const Ref<LabelIterator> best = getLabel();
    Array<InstBound> bounds;
    if (!best || best->isNull()) return bounds;
    const Ref<Label> label = best->getLabel();
    const AbstractInstMap& units = *label->getInstMap();
    bounds.ensureCapacity(static_cast<std::size_t>(label->getSize()));
    const Ref<LabelItemIterator> item = label->begin();
    for (bool isOnUnit = !item->isNull(); isOnUnit; isOnUnit = item->nextInst()) {
        // A word that couldn't be aligned has no units.
        if (item->getInst() == InstIndexNULL) continue;
        const int ms = saturate<int>(item->getFrame() * 1000.0 * secondsPerFrame);
        bounds.pushBack(
            {static_cast<int>(current.startTime + ms), units.toString(item->getInst())});
    }
    return bounds;
}

Array<InstBound> getInstBounds(IRecognizerContext* context) {
    if (!context) QEL_THROW(IllegalArgumentException, "getInstBounds: no context");
    return checkedCast<RecognizerContext>(context)->getInstBounds();
}

}  // namespace QEL
