/*
 * Compares audio with enrolled voices. For each frame, the background model picks a few likely
 * Gaussians, and each tested print and cohort print is scored on just those, with sums kept over
 * the test. Scores are costs, so a print that fits better than the background model gets a
 * negative difference. Results divide the differences by the speech length, normalize them with
 * the cohort's mean and deviation and map them to values from 0 to 1. They must be read before
 * stopTest(), which discards the sums.
 */
#include <algorithm>
#include <cmath>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/Matrix.h"
#include "base/QuantileSelector.h"
#include "base/Scoped.h"
#include "biometrics/SpeakerRecognitionUbm.h"

namespace QEL {

namespace {

/// The cost of Gaussians that aren't scored.
constexpr ModelScore kCutOff{1000};
constexpr ModelScore kBackoffBeam{20};
/// A Gaussian that costs so much more than the best one doesn't count in a frame.
constexpr long long kFarScore = 3071;
// Up to this much speech, a test's statistics are damped and the cohort isn't used.
constexpr float kFewFrames = 30.0f;
// Up to this much speech, getTestResults() stays undecided at 0.5.
constexpr float kMinFrames = 10.0f;
constexpr float kCohortQuantile = 0.25f;
// In raw score units, of which 256 make 1.0. It applies to the sum over the test, not to a frame.
constexpr long long kCohortTolerance = 256;

}  // namespace

// --- Start and end

void SpeakerRecognitionUbm::startTest(const Array<Ref<IUserProfile>>& profiles) {
    // Stop the last test first. If this one can't start, its results would otherwise seem to belong
    // to this one.
    stopTest();
    Array<Ref<SpeechPrintUbm>> prints;
    // A print that is absent or doesn't fit throws here, before the new test has any state.
    for (const Ref<IUserProfile>& profile : profiles) prints.pushBack(requirePrint(profile.get()));
    const Ref<MixGaussMap> map = makeStatisticsMap();
    testPrints_ = std::move(prints);
    testMap_ = map;
    testScoreSums_ = Array<long long>(static_cast<unsigned>(testPrints_.size()), 0);
    ubmScoreSum_ = 0;
    testSpeechFrames_ = 0.0f;
    // A running enrollment uses this counter for its frame indices too, but its length is kept in
    // enrollFrameN_ and isn't affected.
    frameN_ = 0;
    std::fill(classHits_.begin(), classHits_.end(), 0);
    resetCohortStats();
    // A running enrollment still needs the speaker data of the front end.
    if (!isEnrolling()) resetSpeakerProfile();
    testing_ = true;
}

// Unlike getSpeechPrint(), throws when there is no print, and also refuses one that doesn't fit
// the background model.
Ref<SpeechPrintUbm> SpeakerRecognitionUbm::requirePrint(IUserProfile* profile) const {
    const Ref<SpeechPrintUbm> print = getSpeechPrint(profile, name_);
    if (!print) {
        QEL_THROW(IllegalArgumentException,
                  String("Need SpeechPrintUbm objects produced by: ") + name_);
    }
    requireOwn(*print);
    return print;
}

void SpeakerRecognitionUbm::stopTest() {
    testPrints_.removeAllElements();
    testScoreSums_.removeAllElements();
    testMap_ = nullptr;
    testing_ = false;
}

/// Reduces the weight of old frames when the test has become too long.
void SpeakerRecognitionUbm::capTest() {
    if (testSpeechFrames_ <= maxTestFrames_) return;
    const auto scale = [&](long long& sum) {
        // Scales sums and length alike, so the average per frame stays the same while new frames
        // gain influence. With a limit of 3000 and 4000 frames heard, the sums shrink to three
        // quarters.
        sum = saturate<long long>(static_cast<float>(sum) * maxTestFrames_ / testSpeechFrames_);
    };
    scale(ubmScoreSum_);
    scale(cohortUbmSum_);
    for (long long& sum : testScoreSums_) scale(sum);
    for (long long& sum : cohortScores_) scale(sum);
    cohortFrames_ *= maxTestFrames_ / testSpeechFrames_;
    // Must come last, since the scaling above divides by the old length.
    testSpeechFrames_ = maxTestFrames_;
}

// --- Frames

ModelScore SpeakerRecognitionUbm::scoreUbm(FeatureFrame* frame, float& speechMass) {
    const int gaussN = ubmRange_.count;
    {
        // The changed back-off score is meant for this one call, hence the block around it.
        const Scoped<ModelScore> cutOff(ubm_->backoffScore, kCutOff);
        ubm_->gaussScoreBackoff(frame, 0, static_cast<unsigned>(gaussN), gaussScores_,
                                kBackoffBeam);
    }
    // Ranks a copy, because gaussScores_ must stay in the order of the Gaussians for the lookups
    // below and in getTestScores().
    rankedScores_ = gaussScores_;
    // Aims at about five Gaussians, or one percent in models with more than 500: for 256 the part
    // is 0.0195, for 2048 it is 0.01, or about 20.
    const float part = std::max(5.0f / static_cast<float>(gaussN), 0.01f);
    const ModelScore limit =
        min(QuantileSelector<ModelScore>::getQuantile(part, rankedScores_), kCutOff);
    selectedGauss_.resize(0);
    mixtureScores_.resize(0);
    for (int g = 0; g < gaussN; ++g) {
        // Gaussians exactly at the limit are left out, and so are those at the cut-off. If none
        // remains, the frame scores 0 and has no speech mass.
        if (gaussScores_[g] >= limit) continue;
        selectedGauss_.pushBack(static_cast<unsigned int>(g));
        mixtureScores_.pushBack(gaussScores_[g]);
    }
    const ModelScore score = getMixtureScore(mixtureScores_, posteriors_);
    speechMass = 0.0f;
    for (int k = 0; k < selectedGauss_.size(); ++k) {
        const int g = static_cast<int>(selectedGauss_[k]);
        if (!silence_.contains(g)) speechMass += posteriors_[k].toFloat();
        for (int c = 0; c < classes_.size(); ++c) {
            // Counts selected Gaussians whatever their posterior, so one frame can add several
            // hits to a class.
            if (classes_[c].contains(g)) ++classHits_[c];
        }
    }
    return score;
}

// Computes the negative logarithm of the summed likelihoods, relative to the best score so that
// large costs don't vanish in the exponential. Two scores of 5.0 give terms of about 256 each and
// a total of 2, hence a score of about 4.31 and posteriors of 0.5. Without scores, the posteriors
// stay untouched.
ModelScore SpeakerRecognitionUbm::getMixtureScore(const Array<ModelScore>& scores,
                                                  Array<ModelScore>& posteriors) const {
    if (scores.empty()) return ModelScore(0);
    posteriors.resize(scores.size());
    const ModelScore best = *std::min_element(scores.begin(), scores.end());
    int sum = 0;
    for (int i = 0; i < scores.size(); ++i) {
        const long long behind = static_cast<long long>(scores[i].raw()) - best.raw();
        const int term =
            behind > kFarScore
                ? 0
                : saturate<int>(fastExp(static_cast<double>(-behind), 5909.27734375) * 256.0);
        posteriors[i] = ModelScore::fromRaw(term);
        sum += term;
    }
    // The best score contributes about 256 itself, so the total is near 1 or above and can be
    // divided by.
    const float total = static_cast<float>(sum) / 256.0f;
    const long long factor = saturate<int>(256.0f / total);
    for (ModelScore& p : posteriors) {
        p = ModelScore::fromRaw(static_cast<int>(p.raw() * factor >> 8));
    }
    return best - ModelScore(std::log(total));
}

void SpeakerRecognitionUbm::getTestScores(FeatureFrame* frame,
                                          const Array<Ref<SpeechPrintUbm>>& prints,
                                          Array<long long>& sums, ModelScore ubmScore) {
    for (int k = 0; k < prints.size(); ++k) {
        const Array<unsigned short>& index = prints[k]->getGaussIndex();
        adaptedGauss_.resize(0);
        for (const unsigned int g : selectedGauss_) {
            if (index[g] != SpeechPrintUbm::kNoGauss) adaptedGauss_.pushBack(index[g]);
        }
        // Nothing in this frame was adapted, so the print costs as much as the background model
        // and their difference doesn't change.
        if (adaptedGauss_.empty()) {
            sums[k] += ubmScore.raw();
            continue;
        }
        prints[k]->getAdaptedMap()->gaussScore(frame, adaptedGauss_, printScores_);
        // printScores_ has entries for adapted Gaussians only. If 3, 7 and 9 are selected and 7
        // isn't adapted, its entries 0 and 1 belong to 3 and 9, and 7 keeps its background score.
        int next = 0;
        for (int i = 0; i < selectedGauss_.size(); ++i) {
            const unsigned int g = selectedGauss_[i];
            const bool isAdapted = index[g] != SpeechPrintUbm::kNoGauss;
            // scoreUbm() has already given mixtureScores_ the length of the selection.
            mixtureScores_[i] = isAdapted ? printScores_[next++] : gaussScores_[g];
        }
        sums[k] += getMixtureScore(mixtureScores_, posteriors_).raw();
    }
}

// --- Results

Array<float> SpeakerRecognitionUbm::getTestStatistics() {
    // Starts from zero, so that asking repeatedly during a test doesn't count the cohort twice.
    cohortSum_ = cohortSumSq_ = 0.0f;
    cohortCount_ = 0;
    cohortAccumulateScoreStats();
    estimateCohortStats();
    float frames = testSpeechFrames_;
    // Pulls short tests towards 0 and avoids a division by zero. With 20 speech frames out of 100,
    // the divisor is 20 + 1 + 20 = 41.
    if (frames <= kFewFrames) frames = frames + 1.0f + static_cast<float>(frameN_ / 5);
    Array<float> statistics;
    for (const long long sum : testScoreSums_) {
        const float difference = static_cast<float>(sum - ubmScoreSum_) / 256.0f;
        // A difference of -60 over 120 frames is -0.5. With a cohort mean of -0.1 and a deviation
        // of 0.25, the statistic is -1.6.
        statistics.pushBack((difference * (1.0f / frames) - cohortMean_) / cohortStdDev_);
    }
    return statistics;
}

Array<float> SpeakerRecognitionUbm::getTestResults() {
    Array<float> results = getTestStatistics();
    for (float& x : results) {
        const double odds = std::exp(static_cast<double>((normOffset_ - x) * normScale_));
        // A statistic equal to normOffset_ gives odds of 1 and a result of 0.5. In this form,
        // infinite odds still give 1.0, where odds / (odds + 1) would not be a number.
        x = testSpeechFrames_ > kMinFrames ? static_cast<float>(1.0 - 1.0 / (odds + 1.0)) : 0.5f;
    }
    return results;
}

float SpeakerRecognitionUbm::getTestClassScore(const String& className) const {
    return static_cast<float>(classHits_[classOf(className)]);
}

Array<float> SpeakerRecognitionUbm::getTestClassStatistics() {
    if (!isTesting()) return {};
    return getCommonClassStatisticsOperation(testMap_->getAccus().get());
}

// --- The cohort

void SpeakerRecognitionUbm::setCohortSet(Array<Ref<IUserProfile>>& profiles) {
    Array<Ref<SpeechPrintUbm>> prints;
    for (const Ref<IUserProfile>& profile : profiles) {
        // Profiles without a print are skipped, but a print that doesn't fit throws and leaves the
        // old cohort in place.
        if (getSpeechPrint(profile.get(), name_)) prints.pushBack(requirePrint(profile.get()));
    }
    cohort_ = std::move(prints);
    // The sums must have one entry for each cohort print, and old sums would belong to other
    // voices.
    resetCohortStats();
}

void SpeakerRecognitionUbm::loadCohortSet(ObjectInputStream* in) {
    Array<Ref<IUserProfile>> profiles;
    for (int n = in->readCount(); n > 0; --n) {
        const Ref<IUserProfile> profile = UserProfileFactory::loadObject(in);
        if (profile) profiles.pushBack(profile);
    }
    setCohortSet(profiles);
}

void SpeakerRecognitionUbm::saveCohortSet(ObjectOutputStream* out) const {
    out->write(cohort_.size());
    for (const Ref<SpeechPrintUbm>& print : cohort_) {
        // Wraps the print in a makeshift profile, because loadCohortSet() reads profiles. The
        // speaker's name survives in the print itself.
        const Ref<DbUserProfile> record(new DbUserProfile("cohort", false));
        record->setProperty(print.get());
        Ref<UserProfile>(new UserProfile(record.get()))->saveObject(out);
    }
}

void SpeakerRecognitionUbm::resetCohortStats() {
    cohortScores_ = Array<long long>(static_cast<unsigned>(cohort_.size()), 0);
    cohortUbmSum_ = 0;
    cohortFrames_ = 0.0f;
    // A mean of 0 and a deviation of 1 leave the statistics unnormalized.
    cohortSum_ = cohortSumSq_ = cohortMean_ = 0.0f;
    cohortCount_ = 0;
    cohortStdDev_ = 1.0f;
}

/// Only uses the voices of the cohort that are most similar to the one in the test.
void SpeakerRecognitionUbm::cohortAccumulateScoreStats() {
    // With too little speech the count stays 0, and estimateCohortStats() then keeps the neutral
    // mean and deviation.
    if (cohort_.empty() || !(cohortFrames_ > kFewFrames)) return;
    // Low sums mean similar voices, so this takes the lowest quarter and those at most 1.0 above
    // it.
    const long long limit =
        QuantileSelector<long long>(cohortScores_).getQuantile(kCohortQuantile) + kCohortTolerance;
    for (const long long sum : cohortScores_) {
        if (sum > limit) continue;
        const float x = static_cast<float>(sum - cohortUbmSum_) / 256.0f / cohortFrames_;
        ++cohortCount_;
        cohortSum_ += x;
        cohortSumSq_ += x * x;
    }
}

void SpeakerRecognitionUbm::estimateCohortStats() {
    cohortMean_ = 0.0f;
    cohortStdDev_ = 1.0f;
    if (cohort_.empty()) return;
    if (cohortCount_ > 0) {
        const auto n = static_cast<float>(cohortCount_);
        cohortMean_ = cohortSum_ / n;
        if (cohortCount_ > 1) {
            const float variance = (cohortSumSq_ - cohortMean_ * cohortMean_ * n) / (n - 1.0f);
            // Rounding can make the variance of nearly equal values slightly negative, which has
            // no square root.
            cohortStdDev_ = variance > 0.0f ? std::sqrt(variance) : 0.0f;
        }
    }
    *Log::getInfo() << " cohort score statistics:  mean=" << cohortMean_
                    << "  std. dev.=" << cohortStdDev_ << "  count=" << cohortCount_ << "\n";
    // Keeps a very uniform cohort from inflating the statistics. Values of -0.2 and -0.4 have a
    // deviation of 0.14, which is logged and then raised to 0.25.
    cohortStdDev_ = std::max(cohortStdDev_, 0.25f);
}

}  // namespace QEL
