#pragma once

#include "base/Array.h"
#include "base/FixedPointNumber.h"
#include "base/NarrowArray.h"
#include "base/Ref.h"
#include "inducer/AbstractInstMap.h"
#include "modeler/Modeler.h"
#include "word/Vocab.h"

namespace QEL {

class DictIterator;
class IWriter;

/// Pronunciations by number. A word may have several, which form a chain from the newest on. An
/// entry that costs `WORSTSCORE` or more can't be used.
class Dict : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/Dict", RefObject)

public:
    Dict(Vocab* vocab, AbstractInstMap* instMap);
    explicit Dict(ObjectInputStream* in);

    String toString() const override { return "<Dict>\n</Dict>"; }
    virtual void setInstMap(AbstractInstMap* map) = 0;
    /// Adds a pronunciation and returns its entry. If it exists already, only sets its cost.
    /// `INDEXNULL` for a word that doesn't exist.
    virtual int append(unsigned int word, const Array<unsigned short>& units, ModelScore cost) = 0;
    virtual int getSize() const = 0;
    virtual ModelScore getCost(int d) const = 0;
    virtual void setCost(int d, ModelScore cost) = 0;
    virtual unsigned int getVocabIndex(int d) const = 0;
    /// The newest entry of a word, or `INDEXNULL`.
    virtual int getDictIndex(unsigned int word) const = 0;
    virtual int getDictIndex(unsigned int word, const Array<unsigned short>& units) = 0;
    /// The next older entry of the same word, or `INDEXNULL`.
    virtual int getVariant(int d) const = 0;
    virtual Array<unsigned short> getPron(int d) const = 0;
    virtual bool canGetPron() const { return true; }
    virtual void getPron(int d, Array<unsigned short>& out) const = 0;
    /// `InstIndexNULL` for an entry without units.
    virtual unsigned short getFirstInst(int d) const = 0;
    virtual unsigned short getLastInst(int d) const = 0;
    virtual void write(ObjectOutputStream* out) const;
    virtual void loadShallow(ObjectInputStream* in) = 0;
    virtual void saveShallow(ObjectOutputStream* out) const = 0;
    virtual void increaseCapacity(int /*entries*/, unsigned int /*units*/) {}
    virtual void minimizeCapacity() {}

    Ref<AbstractInstMap> getInstMap() const { return instMap; }
    const Ref<Vocab>& getVocab() const { return vocab; }
    /// The newest entry of a word. `INDEXNULL` when it has none or the vocabulary lacks the word.
    int findEntry(const String& word) const;
    Ref<DictIterator> begin() const;
    Ref<DictIterator> getAt(int d) const;
    Ref<DictIterator> find(unsigned int word) const;
    Ref<DictIterator> find(const String& word) const;
    Ref<DictIterator> find(unsigned int word, const Array<unsigned short>& units);
    /// Whether words have the same numbers in both dictionaries.
    static bool hasSameVocabIndexMapping(const Dict* a, const Dict* b);
    void saveAsText(IWriter* w) const;

    // These store entries with their words and the names of their units, so that other dictionaries
    // can read them.
    void saveSubset(ObjectOutputStream* out, const Array<int>& entries) const;
    void loadSubset(ObjectInputStream* in, Array<int>& mapping);

    Ref<AbstractInstMap> instMap;
    Ref<Vocab> vocab;
    int entryN = 0;

protected:
    /// The longest table by word. A vocabulary that consists of plain numbers takes no memory, so
    /// its size says nothing about how much memory there is.
    static constexpr unsigned int kMaxWordN = 1 << 23;

    /// The inventory; throws when the dictionary has none.
    AbstractInstMap* requireInstMap() const;
    /// The number of a word that was stored as a spelling. Adds the word when the vocabulary allows
    /// that.
    unsigned int wordOf(const String& spelling) const;
    /// Reads a spelling from the stream and returns the number of that word.
    unsigned int readWord(ObjectInputStream* in) const;
    void writeRecord(ObjectOutputStream* out, int d,
                     const IndexMapper<unsigned short>& mapper) const;
    static void readUnits(ObjectInputStream* in, const IndexMapper<unsigned short>& mapper,
                          Array<unsigned short>& units);

    friend class DictExt;
};

/// Walks the entries of a dictionary.
class DictIterator : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/DictIterator", RefObject)

public:
    DictIterator(const Dict* dict, int index) : dict_(dict) { setIndex(index); }

    String toString() const override;
    virtual bool setIndex(int index);
    int getIndex() const { return index_; }
    bool isAtEnd() const { return index_ == INDEXNULL; }
    void next() {
        if (!isAtEnd()) setIndex(index_ + 1);
    }
    void nextVariant() {
        if (!isAtEnd()) setIndex(dict_->getVariant(index_));
    }
    String getWord() const;
    String getPron() const;

private:
    Ref<const Dict> dict_;
    int index_ = INDEXNULL;
};

/// The ordinary dictionary. Entries are only ever added.
class DictBase : public Dict {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/DictBase", Dict)

public:
    DictBase(Vocab* vocab, AbstractInstMap* instMap);
    explicit DictBase(ObjectInputStream* in);
    static Ref<DictBase> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<DictBase>(); }

    void setInstMap(AbstractInstMap* map) override;
    int append(unsigned int word, const Array<unsigned short>& units, ModelScore cost) override;
    int getSize() const override { return words_.size(); }
    ModelScore getCost(int d) const override;
    void setCost(int d, ModelScore cost) override;
    unsigned int getVocabIndex(int d) const override { return words_[checked(d)]; }
    int getDictIndex(unsigned int word) const override;
    int getDictIndex(unsigned int word, const Array<unsigned short>& units) override;
    int getVariant(int d) const override { return entryOf(nextVariants_[checked(d)]); }
    Array<unsigned short> getPron(int d) const override;
    void getPron(int d, Array<unsigned short>& out) const override;
    unsigned short getFirstInst(int d) const override;
    unsigned short getLastInst(int d) const override;
    void write(ObjectOutputStream* out) const override;
    void loadShallow(ObjectInputStream* in) override;
    void saveShallow(ObjectOutputStream* out) const override;
    void increaseCapacity(int entries, unsigned int units) override;
    void minimizeCapacity() override;

private:
    // Numbers of entries and units are stored one higher, since 0 means none.
    static int entryOf(std::uint32_t stored) {
        return stored == 0 ? INDEXNULL : static_cast<int>(stored - 1);
    }
    static std::uint32_t storedEntry(int d) {
        return d == INDEXNULL ? 0 : static_cast<std::uint32_t>(d) + 1;
    }
    static std::uint32_t storedUnit(unsigned short unit) {
        return static_cast<unsigned short>(unit + 1);
    }
    unsigned short unitAt(int i) const { return static_cast<unsigned short>(units_[i] - 1); }

    /// Returns d. Throws when there is no such entry.
    int checked(int d) const;
    unsigned short unitOf(int d, bool isLast) const;
    int findVariant(unsigned int word, const Array<unsigned short>& units) const;
    bool hasSoundUnits(int d) const;
    void disableEmptyProns();

    NarrowArray firsts_;  // The newest entry of each word.
    // For each entry:
    NarrowArray words_;
    NarrowArray unitStarts_;
    NarrowArray unitNs_;
    NarrowArray costs_;
    NarrowArray nextVariants_;

    NarrowArray units_;
};

}  // namespace QEL
