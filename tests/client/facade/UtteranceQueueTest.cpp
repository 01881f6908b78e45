#include <gtest/gtest.h>

#include "client/facade/UtteranceQueue.h"

namespace {

using namespace ORV;
using Work = UtteranceQueue::Work;

std::shared_ptr<Utterance> say(UtteranceQueue& queue, int secondsAgo = 0) {
    const auto u = std::make_shared<Utterance>(Utterance::Kind::Samples, 16000, 0, true, "", "");
    u->beginning -= std::chrono::seconds(secondsAgo);
    u->deactivate();
    queue.begin(u);
    return u;
}

// Otherwise, the speech of a whole night would fill the memory and keep the server busy in the
// morning.
TEST(UtteranceQueue, letsNoSpeechWaitForLong) {
    for (const LinkState link : {LinkState::Off, LinkState::Connecting}) {
        UtteranceQueue queue;
        queue.setThreadStarted(true);
        if (link == LinkState::Connecting) queue.advance(LinkEvent::ConnectAsked);
        say(queue, 31);
        say(queue);
        EXPECT_EQ(queue.waitForWork(), Work::Utterance);
        EXPECT_EQ(queue.getHearer(), Hearer::Nobody);
        queue.finishCurrent();
        queue.announceNews();
        EXPECT_EQ(queue.waitForWork(), Work::News);
        EXPECT_EQ(queue.getHearer(), Hearer::Awaited);
        queue.setLoaded(Loaded::Grammar);
        EXPECT_EQ(queue.getHearer(), link == LinkState::Off ? Hearer::Recognizer : Hearer::Awaited);
    }
}

// A host that falls back to a recognizer loads it first, and then sets its grammars.
TEST(UtteranceQueue, waitsForTheFirstGrammar) {
    UtteranceQueue queue;
    queue.setThreadStarted(true);
    say(queue, 31);
    say(queue);
    queue.setLoaded(Loaded::Recognizer);
    say(queue);
    EXPECT_EQ(queue.getHearer(), Hearer::Nobody) << "it has waited for long enough";
    queue.finishCurrent();
    EXPECT_EQ(queue.getHearer(), Hearer::Awaited);
    EXPECT_FALSE(queue.isRecognizing()) << "else the grammars would be postponed";
    EXPECT_FALSE(queue.canRecognizeHere()) << "a server that heard it may be lost just now";
    queue.setLoaded(Loaded::Grammar);
    EXPECT_TRUE(queue.canRecognizeHere());
    EXPECT_EQ(queue.getHearer(), Hearer::Recognizer);
    EXPECT_TRUE(queue.isRecognizing());
    queue.setLoaded(Loaded::Recognizer);
    queue.finishCurrent();
    say(queue);
    queue.finishCurrent();
    EXPECT_EQ(queue.getHearer(), Hearer::Recognizer) << "this began when there was a recognizer";
}

// Else, whoever adds thousands of grammars would have all of them looked at for each one.
TEST(UtteranceQueue, needsNoFirstGrammarWhenNothingWaits) {
    UtteranceQueue queue;
    queue.setThreadStarted(true);
    queue.setLoaded(Loaded::Recognizer);
    EXPECT_EQ(queue.getLoaded(), Loaded::Grammar);
}

// Else the microphone would stay off while the host asks a server that doesn't answer.
TEST(UtteranceQueue, letsNobodyWaitForAServer) {
    UtteranceQueue queue;
    queue.setThreadStarted(true);
    queue.advance(LinkEvent::ConnectAsked);
    say(queue);
    EXPECT_TRUE(queue.isRecognizing());
    const auto start = std::chrono::steady_clock::now();
    queue.waitWhileRecognizing(5000);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));
}

// Else the next server would hear it after all.
TEST(UtteranceQueue, givesUpWhatWaitsForTheFirstServer) {
    UtteranceQueue queue;
    queue.setThreadStarted(true);
    EXPECT_FALSE(queue.giveUpLeftOver());
    queue.advance(LinkEvent::ConnectAsked);
    say(queue);
    EXPECT_EQ(queue.getHearer(), Hearer::Awaited);
    EXPECT_TRUE(queue.giveUpLeftOver());
    EXPECT_EQ(queue.getHearer(), Hearer::Nobody);
}

// A host may begin anew as soon as it sees the loss, and that sound isn't lost.
TEST(UtteranceQueue, losesServerAndSoundAtOnce) {
    UtteranceQueue queue;
    queue.setThreadStarted(true);
    queue.advance(LinkEvent::ConnectAsked);
    queue.advance(LinkEvent::ServerAccepted);
    queue.advance(AudioEvent::FeedingStarted);
    const auto u = std::make_shared<Utterance>(Utterance::Kind::Samples, 16000, 0, true, "", "");
    queue.begin(u);
    queue.advance(LinkEvent::LinkLost);
    EXPECT_TRUE(queue.isSoundLost());
    EXPECT_EQ(u->getFate(), Fate::Unheard);
    queue.cancel();
    EXPECT_EQ(u->getFate(), Fate::Cancelled);
    // The segmenter may find another one in the last samples.
    const auto later =
        std::make_shared<Utterance>(Utterance::Kind::Samples, 16000, 0, true, "", "");
    queue.begin(later);
    EXPECT_EQ(later->getFate(), Fate::Cancelled);
    EXPECT_TRUE(queue.isSoundLost());
    queue.advance(AudioEvent::FeedingEnded);
    EXPECT_TRUE(queue.isLeftOver());
    queue.advance(AudioEvent::FeedingStarted);
    EXPECT_FALSE(queue.isSoundLost());
}

}  // namespace
