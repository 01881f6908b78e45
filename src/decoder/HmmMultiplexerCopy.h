#pragma once

#include "hmm/HmmMultiplexer.h"

namespace QEL {

/// The ends of words without the means to make further ones: enough to search with.
class HmmMultiplexerCopy : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/HmmMultiplexerCopy", RefObject)

public:
    /// The set has the HMMs under the numbers of the multiplexer's map.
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
