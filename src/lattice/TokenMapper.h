#pragma once

#include "base/IndexMap.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "word/Vocab.h"

namespace QEL {

class CnfNet;
class Hypo;

/// Maps words of a vocabulary to rows of words of the same vocabulary: to the parts by which they
/// are compared, or to synonyms.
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
    /// Takes the same words from another vocabulary. Throws when that lacks one, and then changes
    /// nothing.
    void setVocab(Vocab* newVocab);
    /// A copy for another vocabulary. Entries with words that it lacks are left out.
    Ref<TokenMapper> translatedTo(Vocab* vocab) const;

    /// Gives each word of a hypothesis a confidence: that of the part of which the network is least
    /// sure. Either mapper may be null. Both must use the vocabulary of the network's dictionary.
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
