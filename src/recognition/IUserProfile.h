/*
 * Declares two abstract interfaces: a set of named properties that belongs to one speaker or
 * domain and links to a parent, and the store that lists, fetches, saves and removes such sets by
 * name. Both are purely virtual, so a caller gets a profile from the store, works on it through
 * the profile interface and hands it back to be saved.
 */
#pragma once

#include "recognition/IProperties.h"
#include "word/WordInfo.h"

namespace QEL {

// A forward declaration is enough, because the class appears here only as a pointer or inside a
// Ref in declarations.
class WordActivation;

/// What a recognizer knows about a speaker or a domain. A profile inherits from its parent.
class IUserProfile : public IProperties {
    QEL_OBJECT("com/trevix/recognition/IUserProfile", IProperties)

public:
    virtual String getProfileName() const = 0;
    virtual void setProfileName(const String& name) = 0;
    virtual String getDomainName() const = 0;
    virtual bool isDomainProfile() const = 0;
    virtual Ref<IUserProfile> getParentProfile() const = 0;
    virtual void setParentProfile(IUserProfile* parent) = 0;
    virtual void addWord(const IWord* word) = 0;
    virtual bool removeWord(const IWord* word) = 0;
    virtual Array<Ref<IWord>> getAddedWords() const = 0;
    // Not const, unlike the getters above, so an implementation may change its state while it
    // answers.
    virtual bool hasAcousticAdaptationData() = 0;
    virtual void resetAcousticAdaptationData() = 0;
    virtual void saveObject(ObjectOutputStream* out) const = 0;
    // These functions also work for internal properties, which the lists above leave out.
    virtual bool hasPropertyInternal(const String& name) const = 0;
    virtual void unsetInternal(const String& name) = 0;
    virtual Array<String> listWordActivationContextNames() const = 0;
    virtual void setWordActivation(String contextName, WordActivation* activation) = 0;
    virtual Ref<WordActivation> getWordActivation(String contextName) const = 0;
};

/// Loads and stores profiles.
class ISpeakerManager : public RefObject {
    QEL_OBJECT("com/trevix/recognition/ISpeakerManager", RefObject)

public:
    virtual Array<String> listProfiles() const = 0;
    virtual Array<String> listSpeakerProfiles() const = 0;
    virtual Array<String> listDomainProfiles() const = 0;
    virtual bool isSpeakerProfile(const String& name) const = 0;
    virtual bool isDomainProfile(const String& name) const = 0;
    // Both lookups are not const, unlike the lists and checks above, so fetching a profile may
    // change the manager.
    virtual Ref<IUserProfile> getUserProfile(const String& name) = 0;
    virtual Ref<IUserProfile> getUserProfile(const String& name, const String& domain) = 0;
    virtual bool removeUserProfile(const String& name) = 0;
    virtual void saveUserProfile(const IUserProfile* profile) = 0;
};

}  // namespace QEL
