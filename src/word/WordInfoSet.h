#pragma once

#include "base/IndexMap.h"
#include "word/WordInfo.h"

namespace QEL {

/// What makes two entries of a word set the same: the spelling, and the pronunciation or else a
/// form.
struct WordInfoKey {
    WordInfoKey() = default;
    WordInfoKey(String internal, String spoken, String written, String pron);

    bool operator==(const WordInfoKey&) const = default;
    std::uint32_t hashCode() const {
        return static_cast<std::uint32_t>(first.hashCode()) ^
               static_cast<std::uint32_t>(second.hashCode()) << 8;
    }

    String first;
    String second;
    bool hasPron = false;
};

/// The words that a user added, with an entry for each pronunciation.
class WordInfoSet : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/word/WordInfoSet", RefObject)

public:
    /// Keeps copies. Replaces entries that are there. Null adds nothing.
    void addWord(const WordInfo* word);
    /// A word without pronunciations is a pattern, in which a null form fits all.
    void removeWord(const WordInfo* word);
    /// The entries themselves.
    Array<Ref<WordInfo>> getAddedWords() const;
    void merge(const WordInfoSet* other);
    Ref<WordInfoSet> copy() const;
    /// Makes room for n entries at once.
    void ensureCapacity(unsigned int n) { entries_.ensureCapacity(n); }
    void removeAllElements() { entries_.removeAllElements(); }
    /// The number of entries.
    unsigned int getSize() const { return entries_.getSize(); }
    bool empty() const { return entries_.getSize() == 0; }

private:
    IndexMap<unsigned int, WordInfoKey, Ref<WordInfo>> entries_;
};

}  // namespace QEL
