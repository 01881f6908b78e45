#include <gmock/gmock.h>

#include <future>

#include "client/facade/Host.h"
#include "client/facade/ScriptedRecognizer.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Step = ScriptedRecognizer::Step;

/// A result that can't be read. The recognizer is still at work when this fails.
class UnreadableResult : public ResultContext {
    String getWrittenForm(unsigned int) const override { QEL_THROW(Exception, "broken"); }
};

class DecodingTest : public testing::Test {
protected:
    DecodingTest() {
        orvSetMode(host_.handle, 3);
        EXPECT_TRUE(host_.facade().allocate(recognizer_.get(), directory_.path().c_str()))
            << host_.log();
        EXPECT_EQ(orvSetGrammars(host_.handle, "#JSGF V1.0; grammar g; public <r> = one;"), 1)
            << host_.log();
    }

    static QEL::Ref<ResultContext> heard(const char* word, float confidence, bool isFinal = true) {
        const QEL::Ref<ResultContext> result(new ResultContext);
        if (word) result->tokens = {{word, word, confidence, 100, 400}};
        result->confidence = confidence;
        result->isFinal = isFinal;
        return result;
    }

    /// Recognises an utterance with these steps and returns its events.
    std::vector<Seen> decode(std::vector<Step> steps) {
        recognizer_->steps = std::move(steps);
        const std::size_t n = host_.events().size() + 2;
        host_.facade().feedDataResume(false, 1, 1);
        feed(host_.facade(), std::vector<short>(16000), 32000);
        host_.facade().feedDataPause(false, false);
        EXPECT_TRUE(host_.facade().decode());
        const std::vector<Seen> all = host_.events();
        return {all.begin() + static_cast<std::ptrdiff_t>(n), all.end()};
    }

    const QEL::TempDir directory_;
    const QEL::Ref<ScriptedRecognizer> recognizer_{new ScriptedRecognizer};
    Host host_{false};
};

TEST_F(DecodingTest, acceptsAndRejects) {
    const Step nothing{};
    const Step one{{heard("one", 0.5f)}};
    const Step two{{heard("two", 0.75f)}};
    const QEL::Ref<ResultContext> unreadable(new UnreadableResult);
    unreadable->tokens = {{"one", "one", 1, 100, 400}};
    unreadable->confidence = 1;
    const struct {
        const char* what;
        int completeTimeout;
        std::vector<Step> steps;
        int state;
        const char* body;
    } cases[] = {
        {"at the confidence level", 30000, {nothing, one}, 10, "one\x01one\x01"},
        {"nothing heard", 30000, {nothing, nothing}, 11, "o"},
        {"too uncertain", 30000, {{{heard("one", 0.25f)}}}, 11, "o"},
        {"no words", 30000, {{{heard(nullptr, 1)}}}, 11, "o"},
        {"the second context", 30000, {{{heard("one", 0.25f), heard("two", 1)}}}, 10, "two\x01"},
        {"the first result only", 30000, {one, two}, 10, "one\x01"},
        {"several results",
         400,
         {one, two},
         10,
         "one\x01one\x01"
         "100-400|100-400\x01\x01\x01\ntwo\x01"},
        {"a failure", 400, {nothing, {{}, "broken"}}, 11, "?"},
        {"a failure behind a result", 400, {one, {{}, "broken"}}, 11, "one\x01"},
        {"a failure between steps", 400, {{{unreadable}}, nothing, nothing}, 11, "?"},
    };
    orvSetConfidenceLevel(host_.handle, 0.5f);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        host_.facade().setCompleteTimeout(c.completeTimeout);
        const std::vector<Seen> events = decode(c.steps);
        ASSERT_EQ(events.size(), 2u);
        EXPECT_EQ(events[0].state, ORV_RESULT_CREATED);
        EXPECT_EQ(events[1].state, c.state);
        EXPECT_THAT(events[1].body, StartsWith(c.body));
    }
    EXPECT_THAT(host_.log(), HasSubstr("ERROR: can't recognize sample stream buffer [broken]\n"));
    EXPECT_THAT(host_.log(), Not(HasSubstr("PROCESSING")));
}

TEST_F(DecodingTest, tellsWhatItHearsMeanwhile) {
    const Step open{{heard("one", 0.5f, false)}};
    orvSetResultUpdatedInterval(host_.handle, 150);
    const std::vector<Seen> events = decode({open, open, open, open, open});
    ASSERT_EQ(events.size(), 4u);
    EXPECT_EQ(events[1], (Seen{ORV_RESULT_UPDATED, "one"}));
    EXPECT_EQ(events[2], (Seen{ORV_RESULT_UPDATED, "one"}));

    // Words that came after the refused result and weren't complete are no reason for the
    // rejection.
    orvSetConfidenceLevel(host_.handle, 0.75f);
    const Step refused{{heard("one", 0.5f)}};
    EXPECT_EQ(decode({refused, open, open, {}}).back(), (Seen{ORV_RESULT_REJECTED, "o"}));
}

// Updates only tell words of the present sentence, each once.
TEST_F(DecodingTest, tellsOnceWhichWordsAreFinal) {
    const Step open{{heard("one", 0.5f, false)}};
    open.results[0]->finalizedN = 1;
    orvSetMode(host_.handle, ORV_MODE_RECOGNIZE | ORV_MODE_RESULTS | ORV_MODE_UPDATED_FINAL);
    orvSetResultUpdatedInterval(host_.handle, 100);
    host_.facade().setCompleteTimeout(800);
    std::string updates;
    for (const Seen& s : decode({open, open, {{heard("one", 0.5f)}}, open, open})) {
        if (s.state == ORV_RESULT_UPDATED) updates += s.body;
    }
    EXPECT_EQ(updates, "〉one》one〉one》one");
}

// The recognizer gets faster after the first second of sound, but never beyond the setting that the
// host has at that moment.
TEST_F(DecodingTest, tradesAccuracyForSpeed) {
    host_.facade().setTargetDecodingRate(0.5f);
    host_.onEvent([&](const Seen& s) {
        if (s.state != ORV_RESULT_UPDATED) return;
        std::this_thread::sleep_for(std::chrono::milliseconds(1010));
        orvSetSpeedVsAccuracy(host_.handle, 0.25f);
    });
    const std::vector<Step> second(10, {{heard("one", 0.5f, false)}});
    // The callback is slow in the eighth step of the first utterance, and in the ninth step of the
    // second.
    for (const int interval : {800, 900}) {
        orvSetResultUpdatedInterval(host_.handle, interval);
        decode(second);
    }
    // The first value is that at the beginning of an utterance, the second one that in its tenth
    // step. Only the later delay makes the recognizer faster.
    EXPECT_THAT(recognizer_->speeds, testing::ElementsAre(0.5f, 0.25f, 0.25f, 0.0f));
}

// Words that were said before the call still count, though the recognizer needs a further step to
// return them.
TEST_F(DecodingTest, cancels) {
    host_.onEvent([&](const Seen& s) {
        if (s.state == ORV_RESULT_CREATED) orvCancelRecognizing(host_.handle);
    });
    EXPECT_EQ(decode({{}, {}, {}}).back(), (Seen{ORV_RESULT_REJECTED, "c"}));
    EXPECT_EQ(decode({{}, {{heard("one", 1)}}}).back().state, ORV_RESULT_ACCEPTED);
    EXPECT_EQ(recognizer_->finishNowN, 5);
    EXPECT_THAT(host_.log(), HasSubstr("WARNING: canceled decoding\n"));
}

// The segmenter "Thresh" looks at the last audio only when it is suspended.
TEST_F(DecodingTest, cancelsWhatIsFoundAtTheEnd) {
    const std::vector<short> sound = burst();
    recognizer_->steps = {{}, {}};
    host_.facade().setSegmenterType("Thresh");
    ASSERT_EQ(host_.facade().feedDataResume(true, 1, 1), 1);
    feed(host_.facade(), {sound.begin() + 14000, sound.begin() + 30000}, 32000);
    host_.facade().feedDataPause(true, false);
    EXPECT_TRUE(host_.facade().decode());
    EXPECT_EQ(host_.events().back(), (Seen{ORV_RESULT_REJECTED, "c"}));
}

TEST_F(DecodingTest, cancelsWhatStillWaitsWhenTheHostBeginsAnew) {
    recognizer_->steps = {{}, {}};
    for (const bool cancel : {true, false}) {
        host_.facade().feedDataResume(false, 1, 1);
        feed(host_.facade(), std::vector<short>(16000), 32000);
        host_.facade().feedDataPause(cancel, false);
    }
    EXPECT_TRUE(host_.facade().decode());
    EXPECT_EQ(host_.events().back(), (Seen{ORV_RESULT_REJECTED, "c"}));
    EXPECT_TRUE(host_.facade().decode());
    EXPECT_EQ(host_.events().back(), (Seen{ORV_RESULT_REJECTED, "o"}));
}

TEST_F(DecodingTest, hearsNothingWithoutGrammar) {
    host_.facade().setRuleGrammarEnabled("*", "*", false);
    EXPECT_EQ(decode({{}, {}}).back(), (Seen{ORV_RESULT_REJECTED, "x"}));
    EXPECT_THAT(host_.log(), HasSubstr("WARNING: no grammar is active [orvSetGrammars sets one]"));
    orvSetMode(host_.handle, 1);
    EXPECT_THAT(decode({{}}).back().body, StartsWith("dummy\x01"));
}

TEST_F(DecodingTest, hearsAllOfAnUtteranceThatWasWanted) {
    host_.facade().setRuleGrammarEnabled("*", "*", false);
    const auto setMode = [&](int recognize) {
        orvSetMode(host_.handle, recognize | ORV_MODE_RESULTS | ORV_MODE_UTTERANCE);
    };
    setMode(ORV_MODE_RECOGNIZE);
    host_.facade().feedDataResume(false, 1, 1);
    feed(host_.facade(), std::vector<short>(8000), 16000);
    setMode(0);
    feed(host_.facade(), std::vector<short>(8000), 16000);
    host_.facade().feedDataPause(false, false);
    setMode(ORV_MODE_RECOGNIZE);
    EXPECT_TRUE(host_.facade().decode());
    EXPECT_THAT(host_.events().back().body, HasSubstr("\x01"
                                                      "0-1000\x01"));
}

/// Tells when it is prepared for a grammar with the name "next".
class WatchedContext : public ResultContext {
public:
    std::promise<void> isReady;

private:
    void setActive(bool isActive) override {
        if (isActive && !isTold_ && grammars->getGrammar("next")) {
            isTold_ = true;
            isReady.set_value();
        }
    }
    bool isTold_ = false;
};

TEST(PreparationTest, isOverBeforeTheNextUtterance) {
    const QEL::TempDir directory;
    const QEL::Ref<WatchedContext> context(new WatchedContext);
    const QEL::Ref<ScriptedRecognizer> recognizer(new ScriptedRecognizer(context.get()));
    recognizer->steps = {{}};
    Host host(true);
    OrvDsrsRecognizer& facade = host.facade();
    ASSERT_TRUE(facade.allocate(recognizer.get(), directory.path().c_str())) << host.log();
    std::string logOfUtterance;
    host.onEvent([&](const Seen& s) {
        if (s.state == ORV_RESULT_CREATED) {
            orvSetGrammars(host.handle, "#JSGF V1.0; grammar next; public <r> = two;");
        }
        if (s.state == ORV_RESULT_REJECTED) logOfUtterance = host.log();
    });
    facade.feedDataResume(false, 1, 1);
    feed(facade, std::vector<short>(1600), 3200);
    facade.feedDataPause(false, true);
    EXPECT_EQ(context->isReady.get_future().wait_for(std::chrono::seconds(30)),
              std::future_status::ready);
    EXPECT_THAT(logOfUtterance, HasSubstr("WARNING: postponed setting grammars: "));
    EXPECT_THAT(logOfUtterance, Not(HasSubstr("INFO: loaded grammar: ")));
}

void hearNine(Host& host) {
    const std::string sound = recording("nine");
    host.facade().feedDataResume(false, 1, 1);
    host.facade().feedData(sound.data(), static_cast<int>(sound.size()));
    host.facade().feedDataPause(false, true);
}

// The word that the host adds must be there when the grammar is prepared.
TEST(PreparationTest, waitsForNewWords) {
    Host host(true);
    ASSERT_EQ(orvLoadRecognizer(host.handle, "recognizer/en.tn.gz"), 1) << host.log();
    host.onEvent([&](const Seen& s) {
        if (s.state != ORV_RESULT_CREATED) return;
        host.facade().setProfileWords("naiin naiin  \"N AY N\"");
        orvSetGrammars(host.handle, "#JSGF V1.0; grammar g; public <r> = naiin;");
    });
    for (int i = 0; i < 2; ++i) hearNine(host);
    EXPECT_THAT(host.events().back().body, StartsWith("naiin:"));
    EXPECT_THAT(host.log(), Not(HasSubstr("can't hear words")));
}

// The host may set the path of a file before it writes the file.
TEST(PreparationTest, waitsForFiles) {
    const QEL::TempDir directory;
    Host host(true);
    ASSERT_EQ(orvLoadRecognizer(host.handle, "recognizer/en.tn.gz"), 1) << host.log();
    host.onEvent([&](const Seen& s) {
        if (s.state != ORV_RESULT_CREATED) return;
        orvSetGrammars(host.handle, (directory / "late.jsgf").c_str());
    });
    hearNine(host);
    directory.write("late.jsgf", "#JSGF V1.0; grammar late; public <r> = nine;");
    hearNine(host);
    EXPECT_THAT(host.events().back().body, StartsWith("nine:"));
}

// When one recognizer is done, the host may listen on at once, though the other one still waits for
// silence.
TEST(UnloadingTest, doesNotWaitForWhatComesLater) {
    const QEL::TempDir directory;
    Host host(true);
    OrvDsrsRecognizer& facade = host.facade();
    orvSetMode(host.handle, 0);
    for (int round = 0; round < 200; ++round) {
        facade.allocate(new ScriptedRecognizer, directory.path().c_str());
        facade.feedDataResume(false, 1, 1);
        auto other = std::async(std::launch::async, [&] { facade.deallocate(); });
        facade.deallocate();
        facade.feedDataResume(false, 1, 1);
        const bool isOver = other.wait_for(std::chrono::seconds(30)) == std::future_status::ready;
        facade.feedDataPause(true, true);
        ASSERT_TRUE(isOver) << round;
    }
}

}  // namespace
