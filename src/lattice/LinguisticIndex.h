#pragma once

#include "base/Array.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "word/Vocab.h"

namespace QEL {

class CnfNet;

/// A symbol that may fill the stretch from one position to the next.
class LinguisticIndexArc {
public:
    LinguisticIndexArc() = default;
    LinguisticIndexArc(int symbol, float score) : symbol(symbol), score(score) {}
    virtual ~LinguisticIndexArc() = default;

    int symbol = -1;  ///< Of the vocabulary; -1 where the position may be skipped.
    float score = 0;  ///< A cost: the negative logarithm of the probability.
};

class LinguisticIndexNode {
public:
    explicit LinguisticIndexNode(int frameX = 0) : frameX(frameX) {}
    virtual ~LinguisticIndexNode() = default;

    int frameX;
    Array<LinguisticIndexArc> arcs;
};

/// What was said, in a small form for searching. The last position has no symbols and marks the
/// end.
class LinguisticIndex : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/LinguisticIndex", RefObject)

public:
    explicit LinguisticIndex(Vocab* vocabulary) : vocabulary(vocabulary) {}
    /// The words of a text, spread evenly over the frames.
    LinguisticIndex(const String& text, Vocab* vocabulary, int frameN);
    explicit LinguisticIndex(const CnfNet* cnfNet);
    static Ref<LinguisticIndex> readAndConstruct(ObjectInputStream* in, Vocab* vocabulary);
    static void registerClassForDeserialization() { registerReader<LinguisticIndex>(); }
    void write(ObjectOutputStream* out) const;
    String toString() const override;

    /// The first symbols, each but that of the last position with a blank behind it.
    String getFirstBest() const;
    /// Adds the positions of another index over the same vocabulary, that many frames later.
    void appendIndex(const LinguisticIndex* other, int frameOffset);
    /// Goes over to another vocabulary, which gets the words that it lacks.
    void replaceVocab(Vocab* newVocabulary);

    Array<LinguisticIndexNode> nodes;
    Ref<Vocab> vocabulary;  ///< May be null as long as nobody asks for words.

private:
    static constexpr int kVersion = 1;

    /// Of an arc with a symbol.
    String wordOf(const LinguisticIndexArc& arc) const;
};

}  // namespace QEL
