#pragma once

#include "base/Array.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "word/Vocab.h"

namespace QEL {

class CnfNet;

/// A symbol that may have been said between one position and the next.
class LinguisticIndexArc {
public:
    LinguisticIndexArc() = default;
    LinguisticIndexArc(int symbol, float score) : symbol(symbol), score(score) {}
    virtual ~LinguisticIndexArc() = default;

    /// The number of the symbol in the vocabulary. -1 means that the position may be skipped.
    int symbol = -1;
    float score = 0;  ///< A cost: the negative logarithm of the probability.
};

class LinguisticIndexNode {
public:
    explicit LinguisticIndexNode(int frameX = 0) : frameX(frameX) {}
    virtual ~LinguisticIndexNode() = default;

    int frameX;
    Array<LinguisticIndexArc> arcs;
};

/// What may have been said, in a small form for searching. The last position has no symbols, and
/// marks the end.
class LinguisticIndex : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/LinguisticIndex", RefObject)

public:
    explicit LinguisticIndex(Vocab* vocabulary) : vocabulary(vocabulary) {}
    /// Makes an index from a text, whose words are spread evenly over the frames.
    LinguisticIndex(const String& text, Vocab* vocabulary, int frameN);
    explicit LinguisticIndex(const CnfNet* cnfNet);
    static Ref<LinguisticIndex> readAndConstruct(ObjectInputStream* in, Vocab* vocabulary);
    static void registerClassForDeserialization() { registerReader<LinguisticIndex>(); }
    void write(ObjectOutputStream* out) const;
    String toString() const override;

    /// The first symbol of each position, with blanks between them.
    String getFirstBest() const;
    /// Adds the positions of another index over the same vocabulary. They begin `frameOffset`
    /// frames later.
    void appendIndex(const LinguisticIndex* other, int frameOffset);
    /// Takes the same words from another vocabulary. Adds those that it lacks.
    void replaceVocab(Vocab* newVocabulary);

    Array<LinguisticIndexNode> nodes;
    Ref<Vocab> vocabulary;  ///< May be null until somebody asks for words.

private:
    static constexpr int kVersion = 1;

    /// The word of an arc, which must have a symbol.
    String wordOf(const LinguisticIndexArc& arc) const;
};

}  // namespace QEL
