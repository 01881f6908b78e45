#pragma once

#include "hmm/HmmMap.h"
#include "inducer/DictExt.h"
#include "inducer/ImmutableDict.h"
#include "recognition/IDictionary.h"
#include "recognition/IResourceManager.h"
#include "recognition/ObjectDescriptor.h"

namespace QEL {

class IRecognizer;
class RecognizerSync;

/// How the recognizer's sounds are marked at the beginning and the end of a word. Most recognizers
/// have no marks.
struct WordEndMarks {
    WordEndMarks() = default;
    explicit WordEndMarks(const AbstractInstMap* units);

    const char* begin = nullptr;
    const char* end = nullptr;
};

/// The words of a context, with their pronunciations. Words that were removed stay in the
/// dictionary at a cost of `WORSTSCORE`.
class DictionaryBase : public IDictionary {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/DictionaryBase", IDictionary)

public:
    /// `builder` and `ext` may be null.
    DictionaryBase(const String& name, Dict* dict, PronBuilder* builder, DictExt* ext);
    DictionaryBase(ObjectInputStream* in, Vocab* vocab, AbstractInstMap* units);
    /// Makes a dictionary that has only the recognizer's fillers.
    static Ref<DictionaryBase> construct(IRecognizer* recognizer);
    static Ref<DictionaryBase> construct(const String& name, IRecognizer* recognizer,
                                         IResourceManager* resources);
    static Ref<DictionaryBase> loadObject(ObjectInputStream* in, IRecognizer* recognizer,
                                          IResourceManager* resources);
    static Array<String> listAvailable(const IResourceManager* resources);
    static Ref<DictionaryBase> readAndConstruct(ObjectInputStream* in, AbstractInstMap* units,
                                                HmmMap* hmmMap, Vocab* vocab);
    static void registerClassForDeserialization() { registerReader<DictionaryBase>(); }

    Ref<IObjectDescriptor> getObjectDescriptor() const override { return descriptor_; }
    void saveObject(ObjectOutputStream* out) const override { out->writeReference(this, true); }
    bool isLocked() const override { return lockN_ > 0; }
    bool addWord(const IWord* word) override;
    bool checkWord(const IWord* word) override;
    void setCost(const IWord* word, float cost) override;
    bool isDefined(const String& word) override;
    Array<Ref<IWord>> getWordVariants(const String& word) const override;
    Array<String> getInternalForms(const IWord* word) const override;
    Array<Ref<IWord>> getAddedWords() const override;
    bool removeAddedWords() override;
    void removeWord(const String& word, const String& spokenForm) override;
    bool completeWord(IWord* word) override;
    void lock() override { ++lockN_; }
    bool unlock() override { return --lockN_ == 0; }
    int getContentId() const override { return contentId_; }
    /// Whether the dictionary uses the sounds of this recognizer.
    virtual bool isCompatible(RecognizerSync* recognizer) const;
    virtual void write(ObjectOutputStream* out, bool flag) const;

    void addSinglePron(const IWord* word, const String& pron, float cost);
    bool hasPronunciation(const String& word) const;
    const Ref<PronBuilder>& getPronBuilder() const { return pronBuilder_; }
    void setPronBuilder(PronBuilder* builder) { pronBuilder_ = builder; }
    const Ref<DictExt>& getDictExt() const { return dictExt_; }
    void setDictExt(DictExt* ext) { dictExt_ = ext; }
    /// Adds entries for good: `removeAddedWords` doesn't remove them.
    void mergeDict(Dict* other);
    /// Removes all pronunciations and keeps only the words. Other operations throw from then on.
    void eraseProns() { dict_ = new ImmutableDict(dict_.get()); }
    const Ref<Dict>& getDict() const { return dict_; }
    const Ref<Vocab>& getVocab() const { return vocab_; }
    /// How many entries and words the dictionary had when it was made.
    int getBaseEntryN() const { return baseEntryN_; }
    unsigned int getBaseWordN() const { return baseWordN_; }

protected:
    const String& getName() const { return name_; }
    void setDescriptor(ObjectDescriptor* descriptor) { descriptor_ = descriptor; }

private:
    static constexpr int kVersion = 5;

    void fixBase();
    void requireUnlocked() const;
    /// The sounds of a pronunciation: without blanks around it, and with the marks of word ends.
    /// Throws when a sound doesn't exist.
    Array<unsigned short> unitsOf(const String& pron) const;
    /// The pronunciations that the word brings. Where one is missing, the builder derives it.
    Array<String> pronsOf(const IWord* word) const;
    /// Sets the cost of an entry. Returns whether it was different before.
    bool changeCost(int entry, ModelScore cost);
    bool isAdded(int entry) const;
    Ref<IWord> wordOf(int entry, bool withPron) const;
    String spokenFormOf(int entry) const;
    String writtenFormOf(int entry) const;

    String name_;
    Ref<Dict> dict_;
    WordEndMarks marks_;
    int baseEntryN_ = 0;
    unsigned int baseWordN_ = 0;
    // For each entry behind the first `baseEntryN_` whether it came from another dictionary.
    Array<bool> isMerged_;
    Ref<Vocab> vocab_;
    Ref<DictExt> dictExt_;
    Ref<PronBuilder> pronBuilder_;
    Ref<ObjectDescriptor> descriptor_;
    int contentId_ = 0;
    int lockN_ = 0;
};

/// Adds a word, or writes into the log that it was refused.
void addWordOrLog(IDictionary* dictionary, const IWord* word);

String addWordBoundary(const String& pron, const WordEndMarks& marks);
inline String addWordBoundary(const String& pron, const AbstractInstMap* units) {
    return addWordBoundary(pron, WordEndMarks(units));
}
String stripWordBoundaryInfo(const Array<unsigned short>& unitSequence, AbstractInstMap* units);

}  // namespace QEL
