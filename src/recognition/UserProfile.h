#pragma once

#include "recognition/DbUserProfile.h"
#include "recognition/IResourceManager.h"
#include "recognition/IUserProfile.h"

namespace QEL {

/// A profile as callers see it: its settings by name. Several may share one record.
class UserProfile : public IUserProfile {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/UserProfile", IUserProfile)

public:
    explicit UserProfile(DbUserProfile* profile) : profile_(profile) {}
    static Ref<UserProfile> loadObject(ObjectInputStream* in, IResourceManager* resources);
    const Ref<DbUserProfile>& getDbUserProfile() const { return profile_; }

    void set(const String& name, const String& value) override;
    void set(const String& name, float value) override;
    void set(const String& name, int value) override;
    void unset(const String& name) override;
    Array<String> listStringProperties() const override;
    Array<String> listFloatProperties() const override;
    Array<String> listIntProperties() const override;
    bool hasProperty(const String& name) const override;
    bool hasString(const String& name) const override;
    String getString(const String& name) const override;
    bool hasFloat(const String& name) const override;
    float getFloat(const String& name) const override;
    bool hasInt(const String& name) const override;
    int getInt(const String& name) const override;

    String getProfileName() const override;
    void setProfileName(const String& name) override { profile_->setKey(name); }
    String getDomainName() const override { return profile_->getParentGroup(); }
    bool isDomainProfile() const override { return profile_->isGroup(); }
    Ref<IUserProfile> getParentProfile() const override;
    void setParentProfile(IUserProfile* parent) override;
    void addWord(const IWord* word) override;
    bool removeWord(const IWord* word) override;
    Array<Ref<IWord>> getAddedWords() const override;
    bool hasAcousticAdaptationData() override { return profile_->hasAcousticAdaptationData(); }
    void resetAcousticAdaptationData() override { profile_->resetAcousticAdaptationData(); }
    void saveObject(ObjectOutputStream* out) const override { out->writeReference(profile_); }
    bool hasPropertyInternal(const String& name) const override;
    void unsetInternal(const String& name) override;
    Array<String> listWordActivationContextNames() const override {
        return profile_->listWordActivationContextNames();
    }
    void setWordActivation(String context, WordActivation* activation) override {
        profile_->setWordActivation(context, activation);
    }
    Ref<WordActivation> getWordActivation(String context) const override {
        return profile_->getWordActivation(context);
    }

private:
    Properties& ownSettings();
    Ref<Properties> settings() const;

    Ref<DbUserProfile> profile_;
};

class UserProfileFactory {
public:
    static Ref<IUserProfile> loadObject(ObjectInputStream* in);
    /// Adds what was gathered of one speaker's voice to another profile of that speaker.
    static void mergeAdaptationData(IUserProfile* target, const IUserProfile* source);
};

void write(ObjectOutputStream* out, const IUserProfile* profile);

}  // namespace QEL
