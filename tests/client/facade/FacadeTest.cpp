#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <future>
#include <iterator>
#include <map>
#include <mutex>
#include <random>
#include <sstream>
#include <stdexcept>
#include <thread>
#include <vector>

#include "base/CharSetProvider.h"
#include "base/MemoryInputStream.h"
#include "base/ShortMemory.h"
#include "base/TempDir.h"
#include "client/OrvDsrsRecognizer.h"
#include "client/facade/DRKQ1InputStream.h"
#include "client/facade/Host.h"
#include "client/facade/OrvDsrsRecognizerTools.h"
#include "client/recorder/Decimator.h"
#include "client/recorder/SilentDevice.h"
#include "client/runtime/Logger.h"
#include "client/segmenter/Utterances.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testing::UnorderedElementsAre;

constexpr char kRecognizer[] = "recognizer/en.tn.gz";

TEST(FacadeTest, LeavesTheLogAloneWhenTheCharacterTablesAreRefused) {
    const QEL::TempDir dir;
    const std::string log = dir / "log";
    std::ofstream(log) << "what another host wrote";
    testing::internal::CaptureStderr();
    EXPECT_EQ(orvInitialize(0,
                            "/t\xC3\xA4"
                            "bles",
                            log.c_str()),
              nullptr);
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("can't start: CharSetProvider"));
    std::ifstream file(log);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), "what another host wrote");
}

TEST(FacadeTest, NullHandleAnswersWithoutDoingAnything) {
    EXPECT_EQ(orvTerminate(nullptr), 0);
    EXPECT_STREQ(orvGetEncoding(nullptr), "");
    EXPECT_EQ(orvGetConfidenceLevel(nullptr), -1.0f);
    EXPECT_EQ(orvGetVolume(nullptr), -1);
    EXPECT_EQ(orvGetAudioLogFormat(nullptr), -1);
    EXPECT_EQ(orvGetDeviceName(nullptr, -1), nullptr);
    EXPECT_STREQ(orvGetVersion(), "1.2.15");
}

// Without recognition an utterance still has all its events, in their order.
TEST(FacadeTest, TellsOfAnUtteranceThatNobodyRecognises) {
    Host host(true);
    host.waitFor(ORV_THREAD_STARTED);
    orvSetMode(host.handle, 0);
    ASSERT_EQ(host.facade().feedDataResume(false, 1, 1), 1);
    feed(host.facade(), std::vector<short>(16000), 999);
    ASSERT_EQ(host.facade().feedDataPause(false, true), 1);
    const std::vector<Seen> events = host.waitFor(ORV_RESULT_ACCEPTED);
    // The result is created while the utterance goes on, or after it.
    EXPECT_THAT(events,
                UnorderedElementsAre(Seen{0, ""}, Seen{4, "0"}, Seen{5, "1000"}, Seen{8, ""},
                                     Seen{10,
                                          "dummy\x01"
                                          "dummy\x01"
                                          "0-1000\x01\x01\x01"}));
    EXPECT_EQ(events[1].state, ORV_UTTERANCE_STARTED);
    EXPECT_EQ(events.back().state, ORV_RESULT_ACCEPTED);
}

TEST(FacadeTest, GoesOnWhenTheCallbackThrows) {
    const QEL::TempDir directory;
    const std::string log = directory / "log";
    void* const handle = orvInitialize(1, nullptr, log.c_str());
    std::vector<int> states;
    const auto fail = [](OrvResult* result, void* seen) {
        static_cast<std::vector<int>*>(seen)->push_back(result->state);
        if (result->state == ORV_THREAD_STARTED) throw 1;
        throw std::runtime_error("oops");
    };
    orvSetResultEvent(handle, fail, &states, nullptr, nullptr);
    orvSetMode(handle, 0);
    auto& facade = *static_cast<OrvDsrsRecognizer*>(handle);
    ASSERT_EQ(facade.feedDataResume(false, 1, 1), 1);
    feed(facade, std::vector<short>(16000), 999);
    ASSERT_EQ(facade.feedDataPause(false, true), 1);
    ASSERT_EQ(orvTerminate(handle), 1);
    EXPECT_THAT(states,
                UnorderedElementsAre(ORV_THREAD_STARTED, ORV_UTTERANCE_STARTED, ORV_UTTERANCE_ENDED,
                                     ORV_RESULT_CREATED, ORV_RESULT_ACCEPTED, ORV_THREAD_ENDED));
    EXPECT_THAT(directory.read("log"), HasSubstr("ERROR: the callback has thrown [oops]\n"));
    EXPECT_THAT(directory.read("log"), HasSubstr("has thrown [unknown exception]\n"));
}

TEST(FacadeTest, RefusesSoundThatMemoryCantHold) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) || defined(__arm__)
    GTEST_SKIP() << "The checkers and the emulator need the memory themselves.";
#endif
    const std::string sound(64 << 20, 'a');
    const auto feed = [&] {
        void* const handle = orvInitialize(0, nullptr, "--");
        orvSetMode(handle, 0);
        auto& facade = *static_cast<OrvDsrsRecognizer*>(handle);
        facade.feedDataResume(false, 1, 1);
        QEL::makeMemoryShort();
        const int isTaken = facade.feedData(sound.data(), static_cast<int>(sound.size()));
        std::_Exit(2 * isTaken + facade.feedDataPause(false, false));
    };
    EXPECT_EXIT(feed(), testing::ExitedWithCode(1), "ERROR: std::bad_alloc\n");
}

/// A second channel of noise behind each sample.
std::string inStereo(const std::string& bytes, std::size_t sampleSize) {
    std::string both;
    for (std::size_t i = 0; i < bytes.size(); i += sampleSize) {
        both += bytes.substr(i, sampleSize) + std::string(sampleSize, static_cast<char>(i * 7));
    }
    return both;
}

TEST(FacadeTest, PiecesOfAnySizeGiveTheSameUtterances) {
    const std::vector<short> noise = burst();
    const std::string plain = ORV::encode(noise, 1);
    const struct {
        int dataType;
        int channelN;
        std::string data;
    } cases[] = {
        {1, 1, plain},
        {1, 2, inStereo(plain, 2)},
        {2, 1, ORV::encode(noise, 2)},
        {3, 2, inStereo(ORV::encode(noise, 3), 1)},
        {4, 1, ORV::encode(noise, 4)},
        {5, 1, plain.substr(0, 4800)},
        {6, 1, plain.substr(0, 840)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE("type " + std::to_string(c.dataType));
        std::vector<Seen> whole;
        for (const std::size_t size : {std::size_t{1 << 20}, std::size_t{4097}, std::size_t{333}}) {
            Host host(false);
            orvSetMode(host.handle, 0);
            ASSERT_EQ(host.facade().feedDataResume(c.dataType < 5, c.dataType, c.channelN), 1);
            for (std::size_t i = 0; i < c.data.size(); i += size) {
                const std::string piece = c.data.substr(i, size);
                host.facade().feedData(piece.data(), static_cast<int>(piece.size()));
            }
            host.facade().feedDataPause(false, false);
            EXPECT_EQ(host.facade().decode(), 1);
            const std::vector<Seen> events = host.events();
            if (whole.empty()) whole = events;
            EXPECT_EQ(events, whole);
        }
        // All of the burst, or 100 frames of 10 ms.
        EXPECT_THAT(whole, Contains(Seen{ORV_UTTERANCE_STARTED, c.dataType < 5 ? "820" : "0"}));
        EXPECT_THAT(whole, Contains(Seen{ORV_UTTERANCE_ENDED, c.dataType < 5 ? "1860" : "1000"}));
    }
}

TEST(FacadeTest, WarnsOfSoundThatItWillMishear) {
    Host host(false);
    orvSetMode(host.handle, 0);
    host.facade().feedDataResume(false, 7, 2);
    host.facade().feedDataPause(true, false);
    EXPECT_THAT(host.log(), Not(HasSubstr("taken for")));
    EXPECT_EQ(host.facade().feedDataResume(false, 8, 3), 1);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: unknown data type: 8 [taken for 1]\n"
                                      "WARNING: not 1 or 2 channels: 3 [taken for 2]\n"));
}

TEST(FacadeTest, WarnsOfSpeexThatItWillMishear) {
    // At 16 kHz, with 70 bytes a frame.
    const std::string head("#!SPX\n\x80\x3E\x01\x08\x03\x8F\x46\x40\x01\x00", 16);
    const struct {
        int rate;
        int byteCount;
        const char* warning;
    } cases[] = {{16000, 700, ""},
                 {8000, 700, "WARNING: the Speex data has 16000 samples a second, not 8000 ["},
                 {16000, 0, "WARNING: found no sound in the Speex data ["}};
    for (const auto& c : cases) {
        Host host(false);
        orvSetMode(host.handle, 0);
        orvSetSamplesPerSec(host.handle, c.rate);
        ASSERT_EQ(host.facade().feedDataResume(true, ORV_DATA_SPEEX, 1), 1);
        const std::string data = head + std::string(static_cast<std::size_t>(c.byteCount), '\0');
        EXPECT_EQ(host.facade().feedData(data.data(), static_cast<int>(data.size())), 1);
        host.facade().feedDataPause(false, false);
        EXPECT_THAT(host.log(), HasSubstr(c.warning));
        EXPECT_EQ(host.log().find("WARNING") == std::string::npos, !*c.warning) << c.rate;
    }
}

TEST(FacadeTest, WarnsOfSoundWithoutSpeech) {
    Host host(false);
    orvSetMode(host.handle, 0);
    for (const std::vector<short>& sound : {burst(), std::vector<short>(16000)}) {
        EXPECT_THAT(host.log(), Not(HasSubstr("found no speech")));
        ASSERT_EQ(host.facade().feedDataResume(true, 1, 1), 1);
        feed(host.facade(), sound, 60000);
        host.facade().feedDataPause(false, false);
        host.facade().decode();
    }
    EXPECT_THAT(host.log(), HasSubstr("WARNING: found no speech in 1 s of sound ["));
}

TEST(FacadeTest, WarnsOfTheWrongVolume) {
    const struct {
        int factor;
        const char* warning;
    } cases[] = {
        {0, "WARNING: there is hardly any sound"}, {1, ""}, {10, "WARNING: speech is clipped"}};
    for (const auto& c : cases) {
        Host host(false);
        orvSetMode(host.handle, 0);
        std::vector<short> sound = burst();
        for (short& s : sound) {
            s = static_cast<short>(std::clamp(c.factor * static_cast<int>(s), -32768, 32767));
        }
        ASSERT_EQ(host.facade().feedDataResume(false, 1, 1), 1);
        feed(host.facade(), sound, 60000);
        host.facade().feedDataPause(false, false);
        host.facade().decode();
        EXPECT_THAT(host.log(), HasSubstr(c.warning));
        EXPECT_EQ(host.log().find("WARNING") == std::string::npos, !*c.warning) << c.factor;
    }
}

TEST(FacadeTest, SaysWhenASegmenterFindsNothingAtThisRate) {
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

// A log that grew with the sound would fill a board.
TEST(FacadeTest, SaysOnceThatASegmenterCannotBegin) {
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

TEST(FacadeTest, HearsAgainOnceAWrongSegmenterPropertyIsMended) {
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

TEST(FacadeTest, WarnsOfSegmentersThatThereAreNot) {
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
                                      "WARNING: can't set segmenter property: thresh=1 ["));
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

// What a host changes while audio runs holds for the next.
TEST(FacadeTest, ChangesTheSegmenterBetweenRecordings) {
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

TEST(FacadeTest, TellsOfUtterancesThatANewSegmenterDrops) {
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

// The segmenter begins to count anew each day, or its counts would run over.
TEST(FacadeTest, KeepsTheTimeOverDays) {
    constexpr int kRate = 2000;
    Host host(false);
    orvSetMode(host.handle, 0);
    orvSetSamplesPerSec(host.handle, kRate);
    ASSERT_EQ(host.facade().feedDataResume(true, 1, 1), 1);
    const std::vector<char> minute(2 * 60 * kRate);
    for (int i = 0; i < 24 * 60 + 1; ++i) {
        host.facade().feedData(minute.data(), static_cast<int>(minute.size()));
    }
    feed(host.facade(), burst(), 60000);
    host.facade().feedDataPause(false, false);
    EXPECT_THAT(host.events(), Contains(Seen{ORV_UTTERANCE_STARTED, "86467820"}));
}

/// How many utterances a facade finds in the burst, at a rate.
int utteranceN(Host& host, int rate) {
    const int before = Host::count(host.events(), ORV_UTTERANCE_STARTED);
    orvSetSamplesPerSec(host.handle, rate);
    EXPECT_EQ(host.facade().feedDataResume(true, 1, 1), 1);
    feed(host.facade(), burst(), 6000);
    host.facade().feedDataPause(false, false);
    return Host::count(host.events(), ORV_UTTERANCE_STARTED) - before;
}

TEST(FacadeTest, GivesANewSegmenterWhatTheHostHasSet) {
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
        // Also what it doesn't tell, what came in parts, and what the others had limited.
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

TEST(FacadeTest, RemembersEachSegmenterPropertyOnceWhileItListens) {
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

TEST(FacadeTest, MakesAnewWhatItGaveBack) {
    Host host(false);
    OrvDsrsRecognizer& facade = host.facade();
    orvSetMode(host.handle, 0);
    for (int round = 1; round <= 2; ++round) {
        ASSERT_EQ(facade.feedDataResume(true, 1, 1), 1);
        facade.deallocateSegmenter();  // It is in use.
        feed(facade, burst(), 60000);
        facade.feedDataPause(false, false);
        EXPECT_EQ(facade.decode(), 1);
        EXPECT_EQ(host.events().size(), 4u * static_cast<unsigned>(round));

        facade.deallocateSegmenter();
        facade.deallocateRecorder();
        EXPECT_EQ(facade.getThreshold(), 0);
    }
    facade.allocateRecorder();
    facade.allocateSegmenter();
    EXPECT_GT(facade.getThreshold(), 0);

    facade.setFilterProperties("Language=en");
    for (const bool isHosts : {false, true}) {
        facade.allocateFilter(isHosts);
        facade.deallocateFilter(isHosts);
        EXPECT_STREQ(facade.filter("six"), "Six 6|.");
    }
}

TEST(FacadeTest, RefusesWhatWouldWaitForItsOwnCallback) {
    Host host(true);
    orvSetMode(host.handle, 0);
    std::vector<int> answers;
    host.onEvent([&](const Seen& s) {
        if (s.state != ORV_RESULT_ACCEPTED) return;
        answers = {orvTerminate(host.handle), orvSetConfidenceLevel(host.handle, 0.5f),
                   orvSetMode(host.handle, 0)};
    });
    host.facade().feedDataResume(false, 1, 1);
    feed(host.facade(), std::vector<short>(1600), 3200);
    host.facade().feedDataPause(false, true);
    host.waitFor(ORV_RESULT_ACCEPTED);
    EXPECT_THAT(answers, ElementsAre(0, 1, 1));
    EXPECT_THAT(host.log(),
                HasSubstr("ERROR: can't release tnwrapper [can't call this method on recognition "
                          "thread]\n"));
}

// A host that always listens begins anew with each result, also with the one that the end brings.
TEST(FacadeTest, EndsWhileTheCallbackBeginsAnew) {
    Host host(true);
    orvSetMode(host.handle, 0);
    std::atomic<bool> beginsAnew{true};
    host.onEvent([&](const Seen& s) {
        if (s.state == ORV_RESULT_ACCEPTED && beginsAnew) host.facade().feedDataResume(false, 1, 1);
    });
    ASSERT_EQ(host.facade().feedDataResume(false, 1, 1), 1);
    auto ended = std::async(std::launch::async, [&] { return orvTerminate(host.handle); });
    if (ended.wait_for(std::chrono::seconds(30)) != std::future_status::ready) {
        ADD_FAILURE() << "still waiting for the callback";
        beginsAnew = false;
        host.facade().feedDataPause(true, false);
    }
    EXPECT_EQ(ended.get(), 1);
    host.handle = orvInitialize(0, nullptr, nullptr);
}

// One thread feeds, one changes settings and grammars, and the callback does so too, pauses and
// resumes. SOAK_SECONDS makes it longer.
TEST(FacadeTest, NothingStandsStill) {
    using Clock = std::chrono::steady_clock;
    const SilentDevice silence;
    Host host(true);
    OrvDsrsRecognizer& facade = host.facade();
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1) << host.log();
    constexpr char kGrammar[] = "#JSGF V1.0; grammar g; public <r> = one;";
    ASSERT_EQ(orvSetGrammars(host.handle, kGrammar), 1);

    // From here: an emulator may take longer to load than the test is to last.
    const char* const seconds = std::getenv("SOAK_SECONDS");
    const Clock::time_point end = Clock::now() + std::chrono::seconds(seconds ? atoi(seconds) : 1);
    std::atomic<unsigned int> eventN{0};
    host.onEvent([&](const Seen&) {
        orvSetSpeedVsAccuracy(host.handle, 0.25f);
        facade.getSegmenterProperties();
        switch (eventN++ % 5) {
            case 0:
                facade.feedDataPause(false, false);
                break;
            case 1:
                facade.feedDataResume(true, 1, 1);
                break;
            case 2:
                orvResume(host.handle);
                break;
            case 3:
                orvPause(host.handle, 0, 0);
                break;
            default:
                orvGetBufferedUtteranceCount(host.handle);
        }
    });
    std::thread settings([&] {
        while (Clock::now() < end) {
            facade.setSegmenterProperties("threshold=6000");
            orvSetConfidenceLevel(host.handle, 0.1f);
            orvGetVolume(host.handle);
            orvSetGrammars(host.handle, kGrammar);
            facade.setRuleGrammarEnabled("g", "r", true);
            orvHasActiveGrammars(host.handle);
        }
    });
    const std::vector<short> samples = burst();
    // On a busy machine the time may be over before anything was heard.
    while (Clock::now() < end || Host::count(host.events(), ORV_UTTERANCE_STARTED) == 0) {
        orvPause(host.handle, 0, 1);
        facade.feedDataResume(true, 1, 1);
        for (std::size_t i = 0; i < samples.size(); i += 2000) {
            facade.feedData(reinterpret_cast<const char*>(&samples[i]), 4000);
        }
        facade.feedDataPause(false, true);
    }
    settings.join();
    host.onEvent(nullptr);
    facade.feedDataPause(false, true);
    orvPause(host.handle, 0, 1);

    // Each utterance has all its events, in their order.
    std::map<int, int> n;
    const std::vector<Seen> events = host.waitUntil([](const std::vector<Seen>& all) {
        const int resultN =
            Host::count(all, ORV_RESULT_ACCEPTED) + Host::count(all, ORV_RESULT_REJECTED);
        return resultN > 0 && resultN == Host::count(all, ORV_UTTERANCE_STARTED) &&
               Host::count(all, ORV_RECORDER_SUSPENDED) == Host::count(all, ORV_RECORDER_RESUMED);
    });
    for (const Seen& s : events) {
        ++n[s.state];
        const int resultN = n[ORV_RESULT_ACCEPTED] + n[ORV_RESULT_REJECTED];
        EXPECT_GE(n[ORV_UTTERANCE_STARTED], n[ORV_RESULT_CREATED]);
        EXPECT_GE(n[ORV_UTTERANCE_ENDED], resultN);
        EXPECT_GE(n[ORV_RESULT_CREATED], resultN);
    }
    EXPECT_EQ(n[ORV_UTTERANCE_ENDED], n[ORV_UTTERANCE_STARTED]);
    EXPECT_EQ(n[ORV_RESULT_CREATED], n[ORV_UTTERANCE_STARTED]);
    EXPECT_THAT(host.log(), Not(HasSubstr("can't recognize")));
}

// The host's callback may record anew at another rate, on the thread of the recorder that this
// replaces.
TEST(FacadeTest, RecordsAtAnotherRateFromTheCallback) {
    const SilentDevice silence;
    Host host(true);
    orvSetMode(host.handle, 0);
    const std::thread::id caller = std::this_thread::get_id();
    std::atomic<bool> isResumed{false};
    int suspendedN = 0;
    int answer = 0;
    host.onEvent([&](const Seen& s) {
        if (s.state == ORV_RECORDER_RESUMED && suspendedN == 0) {
            orvPause(host.handle, 0, 0);
        } else if (s.state == ORV_RECORDER_SUSPENDED && suspendedN++ == 0) {
            // Unless it is that very call which delivers the event.
            if (std::this_thread::get_id() != caller) isResumed.wait(false);
            orvSetSamplesPerSec(host.handle, 8000);
            answer = orvResume(host.handle);
        }
    });
    ASSERT_EQ(orvResume(host.handle), 1) << host.log();
    isResumed = true;
    isResumed.notify_one();
    host.waitFor(ORV_RECORDER_RESUMED, 2);
    EXPECT_EQ(answer, 1) << host.log();
    EXPECT_EQ(orvPause(host.handle, 1, 1), 1);
    host.waitFor(ORV_RECORDER_SUSPENDED, 2);
}

TEST(FacadeTest, PausesThoughTheCallbackBeginsAnew) {
    const SilentDevice silence;
    Host host(true);
    orvSetMode(host.handle, 0);
    int suspendedN = 0;
    host.onEvent([&](const Seen& s) {
        if (s.state != ORV_RECORDER_SUSPENDED || suspendedN++ > 0) return;
        orvSetSamplesPerSec(host.handle, 8000);
        orvResume(host.handle);
    });
    ASSERT_EQ(orvResume(host.handle), 1) << host.log();
    auto paused = std::async(std::launch::async, [&] { return orvPause(host.handle, 0, 1); });
    EXPECT_EQ(paused.wait_for(std::chrono::seconds(30)), std::future_status::ready);
    host.waitFor(ORV_RECORDER_RESUMED, 2);
    orvPause(host.handle, 1, 0);
    EXPECT_EQ(paused.get(), 1);
    host.waitFor(ORV_RECORDER_SUSPENDED, 2);
}

TEST(FacadeTest, PropertyTexts) {
    Host host(false);
    OrvDsrsRecognizer& facade = host.facade();
    EXPECT_EQ(facade.setProperties("confidenceLevel=0.7 completeTimeout=abc"), 0);
    EXPECT_FLOAT_EQ(facade.getConfidenceLevel(), 0.7f);
    EXPECT_THAT(host.log(), HasSubstr("ERROR: can't set property: completeTimeout=abc\n"));
    EXPECT_EQ(facade.setProperties("  autoPauseEnabled=2\n"), 1);
    EXPECT_STREQ(facade.getProperties(),
                 "speedVsAccuracy=0.50 confidenceLevel=0.70 adaptationConfidenceLevel=0.50 "
                 "completeTimeout=30000 autoPauseEnabled=true");
    EXPECT_EQ(facade.setProperties("autoPauseEnabled"), 0);
    EXPECT_EQ(facade.setProperties("confidenceLevel="), 0);
    EXPECT_FLOAT_EQ(facade.getConfidenceLevel(), 0.7f);
    EXPECT_THAT(host.log(), HasSubstr("ERROR: can't set property: autoPauseEnabled=\n"));
    EXPECT_TRUE(facade.setFilterProperties("Language=en Langage=en MaxDigitLength=1"));
    EXPECT_THAT(host.log(), HasSubstr("WARNING: can't set filter property: Langage=en\n"
                                      "WARNING: can't set filter property: MaxDigitLength=1\n"));
    EXPECT_EQ(facade.setSegmenterProperties("21 x=1"), 0);
    EXPECT_EQ(facade.setSamplesPerSec(1999), 0);
    EXPECT_THAT(host.log(), HasSubstr("ERROR: can't set sampling rate: 1999 [2000 to 192000"));

    const auto items = OrvDsrsRecognizer::splitJoinedKeyAndValues("a=\"x \"\"y\"\" z\"w b c= =d");
    std::vector<std::string> texts;
    for (const QEL::String& item : items) texts.push_back(item.isNull() ? "(null)" : item.utf8());
    EXPECT_THAT(texts, ElementsAre("a", "x \"y\" zw", "b", "(null)", "c", "", "", "d"));

    QEL::String text = "a,b,,c";
    OrvDsrsRecognizer::replace(text, ',', "--");
    EXPECT_EQ(text, "a--b----c");
    OrvDsrsRecognizer::replace(text, "---", "+");
    OrvDsrsRecognizer::replace(text, "", "+");
    EXPECT_EQ(text, "a--b+-c");
}

TEST(FacadeTest, AnswersOutliveWhatTheyTell) {
    Host host(false);
    OrvDsrsRecognizer& facade = host.facade();
    const std::string first(20, 'a');
    const std::string second(31, 'b');
    facade.setDeviceName(first.c_str());
    facade.setSegmenterType(first.c_str());
    const char* const device = facade.getDeviceName(-1);
    const char* const segmenter = facade.getSegmenterType();
    facade.setDeviceName(second.c_str());
    facade.setSegmenterType(second.c_str());
    // The log of a recording tells of the segmenter, too.
    const QEL::TempDir directory;
    facade.setRecordingAudioLogPathName(directory.path().c_str());
    facade.setRecordingAudioLogFileName("recording");
    facade.setMode(0);
    host.hear(std::string(3200, '\0'));
    EXPECT_NE(directory.read("recording.dat").find(second), std::string::npos);
    EXPECT_EQ(device, first);
    EXPECT_EQ(segmenter, first);
    EXPECT_EQ(facade.getDeviceName(-1), second);
}

TEST(FacadeTest, Tokens) {
    const auto normal = [](const char* token, const char* filler, bool cut) {
        return std::string(ORV::OrvDsrsRecognizerTools::normalizeToken(token, filler, cut).utf8());
    };
    EXPECT_EQ(normal("word\\x", "", true), "word");
    EXPECT_EQ(normal("word\\x", "", false), "word\\x");
    EXPECT_EQ(normal("\\x", "", true), "\\x");
    EXPECT_EQ(normal("a|b c:d", "", true),
              "a\xEF\xBD\x9C"
              "b_c\xEF\xBC\x9A"
              "d");
    EXPECT_EQ(normal(nullptr, "", true), "<->");
    EXPECT_EQ(normal("%wildcard", "", true), "%wildcard%");
    EXPECT_EQ(normal("%um%", " ", true), "<->");
    EXPECT_EQ(normal("%um%", "...", true), "...");
    EXPECT_EQ(normal("%%", "...", true), "%%");
}

TEST(FacadeTest, CharacterSetsOfGrammarFiles) {
    const auto utf16le = QEL::CharSetProvider::getUtf16LeCharSet();
    const auto utf8 = QEL::CharSetProvider::getUtf8CharSet();
    int skip = 0;
    EXPECT_EQ(ORV::OrvDsrsRecognizerTools::checkGrammarFileCharSet("\xFF\xFE#\0", 4, skip).get(),
              utf16le.get());
    EXPECT_EQ(skip, 2);
    EXPECT_EQ(
        ORV::OrvDsrsRecognizerTools::checkGrammarFileCharSet("\xEF\xBB\xBF#JSGF", 8, skip).get(),
        utf8.get());
    EXPECT_EQ(skip, 3);
    EXPECT_EQ(
        ORV::OrvDsrsRecognizerTools::checkGrammarFileCharSet("#JSGF V1.0 UTF-8;", 17, skip).get(),
        utf8.get());
    EXPECT_EQ(skip, 0);
}

TEST(FacadeTest, LogsOnceThatNobodyHearsWhatIsFed) {
    Host host(false);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(host.facade().feedData("ab", 2), 0);
    const std::string log = host.log(), line = "ERROR: can't feed audio data [";
    EXPECT_NE(log.find(line), log.npos);
    EXPECT_EQ(log.find(line), log.rfind(line));
}

TEST(FacadeTest, HearsWhatAGrammarAllows) {
    Host host(false);
    orvSetMode(host.handle, 3);
    orvSetResultUpdatedInterval(host.handle, 0);
    const std::string root = TEST_DATA "/../../../";
    ASSERT_EQ(orvLoadRecognizer(host.handle, (root + kRecognizer).c_str()), 1) << host.log();
    EXPECT_EQ(orvSetGrammars(host.handle, "/nowhere.jsgf"), 0);
    EXPECT_THAT(host.log(), HasSubstr("ERROR: can't find grammar: /nowhere.jsgf\n"));
    EXPECT_EQ(orvSetGrammars(host.handle, "/dev/null/locked.jsgf"), 0);
    EXPECT_THAT(host.log(),
                HasSubstr("/locked.jsgf\nWARNING: it can't be read [Not a directory]\n"));
    EXPECT_EQ(orvSetGrammars(host.handle, "#JSGF V1.0; grammar g; public <r> = (("), 0);
    ASSERT_EQ(orvSetGrammars(host.handle, (root + "training/data/numbers.jsgf").c_str()), 1)
        << host.log();
    EXPECT_EQ(orvHasActiveGrammars(host.handle), 1);
    EXPECT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 0);
    host.facade().addRuleGrammar(
        "#JSGF V1.0; grammar w;\n//addWord wawa\n//addWord wawa \"wa wa\" \"W AA W AA\" 1.5\n"
        "public <r> = wawa;");
    EXPECT_THAT(host.log(), HasSubstr("(missing spoken form): //addWord wawa\nINFO: added 1 words\n"
                                      "INFO: loaded grammar: "));
    char names[10] = "";
    EXPECT_EQ(host.facade().listRuleGrammars(names, 9), 0);
    EXPECT_STREQ(names, "numbers|");
    EXPECT_EQ(host.facade().listRuleGrammars(names, 10), 1);
    EXPECT_STREQ(names, "numbers|w");

    // Noise is no number, but it gets its answer, and so does the next utterance.
    for (int i = 1; i <= 2; ++i) {
        ASSERT_EQ(host.facade().feedDataResume(false, 1, 1), 1);
        feed(host.facade(), burst(), 8000);
        host.facade().feedDataPause(false, false);
        ASSERT_EQ(orvDecode(host.handle), 1);
        const std::vector<Seen> events = host.events();
        ASSERT_EQ(events.size(), 4u * static_cast<unsigned>(i));
        EXPECT_GE(events.back().state, ORV_RESULT_ACCEPTED);
        EXPECT_EQ(orvIsRecognizing(host.handle), 0);
    }

    host.hear(recording("four-seven-two"));
    // The words as written and as spoken.
    EXPECT_THAT(host.events().back().body, StartsWith("four|seven|two\x01"
                                                      "four|seven|two\x01"));
    EXPECT_EQ(orvUnloadRecognizer(host.handle), 1);
}

TEST(FacadeTest, KeepsOnlyTheRateOfAnUnloadedRecognizer) {
    Host host(false);
    const QEL::TempDir directory;
    orvSetAudioLogPathName(host.handle, directory.path().c_str());
    orvSetAudioLogFileName(host.handle, "utterance");
    orvSetAudioLogFormat(host.handle, 1);
    orvSetRecordingAudioLogPathName(host.handle, directory.path().c_str());
    orvSetRecordingAudioLogFileName(host.handle, "recording.dat");
    orvSetSamplesPerSec(host.handle, 8000);
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1);
    ASSERT_EQ(orvSetGrammars(host.handle, "#JSGF V1.0; grammar g; public <r> = one;"), 1);
    ASSERT_EQ(orvUnloadRecognizer(host.handle), 1);
    orvSetMode(host.handle, 0);
    host.hear(std::string(3200, '\0'));
    EXPECT_EQ(directory.read("utterance.wav").substr(24, 4), std::string("\x80\x3E\0\0", 4));
    EXPECT_THAT(directory.read("recording.dat"), HasSubstr("# grammarFileNames=\r\n"));
}

TEST(FacadeTest, TellsTheTagsOfWhatIsHeardSoFar) {
    Host host(false);
    orvSetMode(host.handle, ORV_MODE_RECOGNIZE | ORV_MODE_RESULTS | ORV_MODE_UPDATED_TAGS);
    orvSetResultUpdatedInterval(host.handle, 100);
    ASSERT_EQ(
        orvLoadRecognizer(host.handle, (TEST_DATA "/../../../" + std::string(kRecognizer)).c_str()),
        1);
    ASSERT_EQ(orvSetGrammars(host.handle,
                             "#JSGF V1.0; grammar g;"
                             "public <r> = four {4} seven {7} two {2};"),
              1);
    host.hear(recording("four-seven-two"));
    const std::vector<Seen> events = host.events();
    // Half a phrase has no tags yet.
    EXPECT_THAT(events, Contains(Seen{ORV_RESULT_UPDATED, "four\x01\x01"}));
    EXPECT_THAT(events, Contains(Seen{ORV_RESULT_UPDATED,
                                      "four|seven|two\x01\x01\x01"
                                      "4|7|2\x01r"}));
    EXPECT_EQ(events.back().state, ORV_RESULT_ACCEPTED);
}

// Something in these grammars will never be heard, or nothing.
TEST(FacadeTest, SaysWhatAGrammarLacks) {
    Host host(true);
    const std::string root = TEST_DATA "/../../../";
    ASSERT_EQ(orvLoadRecognizer(host.handle, (root + kRecognizer).c_str()), 1) << host.log();
    const QEL::TempDir directory;
    const std::string file = directory.write("f.jsgf", "#JSGF V1.0; grammar f; public <r> = two;");
    const std::string latin = directory.write(
        "latin.jsgf",
        "#JSGF V1.0; grammar latin; // caf\xE9\npublic <r> = one;\npublic <s> = two;");
    const std::string cafe = directory.write(
        "cafe.jsgf", "#JSGF V1.0 ISO-8859-1; grammar cafe; public <r> = one {K\xFC\x63he};");
    const std::string java = directory.write(
        "java.jsgf", "#JSGF V1.0 ISO8859_1; grammar java; public <r> = one {K\xFC\x63he};");
    const std::string other = directory.write(
        "other.jsgf", "#JSGF V1.0 ISO-8859-2; grammar other; public <r> = one {K\xFC\x63he};");
    const std::string commented =
        directory.write("v.jsgf", "// Mine\n#JSGF V1.0;\ngrammar v; public <r> = one;");
    const std::string spaced = directory.write("v.abnf", "\n#ABNF 1.0;\nroot $a; $a = one;");
    const std::string unclosed =
        directory.write("w.jsgf", "\n#JSGF V1.0;\ngrammar w;\npublic <r> = (one;\n<s> = two;\n");
    std::string utf16 = "\xFF\xFE";
    for (const char c : std::string("#ABNF 1.0 UTF-16;\nroot $a; $a = one;")) (utf16 += c) += '\0';
    utf16 = directory.write("utf16.abnf", utf16);
    const struct {
        std::string grammars;
        int answer;
        const char* warning;
    } cases[] = {
        {latin, 1, "WARNING: grammar is not in UTF-8 and may lack rules: "},
        {"#JSGF V1.0; grammar a; public <r> = one | zyzzyva;\1", 1,
         "WARNING: can't hear words without pronunciation: zyzzyva [write \"five\", not "},
        {"#JSGF V1.0; grammar a; public <r> = one | go\xC2\xA0left;\1", 1,
         "without pronunciation: \"go\xC2\xA0left\" [write \"five\", not \"Five\", \"5\" or "
         "\"five!\", each word by itself "},
        {"#JSGF V1.0; grammar b; public <r> = one | two;", 1, "WARNING: cut grammar text at '|'"},
        {"#JSGF V1.0; grammar c; <r> = one;", 0, "WARNING: grammar has no public rule: #JSGF"},
        {"#JSGF V1.0; grammar d; public <r> = ((", 0, "WARNING: no grammar is active"},
        {"#JSGF V1.0; grammar e; public <r> = one;\n//addWord wa wa W AA\n //addWord wo", 1,
         "WARNING: only the first sound counts without quotes: //addWord wa wa W AA\n"
         "WARNING: ignored word whose line doesn't begin with //addWord: //addWord wo\n"},
        {"#JSGF V1.0; grammar e; public <r> = one;\n// addWord wa wa \"W AA\"", 1,
         "WARNING: ignored word whose line doesn't begin with //addWord: // addWord wa wa "},
        {"#JSGF V1.0; grammar e; public <r> = one;\n//addWord wa wa wa wa \"W AA\"", 1,
         "WARNING: words with blanks need quotes, too: //addWord wa wa wa wa "},
        {"#JSGF V1.0; grammar e; public <r> = one;\n//addWord wa wa \"W AA\" // what", 1,
         "WARNING: ignored what follows the sounds: //addWord wa wa \"W AA\" // what\n"},
        {"#JSGF V1.0; grammar e; public <r> = one;\n//addWord a a \"AX\" // what", 1,
         "WARNING: ignored what follows the sounds: //addWord a a \"AX\" // what\n"},
        {"#JSGF V1.0; grammar e; public <r> = one; //addWord wu wu\n// //addWord wi", 1,
         "WARNING: ignored word whose line doesn't begin with //addWord: //addWord wu wu\n"
         "INFO: added 0 words"},
        {"#JSGF V1.0; grammar l; public <r> = one;\n//addWord wa wa \"W AX AA\"", 1,
         "WARNING: unknown sounds: AX [there are: /sil/ AA AE AH AO AW AY B "},
        {"#JSGF V1.0; grammar l; public <r> = one;\n//addWord wa \"W AA\"", 1,
         "WARNING: no sounds follow the spoken form [there are: "},
        // What is missing is noticed far behind its place.
        {"#JSGF V1.0;\n grammar m;\n public <r> = (one;\n<s> = two;\n", 0,
         "    In line 5: ]\nWARNING: look for the mistake from line 3 on: public <r> = (one;\n"},
        {"#JSGF V1.0;\ngrammar n;\n\n// How many?\npublic\n<r> = one\n<s> = two;\n", 0,
         "    In line 7: <s> =]\nWARNING: look for the mistake from line 5 on: public\n"},
        {"#JSGF V1.0;\ngrammar o\npublic <r> = one;", 0,
         "WARNING: look for the mistake from line 2 on: grammar o\n"},
        {"#JSGF V1.0\ngrammar p;\npublic <r> = one;", 0,
         "WARNING: look for the mistake from line 1 on: #JSGF V1.0\n"},
        {"#JSGF V1.0;\ngrammar q;\npublic <r> = one {1 <s>;\n<s> = two {2};\n<t> = <s>;", 0,
         "[Unresolved reference: s]\n"
         "WARNING: look for the mistake from line 3 on: public <r> = one {1 <s>;\n"},
        {"#JSGF V1.0; grammar q; public <r> = one {1 two {2};", 1,
         "WARNING: a tag goes on until the next '}' [is one missing?]: {1 two {2\n"},
        {"#JSGF V1.0; grammar h; public <r> = one; public <r> = two;", 1,
         "WARNING: only the last definition counts of rule: r\n"},
        {"#ABNF 1.0;\nroot $a; $a = one; $a = two;", 1,
         "WARNING: only the last definition counts of rule: a\n"},
        {"#JSGF V1.0; grammar i; public <r> = one;\1#JSGF V1.0; grammar i; public <r> = two;", 1,
         "WARNING: replaced grammar by the next one of the same name: "
         "#JSGF V1.0; grammar i; public <r> = one;\n"},
        {"\xEF\xBB\xBF\n#JSGF V1.0; grammar j; public <r> = one;", 1, "INFO: loaded grammar: "},
        {"#ABNF 1.0;\nroot $x; public $r = one;", 0,
         "[No such root rule: x]\nWARNING: no grammar is"},
        {"#ABNF 1.0;\nroot $r; public $r = one $x;", 0, "[Unresolvable reference: x]\n"},
        {"#ABNF 1.0;\nroot $r; $r = $x;\1#JSGF V1.0; grammar k; public <r> = one;", 1,
         "WARNING: disabled broken grammar: #ABNF"},
        {"#JSGF V1.0; grammar r; public <r> = one <r>;", 1,
         "WARNING: can't hear rules that have no words or never end: r.r\n"},
        {"#JSGF V1.0; grammar s; import <t.u>; public <r> = <u>;", 0,
         "WARNING: name what it imports before it, or its directory in CLASSPATH\n"},
        {"#JSGF V1.0; grammar u; public <r> = one {K\xFC\x63he};", 1,
         "WARNING: grammars are not in UTF-8 and may lack words: #JSGF V1.0; grammar u; "},
        {cafe, 1, "INFO: loaded grammar: "},
        {java, 1, "INFO: loaded grammar: "},
        {other, 0,
         "WARNING: a grammar has to be in UTF-8, or declare ISO-8859-1, or MS932 and have its "
         "table\n"},
        {utf16, 1, "INFO: loaded grammar: "},
        {commented, 0, "WARNING: nothing may stand before the line: #JSGF V1.0;\n"},
        {spaced, 0, "WARNING: nothing may stand before the line: #ABNF 1.0;\n"},
        {unclosed, 0, "WARNING: look for the mistake from line 4 on: public <r> = (one;\n"},
        {"#ABNF 1.0 ISO-8859-1;\nroot $a; $a = one;", 1, "INFO: loaded grammar: #ABNF 1.0 ISO"},
        {"-", 0, "WARNING: this recognizer takes no dictation: load en-dictation.tn.gz\n"},
        {" " + file, 0, "WARNING: blanks beside '|' belong to the name: \" /"},
        {file, 1, "INFO: loaded grammar: "},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(orvSetGrammars(host.handle, c.grammars.c_str()), c.answer) << c.grammars;
        EXPECT_THAT(host.log(), HasSubstr(c.warning));
    }
    std::filesystem::last_write_time(file, std::filesystem::file_time_type{});
    EXPECT_EQ(orvSetGrammars(host.handle, file.c_str()), 1);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: kept grammar as it was loaded [the file has"));

    // What was never heard needn't be kept.
    const std::string mended =
        directory.write("m.jsgf", "#JSGF V1.0; grammar m; public <r> = <r>;");
    EXPECT_EQ(orvSetGrammars(host.handle, mended.c_str()), 0);
    directory.write("m.jsgf", "#JSGF V1.0; grammar m; public <r> = one;");
    EXPECT_EQ(orvSetGrammars(host.handle, mended.c_str()), 1);

    // A look at the whole dictionary for each such word would take minutes.
    std::string wrong = "#JSGF V1.0; grammar w; public <r> = one;\n";
    for (int i = 0; i < 20000; ++i) wrong += "//addWord wa wa \"W Q\"\n";
    EXPECT_EQ(orvSetGrammars(host.handle, wrong.c_str()), 1);
}

TEST(FacadeTest, SaysHowGrammarsAndRulesAreCalled) {
    Host host(true);
    const std::string root = TEST_DATA "/../../../";
    ASSERT_EQ(orvLoadRecognizer(host.handle, (root + kRecognizer).c_str()), 1) << host.log();
    const QEL::TempDir directory;
    const std::string file =
        directory.write("g.abnf", "#ABNF 1.0;\nroot $r; $r = $digit; $digit = one;");
    ASSERT_EQ(orvSetGrammars(host.handle, file.c_str()), 1) << host.log();
    EXPECT_EQ(host.facade().setRuleGrammarEnabled(file.c_str(), "*", false), 0);
    EXPECT_THAT(host.log(), HasSubstr("[unknown grammar name]\nWARNING: listRuleGrammars tells"));
    const std::string name = "file:" + file;
    EXPECT_EQ(host.facade().setRuleGrammarEnabled(name.c_str(), "digit", false), 0);
    EXPECT_THAT(host.log(), HasSubstr("[unknown rule name]\nWARNING: it isn't public, or another"));
    EXPECT_EQ(host.facade().setRuleGrammarEnabled(name.c_str(), "r", false), 1);
}

TEST(FacadeTest, RefusesOnlyTheWordWithoutSounds) {
    Host host(true);
    const std::string root = TEST_DATA "/../../../";
    ASSERT_EQ(orvLoadRecognizer(host.handle, (root + kRecognizer).c_str()), 1) << host.log();
    EXPECT_EQ(host.facade().setProfileWords("one one   2|kay kay  \"K EY\""), 1) << host.log();
    host.facade().setKeepAttribute(true);  // Reads them from the profile.
    EXPECT_STREQ(host.facade().getProfileWords(), "kay kay  \"K EY\"");
}

TEST(FacadeTest, SaysWhyARecognizerIsNotFound) {
    Host host(true);
    const QEL::TempDir directory;
    const std::string missing = directory / "none.tn.gz";
    EXPECT_EQ(orvLoadRecognizer(host.handle, missing.c_str()), 0);
    EXPECT_THAT(host.log(), HasSubstr("[" + missing + ": No such file or directory]\n"));
    EXPECT_THAT(host.log(), Not(HasSubstr("WARNING")));
    EXPECT_EQ(orvLoadRecognizer(host.handle, directory.write("en.v2.tn.gz", "").c_str()), 0);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: a recognizer needs a name like en-2.tn.gz ["));
    EXPECT_EQ(orvLoadRecognizer(host.handle, directory.write("en.tn", "<html>").c_str()), 0);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: this is no recognizer of this version, or damag"));
    std::filesystem::copy_file(kRecognizer, directory / "en.tn.gz");
    EXPECT_EQ(orvLoadRecognizer(host.handle, (directory / "en.v2.tn.gz").c_str()), 1);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: loaded " + (directory / "en.tn.gz") +
                                      " instead of " + (directory / "en.v2.tn.gz") + " ["));

    orvUnloadRecognizer(host.handle);
    host.facade().setProfilePathName((directory / "en.tn/profiles").c_str());
    EXPECT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 0);
    EXPECT_THAT(host.log(), HasSubstr("or choose another directory by setProfilePathName]"));
}

TEST(FacadeTest, RefusesToWaitInAProcessWithoutItsThreads) {
    Host host(true);
    orvSetMode(host.handle, 0);
    host.waitFor(ORV_THREAD_STARTED);
    const pid_t copy = fork();
    if (copy == 0) {
        alarm(20);
        const bool isRefused = host.facade().feedDataResume(false, 1, 1) == 0 &&
                               orvResume(host.handle) == 0 && orvTerminate(host.handle) == 0;
        _exit(isRefused ? 0 : 1);
    }
    int status = -1;
    ASSERT_EQ(waitpid(copy, &status, 0), copy);
    EXPECT_EQ(status, 0);
    EXPECT_THAT(host.log(),
                HasSubstr("ERROR: can't release tnwrapper [started in another process"));
}

TEST(FacadeTest, ResetsBetweenUtterancesOnly) {
    Host host(true);
    const std::string root = TEST_DATA "/../../../";
    ASSERT_EQ(orvLoadRecognizer(host.handle, (root + kRecognizer).c_str()), 1) << host.log();
    ASSERT_EQ(orvSetGrammars(host.handle, "#JSGF V1.0; grammar g; public <r> = one | two;"), 1);
    std::atomic<bool> stop{false};
    std::thread other([&] {
        while (!stop) host.facade().resetRecognizer();
    });
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(host.facade().feedDataResume(false, 1, 1), 1);
        feed(host.facade(), std::vector<short>(1600), 3200);
        EXPECT_EQ(host.facade().feedDataPause(false, true), 1);
    }
    stop = true;
    other.join();
    EXPECT_THAT(host.log(), Not(HasSubstr("can't recognize")));
}

// A host may listen on as soon as it knows what was said, while another thread waits for that.
TEST(FacadeTest, PausesThoughTheCallbackListensOn) {
    Host host(true);
    const std::string root = TEST_DATA "/../../../";
    ASSERT_EQ(orvLoadRecognizer(host.handle, (root + kRecognizer).c_str()), 1) << host.log();
    ASSERT_EQ(orvSetGrammars(host.handle, "#JSGF V1.0; grammar g; public <r> = nine;"), 1);
    host.onEvent([&](const Seen& event) {
        if (event.state < ORV_RESULT_ACCEPTED) return;
        host.onEvent(nullptr);
        EXPECT_EQ(host.facade().feedDataResume(false, 1, 1), 1) << host.log();
    });
    ASSERT_EQ(host.facade().feedDataResume(false, 1, 1), 1);
    feed(host.facade(), std::vector<short>(1600), 3200);
    const auto paused =
        std::async(std::launch::async, [&] { return host.facade().feedDataPause(false, true); });
    EXPECT_EQ(paused.wait_for(std::chrono::seconds(30)), std::future_status::ready);
    feed(host.facade(), std::vector<short>(1600), 3200);
    EXPECT_EQ(host.facade().feedDataPause(false, true), 1);
    EXPECT_EQ(Host::count(host.events(), ORV_RESULT_REJECTED), 2);
}

// Plain and scrambled files, read in pieces of every size.
TEST(FacadeTest, ReadsScrambledGrammars) {
    const std::string text = "#JSGF V1.0; grammar g;";
    std::string scrambled = std::string("DRKQ1\x04\x03\x02\x01", 9);
    std::uint32_t key = 0x01020304;
    for (const char c : text) {
        key = key * 1103515245 + 12345;
        scrambled += static_cast<char>(static_cast<unsigned char>(c) ^ key >> 24);
    }
    for (const std::string& file :
         {text, scrambled, std::string("abcd"), std::string("DRKQ2abcdef")}) {
        const std::string expected = file == scrambled ? text : file;
        for (int size = 1; size < 12; ++size) {
            for (int skipped = 0; skipped < 4; ++skipped) {
                const auto in = ORV::DRKQ1InputStream::construct(
                    QEL::MemoryInputStream::construct(file.data(), file.data() + file.size())
                        .get());
                EXPECT_EQ(in->skip(skipped), skipped);
                std::string read;
                char piece[16];
                for (int n; (n = in->read(piece, size)) > 0;) {
                    read.append(piece, static_cast<std::size_t>(n));
                }
                EXPECT_EQ(read, expected.substr(static_cast<std::size_t>(skipped)));
            }
        }
    }
}

TEST(FacadeTest, SuitsTheSegmenterToTheNoise) {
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

TEST(FacadeTest, TracesIntoNewFiles) {
    const QEL::TempDir directory;
    for (int i = 0; i < 2; ++i) {
        ORV::Logger logger;
        logger.logging("off");
        logger.loggingStart(directory.path().c_str(), "x_");
        logger.logging("line %d", i);
        std::thread([&] { logger.logging("%s", std::string(5000, 'y').c_str()); }).join();
    }
    std::string all;
    int fileN = 0;
    for (const auto& entry : std::filesystem::directory_iterator(directory.path())) {
        all += directory.read(entry.path().filename());
        ++fileN;
    }
    EXPECT_EQ(fileN, 2);
    EXPECT_THAT(all, HasSubstr("] line 0\r\n\r\n"));
    EXPECT_THAT(all, HasSubstr("] line 1\r\n\r\n"));
    EXPECT_EQ(std::count(all.begin(), all.end(), 'y'), 2 * 2094);

    Host host(false);
    host.facade().setProperties(("debugPath=" + directory / "none").c_str());
    EXPECT_THAT(host.log(), HasSubstr("WARNING: can't write a trace into directory: "));
}

TEST(FacadeTest, TracesItsOwnEnd) {
    const QEL::TempDir directory;
    {
        Host host(true);
        host.facade().setMode(0);
        EXPECT_EQ(host.facade().setProperties(("debugPath=" + directory.path()).c_str()), 1);
        ASSERT_EQ(host.facade().feedDataResume(false, ORV_DATA_PCM_LSB, 1), 1);
    }
    const auto entry = std::filesystem::directory_iterator(directory.path());
    std::istringstream trace(directory.read(entry->path().filename()));
    std::vector<std::string> steps;
    const std::string begin = "OrvDsrsRecognizer::~OrvDsrsRecognizer() ";
    for (std::string line; std::getline(trace, line);) {
        const std::size_t at = line.find(begin);
        if (at != line.npos) steps.push_back(line.substr(at + begin.size()));
    }
    EXPECT_THAT(
        steps, ElementsAre("[START]\r", "-> feedDataPause() [START]\r",
                           "-> feedDataPause() [END]\r", "-> join() [START]\r", "-> join() [END]\r",
                           "-> waiting for connector thread termination [START]\r",
                           "-> waiting for connector thread termination [END]\r", "[END]\r"));
}

TEST(FacadeTest, DecimatorEqualsThePlainFilter) {
    constexpr std::int64_t kFilter[] = {689135663,  578178791,  308431222, 26763062,
                                        -132622362, -129159848, -26505207, 67819395,
                                        83058307,   26079711,   -41203569};
    std::minstd_rand random(1);
    std::vector<short> input(3000);
    for (short& x : input) x = static_cast<short>(random());
    std::vector<short> expected;
    for (int middle = 1; middle + 10 < static_cast<int>(input.size()); middle += 3) {
        std::int64_t sum = 0;
        for (int k = -10; k <= 10; ++k) {
            if (middle + k >= 0) {
                sum += kFilter[std::abs(k)] * input[static_cast<std::size_t>(middle + k)];
            }
        }
        const double rounded = std::floor(static_cast<double>(sum + (1 << 30)) / 2147483648.0);
        expected.push_back(static_cast<short>(std::clamp(rounded, -32768.0, 32767.0)));
    }
    for (const std::size_t pieceSize : {3000, 1024, 7, 1}) {
        ORV::Decimator decimator;
        std::vector<short> out;
        for (std::size_t i = 0; i < input.size(); i += pieceSize) {
            decimator.add(&input[i], std::min(pieceSize, input.size() - i), out);
        }
        EXPECT_EQ(out, expected);
    }
}

// With auto pause a recording ends by itself behind the first utterance.
TEST(FacadeTest, RecordsOneUtterance) {
    std::string samples;
    for (const short x : burst()) {
        const short three[] = {x, x, x};
        samples.append(reinterpret_cast<const char*>(three), sizeof three);
    }
    const QEL::TempDir directory;
    const SilentDevice microphone(directory.write("burst.raw", samples));
    for (const int rate : {16000, 8000}) {
        Host host(true);
        orvSetMode(host.handle, 0);
        orvSetSamplesPerSec(host.handle, rate);
        host.facade().setAutoPauseEnabled(true);
        ASSERT_EQ(orvResume(host.handle), 1) << host.log();
        host.waitFor(ORV_RESULT_ACCEPTED);
        const std::vector<Seen> events = host.waitFor(ORV_RECORDER_SUSPENDED);
        EXPECT_THAT(events, UnorderedElementsAre(Seen{0, ""}, Seen{2, ""}, Seen{4, "820"},
                                                 Seen{5, "1860"}, Seen{8, ""}, Seen{3, "0"},
                                                 Seen{10,
                                                      "dummy\x01"
                                                      "dummy\x01"
                                                      "820-1860\x01\x01\x01"}));
    }
}

// The usual way to hear one command after the other.
TEST(FacadeTest, ListensOnFromTheCallbackOfAResult) {
    std::string samples;
    for (const short x : burst()) {
        const short three[] = {x, x, x};
        samples.append(reinterpret_cast<const char*>(three), sizeof three);
    }
    const QEL::TempDir directory;
    const SilentDevice microphone(directory.write("burst.raw", samples));
    Host host(true);
    orvSetMode(host.handle, 0);
    host.facade().setAutoPauseEnabled(true);
    constexpr int kRounds = 20;
    int resultN = 0;
    std::atomic<int> refusedN{0};
    host.onEvent([&](const Seen& s) {
        if (s.state != ORV_RESULT_ACCEPTED || ++resultN >= kRounds) return;
        if (orvResume(host.handle) != 1) ++refusedN;
    });
    ASSERT_EQ(orvResume(host.handle), 1) << host.log();
    host.waitUntil([&](const std::vector<Seen>& all) {
        return refusedN > 0 || Host::count(all, ORV_RESULT_ACCEPTED) >= kRounds;
    });
    EXPECT_EQ(refusedN, 0) << host.log();
}

TEST(FacadeTest, EndsThoughItsWorkBecameImpossible) {
    for (int i = 0; i < 50; ++i) {
        Host host(true);
        orvSetMode(host.handle, 0);
        ASSERT_EQ(host.facade().feedDataResume(false, ORV_DATA_PCM_LSB, 1), 1);
        feed(host.facade(), std::vector<short>(1600), 3200);
        host.facade().feedDataPause(false, false);
        orvSetMode(host.handle, ORV_MODE_RECOGNIZE);  // Without a recognizer.
    }
}

TEST(FacadeTest, PausesWithoutARecognizer) {
    const SilentDevice silence;
    Host host(true);
    orvSetMode(host.handle, 0);
    ASSERT_EQ(orvResume(host.handle), 1) << host.log();
    orvSetMode(host.handle, ORV_MODE_RECOGNIZE);
    EXPECT_EQ(orvPause(host.handle, 1, 1), 1) << host.log();
    EXPECT_EQ(orvIsActive(host.handle), 0);
}

TEST(FacadeTest, ChangesGrammarsInTheOrderOfTheCalls) {
    const char* grammar = "#JSGF V1.0; grammar g; public <r> = one;";
    Host host(true);
    const std::string root = TEST_DATA "/../../../";
    ASSERT_EQ(orvLoadRecognizer(host.handle, (root + kRecognizer).c_str()), 1) << host.log();
    ASSERT_EQ(orvSetGrammars(host.handle, grammar), 1);
    // While an utterance is recognized, changes wait.
    host.onEvent([&](const Seen& s) {
        if (s.state != ORV_RESULT_CREATED) return;
        host.onEvent(nullptr);
        EXPECT_EQ(host.facade().setRuleGrammarEnabled("g", "r", false), 1);
    });
    for (int i = 0; i < 2; ++i) {
        if (i == 1) {
            EXPECT_EQ(orvSetGrammars(host.handle, grammar), 1);
        }
        ASSERT_EQ(host.facade().feedDataResume(false, ORV_DATA_PCM_LSB, 1), 1);
        feed(host.facade(), std::vector<short>(16000), 3200);
        EXPECT_EQ(host.facade().feedDataPause(false, true), 1);
    }
    EXPECT_EQ(orvHasActiveGrammars(host.handle), 1) << host.log();
}

}  // namespace
