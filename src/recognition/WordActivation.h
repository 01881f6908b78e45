#pragma once

#include "base/IndexMap.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

/// Changes to a list of words: which words were added and which removed. An added word may have a
/// class and a probability in that class.
class WordActivation : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/WordActivation", RefObject)

public:
    explicit WordActivation(unsigned int capacity = 16) : words(std::max(capacity, 16u)) {}
    static Ref<WordActivation> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<WordActivation>(); }

    void addWord(const String& word, const String& wordClass, float prob);
    bool isAddedWord(const String& word) const;
    String getWordClass(const String& word) const;
    float getWordClassProb(const String& word) const;
    Array<String> getAddedWords() const { return wordsThat(false); }
    Array<String> getRemovedWords() const { return wordsThat(true); }
    void unAddWord(const String& word) { drop(word, false); }
    void unRemoveWord(const String& word) { drop(word, true); }
    /// Adds the entries of `other`, which replace those of the same words.
    void merge(const WordActivation* other);
    /// Removes entries that are the same in `other`.
    void subtract(const WordActivation* other);
    bool equals(const WordActivation* other) const;
    bool empty() const { return words.getSize() == 0; }
    Ref<WordActivation> copy() const;

    void write(ObjectOutputStream* out) const;
    void read(ObjectInputStream* in, signed char version);
    String toString() const override;

    /// For each word its class: null when the word was removed, empty when it was added without a
    /// class.
    IndexMap<unsigned int, String, String> words;
    Array<float> classProbs;

private:
    static bool hasClass(const String& c) { return !c.isNull() && c != ""; }
    float probOf(unsigned int i) const;
    unsigned int addedWord(const String& word) const;
    Array<String> wordsThat(bool removed) const;
    void drop(const String& word, bool removed);
    /// Whether `other` has the same entry for this word.
    bool isAlike(unsigned int i, const WordActivation& other) const;
};

}  // namespace QEL
