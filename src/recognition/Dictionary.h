#pragma once

#include "hmm/HmmDict.h"
#include "recognition/DictionaryBase.h"

namespace QEL {

/// A dictionary that knows the HMMs of its words, which searches need.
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

    /// Stores words and sounds only. Searches find the HMMs that they need in less time and memory
    /// than it takes to read those of a large dictionary.
    void leaveOutHmms() { storesHmms_ = false; }

    const Ref<HmmMap>& getHmmMap() const { return hmmMap_; }
    /// The HMMs of all words. Made when it is first needed.
    const Ref<HmmDict>& getHmmDict() const;
    /// The same for searches, whose trees add the words that they need.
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
    /// `DictionaryBase::construct` loads those that were installed from here.
    static Ref<IDictionary> construct(const String& name, IRecognizer* recognizer,
                                      IResourceManager* resources);
    static Ref<IDictionary> loadObject(ObjectInputStream* in, IRecognizer* recognizer,
                                       IResourceManager* resources);
    static Array<String> listAvailable(const IResourceManager* resources);
};

}  // namespace QEL
