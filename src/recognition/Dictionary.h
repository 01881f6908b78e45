#pragma once

#include "hmm/HmmDict.h"
#include "recognition/DictionaryBase.h"

namespace QEL {

/// A dictionary that also knows the HMMs of its words. Searches need them.
class Dictionary : public DictionaryBase {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/Dictionary", DictionaryBase)

public:
    Dictionary(const String& name, Dict* dict, HmmMap* hmmMap, PronBuilder* builder, DictExt* ext);
    Dictionary(const String& name, Dict* dict, HmmDict* hmmDict, PronBuilder* builder,
               DictExt* ext);
    Dictionary(ObjectInputStream* in, Vocab* vocab, AbstractInstMap* units, HmmMap* hmmMap);
    static Ref<Dictionary> construct(IRecognizer* recognizer);
    static Ref<Dictionary> construct(const String& name, IRecognizer* recognizer,
                                     IResourceManager* resources);
    static Ref<Dictionary> loadObject(ObjectInputStream* in, IRecognizer* recognizer,
                                      IResourceManager* resources);
    static Array<String> listAvailable(const IResourceManager* resources);
    static Ref<Dictionary> readAndConstruct(ObjectInputStream* in, AbstractInstMap* units,
                                            HmmMap* hmmMap, Vocab* vocab);
    static void registerClassForDeserialization() { registerReader<Dictionary>(); }

    bool isCompatible(RecognizerSync* recognizer) const override;
    void write(ObjectOutputStream* out, bool flag) const override;

    /// Has `write` store words and sounds only. Finding the HMMs that a search needs takes less
    /// time and memory than reading all of a large dictionary.
    void leaveOutHmms() { storesHmms_ = false; }

    const Ref<HmmMap>& getHmmMap() const { return hmmMap_; }
    /// The HMMs of all words. They are found at the first call.
    const Ref<HmmDict>& getHmmDict() const;
    /// The same object for searches. It may lack HMMs, since trees find those of the words that
    /// they add.
    const Ref<HmmDict>& getHmmDictForSearch() const;

private:
    static constexpr int kVersion = 4;

    static Ref<Dictionary> readShortForm(ObjectInputStream* in, AbstractInstMap* units,
                                         HmmMap* hmmMap, Vocab* vocab);
    void writeShortForm(ObjectOutputStream* out) const;
    void findHmms(HmmDict& hmmDict) const;

    mutable Ref<HmmDict> hmmDict_;
    mutable bool hasAllHmms_ = true;
    bool storesHmms_ = true;
    Ref<HmmMap> hmmMap_;
};

class DictionaryFactory {
public:
    static Ref<IDictionary> construct(IRecognizer* recognizer);
    /// This function is registered so that `DictionaryBase::construct` can load installed
    /// dictionaries of this class.
    static Ref<IDictionary> construct(const String& name, IRecognizer* recognizer,
                                      IResourceManager* resources);
    static Ref<IDictionary> loadObject(ObjectInputStream* in, IRecognizer* recognizer,
                                       IResourceManager* resources);
    static Array<String> listAvailable(const IResourceManager* resources);
};

}  // namespace QEL
