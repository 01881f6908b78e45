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
    /// Only the classes. Faster for states with few of them.
    ArrayRange<unsigned short> classesIn(unsigned long long state) const {
        const FewClasses& known = few_[placeOf(state)];
        if (known.state == state && known.n > 0) return {known.classes, known.classes + known.n};
        return findClasses(state);
    }
    /// Lets the processor fetch what `classesIn` needs soon.
    void prefetch(unsigned long long state) const { __builtin_prefetch(&few_[placeOf(state)]); }
    /// Where the state is kept, or `kNoSlot`. Counts as a use.
    unsigned int getCache(unsigned long long state) const;
    /// The same, but makes room for a new state in place of the one used longest ago.
    unsigned int putCache(unsigned long long state) const;
    /// Forgets all states, since the sounds have got other classes.
    void clear() {
        items_.clear();
        lastSlot_ = INDEXNULL;
        few_ = Array<FewClasses>(kLeastFewN, FewClasses());
    }

private:
    static constexpr int kLeastFewN = 16;
    static constexpr int kMostFewN = 512;
    /// Of a state, in 32 bytes: a search through a large grammar waits for memory most of the time.
    struct FewClasses {
        unsigned long long state = FSMSTATENULL;
        unsigned short n = 0;
        unsigned short classes[11] = {};
    };

    int placeOf(unsigned long long state) const {
        const auto hash = static_cast<std::uint32_t>(state ^ state >> 32) * 0x9E3779B1u;
        return static_cast<int>(hash >> 16) & (few_.size() - 1);
    }
    ArrayRange<unsigned short> findClasses(unsigned long long state) const;

    Ref<const InstProjector> instProjector_;
    Ref<Dict> dict_;
    Ref<Fsm> fsm_;
    Array<unsigned short> fillerClasses_;
    mutable LruMap<unsigned long long, FsmTrellisItem> items_;
    mutable Array<FewClasses> few_;  // By a hash of the state. A power of two.
    // The state of the last question.
    mutable unsigned long long lastState_ = 0;
    mutable int lastSlot_ = INDEXNULL;
};

}  // namespace QEL
