/*
 * Ties a dictionary's words to the HMMs of a recognizer's acoustic model, and stores and reads
 * both. The table of HMMs is made on first use; `getHmmDictForSearch` hands it out as it is, while
 * `getHmmDict` first finds the HMMs of all entries. There are two stored forms, a long one with
 * HMMs and a short one without, and the version at the front decides how the rest is read.
 */
#include "recognition/Dictionary.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "base/os/linux/Timer.h"
#include "recognition/RecognizerSync.h"

namespace QEL {

namespace {

constexpr int kShortVersion = 3;
// The larger size serves when HMMs have to be found for the words, the smaller one when they come
// from a stream.
constexpr int kBuildCacheSize = 20000;
constexpr int kReadCacheSize = 2500;

}  // namespace

Dictionary::Dictionary(const String& name, Dict* dict, HmmMap* hmmMap, PronBuilder* builder,
                       DictExt* ext)
    : DictionaryBase(name, dict, builder, ext), hmmMap_(hmmMap) {}

Dictionary::Dictionary(const String& name, Dict* dict, HmmDict* hmmDict, PronBuilder* builder,
                       DictExt* ext)
    : DictionaryBase(name, dict, builder, ext), hmmDict_(hmmDict), hmmMap_(hmmDict->hmmMap) {}

void Dictionary::findHmms(HmmDict& hmmDict) const {
    // The destructor removes the map's cache even if `putAll` throws. The map belongs to the
    // acoustic model too, so the cache must not outlive this call.
    struct Cache {
        explicit Cache(HmmMap& map) : map(map) { map.createCache(kBuildCacheSize); }
        ~Cache() { map.deleteCache(); }
        HmmMap& map;
    } cache(*hmmMap_);
    hmmDict.putAll();
}

const Ref<HmmDict>& Dictionary::getHmmDict() const {
    // This must come first, because it makes the table if there is none and then marks it as not
    // filled.
    getHmmDictForSearch();
    if (!hasAllHmms_) {
        *Log::getInfo() << "Computing HmmDict ...\n";
        findHmms(*hmmDict_);
        hasAllHmms_ = true;
    }
    return hmmDict_;
}

const Ref<HmmDict>& Dictionary::getHmmDictForSearch() const {
    if (!hmmDict_) {
        hmmDict_ = new HmmDict(hmmMap_.get(), getDict().get(), kBuildCacheSize);
        // The full pass is put off until `getHmmDict` asks for it, so a search can start without
        // waiting for it.
        hasAllHmms_ = false;
    }
    return hmmDict_;
}

bool Dictionary::isCompatible(RecognizerSync* recognizer) const {
    return DictionaryBase::isCompatible(recognizer) &&
           hmmMap_ == recognizer->getEngineAcoustic()->getHmmMap();
}

// Makes a dictionary that holds only the recognizer's filler words. Throws if the acoustic model
// has no HMM map, since no HMMs could be found for words later.
Ref<Dictionary> Dictionary::construct(IRecognizer* recognizer) {
    RecognizerSync& r = RecognizerSync::from(recognizer);
    const Ref<AbstractEngineAcoustic>& engine = r.getEngineAcoustic();
    const Ref<Vocab> vocab(new VocabBase(true));
    const Ref<Dict> dict(new DictBase(vocab.get(), engine->getInstMap().get()));
    const Ref<DictExt> ext(new DictExt(dict.get()));
    const Ref<HmmMap> hmmMap = engine->getHmmMap();
    if (!hmmMap) QEL_THROW(Exception, "Dictionary::construct: EngineAcoustic has no HmmMap");
    const Ref<Dictionary> dictionary(new Dictionary("UserDict", dict.get(), hmmMap.get(),
                                                    r.getDefaultPronBuilder().get(), ext.get()));
    dictionary->mergeDict(r.getFillerDict().get());
    return dictionary;
}

Ref<Dictionary> Dictionary::construct(const String& name, IRecognizer* recognizer,
                                      IResourceManager* resources) {
    return loadObject(
        requireResources(resources).getObjectInputStream(name, classInfo()->name).get(), recognizer,
        resources);
}

Ref<Dictionary> Dictionary::loadObject(ObjectInputStream* in, IRecognizer* recognizer,
                                       IResourceManager* resources) {
    return checkedCast<Dictionary>(DictionaryBase::loadObject(in, recognizer, resources).get());
}

Array<String> Dictionary::listAvailable(const IResourceManager* resources) {
    return requireResources(resources).listAvailable(classInfo()->name);
}

// --- Stored form

// version, the dictionary, the HMMs of its entries
void Dictionary::write(ObjectOutputStream* out, bool flag) const {
    if (!storesHmms_) {
        writeShortForm(out);
        return;
    }
    out->write(kVersion);
    DictionaryBase::write(out, flag);
    // `hasAllHmms_` only says that a full pass took place once. This further pass covers entries
    // that were added after it, so that their HMMs are saved too.
    findHmms(*getHmmDict());
    hmmDict_->saveShallow(out);
}

// version, name, descriptor, builder, whether HMMs follow, entries, forms
void Dictionary::writeShortForm(ObjectOutputStream* out) const {
    out->write(kShortVersion);
    out->write(getName());
    out->writeReference(getObjectDescriptor());
    out->write(static_cast<bool>(getPronBuilder()));
    if (getPronBuilder()) out->writeReference(getPronBuilder());
    // Tells `readShortForm` that plain entries follow and no HMMs. The reader also accepts true
    // here.
    out->write(false);
    getDict()->saveShallow(out);
    out->write(static_cast<bool>(getDictExt()));
    if (getDictExt()) out->writeReference(getDictExt());
}

Dictionary::Dictionary(ObjectInputStream* in, Vocab* vocab, AbstractInstMap* units, HmmMap* hmmMap)
    : DictionaryBase(in, vocab, units), hmmMap_(hmmMap) {
    // The base class has read its part of the stream by now, and the HMMs come right after it, in
    // the order of `write`. The table also needs the entries that the base has just read.
    hmmDict_ = new HmmDict(hmmMap, getDict().get(), kReadCacheSize);
    hmmDict_->loadShallow(in);
}

Ref<Dictionary> Dictionary::readAndConstruct(ObjectInputStream* in, AbstractInstMap* units,
                                             HmmMap* hmmMap, Vocab* vocab) {
    // Both stored forms need the map: the long one to read its HMMs, the short one to find them
    // later.
    if (!hmmMap) {
        QEL_THROW(Exception,
                  "Dictionary.readAndConstruct: needs recognizer with HmmMap, not only HmmSet");
    }
    const int version = in->readInt();
    if (version == kVersion) return new Dictionary(in, vocab, units, hmmMap);
    if (version == kShortVersion) return readShortForm(in, units, hmmMap, vocab);
    throwUnexpectedSerializedVersion(classInfo()->name, version);
}

Ref<Dictionary> Dictionary::readShortForm(ObjectInputStream* in, AbstractInstMap* units,
                                          HmmMap* hmmMap, Vocab* vocab) {
    const Ref<IWriter> log = Log::getInfo();
    const Timer total(true);
    const String name = in->readString();
    Ref<ObjectDescriptor> descriptor;
    read(in, descriptor);
    Ref<PronBuilder> builder;
    if (in->readBoolean()) read(in, builder);
    const bool hasHmms = in->readBoolean();
    Timer part(true);
    const Ref<Dict> dict(new DictBase(vocab, units));
    Ref<Dictionary> dictionary;
    if (hasHmms) {
        // With HMMs, the entries are read through the table, which works on `dict`. So `dict` has
        // to exist before either branch.
        const Ref<HmmDict> hmmDict(new HmmDict(hmmMap, dict.get(), kReadCacheSize));
        hmmDict->loadShallow(in);
        *log << "          {HmmDict " << static_cast<int>(part.getMilliSecs()) << "ms}\n";
        // The extension is passed as null for now. It comes later in the stream and needs `dict`
        // to be read.
        dictionary = new Dictionary(name, dict.get(), hmmDict.get(), builder.get(), nullptr);
    } else {
        dict->loadShallow(in);
        *log << "          {Dict " << static_cast<int>(part.getMilliSecs()) << "ms}\n";
        dictionary = new Dictionary(name, dict.get(), hmmMap, builder.get(), nullptr);
    }
    if (descriptor) dictionary->setDescriptor(descriptor.get());
    part = Timer(true);
    if (in->readBoolean()) {
        Ref<DictExt> ext;
        read<DictExt, Dict*>(in, ext, dict.get());
        dictionary->setDictExt(ext.get());
        *log << "          {DictExt " << static_cast<int>(part.getMilliSecs()) << "}\n";
    }
    *log << "         " << static_cast<int>(total.getMilliSecs()) << "ms " << dict->getSize()
         << " words}\n";
    return dictionary;
}

// --- Factory

Ref<IDictionary> DictionaryFactory::construct(IRecognizer* recognizer) {
    // The factory's methods only pass the call on to the static functions of `Dictionary`, for
    // callers that work with IDictionary.
    return Dictionary::construct(recognizer);
}
Ref<IDictionary> DictionaryFactory::construct(const String& name, IRecognizer* recognizer,
                                              IResourceManager* resources) {
    return Dictionary::construct(name, recognizer, resources);
}
Ref<IDictionary> DictionaryFactory::loadObject(ObjectInputStream* in, IRecognizer* recognizer,
                                               IResourceManager* resources) {
    return Dictionary::loadObject(in, recognizer, resources);
}
Array<String> DictionaryFactory::listAvailable(const IResourceManager* resources) {
    return Dictionary::listAvailable(resources);
}

}  // namespace QEL
