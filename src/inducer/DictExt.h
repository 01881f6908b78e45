#pragma once

#include <unordered_map>

#include "inducer/Dict.h"
#include "word/WordInfo.h"

namespace QEL {

/// How the words of a dictionary are spoken and written, where that differs from their spelling.
/// Pronunciations of one word can have different forms.
class DictExt : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/DictExt", RefObject)

public:
    explicit DictExt(Dict* dict) : dict_(dict) {}
    static Ref<DictExt> readAndConstruct(ObjectInputStream* in, Dict* dict);
    static void registerClassForDeserialization() { registerReader<DictExt>(); }

    String getSpokenForm(int d) const;
    String getWrittenForm(int d) const;
    /// Makes a word from the three forms of an entry: spelling, written and spoken form.
    Ref<WordInfo> getWordPartial(int d) const;
    /// The spellings of all entries that have the same written and spoken form as the word. A null
    /// form fits any.
    Array<String> getInternalForms(const IWord* word) const;

    void put(int d, String spoken, String written);
    void put(int d, const IWord* word) { put(d, word->getSpokenForm(), word->getWrittenForm()); }
    int put(unsigned int word, const String& spoken, const String& written,
            const Array<unsigned short>& units);
    int put(const String& spelling, const String& spoken, const String& written,
            const Array<unsigned short>& units);

    void write(ObjectOutputStream* out) const;
    void read(ObjectInputStream* in, int version);

private:
    static constexpr signed char kVersion = 1;

    struct Forms {
        String written;
        String spoken;

        bool areSet() const { return !written.isNull() || !spoken.isNull(); }
    };

    String spellingOf(int d) const { return dict_->vocab->getWord(dict_->getVocabIndex(d)); }
    void check(int d) const;
    void forget(const String& form, int d);

    Ref<Dict> dict_;
    Array<Forms> items_;  // May be shorter than the dictionary.
    // Finds the entries that have forms of their own, by the hash codes of these.
    std::unordered_multimap<std::uint32_t, int> entryOfForm_;
};

}  // namespace QEL
