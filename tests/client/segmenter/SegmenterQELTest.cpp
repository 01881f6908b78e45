/*
 * Checks the segmenter that lets a detector in a thread of its own find the utterances. Logged
 * ties a segmenter to a log file and a listener; the tests resume it, feed it, suspend it and then
 * compare the noted events, times and audio, or the messages in the log. Because of the thread,
 * events may come at any time between resume() and the end of suspend(), so results are read after
 * suspend(). One test runs in a child process, where no thread can be made.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

#include "base/ShortMemory.h"
#include "base/TempDir.h"
#include "client/segmenter/SegmenterQEL.h"
#include "client/segmenter/Utterances.h"

namespace ORV {
namespace {

/// A segmenter with a log for its messages.
struct Logged {
    // The order of the members matters: the writer needs the directory, and the segmenter needs
    // the writer. They are destroyed in reverse order, so the log outlives the segmenter.
    QEL::TempDir dir;
    QEL::Ref<LogWriter> writer = LogWriter::construct(nullptr, (dir / "log").c_str());
    SegmenterQEL segmenter;
    Utterances heard;

    Logged(const char* type, const char* properties, int dataType = 1)
        : segmenter(8000, dataType, type, properties, writer.get()) {
        segmenter.setSegmenterListener(&heard);
    }
    std::string log() const { return dir.read("log"); }
};

// attackT and delayT show up as time added around the speech: a phrase from 1055 to 2021 ms is
// expected from about 855 to 2221 ms.
const char* const kSettings = "attackT=200 delayT=200 timeOut=400 threshold=0.05";

TEST(SegmenterQEL, handsOutWhatTheDetectorFinds) {
    for (const int type : {1, 2, 3}) {
        for (const std::size_t piece : {333, 3200, 1000000}) {
            Logged l("Thresh", kSettings, type);
            for (int run = 0; run < 2; ++run) {
                // This clears the notes but keeps the address of `heard`, so the segmenter's
                // listener remains valid. The second run shows that times and state begin anew.
                l.heard = {};
                const std::vector<short> speech = recordedSpeech(40);
                const std::string bytes = encode(speech, type);
                l.segmenter.resume();
                feed(l.segmenter, bytes, piece);
                // The events are compared right after this call, so it must not return before the
                // thread has handled all data.
                l.segmenter.suspend();
                ASSERT_EQ(l.heard.events, "SESE") << type << ' ' << piece;
                const int borders[][2] = {{1055, 2021}, {3666, 5523}};
                for (std::size_t i = 0; i < 2; ++i) {
                    const auto& u = l.heard.all[i];
                    EXPECT_NEAR(u.startMs, borders[i][0] - 200, 100);
                    EXPECT_NEAR(u.endMs, borders[i][1] + 200, 250);
                    // The audio comes out with 16 bytes per ms for each input type, also for type
                    // 3, which has only 8 bytes per ms when fed.
                    EXPECT_NEAR(u.startMs + static_cast<int>(u.audio.size()) / 16, u.endMs, 1);
                    // Type 3 is u-law, which loses precision, so its audio can't equal the
                    // original samples. Type 2 can, and it must come out in the byte order of type
                    // 1.
                    if (type == 3) continue;
                    EXPECT_TRUE(u.audio ==
                                encode(speech, 1).substr(static_cast<std::size_t>(u.startMs) * 16,
                                                         u.audio.size()));
                }
            }
            EXPECT_EQ(l.log(), "");
        }
    }
}

TEST(SegmenterQEL, makesSeveralUtterancesOfEndlessNoise) {
    Logged l("Thresh", kSettings);
    // 310 s of a square wave of 1000 Hz (8 samples per period), which leaves the detector no pause
    // to end at. The utterance is cut after about 300 s, and the rest makes a second one.
    std::vector<short> noise(8000 * 310);
    for (std::size_t i = 0; i < noise.size(); ++i) noise[i] = i % 8 < 4 ? 9000 : -9000;
    l.segmenter.resume();
    feed(l.segmenter, encode(noise, 1), 320000);
    l.segmenter.suspend();
    ASSERT_EQ(l.heard.events, "SELSE");
    const Utterances::Utterance& first = l.heard.all[0];
    const Utterances::Utterance& second = l.heard.all[1];
    EXPECT_NEAR(first.endMs - first.startMs, 300000, 200);
    EXPECT_EQ(second.startMs, first.endMs);
    EXPECT_NEAR(second.endMs, 310000, 1);
    // Together, both utterances must hold all audio from the first start to the end. One ms (16
    // bytes) of difference is allowed.
    EXPECT_NEAR(first.audio.size() + second.audio.size(), (310000 - first.startMs) * 16, 16);
}

TEST(SegmenterQEL, closesAnOpenUtteranceWhenSuspended) {
    Logged l("Thresh", kSettings);
    const std::string bytes = encode(recordedSpeech(40), 1);
    l.segmenter.resume();
    // The data end at 1600 ms, in the middle of the first phrase, so suspend() has to end the
    // utterance there.
    l.segmenter.addData(bytes.data(), 1600 * 16);
    l.segmenter.suspend();
    EXPECT_EQ(l.heard.events, "SE");
    EXPECT_EQ(l.heard.all[0].endMs, 1600);

    l.heard = {};
    // Now the listener itself calls suspend() from within audioEnded(), which must not block. This
    // has to be set after `heard` is cleared, as clearing resets it.
    l.heard.suspendAtEnd = &l.segmenter;
    l.segmenter.resume();
    feed(l.segmenter, bytes, 3200);
    // It may have ended already, depending on how fast the detector's thread is.
    if (l.segmenter.isActive()) l.segmenter.suspend();
    EXPECT_FALSE(l.segmenter.isActive());
    EXPECT_EQ(l.heard.events.substr(0, 2), "SE");

    l.heard.resumesThen = true;
    l.segmenter.resume();
    l.segmenter.addData(bytes.data(), 1600 * 16);
    // This ends the open utterance, and the listener then suspends and resumes from within the
    // event. The segmenter must therefore still be active afterwards. The next suspend() finds no
    // open utterance, so nothing resumes it again.
    l.segmenter.suspend();
    EXPECT_TRUE(l.segmenter.isActive());
    l.segmenter.suspend();
    EXPECT_FALSE(l.segmenter.isActive());
}

TEST(SegmenterQEL, refusesWhatItCantBuild) {
    Logged unknown("Tel", "");
    unknown.segmenter.resume();
    unknown.segmenter.addData("12", 2);
    // Settings are still taken and counted although there is no detector that could use them.
    EXPECT_EQ(unknown.segmenter.setProperties("attackT=300"), 1);
    unknown.segmenter.suspend();
    EXPECT_EQ(unknown.log(),
              "ERROR: can't create segmenter [unknown segmenter type]\n"
              "ERROR: can't use segmenter\nERROR: segmenter is not resumed\n"
              "ERROR: can't use segmenter\n");
    Logged illegal("Thresh", "threshold=5");
    illegal.segmenter.resume();
    EXPECT_EQ(illegal.log(),
              "ERROR: can't create segmenter [Illegal value for speech power threshold ...]\n"
              "ERROR: can't use segmenter\n");
}

TEST(SegmenterQEL, keepsNobodyWaitingForAThreadThatCantBeMade) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) || defined(__arm__)
    GTEST_SKIP() << "The checkers and the emulator need the memory themselves.";
#endif
    // Otherwise, the stacks of ended threads could be used again.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Runs in the child process. If resume() or suspend() waited for the missing thread, the alarm
    // would kill the child after 10 s, and the exit code 0 would not be reached.
    const auto hear = [] {
        const auto log = LogWriter::construct(nullptr, "--");
        QEL::makeMemoryShort(512 << 10);
        SegmenterQEL segmenter(8000, 1, "Thresh", kSettings, log.get());
        ::alarm(10);
        segmenter.resume();
        segmenter.suspend();
        std::_Exit(0);
    };
    // The text is a regular expression, hence the escaped brackets. It needs to match only a part
    // of what the child writes to standard error.
    EXPECT_EXIT(hear(), testing::ExitedWithCode(0),
                "ERROR: can't create segmenter \\[can't create thread\\]\n");
}

TEST(SegmenterQEL, takesSettings) {
    // The quoted value contains a space and an equals sign, which must not disturb the settings
    // behind it: delayT=50 is taken. chunkT=0 is not, so it remains 100.
    Logged l("Gsm", "attackT=300 resourceFileNameTel=\"a b=c\" delayT=50 chunkT=0");
    EXPECT_STREQ(l.segmenter.getProperties(),
                 "windowN=512 sensitivity=0.500000 threshold=0.100000 attackT=300 delayT=50 "
                 "timeOut=300 chunkT=100");
    // attackT has this value already, -1 is no legal sensitivity, and x is unknown, so nothing
    // counts. Zero is legal for the two settings in the next call.
    EXPECT_EQ(l.segmenter.setProperties("attackT=300 timeOutT=300 sensitivity=-1 x=1"), 0);
    EXPECT_EQ(l.segmenter.setProperties("sensitivity=0.0 delayT=0"), 2);
    EXPECT_EQ(l.segmenter.setProperties(nullptr), 0);
    l.segmenter.resume();
    l.segmenter.resume();
    // While the segmenter is resumed, settings are refused without a message: the log shows only
    // the warnings about the second resume() and suspend().
    EXPECT_EQ(l.segmenter.setProperties("attackT=100"), 0);
    l.segmenter.suspend();
    l.segmenter.suspend();
    EXPECT_EQ(l.log(),
              "WARNING: already segmenter is resumed\nWARNING: already segmenter is suspended\n");
}

}  // namespace
}  // namespace ORV
