#pragma once

#include <algorithm>

#include "decoder/Decoder.h"
#include "recognition/RecognizerContextConfig.h"

namespace QEL {

/// The lexical tree of a context, made and kept according to its configuration.
class ContextTree {
public:
    explicit operator bool() const { return static_cast<bool>(tree_); }
    const Ref<TrellisTree>& get() const { return tree_; }
    void drop() { tree_ = nullptr; }
    /// Drops a tree whose words were weighed otherwise.
    void dropIfReweighted(const RecognizerContextConfig& config);
    /// A tree without words. It becomes this one with `keep`, when it is filled.
    static Ref<TrellisTree> make(HmmDict* hmmDict, const RecognizerContextConfig& config,
                                 float lookaheadWeight, FastMatch* fastMatch);
    void keep(const Ref<TrellisTree>& tree, const RecognizerContextConfig& config);
    /// The same, and looks ahead over the machine, so that the first frames don't have to.
    void keep(const Ref<TrellisTree>& tree, Fsm* fsm, const RecognizerContextConfig& config);
    /// Takes the settings that need no new tree.
    void configure(const RecognizerContextConfig& config);
    /// How many states of a machine to keep. Few would make each frame build the arcs of the start
    /// anew, where large grammars have thousands; most other states are small.
    static int cachedStateN(const RecognizerContextConfig& config) {
        return config.fsmCacheSize < 1 ? config.fsmCacheSize : std::max(config.fsmCacheSize, 2000);
    }
    Ref<Decoder> newDecoder(Fsm* fsm, Fsm* lookaheadFsm,
                            const RecognizerContextConfig& config) const;
    /// The costs of words have changed.
    void clearCosts() {
        if (tree_) tree_->clearCostCache();
    }

private:
    static void configure(TrellisTree& tree, const RecognizerContextConfig& config);

    Ref<TrellisTree> tree_;
};

}  // namespace QEL
