#pragma once

#include "recognition/WordActivation.h"
#include "util/DbRecord.h"
#include "word/WordInfoSet.h"

namespace QEL {

/// What the engine knows about a speaker, or about the group of speakers above. Reading looks
/// through the chain of parents; writing changes this profile only.
class DbUserProfile : public DbRecord {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/DbUserProfile", DbRecord)

public:
    DbUserProfile(const String& key, bool isGroup)
        : DbRecord(key), isGroup_(isGroup), newWords_(new WordInfoSet) {}
    static Ref<DbUserProfile> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<DbUserProfile>(); }
    void write(ObjectOutputStream* out) const override;
    /// Reads only the head of a record's file.
    static bool isGroupProfile(ObjectInputStream* in);
    static bool isSpeakerProfile(ObjectInputStream* in) { return !isGroupProfile(in); }

    using DbRecord::setKey;
    bool isGroup() const { return isGroup_; }
    void setGroup(bool value) { isGroup_ = value; }
    const String& getParentGroup() const { return parentGroup_; }
    void setParentGroup(const String& key) { parentGroup_ = key; }
    const Ref<DbUserProfile>& getParent() const { return parent_; }
    /// Refuses a profile that inherits from this one.
    void setParentProfile(DbUserProfile* parent);
    /// Takes the parent off without forgetting its key, for the time that the result lives.
    Ref<DbUserProfile> detachParent() { return std::exchange(parent_, nullptr); }
    void attachParent(const Ref<DbUserProfile>& parent) { parent_ = parent; }
    void reset();
    Ref<Properties> copy() const override;
    /// Adds the other profile's data, which win over its own.
    void joinData(const DbUserProfile* other);

    /// The settings of the whole chain, or null.
    Ref<Properties> getEngineProperties() const;
    void setEngineProperties(Properties* properties) { engineProperties_ = properties; }
    void resetEngineProperties() { engineProperties_ = nullptr; }
    const Ref<Properties>& getOwnEngineProperties() const { return engineProperties_; }
    /// A copy of the nearest set, or null.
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

    // What recognizers have learnt of the voice: data, and the number of the models that they were
    // learnt with. One is of no use without the other.
    static bool isOfVoice(const String& name);
    /// Without the parents' data.
    bool hasOwnVoice() const;
    void forgetVoice();

    // Word lists by context; a null name stands for all contexts without one of their own.
    Ref<WordActivation> getWordActivation(String context) const;
    void setWordActivation(String context, WordActivation* activation);
    Array<String> listWordActivationContextNames() const;
    void resetWordActivation() { wordActivations_.removeAllElements(); }

    void newWord(const WordInfo* word) { newWords_->addWord(word); }
    /// Whether there was one.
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
