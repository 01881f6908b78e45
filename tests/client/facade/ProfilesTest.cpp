#include <gtest/gtest.h>

#include <filesystem>

#include "client/facade/Host.h"
#include "client/facade/ScriptedRecognizer.h"
#include "recognition/DbUserProfile.h"
#include "recognition/UserProfile.h"

namespace {

using namespace QEL;

/// Keeps a copy of the speaker's profile, as a real one does.
class ProfileRecognizer : public ScriptedRecognizer {
public:
    void revertUserProfile() override { profile_ = new DbUserProfile(String(), false); }
    void setUserProfile(const IUserProfile* profile) override {
        profile_ = copyOf(static_cast<const UserProfile*>(profile)->getDbUserProfile());
    }
    Ref<IUserProfile> getUserProfile() override { return new UserProfile(copyOf(profile_).get()); }

private:
    static Ref<DbUserProfile> copyOf(const Ref<DbUserProfile>& profile) {
        return checkedCast<DbUserProfile>(profile->copy().get());
    }
    Ref<DbUserProfile> profile_ = new DbUserProfile(String(), false);
};

/// A process of its own that uses the store.
struct Session {
    explicit Session(const std::string& directory) : host(false) {
        const Ref<IRecognizer> recognizer(new ProfileRecognizer);
        EXPECT_TRUE(facade.allocate(recognizer.get(), directory.c_str()));
    }
    Host host;
    OrvDsrsRecognizer& facade = host.facade();
};

TEST(Profiles, keepEachSpeakersWords) {
    const TempDir directory;
    {
        Session s(directory.path());
        EXPECT_EQ(s.facade.setProfileId("ann"), 1);
        EXPECT_EQ(s.facade.setProfileWords("Foo foo|Ba ba  \"b a\" 2"), 1);
        EXPECT_EQ(s.facade.saveProfile(), 1);
        EXPECT_EQ(s.facade.setProfileId("bob"), 1);
        EXPECT_STREQ(s.facade.getProfileWords(), "");
        EXPECT_EQ(s.facade.setProfileWords("Bar bar"), 1);
        EXPECT_EQ(s.facade.saveProfile(), 1);
        EXPECT_EQ(s.facade.setProfileId(":"), 1);
        EXPECT_EQ(s.facade.saveProfile(), 0) << "a stranger";
    }
    Session s(directory.path());
    EXPECT_EQ(s.facade.setProfileId("ann"), 1);
    EXPECT_STREQ(s.facade.getProfileWords(), "Foo foo|Ba ba  \"b a\" 2.000000");
    EXPECT_EQ(s.facade.setProfileId("bob"), 1);
    EXPECT_STREQ(s.facade.getProfileWords(), "Bar bar");
}

TEST(Profiles, saveNothingAfterAFailure) {
    const TempDir directory;
    Session s(directory.path());
    EXPECT_EQ(s.facade.setProfileId("bob"), 1);
    EXPECT_EQ(s.facade.saveProfile(), 1);
    EXPECT_EQ(s.facade.setProfileId("ann"), 1);
    EXPECT_EQ(s.facade.setProfileWords("Foo foo"), 1);
    int damagedN = 0;
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(directory / "profiles")) {
        if (entry.path().filename().string().find("bob") == std::string::npos) continue;
        std::ofstream(entry.path()) << "damaged";
        ++damagedN;
    }
    ASSERT_EQ(damagedN, 1);
    EXPECT_EQ(s.facade.setProfileId("bob"), 0);
    EXPECT_EQ(s.facade.saveProfile(), 0);
    EXPECT_STREQ(s.facade.getProfileWords(), "");
}

}  // namespace
