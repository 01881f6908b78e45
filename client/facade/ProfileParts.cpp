#include "client/facade/ProfileParts.h"

#include <algorithm>
#include <cstring>

#include "base/ObjectOutputStream.h"

namespace ORV {

using namespace QEL;

namespace {

constexpr const char* kVoice = " voice";
constexpr const char* kWords = " words";
constexpr const char* kSound = " sound";  // The mean that the front end has learnt.

/// Adds what is written to a digest, from which it starts. Goes piece by piece, since a voice comes
/// in some 100,000.
class DigestStream : public IOutputStream {
public:
    explicit DigestStream(std::uint64_t& digest) : digest_(digest) {}

    using IOutputStream::write;
    void write(const char* bytes, unsigned int n) override {
        for (unsigned int size; n > 0; bytes += size, n -= size) {
            std::uint64_t piece = 0;
            size = std::min<unsigned int>(n, sizeof piece);
            std::memcpy(&piece, bytes, size);
            digest_ = (digest_ ^ piece) * 0x9E3779B97F4A7C15;
            digest_ ^= digest_ >> 32;
        }
    }
    void flush() override {}
    void close() override {}

private:
    std::uint64_t& digest_;
};

/// A profile without the groups to which the speaker belongs, for as long as this object lives: the
/// groups have records of their own.
class OwnRecord {
public:
    explicit OwnRecord(DbUserProfile& profile)
        : profile_(profile), parent_(profile.detachParent()) {}
    ~OwnRecord() { profile_.attachParent(parent_); }
    OwnRecord(const OwnRecord&) = delete;
    OwnRecord& operator=(const OwnRecord&) = delete;

private:
    DbUserProfile& profile_;
    const Ref<DbUserProfile> parent_;
};

/// The part to which a property belongs. All that was learnt of a voice is one part, since pieces
/// of it are of no use; any other property is a part of its own.
std::string partOf(const String& key) {
    return DbUserProfile::isOfVoice(key) ? kVoice : key.utf8();
}

}  // namespace

ProfileParts::Digests ProfileParts::digestsOf(DbUserProfile& profile) {
    const OwnRecord own(profile);
    Digests digests;
    const auto add = [&](const std::string& part, const auto& object) {
        const Ref<DigestStream> digest(new DigestStream(digests[part]));
        ObjectOutputStream::construct(digest.get())->writeReference(object);
    };
    for (const String& key : profile.getKeys()) add(partOf(key), profile.getProperty(key));
    if (const Ref<Properties> mean = profile.getOwnFeatureProperties()) add(kSound, mean);
    for (const Ref<WordInfo>& word : profile.getNewWords()) add(kWords, word);
    for (const String& context : profile.listWordActivationContextNames()) {
        const Ref<WordActivation> words = profile.getWordActivation(context);
        if (!words->empty()) add(kWords, words);  // Using a profile leaves empty lists there.
    }
    return digests;
}

void ProfileParts::claimVoice() { noted_[kVoice] = 0; }

void ProfileParts::takeUnchanged(DbUserProfile& profile, DbUserProfile& stored) const {
    const Digests digests = digestsOf(profile);
    const auto isUnchanged = [&](const std::string& part) {
        const auto now = digests.find(part);
        const auto before = noted_.find(part);
        if (now == digests.end() || before == noted_.end()) {
            return now == digests.end() && before == noted_.end();
        }
        return now->second == before->second;
    };
    const OwnRecord own(profile);
    for (const String& key : profile.getKeys()) {
        if (isUnchanged(partOf(key))) profile.remove(key);
    }
    for (const String& key : stored.getKeys()) {
        if (isUnchanged(partOf(key))) profile.setProperty(stored.getProperty(key).get());
    }
    if (isUnchanged(kSound)) profile.setFeatureProperties(stored.getOwnFeatureProperties().get());
    if (!isUnchanged(kWords)) return;
    profile.resetDictionaryData();
    for (const Ref<WordInfo>& word : stored.getNewWords()) profile.newWord(word.get());
    profile.resetWordActivation();
    for (const String& context : stored.listWordActivationContextNames()) {
        profile.setWordActivation(context, stored.getWordActivation(context).get());
    }
}

}  // namespace ORV
