#pragma once

#include "base/LruMap.h"
#include "fsm/Fsm.h"
#include "hmm/HmmDict.h"

namespace QEL {

struct FsmTrellisItem {
    /// The classes of first sounds. The last one is that of an unknown neighbour. Empty until they
    /// are looked up.
    Array<unsigned short> classes;

    void init(unsigned long long state, const InstProjector* instProjector, Dict* dict, Fsm* fsm,
              const Array<unsigned short>& fillerClasses);
};

/// Tells with which sounds the words begin that may follow a state of the machine. So the end of a
/// word is searched only for these next sounds.
class FsmTrellis : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/FsmTrellis", RefObject)

public:
    FsmTrellis(Fsm* fsm, const InstProjector* instProjector, Dict* dict,
               const Array<unsigned int>& fillers, unsigned long long cacheSize);
    FsmTrellis(Fsm* fsm, HmmDict* hmmDict, const Array<unsigned int>& fillers,
               unsigned long long cacheSize)
        : FsmTrellis(fsm, hmmDict->multiplexer->rightProjector.get(), hmmDict->dict.get(), fillers,
                     cacheSize) {}

    FsmTrellis(Fsm* fsm, const HmmMultiplexer* multiplexer, Dict* dict,
               const Array<unsigned int>& fillers, unsigned long long cacheSize)
        : FsmTrellis(fsm, multiplexer->rightProjector.get(), dict, fillers, cacheSize) {}

    static constexpr unsigned int kNoSlot = 0xFFFFFFFF;

    /// The result is valid until the next call.
    const FsmTrellisItem& lookAhead(unsigned long long state) const;
    /// The slot of a state, or `kNoSlot`. Marks it as used.
    unsigned int getCache(unsigned long long state) const;
    /// The slot of a state. A new state replaces the one that wasn't used for the longest time.
    unsigned int putCache(unsigned long long state) const;
    /// Removes all states. Call it when the classes of sounds have changed.
    void clear() {
        items_.clear();
        lastSlot_ = INDEXNULL;
    }

private:
    Ref<const InstProjector> instProjector_;
    Ref<Dict> dict_;
    Ref<Fsm> fsm_;
    Array<unsigned short> fillerClasses_;
    mutable LruMap<unsigned long long, FsmTrellisItem> items_;
    // The state of the last call.
    mutable unsigned long long lastState_ = 0;
    mutable int lastSlot_ = INDEXNULL;
};

}  // namespace QEL
