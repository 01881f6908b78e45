#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <future>
#include <string>
#include <thread>
#include <vector>

#include "base/ShortMemory.h"
#include "base/TempDir.h"
#include "client/facade/Host.h"
#include "client/recorder/SilentDevice.h"
#include "client/segmenter/Utterances.h"

namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAre;

TEST(AudioInputTest, RefusesSoundThatMemoryCantHold) {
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
    EXPECT_EXIT(feed(), testing::ExitedWithCode(1), "ERROR: out of memory; MALLOC_ARENA_MAX=1 ");
}

/// Adds a second channel, which has noise.
std::string inStereo(const std::string& bytes, std::size_t sampleSize) {
    std::string both;
    for (std::size_t i = 0; i < bytes.size(); i += sampleSize) {
        both += bytes.substr(i, sampleSize) + std::string(sampleSize, static_cast<char>(i * 7));
    }
    return both;
}

TEST(AudioInputTest, PiecesOfAnySizeGiveTheSameUtterances) {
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
        // The utterance is either the whole burst, or 100 frames of 10 ms.
        EXPECT_THAT(whole, Contains(Seen{ORV_UTTERANCE_STARTED, c.dataType < 5 ? "820" : "0"}));
        EXPECT_THAT(whole, Contains(Seen{ORV_UTTERANCE_ENDED, c.dataType < 5 ? "1860" : "1000"}));
    }
}

TEST(AudioInputTest, WarnsOfSoundThatItWillMishear) {
    Host host(false);
    orvSetMode(host.handle, 0);
    host.facade().feedDataResume(false, 7, 2);
    host.facade().feedDataPause(true, false);
    EXPECT_THAT(host.log(), Not(HasSubstr("taken for")));
    EXPECT_EQ(host.facade().feedDataResume(false, 8, 3), 1);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: unknown data type: 8 [taken for 1]\n"
                                      "WARNING: not 1 or 2 channels: 3 [taken for 2]\n"));
}

TEST(AudioInputTest, WarnsOfSpeexThatItWillMishear) {
    // The header stands for 16 kHz and 70 bytes per frame.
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

TEST(AudioInputTest, WarnsOfSoundWithoutSpeech) {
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

TEST(AudioInputTest, WarnsOfTheWrongVolume) {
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

TEST(AudioInputTest, TellsTheLengthAtAnyRate) {
    constexpr int kRate = 22050;
    Host host(false);
    orvSetMode(host.handle, 0);
    orvSetSamplesPerSec(host.handle, kRate);
    ASSERT_EQ(host.facade().feedDataResume(false, 1, 1), 1);
    feed(host.facade(), std::vector<short>(100 * kRate), 2 * kRate);
    host.facade().feedDataPause(false, false);
    EXPECT_EQ(host.events().back(), (Seen{ORV_UTTERANCE_ENDED, "100000"}));
    EXPECT_EQ(host.facade().decode(), 1);
    EXPECT_THAT(host.events().back().body, HasSubstr("\x01"
                                                     "0-100000\x01"));
}

// The segmenter starts to count anew each day, since its counts would overflow otherwise.
TEST(AudioInputTest, KeepsTheTimeOverDays) {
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

// The callback, which runs on the recorder's thread, may begin a new recording. If that has another
// rate, the recorder is replaced meanwhile.
TEST(AudioInputTest, RecordsAnewFromTheCallback) {
    const SilentDevice silence;
    for (const int rate : {16000, 8000}) {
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
                // Don't wait if `orvResume` below delivers the event itself, since it couldn't
                // return then.
                if (std::this_thread::get_id() != caller) isResumed.wait(false);
                orvSetSamplesPerSec(host.handle, rate);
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
}

TEST(AudioInputTest, PausesThoughTheCallbackBeginsAnew) {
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

TEST(AudioInputTest, LogsOnceThatNobodyHearsWhatIsFed) {
    Host host(false);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(host.facade().feedData("ab", 2), 0);
    const std::string log = host.log(), line = "ERROR: can't feed audio data [";
    EXPECT_NE(log.find(line), log.npos);
    EXPECT_EQ(log.find(line), log.rfind(line));
}

// The host may go on listening from the callback of a result, even while another thread waits for
// this result.
TEST(AudioInputTest, PausesThoughTheCallbackListensOn) {
    Host host(true);
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1) << host.log();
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

// With auto pause, recording stops after the first utterance.
TEST(AudioInputTest, RecordsOneUtterance) {
    const QEL::TempDir directory;
    const SilentDevice microphone(directory.write("burst.raw", burstFor48kHz()));
    for (const int rate : {16000, 8000}) {
        Host host(true);
        orvSetMode(host.handle, 0);
        orvSetSamplesPerSec(host.handle, rate);
        host.facade().setAutoPauseEnabled(true);
        host.onEvent([&](const Seen& s) {
            if (s.state == ORV_UTTERANCE_ENDED) {
                EXPECT_FALSE(orvIsActive(host.handle));
            }
        });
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

// Most hosts listen to one command after the other like this.
TEST(AudioInputTest, ListensOnFromTheCallbackOfAResult) {
    const QEL::TempDir directory;
    const SilentDevice microphone(directory.write("burst.raw", burstFor48kHz()));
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

TEST(AudioInputTest, PausesWithoutARecognizer) {
    const SilentDevice silence;
    Host host(true);
    orvSetMode(host.handle, 0);
    ASSERT_EQ(orvResume(host.handle), 1) << host.log();
    orvSetMode(host.handle, ORV_MODE_RECOGNIZE);
    EXPECT_EQ(orvPause(host.handle, 1, 1), 1) << host.log();
    EXPECT_EQ(orvIsActive(host.handle), 0);
}

}  // namespace
