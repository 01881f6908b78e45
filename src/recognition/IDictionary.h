#pragma once

#include "recognition/IProperties.h"
#include "word/WordInfo.h"

namespace QEL {

/// The words that a context can recognise. Changes are refused while it is locked.
class IDictionary : public IInstallable {
    QEL_OBJECT("com/trevix/recognition/IDictionary", IInstallable)

public:
    virtual bool isLocked() const = 0;
    /// Whether a pronunciation was added.
    virtual bool addWord(const IWord* word) = 0;
    /// Whether the word could be added.
    virtual bool checkWord(const IWord* word) = 0;
    virtual void setCost(const IWord* word, float cost) = 0;
    virtual bool isDefined(const String& word) = 0;
    virtual Array<Ref<IWord>> getWordVariants(const String& word) const = 0;
    /// The spellings of the words with these written and spoken forms.
    virtual Array<String> getInternalForms(const IWord* word) const = 0;
    virtual Array<Ref<IWord>> getAddedWords() const = 0;
    virtual bool removeAddedWords() = 0;
    virtual void removeWord(const String& word, const String& spokenForm) = 0;
    /// Derives the pronunciations.
    virtual bool completeWord(IWord* word) = 0;
    virtual void lock() = 0;
    /// Whether it is free now.
    virtual bool unlock() = 0;
    /// Changes with every edit.
    virtual int getContentId() const = 0;
};

}  // namespace QEL
