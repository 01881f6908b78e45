/*
 * Holds the data of a speaker or a group, layered over a chain of parents. Settings, word lists
 * and properties are combined with those of the parent when they are read, while front-end data
 * comes whole from the nearest profile that has any. Word lists are stored as differences from the
 * parent, so it matters which parent is attached when one is set. The stored form begins with a
 * version and flags, and reading branches on both, since versions before 5 are laid out
 * differently.
 */
#include "recognition/DbUserProfile.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/StringBuffer.h"
#include "recognition/AdaptationProperties.h"
#include "recognition/PropertyLm.h"

namespace QEL {

namespace {

// These bits are part of the stored form and tell which optional parts it contains, so their
// values must not change.
constexpr unsigned short kHasFeatureProperties = 1;
constexpr unsigned short kHasEngineProperties = 4;
// Stands in for the null name as a key of the word lists. Null itself can't be a key, because a
// null name ends the lists in the stored form.
constexpr const char* kAllContexts = "__GLOBALWA";
// The number of the models is left out on purpose of this list: alone it doesn't count as voice
// data in `hasOwnVoice`, but `isOfVoice` and `forgetVoice` add it.
constexpr const char* kVoiceData[] = {kMapData, kMllrData, kAdaptationFinalized,
                                      kAdaptationStatistics};

void appendAttribute(StringBuffer& text, const char* name, const String& value) {
    if (!value.isNull()) text->append_(" %s=\"%s\"", name, value.utf8());
}

}  // namespace

void DbUserProfile::setParentProfile(DbUserProfile* parent) {
    // Walks up from the new parent before anything is changed, so a refused call leaves the
    // profile as it was. If B already has the parent A, making B the parent of A meets A on the
    // second step and throws. A loop in the chain would make the recursive getters run forever.
    for (const DbUserProfile* p = parent; p; p = p->parent_.get()) {
        if (p == this) QEL_THROW(IllegalArgumentException, "Profile would be its own parent.");
    }
    // With null the parent goes, but the key of the group stays.
    if (parent) parentGroup_ = parent->getKey();
    parent_ = parent;
}

// The record's key stays, and of the record's own properties only those of the voice are removed.
void DbUserProfile::reset() {
    speakerName_ = variantName_ = parentGroup_ = String();
    isGroup_ = false;
    parent_ = nullptr;
    resetAcousticAdaptationData();
    resetWordActivation();
    resetDictionaryData();
    resetEngineProperties();
}

// The sets and lists are copied, but the parent is shared: both profiles point to the same object.
Ref<Properties> DbUserProfile::copy() const {
    const Ref<DbUserProfile> profile(new DbUserProfile(getKey(), isGroup_));
    profile->parentGroup_ = parentGroup_;
    profile->speakerName_ = speakerName_;
    profile->variantName_ = variantName_;
    if (featureProperties_) profile->featureProperties_ = featureProperties_->copy();
    if (engineProperties_) profile->engineProperties_ = engineProperties_->copy();
    wordActivations_.forEach([&](unsigned short i) {
        profile->wordActivations_.put(wordActivations_.keyAt(i),
                                      wordActivations_.valueAt(i)->copy());
    });
    profile->newWords_ = newWords_->copy();
    copyOwnTo(profile.get());
    profile->parent_ = parent_;
    return profile;
}

// Settings and front-end data of the other profile replace the own ones as a whole, while word
// lists with the same name and the added words are merged. Key, kind and parent stay, and what the
// other profile inherits is not taken over.
void DbUserProfile::joinData(const DbUserProfile* other) {
    variantName_ = other->variantName_;
    speakerName_ = other->speakerName_;
    if (other->featureProperties_) featureProperties_ = other->featureProperties_->copy();
    if (other->engineProperties_) engineProperties_ = other->engineProperties_->copy();
    other->wordActivations_.forEach([&](unsigned short i) {
        const String& name = other->wordActivations_.keyAt(i);
        const Ref<WordActivation>& activation = other->wordActivations_.valueAt(i);
        const unsigned short own = wordActivations_.getIndex(name);
        if (own != wordActivations_.none) {
            wordActivations_.valueAt(own)->merge(activation.get());
        } else {
            wordActivations_.put(name, activation->copy());
        }
    });
    newWords_->merge(other->newWords_.get());
    other->copyOwnTo(this);
}

// --- Settings

Ref<Properties> DbUserProfile::getEngineProperties() const {
    // The parent's result is a fresh copy at every level, so merging into it below doesn't change
    // the parent's own settings.
    const Ref<Properties> inherited = parent_ ? parent_->getEngineProperties() : nullptr;
    if (!engineProperties_) return inherited;
    if (!inherited) return engineProperties_->copy();
    inherited->merge(engineProperties_.get());
    return inherited;
}

Ref<Properties> DbUserProfile::getFeatureProperties() const {
    // The first set found is used whole. Unlike the engine's settings, sets of several profiles
    // are not mixed.
    if (featureProperties_) return featureProperties_->copy();
    return parent_ ? parent_->getFeatureProperties() : nullptr;
}

Ref<Property> DbUserProfile::getProperty(const String& name) const {
    const Ref<Property> inherited = parent_ ? parent_->getProperty(name) : nullptr;
    const Ref<Property> own = DbRecord::getProperty(name);
    // An own property that isn't mergeable hides the parent's.
    if (!own) return inherited;
    // Combine even without a parent, since the speaker's model may have been put into the group's
    // before.
    if (auto* mergeable = dynamicCast<MergeableProperty>(own)) mergeable->combine(inherited.get());
    return own;
}

Array<String> DbUserProfile::getKeys() const {
    Array<String> keys = DbRecord::getKeys();
    if (parent_) {
        for (const String& key : parent_->getKeys()) pushBackUnique(keys, key);
    }
    return keys;
}

// Front-end data doesn't count here, although `resetAcousticAdaptationData` removes it too. After
// that call the result can still be true because of a parent.
bool DbUserProfile::hasAcousticAdaptationData() const {
    return hasOwnVoice() || (parent_ && parent_->hasAcousticAdaptationData());
}

void DbUserProfile::resetAcousticAdaptationData() {
    featureProperties_ = nullptr;
    forgetVoice();
}

bool DbUserProfile::isOfVoice(const String& name) {
    return name == kAdaptedModels || std::any_of(std::begin(kVoiceData), std::end(kVoiceData),
                                                 [&](const char* key) { return name == key; });
}

bool DbUserProfile::hasOwnVoice() const {
    return std::any_of(std::begin(kVoiceData), std::end(kVoiceData),
                       [this](const char* key) { return hasOwnProperty(key); });
}

void DbUserProfile::forgetVoice() {
    for (const char* key : kVoiceData) remove(key);
    remove(kAdaptedModels);
}

// --- Words

Ref<WordActivation> DbUserProfile::getWordActivation(String context) const {
    // Each level falls back to its list for all contexts by itself. If the parent has a list for
    // "mail" and this profile has only the one for all contexts, the result for "mail" is the
    // parent's "mail" list merged with this profile's general one.
    const Ref<WordActivation> inherited = parent_ ? parent_->getWordActivation(context) : nullptr;
    unsigned short i = wordActivations_.none;
    if (!context.isNull()) i = wordActivations_.getIndex(context);
    if (i == wordActivations_.none) i = wordActivations_.getIndex(kAllContexts);
    const Ref<WordActivation> own =
        i == wordActivations_.none ? Ref(new WordActivation) : wordActivations_.valueAt(i);
    // Hand out a copy, so that callers can change the result without touching the stored list.
    // What the parent returned is already a copy.
    if (!inherited) return own->copy();
    inherited->merge(own.get());
    return inherited;
}

void DbUserProfile::setWordActivation(String context, WordActivation* activation) {
    const String name = context.isNull() ? String(kAllContexts) : context;
    // An empty list is kept for a named context, because without an entry `getWordActivation`
    // would fall back to the list for all contexts. For that list itself, an empty entry and none
    // mean the same, so it is removed.
    if (!activation || (activation->empty() && name == kAllContexts)) {
        wordActivations_.remove(name);
        return;
    }
    // Copy first, since the subtraction would otherwise change the caller's object. Only the
    // difference from the parent is stored; `getWordActivation` merges the parent's part in again.
    // So the parent should be attached before this call.
    const Ref<WordActivation> own = activation->copy();
    if (parent_) own->subtract(parent_->getWordActivation(context).get());
    wordActivations_.put(name, own);
}

Array<String> DbUserProfile::listWordActivationContextNames() const {
    Array<String> names;
    if (parent_) names = parent_->listWordActivationContextNames();
    wordActivations_.forEach([&](unsigned short i) {
        const String& key = wordActivations_.keyAt(i);
        // The internal key is turned back into null, the name under which callers get and set this
        // list.
        pushBackUnique(names, key == kAllContexts ? String() : key);
    });
    return names;
}

bool DbUserProfile::removeNewWord(const WordInfo* word) {
    if (!word) return false;
    // The size before and after shows whether the word was there. A word that only a parent has
    // stays, and the result is false.
    const unsigned int before = newWords_->getSize();
    newWords_->removeWord(word);
    return newWords_->getSize() < before;
}

Array<Ref<WordInfo>> DbUserProfile::getNewWords() const {
    if (!parent_) return newWords_->getAddedWords();
    Array<const WordInfoSet*> sets;
    // The sets are collected from this profile upwards and merged in the opposite order, so the
    // topmost parent comes first and this profile last. With a speaker and a group, the group is
    // index 1 and is merged first.
    for (const DbUserProfile* p = this; p; p = p->parent_.get()) sets.pushBack(p->newWords_.get());
    WordInfoSet all;
    for (int i = sets.size() - 1; i >= 0; --i) all.merge(sets[i]);
    return all.getAddedWords();
}

// --- Stored form

// version, flags, key, kind, names, own properties, front-end state, word lists up to a null name,
// parent, added words, settings
void DbUserProfile::write(ObjectOutputStream* out) const {
    // The order of the writes below must match `readAndConstruct` and `read`. Whoever changes it
    // needs a new version and a branch for the old one.
    unsigned short flags = 0;
    if (featureProperties_) flags |= kHasFeatureProperties;
    if (engineProperties_) flags |= kHasEngineProperties;
    out->write(kVersion);
    out->write(flags);
    out->write(getKey());
    out->write(isGroup_);
    out->write(parentGroup_);
    out->write(speakerName_);
    out->write(variantName_);
    save(out);
    if (featureProperties_) out->writeReference(featureProperties_);
    wordActivations_.forEach([&](unsigned short i) {
        out->write(wordActivations_.keyAt(i));
        out->writeReference(wordActivations_.valueAt(i));
    });
    // The number of lists isn't stored, so this null name tells `readActivations` where to stop.
    out->write(String());
    // No flag tells whether there is a parent, so the reference is written even when it is null.
    // The whole parent goes along unless it was taken off with `detachParent`.
    out->writeReference(parent_);
    const Array<Ref<WordInfo>> words = newWords_->getAddedWords();
    out->write(words.size());
    for (const Ref<WordInfo>& word : words) out->writeReference(word);
    if (engineProperties_) out->writeReference(engineProperties_);
}

Ref<DbUserProfile> DbUserProfile::readAndConstruct(ObjectInputStream* in) {
    const short version = in->readShort();
    const auto flags = static_cast<unsigned short>(in->readShort());
    const String key = in->readString();
    *Log::getInfo() << "READING PROFILE " << key << "\n";
    const bool isGroup = in->readBoolean();
    const Ref<DbUserProfile> profile(new DbUserProfile(key, isGroup));
    profile->parentGroup_ = in->readString();
    profile->speakerName_ = in->readString();
    profile->variantName_ = in->readString();
    // The fields up to here are read in the same way for all versions. A newer version is refused
    // before the part whose layout depends on it.
    if (version > kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    profile->read(in, version, flags);
    return profile;
}

void DbUserProfile::read(ObjectInputStream* in, int version, unsigned short flags) {
    if (version >= 5) {
        Properties::read(in);
        if (flags & kHasFeatureProperties) QEL::read(in, featureProperties_);
        // Version 5 has a single word list without a name, for all contexts. Versions 6 and 7 have
        // named lists, and only 7 has a parent.
        if (version == 5) {
            Ref<WordActivation> activation;
            QEL::read(in, activation);
            // No parent has been read at this point, so nothing is subtracted from the list.
            setWordActivation(String(), activation.get());
        } else {
            readActivations(in);
        }
        if (version == 7) QEL::read(in, parent_);
    } else {
        readOldForm(in, version, flags);
    }
    for (int n = in->readCount(); n > 0; --n) {
        Ref<WordInfo> word;
        QEL::read(in, word);
        // Null references are skipped, though they count in the stored number.
        if (word) newWords_->addWord(word.get());
    }
    if (flags & kHasEngineProperties) QEL::read(in, engineProperties_);
}

void DbUserProfile::readActivations(ObjectInputStream* in) {
    for (String name = in->readString(); !name.isNull(); name = in->readString()) {
        Ref<WordActivation> activation;
        readNonNull(in, activation);
        // Put in directly and not with `setWordActivation`: the stored lists are already
        // differences from the parent, which must not be subtracted twice.
        wordActivations_.put(name, activation);
    }
}

// Reads versions before 5 up to the word list; `read` goes on with the added words. Version 3
// brought the speaker's language model, version 2 the transforms, and version 4 keeps front-end
// values among the record's properties instead of in fixed fields. Values that are read and
// dropped must still be read, or all that follows would be taken from the wrong place.
void DbUserProfile::readOldForm(ObjectInputStream* in, int version, unsigned short flags) {
    *Log::getInfo() << "Info: DbUserProfile reading from outdated file format version " << version;
    if (version >= 3) {
        if (in->readBoolean()) {
            const Ref<Vocab> words(new VocabBase(true));
            Ref<LanguageModel> lm;
            readNonNull<LanguageModel, Vocab*, const Array<Ref<LanguageModel>>&>(in, lm,
                                                                                 words.get(), {});
            const Ref<PropertyLm> property(new PropertyLm("lmSpeakerData"));
            property->interpolationWeight = in->readFloat();
            property->setLm(lm.get());
            setProperty(property.get());
        } else {
            in->readInt();
        }
    }
    if (flags & kHasFeatureProperties) {
        featureProperties_ = new Properties;
        if (version == 4) {
            Properties::read(in);
            // The front-end values are moved from the record to their own set. `getKeys` returns
            // an array of its own, so removing properties doesn't disturb the loop, and without a
            // parent it has only own keys.
            for (const String& key : getKeys()) {
                const bool isFeature =
                    key == "warp" || key == "ivar" || key == "mean" || key == "meanFrameN";
                if (isFeature) {
                    featureProperties_->setProperty(DbRecord::getProperty(key).get());
                    remove(key);
                } else if (key != "lmSpeakerData") {
                    *Log::getInfo() << "Unknown property: " << key << "\n";
                }
            }
            in->readInt();
            in->readInt();
        } else {
            const auto warp = static_cast<float>(in->readDouble());
            featureProperties_->setProperty("warp", warp);
            // The stream has the two vectors in this order, each as a count followed by its
            // values.
            for (const char* name : {"mean", "ivar"}) {
                Array<float> values;
                readElements(in, values, in->readCount());
                Vector<float> vector(static_cast<unsigned>(values.size()));
                std::copy(values.begin(), values.end(), vector.begin());
                featureProperties_->setProperty(
                    Ref<Property>(new PropertyVectorFloat(name, vector)).get());
            }
            in->readInt();
            featureProperties_->setProperty("meanFrameN", in->readInt());
            in->readInt();
        }
        if (version >= 2) {
            const Ref<PropertyMllrData> transforms(new PropertyMllrData(kMllrData));
            transforms->acousticName = in->readString();
            transforms->setMllrMatrices(PropertyMllrData::readTransforms(in));
            // From version 3 on, a flag, an optional selector and one byte follow the transforms.
            if (version >= 3) {
                Ref<GaussSelector> selector;
                if (in->readBoolean()) QEL::read(in, selector);
                transforms->setGaussSelector(selector.get());
                in->readByte();
            }
            // An empty property must not be set, since `hasOwnVoice` goes by the presence of the
            // key and would report voice data.
            if (transforms->hasTransform()) setProperty(transforms.get());
        }
    }
    // Two counted lists of words go into one activation for all contexts. If both are empty,
    // `setWordActivation` stores nothing.
    const Ref<WordActivation> activation(new WordActivation);
    for (int n = in->readCount(); n > 0; --n) activation->addWord(in->readString(), "", 0);
    for (int n = in->readCount(); n > 0; --n) activation->words.put(in->readString(), String());
    setWordActivation(String(), activation.get());
}

bool DbUserProfile::isGroupProfile(ObjectInputStream* in) {
    // Reads the head of the stored object by hand, without building the profile. After the marker
    // and a string come version, flags and key, as `write` puts them, then the kind. The stream
    // has moved on afterwards, so loading the profile needs one that starts at the beginning
    // again.
    if (in->readByte() != 'O') {
        QEL_THROW(Exception, "DbUserProfile::isGroupProfile: corrupt speaker file");
    }
    in->readString();
    in->readShort();
    in->readShort();
    in->readString();
    return in->readBoolean();
}

String DbUserProfile::toString() const {
    StringBuffer text("<DbUserProfile");
    appendAttribute(text, "key", getKey());
    appendAttribute(text, "isGroup", isGroup_ ? "T" : "F");
    appendAttribute(text, "parentGroup", parentGroup_);
    appendAttribute(text, "speakerName", speakerName_);
    appendAttribute(text, "variantName", variantName_);
    text->append(">\n");
    // Front-end data, settings and word lists are shown as the getters return them, with what is
    // inherited. The added words further down are only the profile's own.
    for (const Ref<Properties>& set : {getFeatureProperties(), getEngineProperties()}) {
        if (!set) continue;
        text->append(set->toString(false));
        text->append("\n");
    }
    for (const String& name : listWordActivationContextNames()) {
        text->append_("<ContextWordActivation name=\"%s\"> ",
                      name.isNull() ? kAllContexts : name.utf8());
        text->append(getWordActivation(name)->toString());
        text->append("</ContextWordActivation>\n");
    }
    if (!newWords_->empty()) {
        text->append("<NewWords>\n");
        for (const Ref<WordInfo>& word : newWords_->getAddedWords()) {
            text->append(word->toString());
            text->append("\n");
        }
        text->append("</NewWords>\n");
    }
    text->append(DbRecord::toString(true));
    text->append("\n</DbUserProfile>");
    return text;
}

}  // namespace QEL
