#pragma once

#include "biometrics/ISpeakerRecognizer.h"
#include "biometrics/SpeechPrint.h"
#include "feature/Feature.h"
#include "recognition/UserProfile.h"

namespace QEL {

/// Recognizes speakers by how their speech differs from that of everybody, which a background model
/// describes: a model whose mixtures name ranges of its Gaussians, one for all of them, one for
/// silence and one for each class of speakers. One thread uses it at a time.
class SpeakerRecognitionUbm : public ISpeakerRecognizer {
    QEL_OBJECT("com/trevix/biometrics/SpeakerRecognitionUbm", ISpeakerRecognizer)

public:
    /// Profile and filter may be null. Frames are only used where the first value of the filter's
    /// frame reaches the threshold. The legacy classes are only stored.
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

    // Enrollment.
    void startEnrollment(IUserProfile* profile, int mode) override;
    void startEnrollment(const String& key) override;
    bool isEnrolling() const override { return static_cast<bool>(enrollProfile_); }
    float getEnrollmentLength() override;
    Ref<IUserProfile> stopEnrollment() override;
    void cancelEnrollment();
    bool isEnrolled(IUserProfile* profile) override;
    /// The profile's print of this name, or null.
    static Ref<SpeechPrintUbm> getSpeechPrint(IUserProfile* profile, const String& name);
    /// How many frames of the statistics belong to each class, and the same for the enrollment.
    virtual Array<float> getCommonClassStatisticsOperation(MixGaussDiagAccu* accu);
    virtual Array<float> getEnrollmentClassStatistics();

    static Ref<MixGaussMap> copyMap(const MixGaussMap* map);
    /// Lets the front end forget the last speaker.
    void resetSpeakerProfile();

    // Audio, for an enrollment and a test alike.
    int accumulateAudio(const String& name, int ms) override;
    /// Appends the frames that were used to the list when `keepFrames` is set.
    int accumulateAudio(const String& name, int ms, Array<Ref<FeatureFrame>>& frames,
                        bool keepFrames);
    void accumulateAudio(FeatureFrame* frame, bool verbose);

    // Tests.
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
    /// How often the Gaussians of the class were among the best of a frame.
    float getTestClassScore(const String& className) const;
    virtual Array<float> getTestClassStatistics();

    // The cohort: other voices, which tell how far apart any two are.
    void setCohortSet(Array<Ref<IUserProfile>>& profiles);
    void loadCohortSet(ObjectInputStream* in);
    void saveCohortSet(ObjectOutputStream* out) const;
    void resetCohortStats();
    void cohortAccumulateScoreStats();
    void estimateCohortStats();

    // What a test does with each frame.
    /// Also chooses the Gaussians that count for the frame. `speechMass` becomes the part of the
    /// frame that isn't silence.
    ModelScore scoreUbm(FeatureFrame* frame, float& speechMass);
    void getTestScores(FeatureFrame* frame, const Array<Ref<SpeechPrintUbm>>& prints,
                       Array<long long>& sums, ModelScore ubmScore);
    /// The logarithmic sum; without scores 0, with the posteriors left alone.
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
    /// The range of a mixture, which must lie within the Gaussians that are scored.
    GaussRange rangeOf(int mixture) const;
    int classOf(const String& className) const;
    /// Throws unless the profile holds a print for this background model.
    Ref<SpeechPrintUbm> requirePrint(IUserProfile* profile) const;
    void requireOwn(const SpeechPrintUbm& print) const;
    void carryOver(const SpeechPrintUbm& print, MixGaussMap* into) const;
    double getSpeechMass(const MixGaussDiagAccu& accu) const;
    Ref<SpeechPrintUbm> makePrint(const String& speakerName) const;
    void capTest();

    // The model and its settings.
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
    float sparseMassThreshold_ = 0.0f;  // 0 keeps all Gaussians.
    float normOffset_ = -0.25f;
    float normScale_ = 4.0f;

    unsigned int frameN_ = 0;  // Seen since construction or the last start of a test.

    // The enrollment; all null while there is none.
    Ref<UserProfile> enrollProfile_;
    Ref<MixGaussMap> enrollMap_;
    int enrollFrameN_ = 0;
    double carriedMass_ = 0.0;  // Frames of speech that came with an earlier print.

    // The test. Sums are raw scores.
    bool testing_ = false;
    Ref<MixGaussMap> testMap_;
    Array<Ref<SpeechPrintUbm>> testPrints_;
    Array<long long> testScoreSums_;
    long long ubmScoreSum_ = 0;
    float testSpeechFrames_ = 0.0f;
    Array<int> classHits_;

    Array<Ref<SpeechPrintUbm>> cohort_;
    Array<long long> cohortScores_;
    // The same frames by the background model, and how many of them were speech.
    long long cohortUbmSum_ = 0;
    float cohortFrames_ = 0.0f;
    float cohortSum_ = 0.0f;
    float cohortSumSq_ = 0.0f;
    int cohortCount_ = 0;
    float cohortMean_ = 0.0f;
    float cohortStdDev_ = 1.0f;

    // The current frame. Kept so that none allocates.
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
    /// A single print, in a new profile.
    static Ref<IUserProfile> loadSpeechPrint(ObjectInputStream* in);
};

}  // namespace QEL
