#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <vector>

#include "base/TempDir.h"
#include "client/facade/Host.h"
#include "client/recorder/SilentDevice.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

TEST(DevicesTest, SaysWhenASegmenterFindsNothingAtThisRate) {
    for (const bool isSet : {false, true}) {
        Host host(false);
        orvSetMode(host.handle, 0);
        orvSetSamplesPerSec(host.handle, 48000);
        host.facade().setSegmenterType("G4");
        if (isSet) host.facade().setSegmenterProperties("internalSamplesPerSec=16000");
        ASSERT_EQ(host.facade().feedDataResume(true, 1, 1), 1);
        EXPECT_EQ(host.log().find("can't take 48000 samples a second") == std::string::npos, isSet);
        host.facade().feedDataPause(false, false);
    }
}

// Repeated messages would fill the memory of a small device.
TEST(DevicesTest, SaysOnceThatASegmenterCannotBegin) {
    Host host(false);
    orvSetMode(host.handle, 0);
    host.facade().setSegmenterType("Tel");
    ASSERT_EQ(host.facade().feedDataResume(true, 1, 1), 1);
    const std::string log = host.log();
    EXPECT_THAT(log, HasSubstr("ERROR: can't use segmenter"));
    EXPECT_THAT(log, Not(HasSubstr("samples a second")));
    feed(host.facade(), burst(), 6000);
    EXPECT_EQ(host.log(), log);
    host.facade().feedDataPause(false, false);
}

TEST(DevicesTest, HearsAgainOnceAWrongSegmenterPropertyIsMended) {
    Host host(false);
    orvSetMode(host.handle, 0);
    host.facade().setSegmenterType("Thresh");
    for (const char* properties : {"threshold=0.1", "threshold=5", "threshold=0.1"}) {
        host.facade().setSegmenterProperties(properties);
        ASSERT_EQ(host.facade().feedDataResume(true, 1, 1), 1);
        feed(host.facade(), burst(), 6000);
        host.facade().feedDataPause(false, false);
    }
    EXPECT_EQ(Host::count(host.events(), ORV_UTTERANCE_STARTED), 2);
}

TEST(DevicesTest, WarnsOfSegmentersThatThereAreNot) {
    Host host(false);
    OrvDsrsRecognizer& facade = host.facade();
    facade.allocateSegmenter();
    for (const char* type : {"G1", "g2", "G3", "G4", "Thresh"}) {
        facade.setSegmenterType(type);
        facade.setSegmenterProperties(std::string(facade.getSegmenterProperties()).c_str());
    }
    facade.setSegmenterProperties("timeOutT=500");
    EXPECT_THAT(host.log(), Not(HasSubstr("WARNING")));
    facade.setSegmenterType("G5");
    EXPECT_EQ(facade.setSegmenterProperties("thresh=1 threshold=low postTime=500"), 1);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: unknown segmenter type: G5 [taken for G2]\n"
                                      "WARNING: can't set segmenter property: thresh=*** ["));
    EXPECT_THAT(host.log(), HasSubstr("property: threshold=low ["));
    EXPECT_THAT(host.log(), Not(HasSubstr("property: postTime")));
    facade.setSegmenterProperties("postTime=-5");
    EXPECT_THAT(host.log(), HasSubstr("can't set segmenter property: postTime=-5 [it is 500]"));
    facade.setSegmenterProperties("maxTime=0");
    facade.setSegmenterProperties("maxTime=-5");
    EXPECT_THAT(host.log(), HasSubstr("can't set segmenter property: maxTime=-5 [it is 0]"));
    facade.deallocateSegmenter();
    facade.allocateSegmenter();
    EXPECT_THAT(facade.getSegmenterProperties(), HasSubstr(" postTime=500 "));
    EXPECT_THAT(facade.getSegmenterProperties(), HasSubstr(" maxTime=0 "));
    facade.setSegmenterType("G4");
    facade.setSegmenterProperties("melodyFilter=on modelPath=none");
    EXPECT_THAT(host.log(), HasSubstr("can't set segmenter property: modelPath=none [no such"));
    EXPECT_THAT(host.log(), Not(HasSubstr("melodyFilter")));
}

// A setting that changes while audio is running takes effect for the next recording.
TEST(DevicesTest, ChangesTheSegmenterBetweenRecordings) {
    Host host(false);
    orvSetMode(host.handle, 0);
    ASSERT_EQ(host.facade().feedDataResume(true, 1, 1), 1);
    feed(host.facade(), burst(), 60000);
    host.facade().setSegmenterType("G1");
    EXPECT_STREQ(host.facade().getSegmenterProperties(), "");
    host.facade().feedDataPause(false, false);
    EXPECT_EQ(host.events().size(), 2u);
    ASSERT_EQ(host.facade().feedDataResume(true, 1, 1), 1);
    EXPECT_THAT(host.facade().getSegmenterProperties(), Not(HasSubstr("mvThreshold")));
}

TEST(DevicesTest, TellsOfUtterancesThatANewSegmenterDrops) {
    Host host(false);
    orvSetMode(host.handle, 0);
    for (int i = 0; i < 3; ++i) {
        ASSERT_EQ(host.facade().feedDataResume(true, 1, 1), 1);
        feed(host.facade(), burst(), 60000);
        host.facade().feedDataPause(false, false);
    }
    EXPECT_THAT(host.log(), Not(HasSubstr("lost")));
    host.facade().setSegmenterType("G1");
    EXPECT_THAT(host.log(), HasSubstr("WARNING: lost utterances that waited for recognition: 2"));
}

/// Returns how many utterances are found in the burst at this rate.
int utteranceN(Host& host, int rate) {
    const int before = Host::count(host.events(), ORV_UTTERANCE_STARTED);
    orvSetSamplesPerSec(host.handle, rate);
    EXPECT_EQ(host.facade().feedDataResume(true, 1, 1), 1);
    feed(host.facade(), burst(), 6000);
    host.facade().feedDataPause(false, false);
    return Host::count(host.events(), ORV_UTTERANCE_STARTED) - before;
}

TEST(DevicesTest, GivesANewSegmenterWhatTheHostHasSet) {
    Host host(false);
    OrvDsrsRecognizer& facade = host.facade();
    orvSetMode(host.handle, 0);
    const QEL::TempDir directory;
    const std::string plot = directory / "plot";
    for (const std::string type : {"G2", "G3", "G4"}) {
        SCOPED_TRACE(type);
        facade.setSegmenterType(type.c_str());
        const int expected = utteranceN(host, 16000);
        const std::string settings = facade.getSegmenterProperties();
        for (const int rate : {48000, 8000}) {
            utteranceN(host, rate);
            EXPECT_EQ(utteranceN(host, 16000), expected) << "after " << rate;
            EXPECT_EQ(facade.getSegmenterProperties(), settings) << "after " << rate;
        }
        // This also holds for settings that `getSegmenterProperties` doesn't return, that were set
        // in several calls, or that others had limited.
        facade.setSegmenterProperties("preTime=800 preForcedTime=700");
        facade.setSegmenterProperties(("pltFile=" + plot).c_str());
        facade.setSegmenterProperties("preTime=900");
        if (type == "G3") {
            facade.setSegmenterProperties("threshold=2000");
            facade.setSegmenterProperties("powerSegmenter_threshold=900");
        }
        const std::string changed = facade.getSegmenterProperties();
        utteranceN(host, 8000);
        std::filesystem::remove(plot);
        utteranceN(host, 16000);
        EXPECT_EQ(facade.getSegmenterProperties(), changed);
        EXPECT_EQ(std::filesystem::exists(plot), type == "G4");
    }
    EXPECT_THAT(host.log(), Not(HasSubstr("can't set segmenter property")));
}

TEST(DevicesTest, RemembersEachSegmenterPropertyOnceWhileItListens) {
    Host host(false);
    OrvDsrsRecognizer& facade = host.facade();
    orvSetMode(host.handle, 0);
    ASSERT_EQ(facade.feedDataResume(true, 1, 1), 1);
    const std::size_t size = std::string(facade.getSegmenterProperties()).size();
    for (int threshold = 6999; threshold >= 600; --threshold) {
        facade.setSegmenterProperties(("threshold=" + std::to_string(threshold)).c_str());
    }
    const std::string properties = facade.getSegmenterProperties();
    EXPECT_THAT(properties, StartsWith("preTime="));
    EXPECT_THAT(properties + ' ', HasSubstr(" threshold=600 "));
    EXPECT_LE(properties.size(), size);
    facade.feedDataPause(false, false);
    ASSERT_EQ(facade.feedDataResume(true, 1, 1), 1);
    EXPECT_THAT(facade.getSegmenterProperties(), HasSubstr(" threshold=600 "));
    EXPECT_THAT(host.log(), Not(HasSubstr("can't set segmenter property")));
    facade.feedDataPause(false, false);
}

TEST(DevicesTest, SuitsTheSegmenterToTheNoise) {
    Host host(false);
    const std::vector<short> silence(3200);
    const int size = static_cast<int>(2 * silence.size());
    EXPECT_EQ(host.facade().updateSegmenterProperties(silence.data(), size), 0);
    EXPECT_THAT(host.facade().getSegmenterProperties(), HasSubstr("attackThreshold=4000"));
    const SilentDevice room;
    EXPECT_EQ(host.facade().updateSegmenterProperties(nullptr, 0), 0);
    host.facade().setSegmenterType("G1");
    EXPECT_EQ(host.facade().updateSegmenterProperties(silence.data(), size), -2);
}

TEST(DevicesTest, KeepsWhatSuitsTheNoiseWhenItCannotBeMeasuredAgain) {
    Host host(false);
    OrvDsrsRecognizer& facade = host.facade();
    orvSetMode(host.handle, 0);
    std::vector<short> noise(3200);
    for (std::size_t i = 0; i < noise.size(); i += 2) noise[i] = 3000;
    ASSERT_GT(facade.updateSegmenterProperties(noise.data(), 6400), 0);
    const std::string properties = facade.getSegmenterProperties();
    ASSERT_EQ(facade.feedDataResume(true, 1, 1), 1);
    EXPECT_EQ(facade.updateSegmenterProperties(nullptr, 0), -1);
    facade.feedDataPause(false, false);
    EXPECT_EQ(facade.getSegmenterProperties(), properties);
}

}  // namespace
