#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <future>
#include <iterator>
#include <map>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "base/TempDir.h"
#include "client/facade/Host.h"
#include "client/recorder/SilentDevice.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testing::UnorderedElementsAre;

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

// An utterance has all events in their order, even if nothing recognises it.
TEST(FacadeTest, TellsOfAnUtteranceThatNobodyRecognises) {
    Host host(true);
    host.waitFor(ORV_THREAD_STARTED);
    orvSetMode(host.handle, 0);
    ASSERT_EQ(host.facade().feedDataResume(false, 1, 1), 1);
    feed(host.facade(), std::vector<short>(16000), 999);
    ASSERT_EQ(host.facade().feedDataPause(false, true), 1);
    const std::vector<Seen> events = host.waitFor(ORV_RESULT_ACCEPTED);
    // The result may be created during the utterance or after it.
    EXPECT_THAT(events,
                UnorderedElementsAre(Seen{0, ""}, Seen{4, "0"}, Seen{5, "1000"}, Seen{8, ""},
                                     Seen{10,
                                          "dummy\x01"
                                          "dummy\x01"
                                          "0-1000\x01\x01\x01"}));
    EXPECT_EQ(events[1].state, ORV_UTTERANCE_STARTED);
    EXPECT_EQ(events.back().state, ORV_RESULT_ACCEPTED);
}

TEST(FacadeTest, MakesAnewWhatItGaveBack) {
    Host host(false);
    OrvDsrsRecognizer& facade = host.facade();
    orvSetMode(host.handle, 0);
    for (int round = 1; round <= 2; ++round) {
        ASSERT_EQ(facade.feedDataResume(true, 1, 1), 1);
        facade.deallocateSegmenter();  // The segmenter is in use, so it must stay.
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

// The callback starts a new recording with each result. This includes the result that ending the
// recognizer brings.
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

// One thread feeds audio, another one changes settings and grammars, and the callback also does
// that, and pauses and resumes. Set SOAK_SECONDS to run it for longer.
TEST(FacadeTest, NothingStandsStill) {
    using Clock = std::chrono::steady_clock;
    const SilentDevice silence;
    Host host(true);
    OrvDsrsRecognizer& facade = host.facade();
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1) << host.log();
    constexpr char kGrammar[] = "#JSGF V1.0; grammar g; public <r> = one;";
    ASSERT_EQ(orvSetGrammars(host.handle, kGrammar), 1);

    // The time begins here, since loading can take longer than the test in an emulator.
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
    // On a busy machine, the time may be over before an utterance has begun, so wait for one.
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

    // Each utterance must have all events in their order.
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

TEST(FacadeTest, AnswersOutliveWhatTheyTell) {
    Host host(false);
    OrvDsrsRecognizer& facade = host.facade();
    const std::string first(20, 'a');
    const std::string second(31, 'b');
    facade.setDeviceName(first.c_str());
    facade.setSegmenterType(first.c_str());
    const char* const device = facade.getDeviceName(-1);
    const char* const segmenter = facade.getSegmenterType();
    const char* const properties = facade.getProperties();
    facade.setProperties("completeTimeout=soon");
    facade.setDeviceName(second.c_str());
    facade.setSegmenterType(second.c_str());
    // The log of a recording contains messages of the segmenter, too.
    const QEL::TempDir directory;
    facade.setRecordingAudioLogPathName(directory.path().c_str());
    facade.setRecordingAudioLogFileName("recording");
    facade.setMode(0);
    host.hear(std::string(3200, '\0'));
    EXPECT_NE(directory.read("recording.dat").find(second), std::string::npos);
    EXPECT_EQ(device, first);
    EXPECT_EQ(segmenter, first);
    EXPECT_THAT(properties, HasSubstr("completeTimeout=30000"));
    EXPECT_EQ(facade.getDeviceName(-1), second);
}

TEST(FacadeTest, HearsWhatAGrammarAllows) {
    Host host(false);
    orvSetMode(host.handle, 3);
    orvSetResultUpdatedInterval(host.handle, 0);
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1) << host.log();
    EXPECT_EQ(orvSetGrammars(host.handle, "/nowhere.jsgf"), 0);
    EXPECT_THAT(host.log(), HasSubstr("ERROR: can't find grammar: /nowhere.jsgf\n"));
    EXPECT_EQ(orvSetGrammars(host.handle, "/dev/null/locked.jsgf"), 0);
    EXPECT_THAT(host.log(),
                HasSubstr("/locked.jsgf\nWARNING: it can't be read [Not a directory]\n"));
    EXPECT_EQ(orvSetGrammars(host.handle, "#JSGF V1.0; grammar g; public <r> = (("), 0);
    ASSERT_EQ(orvSetGrammars(host.handle, "training/data/numbers.jsgf"), 1) << host.log();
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

    // Noise contains no number. It still gets a result, and so does the next utterance.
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
    // The words are there in written and in spoken form.
    EXPECT_THAT(host.events().back().body, StartsWith("four|seven|two\x01"
                                                      "four|seven|two\x01"));
    EXPECT_EQ(orvUnloadRecognizer(host.handle), 1);
}

TEST(FacadeTest, TellsTheTagsOfWhatIsHeardSoFar) {
    Host host(false);
    orvSetMode(host.handle, ORV_MODE_RECOGNIZE | ORV_MODE_RESULTS | ORV_MODE_UPDATED_TAGS);
    orvSetResultUpdatedInterval(host.handle, 100);
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1);
    ASSERT_EQ(orvSetGrammars(host.handle,
                             "#JSGF V1.0; grammar g;"
                             "public <r> = four {4} seven {7} two {2};"),
              1);
    host.hear(recording("four-seven-two"));
    const std::vector<Seen> events = host.events();
    // An incomplete phrase has no tags yet.
    EXPECT_THAT(events, Contains(Seen{ORV_RESULT_UPDATED, "four\x01\x01"}));
    EXPECT_THAT(events, Contains(Seen{ORV_RESULT_UPDATED,
                                      "four|seven|two\x01\x01\x01"
                                      "4|7|2\x01r"}));
    EXPECT_EQ(events.back().state, ORV_RESULT_ACCEPTED);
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
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1) << host.log();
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

TEST(FacadeTest, EndsThoughItsWorkBecameImpossible) {
    for (int i = 0; i < 50; ++i) {
        Host host(true);
        orvSetMode(host.handle, 0);
        ASSERT_EQ(host.facade().feedDataResume(false, ORV_DATA_PCM_LSB, 1), 1);
        feed(host.facade(), std::vector<short>(1600), 3200);
        host.facade().feedDataPause(false, false);
        orvSetMode(host.handle, ORV_MODE_RECOGNIZE);  // There is no recognizer for this.
    }
}

}  // namespace
