#include <gtest/gtest.h>

#include "biometrics/SpeakerRecognitionUbm.h"
#include "recognition/RecognizerContextDictation.h"
#include "recognition/SampleRecognizer.h"

// The files beside the recognizer for commands.
namespace QEL {
namespace {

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
}

TEST(ShippedFiles, tellSpeakersApart) {
    TessaronInit();
    const Ref<ResourceManager> resources =
        ResourceManager::construct(sample::path("recognizer").c_str());
    const Ref<ISpeakerRecognizer> recognizer = SpeakerRecognizerFactory::loadObject(
        resources->getObjectInputStream("speakers", SpeakerRecognitionUbm::classInfo()->name)
            .get());
    const auto say = [&](const char* phrase, double tract) {
        const Ref<training::SampleVector> samples(new training::SampleVector(
            sample::fromTract(sample::speech(phrase), tract), 16000));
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
        EXPECT_EQ(std::min_element(distances.begin(), distances.end()) - distances.begin(),
                  speaker);
    }
}

}  // namespace
}  // namespace QEL
