#pragma once

#include "base/IndexMap.h"
#include "word/WordInfo.h"

namespace QEL {

/// Entries with equal keys are the same. The key is the spelling together with the pronunciation,
/// or without one, with a form.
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
    /// Adds copies: an entry for each pronunciation. Entries that exist are replaced. Null adds
    /// nothing.
    void addWord(const WordInfo* word);
    /// Removes entries. A word without pronunciations removes all that fit it; a null form fits
    /// any.
    void removeWord(const WordInfo* word);
    /// All entries. These are no copies.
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
