/*
 * Declares the N-gram models whose layers look scores up in tables, as a template over the type T
 * of a stored score, plus three classes that fix T. The unigrams, nodes and leaves come from
 * NgramTree, while LmNgramBase adds the stream format, the handling of capacity and access to the
 * unigrams. The concrete classes add a name, a registration and a function that constructs them
 * from a stream. A usable model starts from a vocabulary and is then filled by read or through
 * ensureCapacity and the setters.
 */
#pragma once

#include "lm/NgramTree.h"

namespace QEL {

class IReader;
class SyntaxTable;

template <class T>
using LmNgramBaseNodes = NgramNodes<TableScores<T>>;
template <class T>
using LmNgramBaseLeaves = NgramLeaves<TableScores<T>>;

/// An N-gram model in which each layer has a table of its scores. With T = float, the layers hold
/// the scores themselves. This edition can read and write such models, but not make or convert
/// them.
template <class T>
class LmNgramBase : public NgramTree<TableScores<T>> {
public:
    /// The score for the probability 0.
    static float getZeroLprob() { return LanguageModel::kZeroScore; }
    int getN() const { return this->orderN; }
    /// The number of N-grams of a length.
    int getNgramN(int k) const;
    // The logarithm of a single word's probability.
    ModelScore getUnigramProb(unsigned int word) const {
        // Stored as a cost, the negated logarithm: a cost of 2.5 comes back as -2.5. The word is
        // used as an index, so it has to be below the number of unigrams.
        return -this->unigrams.unigramCosts[word];
    }
    void setUnigramProb(unsigned int word, ModelScore value) {
        // Negates on the way in, so that getUnigramProb returns the value that was set.
        this->unigrams.unigramCosts[word] = -value;
    }
    ModelScore getUnigramBackoff(unsigned int word) const {
        // Backoffs keep their sign on the way in and out, unlike the unigram costs.
        return this->unigrams.unigramBackoffs[word];
    }
    void setUnigramBackoff(unsigned int word, ModelScore value) {
        this->unigrams.unigramBackoffs[word] = value;
    }

    /// Makes the layers, with room for counts[k] N-grams of each length.
    void ensureCapacity(int orderN, const Array<int>& counts);
    /// Frees memory that the layers don't need.
    void minimize();

    void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                       bool /*stopAtMatch*/) override {
        // There is no model below to search, so the flag has no effect. If the class doesn't
        // match, the list stays as it was.
        if (this->isA(cls)) found.pushBack(this);
    }
    // Overwrites the order, the layers and the word count. Accepts the versions 0 to 3 and throws
    // on others. It also throws if the final magic number doesn't match, but by then the fields
    // have already changed, so the model shouldn't be used after an exception.
    void read(ObjectInputStream* in, Vocab* given);
    void write(ObjectOutputStream* out, bool partial) const override;

    // These always throw, since this edition lacks them.
    [[noreturn]] void save(IWriter* out) override;
    [[noreturn]] void load(IReader* in);
    [[noreturn]] void readUnigrams(IReader* in, int n, SyntaxTable* syntax);
    [[noreturn]] void reIndex(LmNgramBase& other, Vocab* vocab, const Array<Array<bool>>& kept,
                              const Array<bool>& keptLeaves);
    [[noreturn]] int findNgramUnsorted(int k, const unsigned int* words, int& position) const;
    [[noreturn]] float scoreProb(const unsigned int* words, int n,
                                 const Array<Array<float>>& scores,
                                 const Array<Array<float>>& backoffs, const Array<float>& leaves);
    /// Does nothing.
    void readKGrams(int /*k*/, int /*n*/, IReader* /*in*/, SyntaxTable* /*syntax*/) {}

protected:
    // The default order 0 gives a model without node layers, to be filled by read or
    // ensureCapacity.
    explicit LmNgramBase(Vocab* vocab, int orderN = 0);
    // These always throw, too.
    [[noreturn]] explicit LmNgramBase(IReader* in);
    [[noreturn]] LmNgramBase(LmNgramBase& other, Vocab* vocab);
    [[noreturn]] LmNgramBase(LmNgramBase& other, Vocab* vocab, const Array<Array<bool>>& kept,
                             const Array<bool>& keptLeaves);
    [[noreturn]] LmNgramBase(LmNgramBase& other, Array<Array<float>>& tables,
                             Array<float>& leafTable);

    String toElement(const char* name) const;

private:
    // Closes the stream in write and is compared in read, which reveals when the fields before it
    // were read out of step.
    static constexpr int kMagic = 1234567;
};

// Keeps files that include this header from instantiating the templates themselves, as they can't
// see the bodies of the larger members. Those come from LmNgramBase.cpp.
extern template class LmNgramBase<unsigned char>;
extern template class LmNgramBase<unsigned short>;
extern template class LmNgramBase<float>;

class LmNgram16 : public LmNgramBase<unsigned short> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmNgram16", LanguageModel)

public:
    explicit LmNgram16(Vocab* vocab) : LmNgramBase(vocab) {}
    // This constructor and the next three forward to base constructors that throw, so only the one
    // from a vocabulary yields an object.
    explicit LmNgram16(IReader* in) : LmNgramBase(in) {}
    LmNgram16(LmNgram16& other, Vocab* vocab) : LmNgramBase(other, vocab) {}
    LmNgram16(LmNgram16& other, Vocab* vocab, const Array<Array<bool>>& kept,
              const Array<bool>& keptLeaves)
        : LmNgramBase(other, vocab, kept, keptLeaves) {}
    LmNgram16(LmNgram16* other, Array<Array<float>>& tables, Array<float>& leafTable)
        : LmNgramBase(*other, tables, leafTable) {}
    static Ref<LanguageModel> readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels);
    static void registerClassForDeserialization() { registerReader<LmNgram16>(); }

    String toString() const override { return toElement("LmNgram16"); }
};

// Holds scores as floats, which costs four bytes for each where LmNgram8 stores a code of one
// byte.
class LmNgram32 : public LmNgramBase<float> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmNgram32", LanguageModel)

public:
    explicit LmNgram32(Vocab* vocab) : LmNgramBase(vocab) {}
    LmNgram32(LmNgram32& other, Vocab* vocab) : LmNgramBase(other, vocab) {}
    LmNgram32(LmNgram32& other, Vocab* vocab, const Array<Array<bool>>& kept,
              const Array<bool>& keptLeaves)
        : LmNgramBase(other, vocab, kept, keptLeaves) {}
    static Ref<LanguageModel> readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels);
    static void registerClassForDeserialization() { registerReader<LmNgram32>(); }

    String toString() const override { return toElement("LmNgram32"); }
};

// A code of one byte limits a layer's table to 256 different scores.
class LmNgram8 : public LmNgramBase<unsigned char> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/LmNgram8", LanguageModel)

public:
    explicit LmNgram8(Vocab* vocab) : LmNgramBase(vocab) {}
    explicit LmNgram8(IReader* in) : LmNgramBase(in) {}
    [[noreturn]] explicit LmNgram8(LmNgram16* other);
    [[noreturn]] explicit LmNgram8(LmNgram32* other);
    static Ref<LanguageModel> readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels);
    static void registerClassForDeserialization() { registerReader<LmNgram8>(); }

    String toString() const override { return toElement("LmNgram8"); }
    /// Always throws.
    [[noreturn]] void clusterScores(int n, const Array<float>& scores, const Array<int>& counts,
                                    Array<float>& table, Array<int>& codes);
};

}  // namespace QEL
