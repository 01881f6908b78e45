#pragma once

#include "recognition/IProperties.h"
#include "word/WordInfo.h"

namespace QEL {

/// The words that a context can recognise. While it is locked, changes throw.
class IDictionary : public IInstallable {
    QEL_OBJECT("com/trevix/recognition/IDictionary", IInstallable)

public:
    virtual bool isLocked() const = 0;
    /// Returns whether a pronunciation was added.
    virtual bool addWord(const IWord* word) = 0;
    /// Returns whether `addWord` could add the word.
    virtual bool checkWord(const IWord* word) = 0;
    virtual void setCost(const IWord* word, float cost) = 0;
    virtual bool isDefined(const String& word) = 0;
    virtual Array<Ref<IWord>> getWordVariants(const String& word) const = 0;
    /// The internal spellings of the words that have the same written and spoken form as `word`.
    virtual Array<String> getInternalForms(const IWord* word) const = 0;
    virtual Array<Ref<IWord>> getAddedWords() const = 0;
    virtual bool removeAddedWords() = 0;
    virtual void removeWord(const String& word, const String& spokenForm) = 0;
    /// Derives the pronunciations of the word.
    virtual bool completeWord(IWord* word) = 0;
    virtual void lock() = 0;
    /// Takes one lock back. Returns whether the dictionary can be changed now.
    virtual bool unlock() = 0;
    /// A number that changes with every edit.
    virtual int getContentId() const = 0;
};

}  // namespace QEL
