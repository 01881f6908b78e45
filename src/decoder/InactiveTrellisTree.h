#pragma once

#include "decoder/HmmMultiplexerCopy.h"

namespace QEL {

class HmmDict;

struct InactiveTrellisTreeNode {
    /// The index of an HMM; at the beginning and the end of a word that of an item of the
    /// multiplexer.
    int hmmX = INDEXNULL;
    int parentX = -1;

    bool operator==(const InactiveTrellisTreeNode&) const = default;
};

/// All words of a dictionary as a tree in which each node knows its parent. The nodes are in this
/// order: the last sounds of the words (by entry of the dictionary), the sounds inside words, the
/// first sounds. A word that can't be recognised has an empty node.
class InactiveTrellisTree : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/InactiveTrellisTree", RefObject)

public:
    InactiveTrellisTree(HmmMultiplexerCopy* copy, AbstractInstMap* instMap)
        : hmmMultiplexerCopy(copy), instMap(instMap) {}
    explicit InactiveTrellisTree(ObjectInputStream* in);
    static Ref<InactiveTrellisTree> readAndConstruct(ObjectInputStream* in) {
        return new InactiveTrellisTree(in);
    }
    static void registerClassForDeserialization() { registerReader<InactiveTrellisTree>(); }
    void write(ObjectOutputStream* out) const;

    void constructFromHmmDict(HmmDict* hmmDict);
    /// Gives the word "%wildcard" an HMM of its own. Its model has the number behind the last real
    /// model.
    void handleWildcardWord(HmmDict* hmmDict);

    bool hasWord(int dictX) const {
        return dictX >= 0 && dictX < wordNodeN && nodes[dictX].hmmX != INDEXNULL;
    }
    /// The HMMs of a word between two other sounds, which may be `InstIndexNULL`.
    void getHmmArray(unsigned short leftUnit, int dictX, unsigned short rightUnit,
                     Array<int>& out) const;
    bool operator==(const InactiveTrellisTree& other) const;

    Array<InactiveTrellisTreeNode> nodes;
    Ref<HmmMultiplexerCopy> hmmMultiplexerCopy;
    Ref<AbstractInstMap> instMap;
    int wordNodeN = 0;

private:
    static constexpr short kVersion = 1;

    struct Checker;
};

}  // namespace QEL
