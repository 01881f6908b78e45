/*
 * Keeps the tree of words that a context searches and brings it into line with the context's
 * settings. The word weights go into a tree when it is made, so a change of them drops it, while
 * beams and limits are copied into a tree that stays. The order is `make`, then adding the words,
 * then `keep`, and `newDecoder` after that.
 */
#include "recognition/ContextTree.h"

#include <algorithm>

namespace QEL {

void ContextTree::dropIfReweighted(const RecognizerContextConfig& config) {
    // The tree holds its weights as ModelScore, so the settings are converted before they are
    // compared.
    if (tree_ && (tree_->dictWeight != ModelScore(config.dictWeight) ||
                  tree_->lmWeight != ModelScore(config.lmWeight) ||
                  tree_->lmPenalty != ModelScore(config.lmPenalty))) {
        drop();
    }
}

Ref<TrellisTree> ContextTree::make(HmmDict* hmmDict, const RecognizerContextConfig& config,
                                   float lookaheadWeight, FastMatch* fastMatch) {
    return new TrellisTree(hmmDict, ModelScore(config.dictWeight), ModelScore(config.lmWeight),
                           ModelScore(config.lmPenalty), ModelScore(config.fillerCost),
                           ModelScore(lookaheadWeight), fastMatch);
}

void ContextTree::keep(const Ref<TrellisTree>& tree, const RecognizerContextConfig& config) {
    tree->arrange();
    configure(*tree, config);
    tree_ = tree;
}

void ContextTree::keep(const Ref<TrellisTree>& tree, Fsm* fsm,
                       const RecognizerContextConfig& config) {
    tree->arrange();
    const int n = std::max(config.fsmCacheSize, 1);
    tree->createFirstInstCache(fsm, static_cast<unsigned>(std::max(cachedStateN(config), 1)));
    // Two thirds of the size, but at most 500: size 300 gives 200, size 3000 gives 500. The factor
    // 2LL keeps the product from overflowing an int.
    tree->fillCaches(fsm, static_cast<int>(std::min(2LL * n / 3, 500LL)));
    configure(*tree, config);
    tree_ = tree;
}

void ContextTree::configure(const RecognizerContextConfig& config) {
    if (tree_) configure(*tree_, config);
}

void ContextTree::configure(TrellisTree& tree, const RecognizerContextConfig& config) {
    // The cached costs are lost only when the size changes, so other settings can be altered
    // cheaply.
    if (tree.cacheSize != config.costCacheSize) {
        tree.cacheSize = config.costCacheSize;
        tree.clearCostCache();
    }
    // A limit below 1 means that there is none.
    tree.costCacheLimit = config.costCacheMaxTime < 1 ? INT_MAX : config.costCacheMaxTime;
    const auto heapN = static_cast<unsigned short>(config.heapTopN);
    tree.heapN = heapN == 0 ? static_cast<unsigned short>(32767) : heapN;
    tree.beamWidth = ModelScore(config.beamWidth);
    tree.wordBeamWidth = ModelScore(config.wordBeamWidth);
    tree.heapBeamWidth = ModelScore(config.heapBeamWidth);
    tree.globalTopN = config.globalTopN;
    tree.fastMatchWeight = ModelScore(config.fastMatchWeight);
}

Ref<Decoder> ContextTree::newDecoder(Fsm* fsm, Fsm* lookaheadFsm,
                                     const RecognizerContextConfig& config) const {
    const Ref<Decoder> decoder(new Decoder(tree_.get(), fsm, lookaheadFsm));
    decoder->topN = config.topN;
    decoder->cleanUpN = config.cleanUpN;
    return decoder;
}

}  // namespace QEL
