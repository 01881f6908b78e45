#pragma once

#include "recognition/WordActivation.h"
#include "util/DbRecord.h"
#include "word/WordInfoSet.h"

namespace QEL {

/// What the engine knows about a speaker, or about a group of speakers. A speaker's profile has
/// that of the group as its parent. Getters also look into the parents; setters only change this
/// profile.
class DbUserProfile : public DbRecord {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/DbUserProfile", DbRecord)

public:
    DbUserProfile(const String& key, bool isGroup)
        : DbRecord(key), isGroup_(isGroup), newWords_(new WordInfoSet) {}
    static Ref<DbUserProfile> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<DbUserProfile>(); }
    void write(ObjectOutputStream* out) const override;
    /// Reads only the beginning of a record's file.
    static bool isGroupProfile(ObjectInputStream* in);
    static bool isSpeakerProfile(ObjectInputStream* in) { return !isGroupProfile(in); }

    using DbRecord::setKey;
    bool isGroup() const { return isGroup_; }
    void setGroup(bool value) { isGroup_ = value; }
    const String& getParentGroup() const { return parentGroup_; }
    void setParentGroup(const String& key) { parentGroup_ = key; }
    const Ref<DbUserProfile>& getParent() const { return parent_; }
    /// Throws when `parent` inherits from this profile.
    void setParentProfile(DbUserProfile* parent);
    /// Takes the parent off, but keeps its key. Put it back with `attachParent`.
    Ref<DbUserProfile> detachParent() { return std::exchange(parent_, nullptr); }
    void attachParent(const Ref<DbUserProfile>& parent) { parent_ = parent; }
    void reset();
    Ref<Properties> copy() const override;
    /// Adds the data of the other profile. Where both have a value, that of `other` wins.
    void joinData(const DbUserProfile* other);

    /// The settings of this profile and its parents, or null.
    Ref<Properties> getEngineProperties() const;
    void setEngineProperties(Properties* properties) { engineProperties_ = properties; }
    void resetEngineProperties() { engineProperties_ = nullptr; }
    const Ref<Properties>& getOwnEngineProperties() const { return engineProperties_; }
    /// The front end's data from the nearest profile that has any, as a copy, or null.
    Ref<Properties> getFeatureProperties() const;
    void setFeatureProperties(Properties* properties) { featureProperties_ = properties; }
    const Ref<Properties>& getOwnFeatureProperties() const { return featureProperties_; }

    Ref<Property> getProperty(const String& name) const override;
    Array<String> getKeys() const override;
    bool hasOwnProperty(const String& name) const {
        return static_cast<bool>(DbRecord::getProperty(name));
    }
    bool hasAcousticAdaptationData() const;
    void resetAcousticAdaptationData();

    // Whether the property belongs to what recognizers have learnt of the voice. These are the
    // learnt data and the number of the models that they were learnt with; neither is of use
    // without the other.
    static bool isOfVoice(const String& name);
    /// Whether this profile itself has data about the voice, not only its parents.
    bool hasOwnVoice() const;
    void forgetVoice();

    // The word list of a context. The name null stands for all contexts that have no list of their
    // own.
    Ref<WordActivation> getWordActivation(String context) const;
    void setWordActivation(String context, WordActivation* activation);
    Array<String> listWordActivationContextNames() const;
    void resetWordActivation() { wordActivations_.removeAllElements(); }

    void newWord(const WordInfo* word) { newWords_->addWord(word); }
    /// Returns whether the word was there.
    bool removeNewWord(const WordInfo* word);
    Array<Ref<WordInfo>> getNewWords() const;
    void resetDictionaryData() { newWords_->removeAllElements(); }

    using DbRecord::toString;
    String toString() const override;

private:
    static constexpr short kVersion = 7;

    void read(ObjectInputStream* in, int version, unsigned short flags);
    void readOldForm(ObjectInputStream* in, int version, unsigned short flags);
    void readActivations(ObjectInputStream* in);

    bool isGroup_;
    String parentGroup_;
    String speakerName_;
    String variantName_;
    Ref<Properties> featureProperties_;
    Ref<Properties> engineProperties_;
    IndexMap<unsigned short, String, Ref<WordActivation>> wordActivations_;
    Ref<WordInfoSet> newWords_;
    Ref<DbUserProfile> parent_;
};

}  // namespace QEL
