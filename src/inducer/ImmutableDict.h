#pragma once

#include "inducer/Dict.h"

namespace QEL {

/// Only the words of a dictionary's entries, for a recognizer that needs no pronunciations any
/// more.
class ImmutableDict : public Dict {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/ImmutableDict", Dict)

public:
    explicit ImmutableDict(const Dict* source);
    explicit ImmutableDict(ObjectInputStream* in);
    static Ref<ImmutableDict> readAndConstruct(ObjectInputStream* in) {
        return new ImmutableDict(in);
    }
    static void registerClassForDeserialization() { registerReader<ImmutableDict>(); }
    void write(ObjectOutputStream* out) const override;

    int getSize() const override { return vocabIndices_.size(); }
    unsigned int getVocabIndex(int d) const override;
    ModelScore getCost(int) const override { return ModelScore(0); }
    /// Takes only null.
    void setInstMap(AbstractInstMap* map) override;

    // These always throw.
    int append(unsigned int, const Array<unsigned short>&, ModelScore) override { refuse(); }
    void setCost(int, ModelScore) override { refuse(); }
    int getDictIndex(unsigned int) const override { refuse(); }
    int getDictIndex(unsigned int, const Array<unsigned short>&) override { refuse(); }
    int getVariant(int) const override { refuse(); }
    Array<unsigned short> getPron(int) const override { refuse(); }
    void getPron(int, Array<unsigned short>&) const override { refuse(); }
    unsigned short getFirstInst(int) const override { refuse(); }
    unsigned short getLastInst(int) const override { refuse(); }
    void loadShallow(ObjectInputStream*) override { refuse(); }
    void saveShallow(ObjectOutputStream*) const override { refuse(); }

private:
    static constexpr signed char kVersion = 0;

    [[noreturn]] static void refuse();

    Array<unsigned int> vocabIndices_;
};

}  // namespace QEL
