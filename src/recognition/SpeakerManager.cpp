/*
 * Finds, builds, saves and deletes user profiles in a Db, and links speaker profiles to the chain
 * of groups they inherit from. Records come from getRecord, which corrects the key and fills in a
 * missing parent; loadParents then follows the parent names up to the default speaker, the one
 * profile that may go without a parent. Names are compared by the file they lead to, so that two
 * spellings of one profile are treated alike. The default speaker has to be in the store, or the
 * constructor throws.
 */
#include "recognition/SpeakerManager.h"

#include "base/Exception.h"
#include "base/FileSystem.h"
#include "base/ResourceLocator.h"
#include "recognition/RecognizerSync.h"

namespace QEL {

namespace {

constexpr const char* kRootProfile = "__root";

}  // namespace

SpeakerManager::SpeakerManager(Db* store, const String& defaultSpeaker)
    : store_(store), defaultSpeaker_(defaultSpeaker), rootProfile_(getRecord(defaultSpeaker)) {
    if (!rootProfile_) {
        QEL_THROW(NoSuchElementException,
                  "Key '" + defaultSpeaker + "'not found in database:" + store->toString());
    }
}

Ref<SpeakerManager> SpeakerManager::construct(String path) {
    if (path.isNull()) return nullptr;
    // The temporary Ref owns the Db until the constructor has taken its own Ref in store_.
    return new SpeakerManager(Ref(new Db(path)).get(), kRootProfile);
}

Ref<SpeakerManager> SpeakerManager::construct(IRecognizer* recognizer) {
    if (!recognizer) return nullptr;
    RecognizerSync& r = RecognizerSync::from(recognizer);
    const Ref<IObjectDescriptor> descriptor = r.getObjectDescriptor();
    // A recognizer without this entry gets no manager, which is reported as null and not as an
    // error.
    if (!descriptor->hasString("profileDbName")) return nullptr;
    const String path = ResourceLocator::resolvePath(r.getProfileDbName(), true);
    if (path.isNull()) return nullptr;
    const bool hasDefault = descriptor->hasString("defaultSpeaker");
    return new SpeakerManager(Ref(new Db(path)).get(),
                              hasDefault ? r.getDefaultSpeaker() : String(kRootProfile));
}

String SpeakerManager::fileOf(const String& name) const {
    return FileSystem::normalizePath(store_->getFileName(name));
}

bool SpeakerManager::isDefaultSpeaker(const String& name) const {
    return !name.isNull() && fileOf(name) == fileOf(defaultSpeaker_);
}

// --- Lists

Array<String> SpeakerManager::listProfiles() const {
    Array<String> keys;
    store_->listKeysRec("", keys);
    return keys;
}

bool SpeakerManager::isKind(const String& name, bool isGroup) const {
    if (name.isNull()) return false;
    // A record that can't be read is neither a speaker nor a domain profile: the exception becomes
    // false for both kinds, so one such file doesn't stop listKind.
    try {
        return store_->hasRecord(name) &&
               DbUserProfile::isGroupProfile(store_->getStream(name).get()) == isGroup;
    } catch (const Exception&) {
        return false;
    }
}

Array<String> SpeakerManager::listKind(bool isGroup) const {
    Array<String> names;
    for (const String& name : listProfiles()) {
        if (isKind(name, isGroup)) names.pushBack(name);
    }
    return names;
}

// --- Records

Ref<DbUserProfile> SpeakerManager::getRecord(const String& name) const {
    const Ref<DbUserProfile> record = checkedCast<DbUserProfile>(store_->get(name).get());
    if (!record) return nullptr;
    // If the file was copied, it contains the key of the original.
    if (fileOf(record->getKey()) != fileOf(name)) record->setKey(name);
    // With this, only the default speaker can lack a parent, which gives loadParents its end.
    if (record->getParentGroup().isNull() && !isDefaultSpeaker(name)) {
        record->setParentGroup(defaultSpeaker_);
    }
    return record;
}

void SpeakerManager::loadParents(DbUserProfile* profile) const {
    Ref<DbUserProfile> child(profile);
    Array<String> files{fileOf(profile->getKey())};
    while (!child->getParentGroup().isNull()) {
        const String name = child->getParentGroup();
        const String file = fileOf(name);
        // Without this test, a circle of parents would be followed forever. If A has parent B and
        // B has parent A, files holds A and B when A comes up again, and this throws.
        if (std::find(files.begin(), files.end(), file) != files.end()) {
            QEL_THROW(IllegalArgumentException, "Profile '" + name + "' is its own parent.");
        }
        files.pushBack(file);
        const Ref<DbUserProfile> parent = getRecord(name);
        if (!parent) {
            QEL_THROW(NoSuchElementException,
                      "Key '" + name + "'not found in database:" + store_->toString());
        }
        child->setParentProfile(parent.get());
        child = parent;
    }
}

Ref<DbUserProfile> SpeakerManager::getDbUserProfile(const String& name) const {
    if (!name.isNull() && store_->hasRecord(name)) {
        if (const Ref<DbUserProfile> record = getRecord(name)) {
            // A domain profile is returned without its parents, while a speaker gets the whole
            // chain above the parent group it was stored with.
            if (!record->isGroup()) loadParents(record.get());
            return record;
        }
    }
    return getDbUserProfile(name, String());
}

Ref<DbUserProfile> SpeakerManager::getDbUserProfile(const String& name,
                                                    const String& domain) const {
    Ref<DbUserProfile> record;
    if (!name.isNull() && store_->hasRecord(name)) record = getRecord(name);
    if (record && record->isGroup()) {
        QEL_THROW(IllegalArgumentException, "Expected speaker profile, got domain profile.");
    }
    if (!record) record = new DbUserProfile(name.isNull() ? String("__tmp") : name, false);
    // Replaces the parent group that an existing record was stored with, also when domain is null:
    // a speaker kept under group G then inherits from the default speaker directly.
    record->setParentGroup(domain.isNull() ? defaultSpeaker_ : domain);
    loadParents(record.get());
    return record;
}

Ref<IUserProfile> SpeakerManager::getUserProfile(const String& name) {
    if (isDefaultSpeaker(name)) {
        QEL_THROW(IllegalArgumentException, "Refusing to hand you the root profile :)");
    }
    return new UserProfile(getDbUserProfile(name).get());
}

// A request for the stored default speaker fails here too: getDbUserProfile refuses it if it is a
// group, and otherwise loadParents throws when the chain comes back to its own file.
Ref<IUserProfile> SpeakerManager::getUserProfile(const String& name, const String& domain) {
    return new UserProfile(getDbUserProfile(name, domain).get());
}

bool SpeakerManager::deleteRecord(const String& name) {
    if (isDefaultSpeaker(name)) {
        QEL_THROW(IllegalArgumentException, "Cannot delete default speaker");
    }
    return store_->hasRecord(name) && store_->remove(name);
}

void SpeakerManager::saveUserProfile(const IUserProfile* profile) {
    if (!profile) return;
    const String name = profile->getProfileName();
    if (name.isNull()) {
        QEL_THROW(IllegalArgumentException, "Speaker name is null or '__tmp'.");
    }
    const Ref<DbUserProfile>& record =
        checkedCast<UserProfile>(const_cast<IUserProfile*>(profile))->getDbUserProfile();
    // Where the name already holds a domain profile, only another group may replace it.
    if (isDomainProfile(name)) {
        if (isDefaultSpeaker(name)) {
            QEL_THROW(IllegalArgumentException, "Cannot overwrite root profile.");
        }
        if (!record->isGroup()) {
            QEL_THROW(IllegalArgumentException,
                      "Cannot overwrite domain profile with speaker profile.");
        }
    }
    // Store the profile without its parents, since these have files of their own.
    struct Detached {
        explicit Detached(DbUserProfile& p) : profile(p), parent(p.detachParent()) {}
        // Runs when put returns and also when it throws, so the caller's profile has its parent
        // again either way.
        ~Detached() { profile.attachParent(parent); }
        DbUserProfile& profile;
        Ref<DbUserProfile> parent;
    } detached(*record);
    store_->put(record.get());
}

}  // namespace QEL
