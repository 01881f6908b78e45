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

    const Ref<HmmMap>& getHmmMap() const { return hmmMap_; }
    /// Made when it is first needed.
    const Ref<HmmDict>& getHmmDict() const;

private:
    static Ref<Dictionary> readOldForm(ObjectInputStream* in, AbstractInstMap* units,
                                       HmmMap* hmmMap, Vocab* vocab);
    void findHmms(HmmDict& hmmDict) const;

    mutable Ref<HmmDict> hmmDict_;
    Ref<HmmMap> hmmMap_;
};

class DictionaryFactory {
public:
    static Ref<IDictionary> construct(IRecognizer* recognizer);
    static Ref<IDictionary> construct(const String& name, IRecognizer* recognizer,
                                      IResourceManager* resources);
    static Ref<IDictionary> loadObject(ObjectInputStream* in, IRecognizer* recognizer,
                                       IResourceManager* resources);
    static Array<String> listAvailable(const IResourceManager* resources);
};

}  // namespace QEL
