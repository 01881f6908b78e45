/*
 * Runs the recognizer and the speaker models from the repository on recordings, and checks what a
 * host would notice: words, confidence, effort and who is speaking. The tests for words load a
 * grammar or use dictation, activate a context and decode until the source is finished. The tests
 * for speakers share a fixture that enrolls voices one after another and then compares a new
 * recording with each profile. Limits such as 0.5 for a confidence are part of what the shipped
 * files must meet, so newly trained files can fail here without a change to the code.
 */
#include <gtest/gtest.h>

#include "audio/G711.h"
#include "biometrics/SpeakerRecognitionUbm.h"
#include "recognition/RecognizerContextDictation.h"
#include "recognition/SampleRecognizer.h"
#include "training/Surroundings.h"

// Tests of the shipped recognizer for commands, and of the files that belong to it.
namespace QEL {
namespace {

/// A second of a harsh tone that gets louder and quieter, like that of an animal.
std::vector<short> cry() {
    std::vector<short> samples;
    for (int i = 0; i < 16000; ++i) {
        // A sawtooth with a period of 32 samples, which is 500 Hz at 16000 Hz. It climbs from -1
        // to just below 1 and then drops, which makes it harsh.
        const double tone = i % 32 / 16.0 - 1;
        // Goes from -1 to 1 over the second. The loudness is thus 0 at the start, 2250 after a
        // quarter (3000 * (1 - 0.25)) and 3000 in the middle.
        const double distance = i / 8000.0 - 1;
        samples.push_back(static_cast<short>(3000 * tone * (1 - distance * distance)));
    }
    return samples;
}

TEST(ShippedRecognizer, isSureOnlyOfWhatItsGrammarAllows) {
    const Ref<RecognizerSync> recognizer = sample::recognizer();
    const auto context = dynamicCast<IRecognizerContextGrammar>(recognizer->getContexts()[0]);
    sample::loadNumbers(context->getGrammarSet().get());
    context->setActive(true);
    std::vector<short> backwards = sample::speech();
    std::reverse(backwards.begin(), backwards.end());
    // The same recognizer hears the four recordings in turn, so "nine" must be accepted although
    // garbage came right before it.
    for (const auto& [samples, isAllowed] : {std::pair(sample::speech(), true),
                                             {backwards, false},
                                             {cry(), false},
                                             {sample::speech("nine"), true}}) {
        const Ref<training::SampleVector> source(new training::SampleVector(samples, 16000));
        recognizer->setAudioSource(source.get());
        while (!recognizer->isFinished()) {
            for (const Ref<IRecognizerContext>& heard : recognizer->decode(-1, false)) {
                // A context may also turn audio down by hearing no words. Such a result has no
                // confidence worth checking.
                if (heard->getTokenN() == 0) continue;
                EXPECT_EQ(heard->getConfidence() >= 0.5f, isAllowed) << sample::textOf(*heard);
            }
        }
    }
}

TEST(ShippedRecognizer, hearsAcrossRooms) {
    const Ref<RecognizerSync> recognizer = sample::recognizer();
    const auto context = dynamicCast<IRecognizerContextGrammar>(recognizer->getContexts()[0]);
    sample::loadNumbers(context->getGrammarSet().get());
    context->setActive(true);
    // Leave time for the echo behind the last word, as segmenters do. If the echo were cut off, it
    // could be taken for another word.
    std::vector<short> speech = sample::speech();
    // Half a second of zeros at 16000 Hz, added before the room is applied so that the echo can
    // ring into it.
    speech.resize(speech.size() + 8000);
    constexpr int kRoomN = 40;
    int heardN = 0;
    for (int room = 0; room < kRoomN; ++room) {
        const Ref<training::SampleVector> source(
            new training::SampleVector(training::acrossRoom(speech, room), 16000));
        recognizer->setAudioSource(source.get());
        while (!recognizer->isFinished()) {
            for (const Ref<IRecognizerContext>& heard : recognizer->decode(-1, false)) {
                // Adds 1 only if the words are right and the confidence is high enough. textOf()
                // puts a space behind each word, hence the one at the end.
                heardN +=
                    heard->getConfidence() >= 0.5f && sample::textOf(*heard) == "four seven two ";
            }
        }
    }
    // Nine rooms out of ten must work, so up to four of the 40 may fail.
    EXPECT_GE(heardN, 36);
}

TEST(ShippedRecognizer, findsWordsAmongGarbage) {
    const struct {
        const char* rule;
        const char* heard;
    } cases[] = {{"<GARBAGE> seven <GARBAGE>", "%wildcard seven %wildcard "},
                 // There is no other word here whose models would be scored.
                 {"<GARBAGE>", "%wildcard "}};
    for (const auto& c : cases) {
        // Each case has a recognizer of its own, because the grammar of the case before would
        // otherwise still be enabled and could win.
        const Ref<RecognizerSync> recognizer = sample::recognizer();
        const auto context = dynamicCast<IRecognizerContextGrammar>(recognizer->getContexts()[0]);
        const std::string jsgf =
            std::string("#JSGF V1.0;\ngrammar g;\npublic <g> = ") + c.rule + ";\n";
        RuleGrammarJsgf::loadJsgf(StringReader::construct(jsgf.c_str()).get(), false,
                                  context->getGrammarSet().get())
            ->setEnabled(true);
        context->setActive(true);
        // The recording says "four seven two". In the first case, "four" and "two" must each end
        // up in a wildcard around "seven"; in the second, one wildcard takes everything.
        EXPECT_EQ(sample::hear(*recognizer, sample::speech()), c.heard) << c.rule;
    }
}

TEST(ShippedFiles, takeDownFreeText) {
    TessaronInit();
    const Ref<ResourceManager> resources =
        ResourceManager::construct(sample::path("recognizer").c_str());
    const Ref<RecognizerSync> recognizer =
        RecognizerSync::construct("en-dictation", resources.get());
    // Doesn't own the context. The recognizer keeps it alive until the end of the test.
    IRecognizerContextDictation* dictation = nullptr;
    for (const Ref<IRecognizerContext>& context : recognizer->getContexts()) {
        // The cast gives null for contexts of another kind, which are passed over.
        auto* const found = dynamicCast<IRecognizerContextDictation>(context);
        if (found) dictation = found;
    }
    ASSERT_TRUE(dictation);
    dictation->setActive(true);
    const std::string text = sample::hear(*recognizer, sample::speech());
    // Free text has no grammar to hold it to the right words, so one word that is surely there is
    // enough.
    EXPECT_NE(text.find("seven"), std::string::npos) << text;
    // There must be alternatives for some words.
    const Ref<IConfidenceGraphIterator> graph = dictation->getConfidenceGraph();
    ASSERT_TRUE(graph);
    unsigned long long mostN = 0;
    // Visits the states by index until the final one. `state` starts at 0 and goes up before each
    // jump, so the first round reads the state where the iterator already stands.
    for (unsigned long long state = 0; !graph->isStateFinal(); graph->seekState(++state)) {
        mostN = std::max<unsigned long long>(mostN, graph->getArcN());
    }
    // Two arcs out of one state are two words that compete for the same place.
    EXPECT_GT(mostN, 1);
    // The penalty must be the same as that for grammars. With a lower one, rules for any speech
    // would always win.
    EXPECT_EQ(recognizer->getWildcardModelPenalty(),
              sample::recognizer()->getWildcardModelPenalty());
}

TEST(ShippedFiles, workHarderTheMoreAccuracyTheHostWants) {
    TessaronInit();
    const Ref<ResourceManager> resources =
        ResourceManager::construct(sample::path("recognizer").c_str());
    for (const char* name : {"en", "en-dictation"}) {
        const Ref<RecognizerSync> recognizer = RecognizerSync::construct(name, resources.get());
        for (const Ref<IRecognizerContext>& context : recognizer->getContexts()) {
            if (auto* const grammars = dynamicCast<IRecognizerContextGrammar>(context)) {
                sample::loadNumbers(grammars->getGrammarSet().get());
            }
            // Only one context is active at a time, so the cycles measured belong to it. It is
            // switched off again below, before the next one has its turn.
            context->setActive(true);
            unsigned long long least = 0;
            for (const float accuracy : {0.0f, 0.5f, 1.0f}) {
                recognizer->setSpeedVsAccuracy(accuracy);
                // The counter runs on over the life of the recognizer, so the effort for one
                // recording is a difference.
                const unsigned long long before = recognizer->getProcessingCyclesSpent();
                sample::hear(*recognizer, sample::speech());
                const unsigned long long effort = recognizer->getProcessingCyclesSpent() - before;
                // Each step must cost strictly more than the one before. `least` starts at 0, so
                // the first one must cost something at all.
                EXPECT_GT(effort, least) << name << " " << accuracy;
                least = effort;
            }
            context->setActive(false);
        }
    }
}

// Profiles are kept in the order of enrollment, and the distances and results of a test have the
// same order. Index 1 is thus the second voice that was enrolled. A small distance or a result
// above 0.5 speaks for a match.
class ShippedSpeakers : public testing::Test {
protected:
    void enroll(const std::vector<short>& speech) {
        recognizer_->startEnrollment("somebody");
        say(speech);
        profiles_.pushBack(recognizer_->stopEnrollment());
    }
    void test(const std::vector<short>& speech) {
        recognizer_->startTest(profiles_);
        say(speech);
        // Both arrays are fetched while the test is still running, before stopTest() ends it.
        distances_ = recognizer_->getTestStatistics();
        results_ = recognizer_->getTestResults();
        recognizer_->stopTest();
    }

    Array<float> distances_;
    Array<float> results_;

private:
    static Ref<ISpeakerRecognizer> load() {
        TessaronInit();
        const Ref<ResourceManager> resources =
            ResourceManager::construct(sample::path("recognizer").c_str());
        return SpeakerRecognizerFactory::loadObject(
            resources->getObjectInputStream("speakers", SpeakerRecognitionUbm::classInfo()->name)
                .get());
    }
    void say(const std::vector<short>& speech) {
        const Ref<training::SampleVector> samples(new training::SampleVector(speech, 16000));
        recognizer_->setAudioSource(samples.get());
        // The call in the condition does the work. It takes in audio piece by piece and returns 0
        // when there is no more.
        while (recognizer_->accumulateAudio("", 50000) != 0) {
        }
        // The source is let go here, so that the next recording starts with a new one.
        recognizer_->setAudioSource(nullptr);
    }

    const Ref<ISpeakerRecognizer> recognizer_ = load();
    Array<Ref<IUserProfile>> profiles_;
};

TEST_F(ShippedSpeakers, areToldApart) {
    // Steps through the samples: 0.85 stretches the speech and lowers the voice, 1.15 does the
    // opposite, and 1 leaves it as it is. One recording thus gives three speakers.
    const double tracts[] = {0.85, 1, 1.15};
    for (const double tract : tracts) {
        enroll(sample::fromTract(sample::speech("same-voice-as-nine"), tract));
    }
    for (int speaker = 0; speaker < 3; ++speaker) {
        test(sample::fromTract(sample::speech("nine"), tracts[speaker]));
        // The nearest profile must be the one made with the same step, though from another
        // recording.
        EXPECT_EQ(std::min_element(distances_.begin(), distances_.end()) - distances_.begin(),
                  speaker)
            << distances_[0] << " " << distances_[1] << " " << distances_[2];
    }
}

/// Returns the speech of somebody on the telephone, at 16000 Hz.
std::vector<short> callersSpeech() {
    std::ifstream file(sample::path("tests/client/data/speech.ulaw"), std::ios::binary);
    std::vector<short> samples;
    for (std::istreambuf_iterator<char> i(file), end; i != end; ++i) {
        // The byte must be made unsigned first, because a plain char can be negative.
        samples.push_back(static_cast<short>(ulaw2linear(static_cast<unsigned char>(*i)) / 2));
    }
    // Half a sample per step doubles the rate from 8000 to 16000 Hz: 8000 samples become 15998,
    // with values in between interpolated.
    return sample::fromTract(samples, 0.5);
}

TEST_F(ShippedSpeakers, areNotTakenForStrangers) {
    const std::vector<short> caller = callersSpeech();
    // The caller is enrolled with the first half and tested with the second, so the match can't
    // come from hearing the same audio twice.
    const auto middle = caller.begin() + static_cast<std::ptrdiff_t>(caller.size() / 2);
    enroll(sample::speech("same-voice-as-nine"));
    enroll(sample::speech("four-seven-two"));
    enroll({caller.begin(), middle});
    test({middle, caller.end()});
    EXPECT_LT(results_[0], 0.5f) << distances_[0];
    EXPECT_LT(results_[1], 0.5f) << distances_[1];
    EXPECT_GT(results_[2], 0.5f) << distances_[2];
    // Now the first voice speaks, and the caller has to be the stranger.
    test(sample::speech("nine"));
    EXPECT_GT(results_[0], 0.5f) << distances_[0];
    EXPECT_LT(results_[2], 0.5f) << distances_[2];
}

/// Adds half a second without any sound on both sides.
std::vector<short> amidStillness(std::vector<short> speech) {
    // 8000 samples are half a second at 16000 Hz. The parameter is a copy, so the caller's samples
    // stay as they are.
    speech.insert(speech.begin(), 8000, 0);
    speech.resize(speech.size() + 8000);
    return speech;
}

TEST_F(ShippedSpeakers, areNotTheStillnessAroundThem) {
    enroll(amidStillness(sample::speech("same-voice-as-nine")));
    enroll(amidStillness(sample::speech("four-seven-two")));
    // If stillness counted as speech, both profiles would have a second of it in common with this
    // recording, and the wrong speaker would look alike.
    test(amidStillness(sample::speech("nine")));
    EXPECT_GT(results_[0], 0.5f) << distances_[0];
    EXPECT_LT(results_[1], 0.5f) << distances_[1];
    // The same speech gets the same result again.
    const Array<float> distances = distances_;
    test(amidStillness(sample::speech("nine")));
    // The distances must be exactly equal, so a test may leave no trace in the profiles or in the
    // recognizer.
    EXPECT_EQ(distances_, distances);
}

}  // namespace
}  // namespace QEL
