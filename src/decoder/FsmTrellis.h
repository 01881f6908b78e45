#pragma once

#include "base/LruMap.h"
#include "fsm/Fsm.h"
#include "hmm/HmmDict.h"

namespace QEL {

struct FsmTrellisItem {
    /// The last one is that of an unknown neighbour. None until they were found.
    Array<unsigned short> classes;

    void init(unsigned long long state, const InstProjector* instProjector, Dict* dict, Fsm* fsm,
              const Array<unsigned short>& fillerClasses);
};

/// Tells with which sounds the words that may follow in a state of the machine begin, so that the
/// end of a word is searched for these only.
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

    /// Valid until the next call.
    const FsmTrellisItem& lookAhead(unsigned long long state) const;
    /// Where the state is kept, or `kNoSlot`. Counts as a use.
    unsigned int getCache(unsigned long long state) const;
    /// The same, but makes room for a new state in place of the one used longest ago.
    unsigned int putCache(unsigned long long state) const;
    /// Forgets all states, since the sounds have got other classes.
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
    // The state of the last question.
    mutable unsigned long long lastState_ = 0;
    mutable int lastSlot_ = INDEXNULL;
};

}  // namespace QEL
