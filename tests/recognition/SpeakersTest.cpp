/*
 * Checks that words and settings stay with the right speaker while profiles are switched, fail to
 * load, or fail to be saved. Scripted contexts stand for the parts that learn words: a profile
 * gives them their words, tests add more, and saving writes them back through the recognizer. A
 * SpeakerManager over a temporary directory holds the records, and the tests read them from there
 * again to see what was really stored. No audio is decoded.
 */
#include <gtest/gtest.h>

#include "base/Log.h"
#include "base/MessageOf.h"
#include "base/TempDir.h"
#include "recognition/Script.h"
#include "recognition/SpeakerManager.h"

namespace QEL {
namespace {

using script::Context;

/// Two speakers take turns at a recognizer with two contexts.
class SpeakersTest : public script::StageTest {
protected:
    SpeakersTest() {
        // The recognizer must be in the stage before addContexts() is called.
        use(sample::recognizer());
        contexts = addContexts({{}, {}});
        for (const Ref<Context>& context : contexts) context->setActive(false);
        Db(dir.path().c_str()).put(Ref(new DbUserProfile("__root", true)).get());
        manager = SpeakerManager::construct(dir.path().c_str());
    }

    // Changes only what the context holds. A profile must have been set before, since that is what
    // fills `learnt`, and the word is not in a record until save().
    static void learn(const Ref<Context>& context, const char* word) {
        context->learnt->addWord(word, String(), 0);
    }
    void save() { manager->saveUserProfile(stage.recognizer->getUserProfile().get()); }
    /// Returns the words of each context in a stored profile.
    std::vector<std::string> wordsOf(const char* speaker) const {
        // Each word gets the name of its context in front, so a word that has moved to the wrong
        // context is noticed too.
        std::vector<std::string> words;
        for (const char* context : {"c0", "c1"}) {
            for (const String& word :
                 manager->getUserProfile(speaker)->getWordActivation(context)->getAddedWords()) {
                words.push_back(std::string(context) + " " + word.utf8());
            }
        }
        return words;
    }

    // Declared first and so destroyed last: the directory is still there while the manager goes
    // away.
    const TempDir dir;
    Ref<SpeakerManager> manager;
    std::vector<Ref<Context>> contexts;
};

using Words = std::vector<std::string>;

TEST_F(SpeakersTest, eachRecordHoldsItsOwnSpeakerOnly) {
    RecognizerSync& r = *stage.recognizer;
    r.setUserProfile(manager->getUserProfile("ann").get());
    r.setSpeedVsAccuracy(0.25f);
    learn(contexts[0], "ann0");
    save();

    // When bob's profile can't be used, ann's latest words must not be lost.
    learn(contexts[1], "ann1");
    const Ref<IUserProfile> bob = manager->getUserProfile("bob");
    bob->set("speedVsAccuracy", 0.75f);
    bob->set("completeTimeout", 0.25f);
    // The contexts fail in turn. If the second one breaks, the first may already have bob's words
    // and must get ann's back.
    for (const Ref<Context>& broken : contexts) {
        broken->breakAt("setProfile");
        EXPECT_EQ(messageOf([&] { r.setUserProfile(bob.get()); }), "broken setProfile");
        EXPECT_EQ(r.getSpeedVsAccuracy(), 0.25f);
        // Still the default. Bob's 0.25 s would be 250 ms here.
        EXPECT_EQ(r.getCompleteTimeout(), 400);
        EXPECT_EQ(r.getUserProfile()->getProfileName(), "ann");
    }
    // While the dictionary is locked, bob's words can't be added, so the switch fails at another
    // step than before.
    contexts[0]->getDictionary()->lock();
    const Ref<WordInfo> word(new WordInfo("green"));
    word->setPronunciations({"no such sound"});
    bob->addWord(word.get());
    const Ref<WordInfo> damaged(new WordInfo("red"));
    // The text ends in the middle of a UTF-8 character. Such a pronunciation must not keep the
    // profile from being used either, once the dictionary is unlocked.
    damaged->setPronunciations({"R \xE3\x81"});
    bob->addWord(damaged.get());
    EXPECT_EQ(messageOf([&] { r.setUserProfile(bob.get()); }), "DictionaryBase locked.");
    contexts[0]->getDictionary()->unlock();
    save();

    // A word with unknown sounds must not prevent a speaker from using the recognizer.
    const Ref<StringWriter> log = StringWriter::construct();
    Log::setInfo(log.get());
    r.setUserProfile(bob.get());
    // The writer belongs to this test, so the log must be detached from it again.
    Log::setInfo(nullptr);
    EXPECT_NE(std::string(log->toString().utf8())
                  .find("Failed to add word: Illegal pronunciation:no such sound\n"),
              std::string::npos);
    EXPECT_EQ(r.getSpeedVsAccuracy(), 0.75f);
    EXPECT_EQ(r.getCompleteTimeout(), 250);
    learn(contexts[0], "bob0");
    // A directory is in the place of the profile's file.
    dir.write("bob.rcd", "");
    std::filesystem::remove(dir / "bob.rcd");
    std::filesystem::create_directory(dir / "bob.rcd");
    EXPECT_THROW(save(), IOException);
    std::filesystem::remove(dir / "bob.rcd");
    // The failed attempt must not have lost bob's word, as this one has to store it.
    save();

    // "ann1" was learnt before the failed switches and saved after them. Neither speaker may have
    // a word of the other.
    EXPECT_EQ(wordsOf("ann"), (Words{"c0 ann0", "c1 ann1"}));
    EXPECT_EQ(wordsOf("bob"), (Words{"c0 bob0"}));
    EXPECT_EQ(manager->getUserProfile("ann")->getFloat("speedVsAccuracy"), 0.25f);
    EXPECT_EQ(manager->getUserProfile("bob")->getFloat("speedVsAccuracy"), 0.75f);
}

TEST_F(SpeakersTest, settingsGoWithWhoeverBroughtThem) {
    RecognizerSync& r = *stage.recognizer;
    const auto set = [&](const Ref<IUserProfile>& profile) { r.setUserProfile(profile.get()); };
    r.setSpeedVsAccuracy(0.25f);
    const Ref<IUserProfile> bob = manager->getUserProfile("bob");
    bob->set("speedVsAccuracy", 0.75f);
    bob->set("completeTimeout", 0.25f);
    set(bob);
    set(manager->getUserProfile("ann"));
    // Bob's 0.75 goes away with him. Ann has no speed of her own, so the 0.25 that the host had
    // set comes back.
    EXPECT_EQ(r.getSpeedVsAccuracy(), 0.25f);
    EXPECT_EQ(r.getCompleteTimeout(), 400);
    set(bob);
    // This time the host changes the speed while bob is using the recognizer. It is not bob's
    // value, so it stays for ann.
    r.setSpeedVsAccuracy(0.5f);
    set(manager->getUserProfile("ann"));
    EXPECT_EQ(r.getSpeedVsAccuracy(), 0.5f) << "The host has set it for all.";

    // Speakers use the settings of their group.
    const Ref<IUserProfile> group(new UserProfile(Ref(new DbUserProfile("group", true)).get()));
    // The second round shows that saving eve doesn't copy the group's speed into her record.
    // Otherwise she would still have 0.75 when the group has 0.25.
    for (const float speed : {0.75f, 0.25f}) {
        group->set("speedVsAccuracy", speed);
        manager->saveUserProfile(group.get());
        set(manager->getUserProfile("eve", "group"));
        EXPECT_EQ(r.getSpeedVsAccuracy(), speed);
        save();
    }
    // A value that is set while eve is the speaker does go into her record, in seconds: 250 ms
    // become 0.25.
    r.setCompleteTimeout(250);
    save();
    EXPECT_EQ(manager->getUserProfile("eve")->getFloat("completeTimeout"), 0.25f);
}

TEST_F(SpeakersTest, worksWithoutAProfile) {
    RecognizerSync& r = *stage.recognizer;
    r.setProfile(nullptr);
    EXPECT_FALSE(r.getUserProfile());
    // A context that joins while there is no profile must still get a list of words, though an
    // empty one.
    EXPECT_EQ(addContexts({{}})[0]->learnt->getAddedWords().size(), 0);
    r.revertUserProfile();
    EXPECT_TRUE(r.getUserProfile());
    // Without a speaker, settings have their defaults, so they aren't stored.
    EXPECT_FALSE(r.getUserProfile()->hasFloat("completeTimeout"));
}

TEST_F(SpeakersTest, timeoutsComeBackToTheMillisecond) {
    // Profiles hold timeouts as seconds in a float, and the host uses whole milliseconds. Cutting
    // off instead of rounding on the way back could lose a millisecond for some values, so each
    // one up to a minute is tried.
    for (int ms = 0; ms <= 60000; ++ms) {
        stage.recognizer->setCompleteTimeout(ms);
        ASSERT_EQ(stage.recognizer->getCompleteTimeout(), ms);
    }
    // Negative timeouts count as 0.
    stage.recognizer->setCompleteTimeout(-5);
    EXPECT_EQ(stage.recognizer->getCompleteTimeout(), 0);
}

}  // namespace
}  // namespace QEL
