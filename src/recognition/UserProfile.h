#pragma once

#include "recognition/DbUserProfile.h"
#include "recognition/IResourceManager.h"
#include "recognition/IUserProfile.h"
#include "recognition/PropertyHolder.h"

namespace QEL {

/// A profile as callers see it, with settings by name. Several of these objects may share one
/// record.
class UserProfile : public PropertyHolder<IUserProfile> {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/UserProfile", IUserProfile)

public:
    explicit UserProfile(DbUserProfile* profile) : profile_(profile) {}
    static Ref<UserProfile> loadObject(ObjectInputStream* in, IResourceManager* resources);
    const Ref<DbUserProfile>& getDbUserProfile() const { return profile_; }

    void unset(const String& name) override;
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

protected:
    /// The settings of the profile and its parents.
    Ref<Properties> getReadSet() const override { return profile_->getEngineProperties(); }
    Ref<Properties> getChangedSet() override;

private:
    Ref<DbUserProfile> profile_;
};

class UserProfileFactory {
public:
    static Ref<IUserProfile> loadObject(ObjectInputStream* in);
    /// Adds the statistics of a voice to another profile of the same speaker.
    static void mergeAdaptationData(IUserProfile* target, const IUserProfile* source);
};

void write(ObjectOutputStream* out, const IUserProfile* profile);

}  // namespace QEL
