#pragma once

#include "base/Array.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// How one word is known: the form that it is looked up by, how it is written and spoken, and its
/// pronunciations with their costs.
class IWord : public RefObject {
    QEL_OBJECT("com/trevix/recognition/IWord", RefObject)

public:
    virtual String getInternalForm() const = 0;
    /// How the word is written. The internal form, unless another one was set.
    virtual String getWrittenForm() const = 0;
    virtual void setWrittenForm(const String& text) = 0;
    virtual String getSpokenForm() const = 0;
    virtual void setSpokenForm(const String& text) = 0;
    virtual Array<String> getPronunciations() const = 0;
    /// The cost of each pronunciation. Empty when there are none.
    virtual Array<float> getCosts() const = 0;
    virtual String getWordClass() const = 0;
    virtual void setWordClass(String name) = 0;
    virtual float getWordCost() const = 0;
    virtual void setWordCost(float cost) = 0;
    virtual void write(ObjectOutputStream* out) const = 0;
};

class WordInfo : public IWord {
    QEL_OBJECT("com/velmorantigrix/tessaron/word/WordInfo", IWord)

public:
    explicit WordInfo(const String& internal, const String& spoken = String())
        : internal_(internal), spoken_(spoken) {}
    static Ref<WordInfo> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<WordInfo>(); }

    String toString() const override;
    String getInternalForm() const override { return internal_; }
    String getWrittenForm() const override { return written_.isNull() ? internal_ : written_; }
    void setWrittenForm(const String& text) override { written_ = text; }
    String getSpokenForm() const override { return spoken_; }
    void setSpokenForm(const String& text) override { spoken_ = text; }
    Array<String> getPronunciations() const override { return prons_; }
    Array<float> getCosts() const override { return costs_; }
    String getWordClass() const override { return wordClass_; }
    void setWordClass(String name) override { wordClass_ = name; }
    float getWordCost() const override { return classCost_; }
    void setWordCost(float cost) override { classCost_ = cost; }
    void write(ObjectOutputStream* out) const override;

    /// The written form that was set, or null.
    const String& getStoredWrittenForm() const { return written_; }
    /// Replaces the pronunciations. Costs are removed.
    void setPronunciations(const Array<String>& prons);
    void setCosts(const Array<float>& costs);
    Ref<WordInfo> copy() const;
    bool equals(const WordInfo* other) const;

private:
    String internal_;
    String written_;
    String spoken_;
    Array<String> prons_;
    Array<float> costs_;
    String wordClass_;
    float classCost_ = 0.0f;
};

class WordFactory {
public:
    static Ref<WordInfo> construct(const String& internal, const String& spoken);
    static Ref<WordInfo> construct(const String& internal, const String& spoken,
                                   const String& written);
    static Ref<WordInfo> construct(const String& internal, const String& spoken,
                                   const Array<String>& prons);
    static Ref<WordInfo> construct(const String& internal, const String& spoken,
                                   const Array<String>& prons, const Array<float>& costs);
};

/// Derives pronunciations from the forms of a word. A derived class must override one of the first
/// two functions, since each calls the other.
class PronBuilder : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/word/PronBuilder", RefObject)

public:
    virtual Array<String> getPron(const IWord* word);
    /// Gives the word the pronunciations that can be derived. Returns whether there are any.
    virtual bool completeWordDefinition(IWord* word);
    virtual void write(ObjectOutputStream* out) const = 0;
};

}  // namespace QEL
