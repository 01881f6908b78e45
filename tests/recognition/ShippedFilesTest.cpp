#include <gtest/gtest.h>

#include "biometrics/SpeakerRecognitionUbm.h"
#include "recognition/RecognizerContextDictation.h"
#include "recognition/SampleRecognizer.h"

// What the recognizer for commands owes to the way it was made, and the files beside it.
namespace QEL {
namespace {

/// A second of a harsh tone that swells and dies away, as of an animal.
std::vector<short> cry() {
    std::vector<short> samples;
    for (int i = 0; i < 16000; ++i) {
        const double tone = i % 32 / 16.0 - 1;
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
    for (const auto& [samples, isAllowed] : {std::pair(sample::speech(), true),
                                             {backwards, false},
                                             {cry(), false},
                                             {sample::speech("nine"), true}}) {
        const Ref<training::SampleVector> source(new training::SampleVector(samples, 16000));
        recognizer->setAudioSource(source.get());
        while (!recognizer->isFinished()) {
            for (const Ref<IRecognizerContext>& heard : recognizer->decode(-1, false)) {
                if (heard->getTokenN() == 0) continue;
                EXPECT_EQ(heard->getConfidence() >= 0.5f, isAllowed) << sample::textOf(*heard);
            }
        }
    }
}

TEST(ShippedRecognizer, findsWordsAmongGarbage) {
    const Ref<RecognizerSync> recognizer = sample::recognizer();
    const auto context = dynamicCast<IRecognizerContextGrammar>(recognizer->getContexts()[0]);
    const std::string_view jsgf =
        "#JSGF V1.0;\ngrammar g;\npublic <g> = <GARBAGE> seven <GARBAGE>;\n";
    const Ref<MemoryInputStream> bytes(
        new MemoryInputStream(Array<char>(ArrayRange<char>{jsgf.begin(), jsgf.end()})));
    const auto text =
        InputStreamReader::construct(bytes.get(), CharSetProvider::getUtf8CharSet().get());
    RuleGrammarJsgf::loadJsgf(text.get(), false, context->getGrammarSet().get())->setEnabled(true);
    context->setActive(true);
    EXPECT_EQ(sample::hear(*recognizer, sample::speech()), "%wildcard seven %wildcard ");
}

TEST(ShippedFiles, takeDownFreeText) {
    TessaronInit();
    const Ref<ResourceManager> resources =
        ResourceManager::construct(sample::path("recognizer").c_str());
    const Ref<RecognizerSync> recognizer =
        RecognizerSync::construct("en-dictation", resources.get());
    for (const Ref<IRecognizerContext>& context : recognizer->getContexts()) {
        context->setActive(static_cast<bool>(dynamicCast<IRecognizerContextDictation>(context)));
    }
    const std::string text = sample::hear(*recognizer, sample::speech());
    EXPECT_NE(text.find("seven"), std::string::npos) << text;
    // Grammars are heard alike. With less, their garbage rules win over all others.
    EXPECT_EQ(recognizer->getWildcardModelPenalty(),
              sample::recognizer()->getWildcardModelPenalty());
}

TEST(ShippedFiles, tellSpeakersApart) {
    TessaronInit();
    const Ref<ResourceManager> resources =
        ResourceManager::construct(sample::path("recognizer").c_str());
    const Ref<ISpeakerRecognizer> recognizer = SpeakerRecognizerFactory::loadObject(
        resources->getObjectInputStream("speakers", SpeakerRecognitionUbm::classInfo()->name)
            .get());
    const auto say = [&](const char* phrase, double tract) {
        const Ref<training::SampleVector> samples(
            new training::SampleVector(sample::fromTract(sample::speech(phrase), tract), 16000));
        recognizer->setAudioSource(samples.get());
        while (recognizer->accumulateAudio("", 50000) != 0) {
        }
        recognizer->setAudioSource(nullptr);
    };
    const double tracts[] = {0.85, 1, 1.15};
    Array<Ref<IUserProfile>> profiles;
    for (double tract : tracts) {
        recognizer->startEnrollment(String::valueOf(tract));
        say("same-voice-as-nine", tract);
        profiles.pushBack(recognizer->stopEnrollment());
    }
    for (int speaker = 0; speaker < 3; ++speaker) {
        recognizer->startTest(profiles);
        say("nine", tracts[speaker]);
        const Array<float> distances = recognizer->getTestStatistics();
        recognizer->stopTest();
        EXPECT_EQ(std::min_element(distances.begin(), distances.end()) - distances.begin(), speaker)
            << distances[0] << " " << distances[1] << " " << distances[2];
    }
}

}  // namespace
}  // namespace QEL
