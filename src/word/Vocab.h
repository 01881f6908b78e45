#pragma once

#include "base/Ref.h"
#include "base/String.h"
#include "base/TextKeeper.h"
#include "word/TextSet.h"

namespace QEL {

class VocabIterator;

/// Stands for no word. Returned when a word isn't found; also the label of arcs that read or write
/// nothing.
inline constexpr unsigned int VOCABINDEXNULL = 0xFFFFFFFF;

/// Words and their dense numbers. Only grows. Sharing is safe while nobody puts words in.
class Vocab : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/word/Vocab", RefObject)

public:
    explicit Vocab(bool extendable) : extendable(extendable) {}

    /// A copy that can change independently.
    virtual Ref<Vocab> copy() const = 0;
    /// The number of words.
    virtual unsigned int getSize() const = 0;
    /// The number of a word, which is added when it is new.
    virtual unsigned int put(const String& word) = 0;
    /// The word's number, or `VOCABINDEXNULL`.
    virtual unsigned int getIndex(const String& word) const = 0;
    virtual String getWord(unsigned int index) const = 0;
    virtual bool defined(unsigned int index) const = 0;
    virtual void ensureCapacity(unsigned int n);
    virtual void write(ObjectOutputStream* out) const = 0;

    /// An iterator at the first word. At the end when there is none.
    Ref<VocabIterator> begin() const;
    Ref<VocabIterator> getAt(unsigned int index) const;
    Ref<VocabIterator> find(const String& word) const;
    using Object::toString;
    /// The word with this number. For a number out of range, a text that says so.
    String toString(unsigned int index) const;
    /// The word without a variant suffix in brackets, as "word" for "word(2)".
    static String getDefaultBaseform(const String& word);

    bool isExtendable() const { return extendable; }
    void setExtendable(bool value) { extendable = value; }

    /// Whether loading may add new words. `put` adds them in any case.
    bool extendable;
    unsigned int size = 0;  ///< The highest number in use plus 1.
};

class VocabIterator : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/word/VocabIterator", RefObject)

public:
    VocabIterator(const Vocab* vocab, unsigned int index) : vocab_(vocab), index_(index) {}

    String toString() const override;
    /// Goes to a word. When there is none with this number, returns false and stands on no word.
    virtual bool setIndex(unsigned int index);
    unsigned int getIndex() const { return index_; }

private:
    Ref<const Vocab> vocab_;
    unsigned int index_;
};

/// The usual vocabulary: words have the numbers 0, 1, 2, ... in the order in which they were added.
class VocabBase : public Vocab, public TextKeeper {
    QEL_OBJECT("com/velmorantigrix/tessaron/word/VocabBase", Vocab)

public:
    explicit VocabBase(bool extendable);
    static Ref<VocabBase> construct(bool extendable);
    static Ref<Vocab> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization();

    Ref<Vocab> copy() const override;
    unsigned int getSize() const override;
    unsigned int put(const String& word) override;
    unsigned int getIndex(const String& word) const override;
    String getWord(unsigned int index) const override;
    bool defined(unsigned int index) const override;
    void ensureCapacity(unsigned int n) override;
    void write(ObjectOutputStream* out) const override;

    void read(ObjectInputStream* in, signed char version);
    /// Reads a word from a stream and returns its number. Adds the word when it is new.
    unsigned int readWord(ObjectInputStream* in);

private:
    unsigned int keepText(const char* text) override;
    String getKeptText(unsigned int number) const override { return words_.at(number); }

    TextSet words_;
};

/// Adds words to another vocabulary without changing that one. The other one must not grow
/// meanwhile.
class VocabDelta : public Vocab {
    QEL_OBJECT("com/velmorantigrix/tessaron/word/VocabDelta", Vocab)

public:
    VocabDelta(bool extendable, Vocab* base);
    static Ref<Vocab> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization();

    Ref<Vocab> copy() const override;
    unsigned int getSize() const override;
    unsigned int put(const String& word) override;
    unsigned int getIndex(const String& word) const override;
    String getWord(unsigned int index) const override;
    bool defined(unsigned int index) const override;
    void ensureCapacity(unsigned int n) override;
    void write(ObjectOutputStream* out) const override;

    void read(ObjectInputStream* in, signed char version);

private:
    Ref<Vocab> base_;
    unsigned int baseSize_;
    Ref<VocabBase> local_;
};

/// Stores no words: each word is a decimal number, and its number is its value.
class VocabZeroSize : public Vocab {
    QEL_OBJECT("com/velmorantigrix/tessaron/word/VocabZeroSize", Vocab)

public:
    explicit VocabZeroSize(bool extendable);
    static Ref<Vocab> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization();

    Ref<Vocab> copy() const override;
    unsigned int getSize() const override;
    unsigned int put(const String& word) override;
    unsigned int getIndex(const String& word) const override;
    String getWord(unsigned int index) const override;
    bool defined(unsigned int index) const override;
    void write(ObjectOutputStream* out) const override;
};

}  // namespace QEL
