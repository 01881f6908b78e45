#pragma once

#include "inducer/Dict.h"

namespace QEL {

/// A dictionary without costs that takes only a few bytes for each entry: the word, the order of
/// its variants, and the first and last unit. The units between these stay in the dictionary from
/// which it was made.
class DictZeroCost : public Dict {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/DictZeroCost", Dict)

public:
    /// Throws for a dictionary that can't be packed like this.
    explicit DictZeroCost(Dict* source);
    explicit DictZeroCost(ObjectInputStream* in);
    static Ref<DictZeroCost> readAndConstruct(ObjectInputStream* in) {
        return new DictZeroCost(in);
    }
    static void registerClassForDeserialization() { registerReader<DictZeroCost>(); }
    void write(ObjectOutputStream* out) const override;
    void releaseOrigDict() { origDict_ = nullptr; }

    void setInstMap(AbstractInstMap* map) override;
    /// Adds the entry to the original dictionary, but not to this one.
    int append(unsigned int word, const Array<unsigned short>& units, ModelScore cost) override;
    int getSize() const override { return entryN; }
    ModelScore getCost(int) const override { return ModelScore(0); }
    void setCost(int d, ModelScore cost) override;
    unsigned int getVocabIndex(int d) const override;
    int getDictIndex(unsigned int word) const override;
    int getDictIndex(unsigned int word, const Array<unsigned short>& units) override;
    int getVariant(int d) const override;
    Array<unsigned short> getPron(int d) const override;
    bool canGetPron() const override { return false; }
    void getPron(int d, Array<unsigned short>& out) const override;
    unsigned short getFirstInst(int d) const override {
        return isEntry(d) ? firstInst_[d] : InstIndexNULL;
    }
    unsigned short getLastInst(int d) const override {
        return isEntry(d) ? lastInst_[d] : InstIndexNULL;
    }
    void loadShallow(ObjectInputStream* in) override;
    void saveShallow(ObjectOutputStream* out) const override;

private:
    static constexpr signed char kVersion = 0;

    bool isEntry(int d) const {
        return static_cast<unsigned>(d) < static_cast<unsigned>(vocabDelta_.size());
    }

    Array<unsigned char> firstInst_;
    Array<unsigned char> lastInst_;
    /// For each entry, how far the number of its word lies below that of the entry.
    Array<unsigned short> vocabDelta_;
    /// For each word, how far the number of its newest entry lies above that of the word.
    Array<unsigned short> dictDelta_;
    Ref<Dict> origDict_;
};

}  // namespace QEL
