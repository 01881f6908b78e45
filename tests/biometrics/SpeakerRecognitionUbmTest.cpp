#include "biometrics/SpeakerRecognitionUbm.h"

#include <gtest/gtest.h>

#include <random>

#include "base/Exception.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "feature/FeatDither.h"
#include "modeler/MixGaussDiagMap8Linear.h"
#include "recognition/TessaronInit.h"

namespace QEL {
namespace {

using Frame = std::vector<float>;

/// A feature that returns the frames of a list, one each 10 ms.
class ListFeature : public Feature {
public:
    static constexpr Class class_{"test/ListFeature", 0, nullptr};
    const Class* getClass() const override { return &class_; }
    static const Class* classInfo() { return &class_; }
    static Ref<ListFeature> readAndConstruct(ObjectInputStream*) { return new ListFeature; }

    bool nextFrame() override {
        if (next >= frames.size()) return false;
        const Frame& frame = frames[next++];
        int* out = nextOutput(static_cast<unsigned>(frame.size()));
        for (std::size_t d = 0; d < frame.size(); ++d) out[d] = toValue(frame[d]);
        return true;
    }
    unsigned int getDimN() const override { return 2; }
    Array<Ref<Feature>> getSourceFeatures() const override { return {}; }
    float getFramesPerSecond() const override { return 100.0f; }
    void write(ObjectOutputStream*) const override {}

    std::vector<Frame> frames;
    std::size_t next = 0;
};

/// The means of the background model's Gaussians. The first one is silence, the others belong to
/// two classes.
const std::vector<Frame> kMeans = {{-9, -9}, {0, 0}, {4, 0}, {0, 4}, {4, 4}, {8, 0}, {8, 4}};

Ref<MixGaussDiagMap8Linear> makeUbm(const std::vector<Frame>& means = kMeans) {
    const int n = static_cast<int>(means.size());
    Matrix<float> meanRows(n, 2);
    Matrix<float> invCovs(n, 2);
    Vector<float> costs;
    costs.resize(n);
    for (int g = 0; g < n; ++g) {
        for (int d = 0; d < 2; ++d) {
            meanRows[g][d] = means[static_cast<std::size_t>(g)][static_cast<std::size_t>(d)];
            invCovs[g][d] = 0.5f + 0.01f * static_cast<float>(d);
        }
        costs[g] = 2.0f;
    }
    return MixGaussDiagMap8Linear::construct(
        meanRows, invCovs, costs,
        {{"/ubm/", 0, n, INDEXNULL},
         {"/sil/", 0, 1, INDEXNULL},
         {"/female/", 1, 3, INDEXNULL},
         {"/male/", 4, n - 4, INDEXNULL}},
        false, 0.0f, 0.0f);
}

class SpeakerRecognitionUbmTest : public testing::Test {
protected:
    SpeakerRecognitionUbmTest() {
        TessaronInit();
        recognizer = make({"/female/", "/male/"});
    }

    Ref<SpeakerRecognitionUbm> make(const Array<String>& classes) {
        return new SpeakerRecognitionUbm("voices", makeUbm().get(), "/ubm/", "/sil/", "/male/",
                                         "/female/", classes, feature.get(), nullptr, nullptr,
                                         0.0f);
    }

    /// Makes frames near some of the Gaussians, moved by (dx, dy) as a speaker's voice would do.
    std::vector<Frame> voice(float dx, float dy, int n, std::size_t first = 1) {
        std::vector<Frame> frames;
        std::normal_distribution<float> noise(0.0f, 0.5f);
        for (int i = 0; i < n; ++i) {
            const Frame& mean =
                kMeans[first + static_cast<std::size_t>(i) % (kMeans.size() - first)];
            frames.push_back({mean[0] + dx + noise(random), mean[1] + dy + noise(random)});
        }
        return frames;
    }
    static std::vector<Frame> silence(int n) {
        return std::vector<Frame>(static_cast<std::size_t>(n), kMeans[0]);
    }
    int say(const std::vector<Frame>& frames, int ms = -1) {
        feature->frames = frames;
        feature->next = 0;
        return recognizer->accumulateAudio("", ms);
    }
    Ref<IUserProfile> enroll(const char* name, float dx, float dy) {
        recognizer->startEnrollment(name);
        say(voice(dx, dy, 600));
        return recognizer->stopEnrollment();
    }
    /// Returns the cohort. The test isn't stopped.
    Array<Ref<IUserProfile>> testAdaBesideCohort() {
        Array<Ref<IUserProfile>> cohort = {enroll("c", 0.3f, 0.3f), enroll("d", -0.5f, 0.2f)};
        recognizer->setCohortSet(cohort);
        recognizer->startTest({enroll("Ada", 0.8f, 0.0f)});
        say(voice(0.8f, 0.0f, 200));
        return cohort;
    }

    std::mt19937 random{7};
    Ref<ListFeature> feature{new ListFeature};
    Ref<SpeakerRecognitionUbm> recognizer;
};

TEST_F(SpeakerRecognitionUbmTest, knowsWhoIsSpeaking) {
    const Array<Ref<IUserProfile>> profiles = {enroll("Ada", 0.8f, 0.0f), enroll("Bob", -0.8f, 0.0f),
                                               enroll("Eve", 0.0f, 0.8f)};
    const float voices[][2] = {{0.8f, 0.0f}, {-0.8f, 0.0f}, {0.0f, 0.8f}};
    for (int speaker = 0; speaker < 3; ++speaker) {
        recognizer->startTest(profiles);
        say(voice(voices[speaker][0], voices[speaker][1], 300));
        EXPECT_NEAR(recognizer->getTestLength(), 3000.0f, 60.0f);
        const Array<float> statistics = recognizer->getTestStatistics();
        const Array<float> results = recognizer->getTestResults();
        for (int other = 0; other < 3; ++other) {
            if (other == speaker) continue;
            EXPECT_LT(statistics[speaker], statistics[other]);
            EXPECT_GT(results[speaker], results[other]);
        }
        EXPECT_LT(statistics[speaker], 0.0f) << "Closer than everybody's speech.";
        recognizer->stopTest();
    }
}

TEST_F(SpeakerRecognitionUbmTest, aCohortGivesTheSameAnswerTwice) {
    testAdaBesideCohort();
    const float first = recognizer->getTestStatistics()[0];
    EXPECT_EQ(recognizer->getTestStatistics()[0], first);

    const std::string stored =
        written([&](ObjectOutputStream* out) { recognizer->saveCohortSet(out); });
    recognizer->loadCohortSet(streamOver(stored).get());
    // Costs are rounded when they are stored.
    const auto getStored = [&] {
        return written([&](ObjectOutputStream* out) { recognizer->saveCohortSet(out); });
    };
    const std::string again = getStored();
    EXPECT_EQ(again.size(), stored.size());
    EXPECT_THROW(recognizer->loadCohortSet(streamOver(streamBytes(-1)).get()), IOException);
    EXPECT_EQ(getStored(), again);
}

TEST_F(SpeakerRecognitionUbmTest, aCohortIsComparedByTheFramesThatItHeard) {
    Array<Ref<IUserProfile>> cohort = testAdaBesideCohort();
    const float before = recognizer->getTestStatistics()[0];
    recognizer->startEnrollment("Eve");
    EXPECT_EQ(recognizer->getTestStatistics()[0], before);
    recognizer->setCohortSet(cohort);
    say(voice(0.8f, 0.0f, 200));
    EXPECT_NEAR(recognizer->getTestStatistics()[0], before, 0.2f);
}

TEST_F(SpeakerRecognitionUbmTest, silenceLeavesTheProfileAlone) {
    const Ref<IUserProfile> ada = enroll("Ada", 0.8f, 0.0f);
    const Ref<SpeechPrintUbm> print = SpeakerRecognitionUbm::getSpeechPrint(ada.get(), "voices");
    for (const int mode : {0, 1}) {
        recognizer->startEnrollment(ada.get(), mode);
        say(silence(500));
        EXPECT_EQ(messageOf([&] { recognizer->stopEnrollment(); }),
                  "No speech to learn a voice from.");
        EXPECT_FALSE(recognizer->isEnrolling());
        EXPECT_EQ(SpeakerRecognitionUbm::getSpeechPrint(ada.get(), "voices"), print);
    }
    recognizer->startEnrollment(ada.get(), 0);
    say(voice(0.0f, 0.0f, 300));
    recognizer->cancelEnrollment();
    EXPECT_EQ(recognizer->stopEnrollment(), nullptr);
    EXPECT_EQ(SpeakerRecognitionUbm::getSpeechPrint(ada.get(), "voices"), print);
}

TEST_F(SpeakerRecognitionUbmTest, goesOnFromAnEarlierPrint) {
    const Ref<IUserProfile> ada = enroll("Ada", 0.8f, 0.0f);
    const auto massOf = [&] {
        float sum = 0.0f;
        for (float m : SpeakerRecognitionUbm::getSpeechPrint(ada.get(), "voices")->getMasses()) {
            sum += m;
        }
        return sum;
    };
    EXPECT_NEAR(massOf(), 600.0f, 15.0f);
    recognizer->startEnrollment(ada.get(), 1);
    say(voice(0.8f, 0.0f, 300));
    recognizer->stopEnrollment();
    EXPECT_NEAR(massOf(), 900.0f, 30.0f);
}

TEST_F(SpeakerRecognitionUbmTest, countsAudioAndClasses) {
    recognizer->startEnrollment("Ada");
    EXPECT_EQ(say(voice(0, 0, 50), 300), 300);
    EXPECT_EQ(say(voice(0, 0, 50), 5), 10) << "At least one frame.";
    EXPECT_EQ(say({}), 0);
    say(silence(100));
    EXPECT_NEAR(recognizer->getEnrollmentLength(), 310.0f, 20.0f);
    const Ref<IUserProfile> ada = recognizer->stopEnrollment();
    EXPECT_GT(recognizer->getClassScore(ada.get(), "/female/"), 5.0f);
    EXPECT_EQ(messageOf([&] { recognizer->getClassScore(ada.get(), "/child/"); }),
              "No such speaker class: /child/");
    EXPECT_EQ(messageOf([&] { recognizer->getClassScore("/male/"); }),
              "Neither an enrollment nor a test is running.");
}

// The noise that front ends add to stillness may be like speech.
TEST_F(SpeakerRecognitionUbmTest, hearsNoVoiceInStillness) {
    const Ref<FeatDither> frontEnd(new FeatDither(feature.get(), 2, 100));
    recognizer = new SpeakerRecognitionUbm("voices", makeUbm().get(), "/ubm/", "/sil/", String(),
                                           String(), {}, frontEnd.get(), nullptr, nullptr, 0.0f);
    const std::vector<Frame> stillness(200, {8, -8});
    std::vector<Frame> frames(100, {10, 4});
    frames.insert(frames.begin(), stillness.begin(), stillness.end());
    recognizer->startEnrollment("Ada");
    EXPECT_EQ(say(frames), 3000);
    EXPECT_NEAR(recognizer->getEnrollmentLength(), 1000.0f, 20.0f);
    recognizer->startTest({recognizer->stopEnrollment()});
    say(frames);
    EXPECT_NEAR(recognizer->getTestLength(), 1000.0f, 20.0f);
    recognizer->startEnrollment("Eve");
    say(stillness);
    EXPECT_EQ(messageOf([&] { recognizer->stopEnrollment(); }),
              "No speech to learn a voice from.");
}

TEST_F(SpeakerRecognitionUbmTest, refusesWhatDoesNotFit) {
    const Ref<IUserProfile> ada = enroll("Ada", 0.8f, 0.0f);
    std::vector<Frame> more = kMeans;
    more.push_back({2, 2});
    const Ref<SpeakerRecognitionUbm> later(
        new SpeakerRecognitionUbm("voices", makeUbm(more).get(), "/ubm/", "/sil/", String(),
                                  String(), {}, feature.get(), nullptr, nullptr, 0.0f));
    const char* text = "The voice was learnt by another speaker recognizer: enroll it anew.";
    EXPECT_EQ(messageOf([&] { later->startTest({ada}); }), text);
    EXPECT_EQ(messageOf([&] { later->startEnrollment(ada.get(), 1); }), text);
    const Ref<SpeechPrintUbm> print = SpeakerRecognitionUbm::getSpeechPrint(ada.get(), "voices");
    Array<unsigned short> index = print->getGaussIndex();
    index[0] = static_cast<unsigned short>(print->getAdaptedMap()->getGaussN());
    const Ref<DbUserProfile> record(new DbUserProfile("outside", false));
    record->setProperty(Ref(new SpeechPrintUbm("voices", "Ada", print->getAdaptedMap().get(), index,
                                               print->getMasses()))
                            .get());
    const Ref<IUserProfile> outside(new UserProfile(record.get()));
    EXPECT_EQ(messageOf([&] { recognizer->startTest({outside}); }), text);
    EXPECT_EQ(messageOf([&] { recognizer->startEnrollment(outside.get(), 1); }), text);
    const Ref<IUserProfile> eve(new UserProfile(Ref(new DbUserProfile("Eve", false)).get()));
    EXPECT_EQ(messageOf([&] { later->startTest({eve}); }),
              "Need SpeechPrintUbm objects produced by: voices");
    EXPECT_FALSE(later->isTesting());
    EXPECT_FALSE(later->isEnrolling());
    EXPECT_EQ(messageOf([&] { make({"/female/", "/female/"}); }),
              "Class already specified: /female/");
    EXPECT_EQ(messageOf([&] { make({"/child/"}); }), "Undefined model /child/");
    recognizer->startTest({ada});
    EXPECT_THROW(recognizer->startTest({nullptr}), IllegalArgumentException);
    EXPECT_FALSE(recognizer->isTesting()) << "Nobody takes Ada's results for another's.";
}

TEST_F(SpeakerRecognitionUbmTest, storedFormsComeBackOrGiveAnException) {
    registerReader<ListFeature>();
    const std::string stored = written([&](ObjectOutputStream* out) { recognizer->saveObject(out); });
    const Ref<ISpeakerRecognizer> copy =
        SpeakerRecognizerFactory::loadObject(streamOver(stored).get());
    EXPECT_EQ(written([&](ObjectOutputStream* out) { copy->saveObject(out); }), stored);
    forEachDamage(stored, [](const std::string& bytes) {
        const Ref<ISpeakerRecognizer> r =
            SpeakerRecognizerFactory::loadObject(streamOver(bytes).get());
        if (!r) return;
        r->startEnrollment("x");
        r->accumulateAudio("", -1);
    });

    const Ref<IUserProfile> ada = enroll("Ada", 0.8f, 0.0f);
    const Ref<SpeechPrintUbm> print = SpeakerRecognitionUbm::getSpeechPrint(ada.get(), "voices");
    const std::string bytes = written([&](ObjectOutputStream* out) { out->writeReference(print); });
    const Ref<IUserProfile> loaded =
        SpeakerRecognizerFactory::loadSpeechPrint(streamOver(bytes).get());
    recognizer->startTest({ada, loaded});
    say(voice(0.8f, 0.0f, 100));
    const Array<float> statistics = recognizer->getTestStatistics();
    EXPECT_NEAR(statistics[0], statistics[1], 0.02f) << "Costs are rounded when they are stored.";
    EXPECT_TRUE(SpeakerRecognitionUbm::getSpeechPrint(loaded.get(), "voices")->equal(print.get()));
    const std::string older = streamBytes(0, String("voices"), String("Ada"), 0.5f);
    EXPECT_EQ(messageOf([&] { SpeechPrintUbm::readAndConstruct(streamOver(older).get()); }),
              "cannot deserialized version 0 of object com/trevix/biometrics/SpeechPrintUbm");
    forEachDamage(bytes, [&](const std::string& damaged) {
        recognizer->startTest({SpeakerRecognizerFactory::loadSpeechPrint(streamOver(damaged).get())});
        say(voice(0.8f, 0.0f, 5));
        recognizer->getTestResults();
    });
}

}  // namespace
}  // namespace QEL
