#include "recognition/UserProfile.h"

#include "base/Exception.h"
#include "recognition/AdaptationProperties.h"

namespace QEL {

Ref<UserProfile> UserProfile::loadObject(ObjectInputStream* in, IResourceManager*) {
    Ref<DbUserProfile> profile;
    read(in, profile);
    return profile ? new UserProfile(profile.get()) : nullptr;
}

Ref<IUserProfile> UserProfileFactory::loadObject(ObjectInputStream* in) {
    return UserProfile::loadObject(in, nullptr);
}

void UserProfileFactory::mergeAdaptationData(IUserProfile* target, const IUserProfile* source) {
    const auto* to = checkedCast<UserProfile>(target);
    const auto* from = checkedCast<UserProfile>(const_cast<IUserProfile*>(source));
    if (!to || !from) return;
    DbUserProfile& record = *to->getDbUserProfile();
    const char* key = kAdaptationStatistics;
    const Ref<Property> gathered = from->getDbUserProfile()->getProperty(key);
    const auto* data = dynamicCast<PropertyAdaptationData>(gathered);
    if (!data) return;
    const Ref<Property> models = from->getDbUserProfile()->getProperty(kAdaptedModels);
    const Ref<Property> ownModels = record.getProperty(kAdaptedModels);
    if (models && ownModels && !models->equal(ownModels.get())) {
        QEL_THROW(IllegalArgumentException, "the profiles were learnt by different recognizers");
    }
    Ref<Property> sum = record.getProperty(key);
    if (!dynamicCast<PropertyAdaptationData>(sum)) {
        if (models) record.setProperty(models->copy().get());
        record.setProperty(data->copy().get());
        return;
    }
    // What is inherited belongs to others too.
    if (!record.hasOwnProperty(key)) {
        sum = sum->copy();
        if (ownModels) record.setProperty(ownModels->copy().get());
    }
    dynamicCast<PropertyAdaptationData>(sum)->addAccu(data->getAccu().get());
    record.setProperty(sum.get());
}

void write(ObjectOutputStream* out, const IUserProfile* profile) { profile->saveObject(out); }

// --- Settings

Ref<Properties> UserProfile::getChangedSet() {
    if (!profile_->getOwnEngineProperties()) {
        profile_->setEngineProperties(Ref(new Properties).get());
    }
    return profile_->getOwnEngineProperties();
}

void UserProfile::unset(const String& name) {
    if (profile_->getOwnEngineProperties()) profile_->getOwnEngineProperties()->remove(name);
}

// --- Names and words

String UserProfile::getProfileName() const {
    return profile_->getKey() == "__tmp" ? String() : profile_->getKey();
}

Ref<IUserProfile> UserProfile::getParentProfile() const {
    return profile_->getParent() ? new UserProfile(profile_->getParent().get()) : nullptr;
}

void UserProfile::setParentProfile(IUserProfile* parent) {
    auto* other = checkedCast<UserProfile>(parent);
    profile_->setParentProfile(other ? other->profile_.get() : nullptr);
}

void UserProfile::addWord(const IWord* word) {
    profile_->newWord(checkedCast<WordInfo>(const_cast<IWord*>(word)));
}

bool UserProfile::removeWord(const IWord* word) {
    return profile_->removeNewWord(checkedCast<WordInfo>(const_cast<IWord*>(word)));
}

Array<Ref<IWord>> UserProfile::getAddedWords() const {
    Array<Ref<IWord>> words;
    for (const Ref<WordInfo>& word : profile_->getNewWords()) words.pushBack(word);
    return words;
}

bool UserProfile::hasPropertyInternal(const String& name) const {
    if (name == "engineProperties") return static_cast<bool>(profile_->getOwnEngineProperties());
    if (name == "featureProperties") return static_cast<bool>(profile_->getOwnFeatureProperties());
    return profile_->hasOwnProperty(name);
}

void UserProfile::unsetInternal(const String& name) {
    if (name == "engineProperties") {
        profile_->resetEngineProperties();
    } else if (name == "featureProperties") {
        profile_->setFeatureProperties(nullptr);
    } else {
        profile_->remove(name);
    }
}

}  // namespace QEL
