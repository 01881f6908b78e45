#include "recognition/UserProfile.h"

#include "base/Exception.h"
#include "recognition/AdaptationProperties.h"

namespace QEL {

namespace {

/// The number of the models with which the record's own data were learnt. Null for old records,
/// which have none.
Ref<Property> modelsOf(const DbUserProfile& record) {
    return record.hasOwnProperty(kAdaptedModels) ? record.getProperty(kAdaptedModels) : nullptr;
}

bool hasSameModels(const DbUserProfile& a, const DbUserProfile& b) {
    const Ref<Property> models = modelsOf(a);
    const Ref<Property> others = modelsOf(b);
    return models && others ? models->equal(others.get()) : !models && !others;
}

/// Finds the record itself or the nearest parent that has statistics, or returns null.
const DbUserProfile* findStatistics(const DbUserProfile* record) {
    while (record && !record->hasOwnProperty(kAdaptationStatistics)) {
        record = record->getParent().get();
    }
    if (!record) return nullptr;
    const Ref<Property> data = record->getProperty(kAdaptationStatistics);
    return dynamicCast<PropertyAdaptationData>(data) ? record : nullptr;
}

}  // namespace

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
    const DbUserProfile* const teacher = findStatistics(from->getDbUserProfile().get());
    if (!teacher) return;
    const bool hasVoice = modelsOf(record) || record.hasOwnVoice();
    if (hasVoice && !hasSameModels(record, *teacher)) {
        QEL_THROW(IllegalArgumentException, "the profiles were learnt by different recognizers");
    }
    const Ref<Property> data = teacher->getProperty(kAdaptationStatistics);
    Ref<Property> sum = data->copy();
    const DbUserProfile* const former = findStatistics(&record);
    if (former && hasSameModels(*former, *teacher)) {
        // Copy inherited statistics before changing them, since they belong to others too.
        const Ref<Property> known = former->getProperty(kAdaptationStatistics);
        sum = former == &record ? known : known->copy();
        dynamicCast<PropertyAdaptationData>(sum)->addAccu(
            dynamicCast<PropertyAdaptationData>(data)->getAccu().get());
    }
    if (const Ref<Property> models = modelsOf(*teacher)) record.setProperty(models->copy().get());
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
