#pragma once

#include <algorithm>

#include "decoder/Decoder.h"
#include "recognition/RecognizerContextConfig.h"

namespace QEL {

/// The tree of words that a context searches, with the settings of the context.
class ContextTree {
public:
    explicit operator bool() const { return static_cast<bool>(tree_); }
    const Ref<TrellisTree>& get() const { return tree_; }
    void drop() { tree_ = nullptr; }
    /// Removes the tree if the weights of the words have changed.
    void dropIfReweighted(const RecognizerContextConfig& config);
    /// Makes a tree without words. When the words are there, pass it to `keep`.
    static Ref<TrellisTree> make(HmmDict* hmmDict, const RecognizerContextConfig& config,
                                 float lookaheadWeight, FastMatch* fastMatch);
    void keep(const Ref<TrellisTree>& tree, const RecognizerContextConfig& config);
    /// Does the same, and computes the look-ahead of the machine's first states, so that the first
    /// frames are fast.
    void keep(const Ref<TrellisTree>& tree, Fsm* fsm, const RecognizerContextConfig& config);
    /// Takes over those settings that don't need a new tree.
    void configure(const RecognizerContextConfig& config);
    /// How many states of a machine to cache. If there were few, each frame would have to compute
    /// the arcs of the first state anew, which has thousands in large grammars. Most other states
    /// are small.
    static int cachedStateN(const RecognizerContextConfig& config) {
        return config.fsmCacheSize < 1 ? config.fsmCacheSize : std::max(config.fsmCacheSize, 2000);
    }
    Ref<Decoder> newDecoder(Fsm* fsm, Fsm* lookaheadFsm,
                            const RecognizerContextConfig& config) const;
    /// Call it when the costs of words have changed.
    void clearCosts() {
        if (tree_) tree_->clearCostCache();
    }

private:
    static void configure(TrellisTree& tree, const RecognizerContextConfig& config);

    Ref<TrellisTree> tree_;
};

}  // namespace QEL
