/*
 * Declares the store of user profiles behind ISpeakerManager, and a factory that hands it out
 * under that interface. Listing and testing go through listKind and isKind, with a flag that
 * selects domain profiles, and removal goes through deleteRecord. The methods that return a
 * DbUserProfile give access to the records themselves, while getUserProfile wraps them in a
 * UserProfile.
 */
#pragma once

#include "recognition/UserProfile.h"
#include "util/Db.h"

namespace QEL {

class IRecognizer;

/// Profiles in a directory, one file each. All inherit from the default speaker's profile, which
/// can't be changed.
class SpeakerManager : public ISpeakerManager {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/SpeakerManager", ISpeakerManager)

public:
    SpeakerManager(Db* store, const String& defaultSpeaker);
    /// Returns null when there is no path.
    static Ref<SpeakerManager> construct(String path);
    // Returns null when there is no recognizer, when its descriptor has no profileDbName, or when
    // that path can't be resolved.
    static Ref<SpeakerManager> construct(IRecognizer* recognizer);

    Array<String> listProfiles() const override;
    Array<String> listSpeakerProfiles() const override { return listKind(false); }
    Array<String> listDomainProfiles() const override { return listKind(true); }
    bool isSpeakerProfile(const String& name) const override { return isKind(name, false); }
    bool isDomainProfile(const String& name) const override { return isKind(name, true); }
    Ref<IUserProfile> getUserProfile(const String& name) override;
    Ref<IUserProfile> getUserProfile(const String& name, const String& domain) override;
    bool removeUserProfile(const String& name) override { return deleteRecord(name); }
    void saveUserProfile(const IUserProfile* profile) override;

    Ref<DbUserProfile> getDbUserProfile(const String& name) const;
    Ref<DbUserProfile> getDbUserProfile(const String& name, const String& domain) const;
    Ref<DbUserProfile> getRecord(const String& name) const;
    void loadParents(DbUserProfile* profile) const;
    // Stores the record as it is, with none of saveUserProfile's checks and without detaching its
    // parent first.
    void writeRecord(DbUserProfile* record) { store_->put(record); }
    bool deleteRecord(const String& name);

private:
    /// The file for a profile. Different names may lead to the same file.
    String fileOf(const String& name) const;
    bool isDefaultSpeaker(const String& name) const;
    bool isKind(const String& name, bool isGroup) const;
    Array<String> listKind(bool isGroup) const;

    // The order counts: rootProfile_ is initialized through getRecord, which reads store_ and
    // defaultSpeaker_, so both have to be declared before it.
    Ref<Db> store_;
    String defaultSpeaker_;
    Ref<DbUserProfile> rootProfile_;
};

class SpeakerManagerFactory {
public:
    static Ref<ISpeakerManager> construct(String directory) {
        return SpeakerManager::construct(directory);
    }
    static Ref<ISpeakerManager> construct(IRecognizer* recognizer) {
        return SpeakerManager::construct(recognizer);
    }
};

}  // namespace QEL
