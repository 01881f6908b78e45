#pragma once

#include "biometrics/ISpeakerRecognizer.h"
#include "biometrics/SpeechPrint.h"
#include "feature/Feature.h"
#include "recognition/UserProfile.h"

namespace QEL {

/// Recognises speakers by how their speech differs from that of all people, for which there is a
/// background model. Its mixtures are ranges of Gaussians: one with all of them, one for silence,
/// and one for each class of speakers. Only one thread at a time may use the object.
class SpeakerRecognitionUbm : public ISpeakerRecognizer {
    QEL_OBJECT("com/trevix/biometrics/SpeakerRecognitionUbm", ISpeakerRecognizer)

public:
    /// `featureProfile` and `filterFeature` may be null. A frame is only used if the first value of
    /// the filter's frame reaches `filterThreshold`. The legacy classes have no effect; they are
    /// only kept for storing.
    SpeakerRecognitionUbm(const String& name, MixGaussMap* ubm, const String& ubmMixtureName,
                          const String& silenceMixtureName, const String& legacyClassB,
                          const String& legacyClassA, const Array<String>& classNames,
                          Feature* feature, Properties* featureProfile, Feature* filterFeature,
                          float filterThreshold);
    static Ref<SpeakerRecognitionUbm> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<SpeakerRecognitionUbm>(); }
    void write(ObjectOutputStream* out) const;

    Ref<IObjectDescriptor> getObjectDescriptor() const override;
    void saveObject(ObjectOutputStream* out) const override { out->writeReference(this); }
    const String& getName() const override { return name_; }
    Array<String> getClasses() const override { return classNames_; }
    void setAudioSource(IAudioStream* stream) override;
    int getSupportedFrameRate(const IAudioStream* stream) override;
    void setNormalizationParameters(const Array<float>& parameters) override;

    // Enrollment
    void startEnrollment(IUserProfile* profile, int mode) override;
    void startEnrollment(const String& key) override;
    bool isEnrolling() const override { return static_cast<bool>(enrollProfile_); }
    float getEnrollmentLength() override;
    Ref<IUserProfile> stopEnrollment() override;
    void cancelEnrollment();
    bool isEnrolled(IUserProfile* profile) override;
    /// The voice print with this name in the profile, or null.
    static Ref<SpeechPrintUbm> getSpeechPrint(IUserProfile* profile, const String& name);
    /// For each class, how many frames of the statistics belong to it. The second function takes
    /// the statistics of the enrollment.
    virtual Array<float> getCommonClassStatisticsOperation(MixGaussDiagAccu* accu);
    virtual Array<float> getEnrollmentClassStatistics();

    static Ref<MixGaussMap> copyMap(const MixGaussMap* map);
    /// Removes what the front end has learnt of the last speaker.
    void resetSpeakerProfile();

    // Audio, for enrollments and tests
    int accumulateAudio(const String& name, int ms) override;
    /// If `keepFrames` is set, also appends the frames that were used to `frames`.
    int accumulateAudio(const String& name, int ms, Array<Ref<FeatureFrame>>& frames,
                        bool keepFrames);
    void accumulateAudio(FeatureFrame* frame, bool verbose);

    // Tests
    void startTest(const Array<Ref<IUserProfile>>& profiles) override;
    bool isTesting() const override { return testing_; }
    float getTestLength() const override {
        return static_cast<float>(msPerFrame_) * testSpeechFrames_;
    }
    Array<float> getTestResults() override;
    Array<float> getTestStatistics() override;
    void stopTest() override;
    float getClassScore(IUserProfile* profile, const String& className) override;
    float getClassScore(const String& className) override;
    /// How often the class's Gaussians were among the best ones of a frame.
    float getTestClassScore(const String& className) const;
    virtual Array<float> getTestClassStatistics();

    // The cohort is a set of other voices. It tells how different any two voices are.
    void setCohortSet(Array<Ref<IUserProfile>>& profiles);
    void loadCohortSet(ObjectInputStream* in);
    void saveCohortSet(ObjectOutputStream* out) const;
    void resetCohortStats();
    void cohortAccumulateScoreStats();
    void estimateCohortStats();

    // The steps of a test for each frame
    /// Scores the frame with the background model and selects the best Gaussians. `speechMass` gets
    /// the part of the frame that isn't silence.
    ModelScore scoreUbm(FeatureFrame* frame, float& speechMass);
    void getTestScores(FeatureFrame* frame, const Array<Ref<SpeechPrintUbm>>& prints,
                       Array<long long>& sums, ModelScore ubmScore);
    /// Returns the logarithm of the scores' sum and writes the posteriors. Without scores, returns
    /// 0 and doesn't change the posteriors.
    ModelScore getMixtureScore(const Array<ModelScore>& scores,
                               Array<ModelScore>& posteriors) const;

private:
    static constexpr int kVersion = 7;

    struct GaussRange {
        int first;
        int count;
        bool contains(int g) const { return g >= first && g - first < count; }
    };

    /// A copy of the background model with empty statistics.
    Ref<MixGaussMap> makeStatisticsMap() const;
    /// The Gaussians of a mixture. Throws if some of them aren't scored.
    GaussRange rangeOf(int mixture) const;
    int classOf(const String& className) const;
    /// The voice print in the profile. Throws if there is none, or if it was made with another
    /// background model.
    Ref<SpeechPrintUbm> requirePrint(IUserProfile* profile) const;
    void requireOwn(const SpeechPrintUbm& print) const;
    void carryOver(const SpeechPrintUbm& print, MixGaussMap* into) const;
    double getSpeechMass(const MixGaussDiagAccu& accu) const;
    Ref<SpeechPrintUbm> makePrint(const String& speakerName) const;
    void capTest();

    // The model and its settings
    String name_;
    Ref<MixGaussMap> ubm_;
    Ref<Feature> feature_;
    Ref<Properties> featureProfile_;
    Ref<Feature> filterFeature_;
    float filterThreshold_;
    int ubmMixture_;
    int silenceMixture_;
    GaussRange ubmRange_;
    GaussRange silence_;
    IndexMap<unsigned short, String, unsigned int> classIndex_{16};
    Array<String> classNames_;
    Array<GaussRange> classes_;
    String legacyClassA_;
    String legacyClassB_;
    unsigned int msPerFrame_;
    float maxTestFrames_ = 999999.0f;
    float sparseMassThreshold_ = 0.0f;  // With 0, prints contain all Gaussians.
    float normOffset_ = -0.25f;
    float normScale_ = 4.0f;

    // Frames seen since the object was made or the last test was started.
    unsigned int frameN_ = 0;

    // The enrollment. These are null when there is none.
    Ref<UserProfile> enrollProfile_;
    Ref<MixGaussMap> enrollMap_;
    int enrollFrameN_ = 0;
    double carriedMass_ = 0.0;  // How many frames of speech came from an earlier print.

    // The test. Sums consist of raw scores.
    bool testing_ = false;
    Ref<MixGaussMap> testMap_;
    Array<Ref<SpeechPrintUbm>> testPrints_;
    Array<long long> testScoreSums_;
    long long ubmScoreSum_ = 0;
    float testSpeechFrames_ = 0.0f;
    Array<int> classHits_;

    Array<Ref<SpeechPrintUbm>> cohort_;
    Array<long long> cohortScores_;
    // The background model's score for the frames that the cohort was scored with, and how many of
    // these were speech.
    long long cohortUbmSum_ = 0;
    float cohortFrames_ = 0.0f;
    float cohortSum_ = 0.0f;
    float cohortSumSq_ = 0.0f;
    int cohortCount_ = 0;
    float cohortMean_ = 0.0f;
    float cohortStdDev_ = 1.0f;

    // Data of the present frame. They are members, so that frames need no new memory.
    Array<ModelScore> gaussScores_;
    Array<ModelScore> rankedScores_;
    Array<unsigned int> selectedGauss_;
    Array<ModelScore> mixtureScores_;
    Array<ModelScore> printScores_;
    Array<ModelScore> posteriors_;
    Array<unsigned int> adaptedGauss_;
};

class SpeakerRecognizerFactory {
public:
    static Ref<ISpeakerRecognizer> loadObject(ObjectInputStream* in);
    /// Reads a single voice print and puts it into a new profile.
    static Ref<IUserProfile> loadSpeechPrint(ObjectInputStream* in);
};

}  // namespace QEL
