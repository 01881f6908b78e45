#pragma once

#include "base/IndexMap.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "word/Vocab.h"

namespace QEL {

class CnfNet;
class Hypo;

/// Maps tokens of a vocabulary to rows of tokens of the same vocabulary: a word to the parts by
/// which it is compared, or to its synonyms.
class TokenMapper : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/TokenMapper", RefObject)

public:
    explicit TokenMapper(Vocab* vocab = nullptr) : vocab_(vocab) {}
    static Ref<TokenMapper> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<TokenMapper>(); }
    void write(ObjectOutputStream* out) const;
    String toString() const override;

    const Ref<Vocab>& getVocab() const { return vocab_; }
    bool hasMapping(unsigned int token) const { return mapping_.contains(token); }
    const Array<unsigned int>& getMapping(unsigned int token) const { return mapping_.get(token); }
    Array<unsigned int> getMappedTokens() const { return mapping_.getKeys(); }
    /// `to` must not be empty.
    void addMapping(unsigned int token, const Array<unsigned int>& to);
    void removeMapping(unsigned int token) { mapping_.remove(token); }
    /// Goes over to another vocabulary by spelling. When that lacks a word it throws, and the
    /// mapper stays as it is.
    void setVocab(Vocab* newVocab);
    /// The same for another vocabulary, without the entries that hold a word which that lacks.
    Ref<TokenMapper> translatedTo(Vocab* vocab) const;

    /// Gives each word of the hypothesis the confidence that the network has for its least sure
    /// part. Either mapper may be null; both must use the vocabulary of the network's dictionary.
    static void setHypoConfidences(CnfNet* cnfNet, Hypo* hypo, TokenMapper* latticeMapper,
                                   TokenMapper* synonymMapper);

private:
    static constexpr signed char kVersion = 0;

    using Mapping = IndexMap<unsigned int, unsigned int, Array<unsigned int>>;

    void requireVocab() const;
    template <class F>
    Mapping translate(const Vocab& vocab, F lacks) const;

    Ref<Vocab> vocab_;
    Mapping mapping_;
};

}  // namespace QEL
