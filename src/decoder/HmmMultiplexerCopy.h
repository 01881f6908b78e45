#pragma once

#include "hmm/HmmMultiplexer.h"

namespace QEL {

/// A copy of a multiplexer that can only be read. It has all that a search needs, but can't make
/// new items.
class HmmMultiplexerCopy : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/HmmMultiplexerCopy", RefObject)

public:
    /// The numbers of the HMMs in `hmmSet` must be those in the multiplexer's map.
    HmmMultiplexerCopy(const HmmMultiplexer* multiplexer, HmmSet* hmmSet);
    explicit HmmMultiplexerCopy(ObjectInputStream* in);
    static Ref<HmmMultiplexerCopy> readAndConstruct(ObjectInputStream* in) {
        return new HmmMultiplexerCopy(in);
    }
    static void registerClassForDeserialization() { registerReader<HmmMultiplexerCopy>(); }
    void write(ObjectOutputStream* out) const;

    Ref<InstProjector> leftProjector;
    Ref<InstProjector> rightProjector;
    Ref<HmmSet> hmmSet;
    Array<HmmMultiplexerItem> items;

private:
    static constexpr short kVersion = 1;
};

}  // namespace QEL
