#include <cmath>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/os/linux/Timer.h"
#include "hmm/LabelItemIterator.h"
#include "hmm/LabelMap.h"
#include "lattice/CnfNet.h"
#include "lattice/LinguisticIndex.h"
#include "recognition/RecognizerContext.h"
#include "recognition/SubwordLattice.h"

namespace QEL {

namespace {

constexpr float kMinSubwordPosterior = 0.001f;

/// The cost of an arc. It is limited, since it would be infinite for a probability of 0.
float costOfPosterior(float posterior) {
    constexpr float kHighestCost = 30.0f;
    return posterior <= 1e-10f ? kHighestCost : std::max(-std::log(posterior), 0.0f);
}

}  // namespace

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
        // The frame belongs to a word that couldn't be aligned, so its sound is unknown.
        if (item->getInst() == InstIndexNULL) continue;
        const int ms = saturate<int>(item->getFrame() * 1000.0 * secondsPerFrame);
        bounds.pushBack(
            {static_cast<int>(current.startTime + ms), units.toString(item->getInst())});
    }
    return bounds;
}

Ref<LinguisticIndex> RecognizerContext::computeSubwordIndex(const EngineResultContainer* result,
                                                            Vocab* vocab) const {
    if (!result) return nullptr;
    if (!vocab) QEL_THROW(IllegalArgumentException, "An index needs a vocabulary.");
    const Ref<Lattice> words =
        result->getLattice(ModelScore(1), ModelScore(config_->latticeBeamWidth), 0);
    if (!words || words->getFrameN() == 0) return nullptr;
    const Ref<IWriter> log = Log::getInfo();
    *log << "RecognizerContext: SWU-Lattice building ";
    const Timer latticeTimer(true);
    const Ref<Lattice> subwords = makeSubwordLattice(*words, *config_);
    *log << "[TIME: " << static_cast<int>(latticeTimer.getMilliSecs()) << "]\n"
         << "RecognizerContext: CnfNet building ";
    const Timer netTimer(true);
    const Ref<XLattice> graph(
        new XLattice(subwords.get(), 1.0f, config_->lmWeight, config_->lmPenalty,
                     config_->lmWeight * config_->fillerCost, config_->autoPunctPenalty, true));
    graph->computePosteriors(config_->posteriorScale);
    graph->prune(kMinSubwordPosterior);
    const Ref<CnfNet> net(new CnfNet(graph.get(), {}, false, false));
    *log << "[TIME: " << static_cast<int>(netTimer.getMilliSecs()) << "]\n";

    vocab->setExtendable(true);
    const Ref<LinguisticIndex> index(new LinguisticIndex(vocab));
    int end = 0;
    for (const CnfNetNode& slot : net->nodes) {
        const CnfNetArc& first = net->getArc(slot.arcXs[0]);
        LinguisticIndexNode node(first.fromX);
        for (int x : slot.arcXs) {
            const CnfNetArc& arc = net->getArc(x);
            const int symbol = arc.isEmpty ? -1 : static_cast<int>(vocab->put(net->getWord(arc)));
            node.arcs.pushBack(LinguisticIndexArc(symbol, costOfPosterior(arc.post)));
        }
        index->nodes.pushBack(node);
        end = first.toX;
    }
    index->nodes.pushBack(LinguisticIndexNode(end));
    return index;
}

Ref<LinguisticIndex> RecognizerContext::computeSubwordIndex(Vocab* vocab) const {
    return computeSubwordIndex(resultContainer_.get(), vocab);
}

Array<InstBound> getInstBounds(IRecognizerContext* context) {
    if (!context) QEL_THROW(IllegalArgumentException, "getInstBounds: no context");
    return checkedCast<RecognizerContext>(context)->getInstBounds();
}

}  // namespace QEL
