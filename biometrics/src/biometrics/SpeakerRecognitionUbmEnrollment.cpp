/*
 * Learns a voice by gathering statistics of audio frames and adapting a copy of the background
 * model to them. A start sets up an empty or continued statistics map, the audio calls fill it,
 * and the stop turns it into a print and stores that in the profile. The same audio path feeds a
 * running test, so an enrollment and a test can go on together and share the front end and
 * frameN_. Audio must come between start and stop, because a stop without enough new speech throws
 * and drops the enrollment.
 */
#include <algorithm>
#include <climits>

#include "base/Exception.h"
#include "base/Log.h"
#include "biometrics/SpeakerRecognitionUbm.h"
#include "feature/FeatDither.h"
#include "modeler/MixGaussDiagMap8Linear.h"

namespace QEL {

namespace {

// In adaptation, the means and variances of the background model count as much as this many frames.
// Weights aren't adapted.
constexpr double kTauMean = 2.0;
constexpr double kTauVar = 5.0;
constexpr double kTauWeight = -1.0;
/// Gaussians with fewer frames than this aren't adapted.
constexpr double kMinMass = 0.5;
constexpr double kVarFloor = 1e-05;

float massOf(const MixGaussDiagAccu& accu, int gauss) {
    return static_cast<float>(accu.getAccuMass(gauss));
}

// Frame values are fixed-point numbers with 16 fractional bits: 65536 becomes 1.0 and -32768
// becomes -0.5.
float toReal(int value) { return static_cast<float>(value) * (1.0f / 65536.0f); }

/// The stage to whose frames the front end adds noise. Null if it adds none.
Ref<Feature> findSound(Feature& frontEnd) {
    Array<Ref<Feature>> stages;
    frontEnd.getFeatureDependencies(stages);
    for (const Ref<Feature>& stage : stages) {
        // Takes the source of the dither stage, since its frames don't contain the noise yet. The
        // first dither stage found decides.
        if (dynamicCast<FeatDither>(stage)) return stage->getSourceFeatures()[0];
    }
    return nullptr;
}

/// Whether hardly anything but the added noise can be heard, as between the words of many
/// recordings. That is more like speech than like a quiet room: everybody would sound like a
/// speaker who was enrolled with it.
bool isStill(const FeatureFrame& sound) {
    // Pauses may waver by four, which the front end nearly doubles. Quiet speech is louder.
    constexpr int kFaint = 9 << 16;
    // One value of 9.0 or more in either direction makes the frame audible. A frame without values
    // counts as still.
    return std::all_of(sound.values(), sound.values() + sound.getValueN(),
                       [](int x) { return -kFaint < x && x < kFaint; });
}

}  // namespace

// The print is looked up under the recognizer's name. Callers must expect null for a profile
// without such a print, while a null profile throws.
Ref<SpeechPrintUbm> SpeakerRecognitionUbm::getSpeechPrint(IUserProfile* profile,
                                                          const String& name) {
    if (!profile) QEL_THROW(IllegalArgumentException, "A speech print needs a profile.");
    const Ref<Property> found =
        checkedCast<UserProfile>(profile)->getDbUserProfile()->getProperty(name);
    return checkedCast<SpeechPrintUbm>(found.get());
}

// True doesn't mean that the print fits the present background model. That is what requireOwn()
// checks.
bool SpeakerRecognitionUbm::isEnrolled(IUserProfile* profile) {
    return static_cast<bool>(getSpeechPrint(profile, name_));
}

// A print is found by the recognizer's name, which doesn't prove that the models agree in size.
// Without this check, scoring could use Gaussian indices that don't exist.
void SpeakerRecognitionUbm::requireOwn(const SpeechPrintUbm& print) const {
    if (print.isFor(*ubm_)) return;
    QEL_THROW(IllegalArgumentException,
              "The voice was learnt by another speaker recognizer: enroll it anew.");
}

// --- Start

void SpeakerRecognitionUbm::startEnrollment(const String& key) {
    const Ref<DbUserProfile> record(new DbUserProfile(key, false));
    // The temporary references live until the call returns, and by then enrollProfile_ holds the
    // profile.
    startEnrollment(Ref<UserProfile>(new UserProfile(record.get())).get(), 0);
}

// Mode 1 continues the print that the profile already has, and other values start from empty
// statistics. The checks here work on local variables, so that a start they refuse leaves a
// running enrollment as it was.
void SpeakerRecognitionUbm::startEnrollment(IUserProfile* profile, int mode) {
    if (!profile) QEL_THROW(IllegalArgumentException, "An enrollment needs a profile.");
    const Ref<UserProfile> enrolled(checkedCast<UserProfile>(profile));
    const Ref<MixGaussMap> map = makeStatisticsMap();
    if (mode == 1) {
        const Ref<SpeechPrintUbm> print = getSpeechPrint(profile, name_);
        if (!print) {
            QEL_THROW(IllegalArgumentException,
                      "Cannot append enrollment to undefined speech print");
        }
        requireOwn(*print);
        carryOver(*print, map.get());
    }
    enrollProfile_ = enrolled;
    enrollMap_ = map;
    enrollFrameN_ = 0;
    // Remembers how much speech came from the old print. stopEnrollment() subtracts it, so that an
    // appended enrollment needs new speech too.
    carriedMass_ = getSpeechMass(*map->getAccus());
    if (testing_) return;  // The test still needs the cohort and the front end's data.
    resetCohortStats();
    resetSpeakerProfile();
}

/// Adds the statistics from which the print must have been made, so that the enrollment can go on.
void SpeakerRecognitionUbm::carryOver(const SpeechPrintUbm& print, MixGaussMap* into) const {
    // Works on a copy, so that the background model keeps its own values while the print's
    // Gaussians are written over it.
    const Ref<MixGaussMap> adapted = copyMap(ubm_.get());
    adapted->toScoringForm();
    MixGaussMap& from = *print.getAdaptedMap();
    from.toScoringForm();
    Vector<float> values;
    for (int g = 0; g < ubm_->getGaussN(); ++g) {
        // Here g counts the Gaussians of the background model and i those of the print. In a
        // sparse print they differ: Gaussian 7 of the background model may be number 1 in the
        // print.
        const unsigned short i = print.getGaussIndex()[g];
        if (i == SpeechPrintUbm::kNoGauss) continue;
        const double mass = static_cast<double>(print.getMasses()[i]);
        // makePrint() leaves such Gaussians unadapted, so there is nothing to recover from them.
        if (mass <= kMinMass) continue;
        from.getMean(i, values);
        adapted->setMean(g, values);
        from.getInvCov(i, values);
        adapted->setInvCov(g, values);
        adapted->setWeight(g, from.getWeight(i));
        // Undoes the estimation in makePrint() and therefore needs the same tau values. With a
        // mass of 8 and a kTauMean of 2, a stored mean is two tenths background and eight tenths
        // speech, and the background's part has to be taken out again.
        into->invMapEstGauss(g, adapted.get(), mass, kTauMean, kTauVar, kTauWeight);
    }
}

// --- Audio

int SpeakerRecognitionUbm::accumulateAudio(const String& name, int ms) {
    Array<Ref<FeatureFrame>> unused;
    return accumulateAudio(name, ms, unused, false);
}

// A negative time reads until the audio ends. Otherwise at least one frame is asked for: with
// frames of 10 ms, 95 ms gives nine frames and 5 ms gives one.
int SpeakerRecognitionUbm::accumulateAudio(const String&, int ms, Array<Ref<FeatureFrame>>& frames,
                                           bool keepFrames) {
    const unsigned int limit =
        ms < 0 ? UINT_MAX : std::max(static_cast<unsigned int>(ms) / msPerFrame_, 1u);
    const Ref<Feature> sound = findSound(*feature_);
    // Happens once before reading, so a long call can still take the test beyond its limit until
    // the next call.
    if (testing_) capTest();
    unsigned int readN = 0;
    while (readN < limit && feature_->nextFrame()) {
        const Ref<FeatureFrame> frame = feature_->getCurrentFrame();
        // The filter must advance once for each frame of the front end, even if the frame is then
        // skipped. Otherwise its values would belong to other frames.
        if (filterFeature_ && !filterFeature_->nextFrame()) {
            QEL_THROW(Exception, "funny filter feature!");
        }
        // Without a filter the value is 0, so a positive threshold would skip every frame.
        const float value = filterFeature_ ? toReal((*filterFeature_->getCurrentFrame())[0]) : 0.0f;
        ++readN;
        // Skipped frames still count in frameN_ and in the time returned, but they add nothing to
        // the statistics or scores.
        if (value < filterThreshold_ || (sound && isStill(*sound->getCurrentFrame()))) {
            ++frameN_;
            continue;
        }
        if (keepFrames) frames.pushBack(new FeatureFrame(*frame));
        accumulateAudio(frame.get(), false);
    }
    // Multiplies in 64 bits and caps the result, since the time of a long recording may not fit
    // into an int.
    return static_cast<int>(
        std::min<unsigned long long>(std::uint64_t{readN} * msPerFrame_, INT_MAX));
}

void SpeakerRecognitionUbm::accumulateAudio(FeatureFrame* frame, bool verbose) {
    ++frameN_;
    const int frameIndex = static_cast<int>(frameN_);
    if (isEnrolling()) {
        ++enrollFrameN_;
        enrollMap_->modelAccu(frame, frameIndex, ubmMixture_, ModelScore(1));
        if (verbose) {
            *Log::getInfo() << " Enroll " << frameIndex << " dim0=" << toReal((*frame)[0]) << "\n";
        }
    }
    if (testing_) {
        float speechMass = 0.0f;
        // Must come before getTestScores(), which reuses the Gaussians selected here and their
        // background scores.
        const ModelScore score = scoreUbm(frame, speechMass);
        testSpeechFrames_ += speechMass;
        ubmScoreSum_ += score.raw();
        // The cohort has its own sums because setCohortSet() may restart them during a test. They
        // can thus cover fewer frames than the test's.
        cohortFrames_ += speechMass;
        cohortUbmSum_ += score.raw();
        getTestScores(frame, testPrints_, testScoreSums_, score);
        getTestScores(frame, cohort_, cohortScores_, score);
        testMap_->modelAccu(frame, frameIndex, ubmMixture_, ModelScore(1));
    }
}

// --- End

double SpeakerRecognitionUbm::getSpeechMass(const MixGaussDiagAccu& accu) const {
    double mass = 0.0;
    for (int g = 0; g < ubmRange_.count; ++g) {
        if (!silence_.contains(g)) mass += accu.getAccuMass(g);
    }
    return mass;
}

// Gives milliseconds of new speech: 300 frames with a silence mass of 120 and 10 ms per frame make
// 1800. Speech carried over from an old print isn't included, since enrollFrameN_ starts at 0.
float SpeakerRecognitionUbm::getEnrollmentLength() {
    if (!isEnrolling()) return 0.0f;
    const MixGaussDiagAccu& accu = *enrollMap_->getAccus();
    float silenceMass = 0.0f;
    for (int i = 0; i < silence_.count; ++i) silenceMass += massOf(accu, silence_.first + i);
    return (static_cast<float>(enrollFrameN_) - silenceMass) * static_cast<float>(msPerFrame_);
}

void ISpeakerRecognizer::cancelEnrollment() {
    checkedCast<SpeakerRecognitionUbm>(this)->cancelEnrollment();
}

void SpeakerRecognitionUbm::cancelEnrollment() {
    enrollProfile_ = nullptr;
    enrollMap_ = nullptr;
    enrollFrameN_ = 0;
    carriedMass_ = 0.0;
}

Ref<IUserProfile> SpeakerRecognitionUbm::stopEnrollment() {
    if (!isEnrolling()) return nullptr;
    // Keeps the profile alive, since cancelEnrollment() drops the member's reference before the
    // return.
    const Ref<UserProfile> profile = enrollProfile_;
    MixGaussDiagAccu& accu = *enrollMap_->getAccus();
    // Pauses must not shape the voice. With no mass, the silence Gaussians stay unadapted, and a
    // later append carries nothing over for them.
    for (int i = 0; i < silence_.count; ++i) accu.clearAccu(silence_.first + i);
    Ref<SpeechPrintUbm> print;
    // Needs the mass of one whole frame of new speech. If 250 was carried over and the sum is now
    // 250.6, no print is made.
    if (getSpeechMass(accu) - carriedMass_ >= 1.0) print = makePrint(profile->getProfileName());
    // Don't store the background model itself as a print, since it would fit every voice.
    if (!print) {
        cancelEnrollment();
        QEL_THROW(IllegalStateException, "No speech to learn a voice from.");
    }
    // Must run while the enrollment and its statistics still exist, since it gives an empty array
    // after cancelEnrollment().
    const Array<float> classMasses = getEnrollmentClassStatistics();
    for (int c = 0; c < classNames_.size(); ++c) {
        print->putClassValue(classNames_[c], classMasses[c]);
    }
    enrollMap_->wasteAccus();
    profile->getDbUserProfile()->setProperty(print.get());
    cancelEnrollment();
    return profile;
}

/// Returns null when no Gaussian has enough frames.
Ref<SpeechPrintUbm> SpeakerRecognitionUbm::makePrint(const String& speakerName) const {
    const MixGaussDiagAccu& accu = *enrollMap_->getAccus();
    // Adapts enrollMap_ itself, so this is a final step of the enrollment. The masses are read
    // from the accumulators separately, because the print stores them for a later append.
    enrollMap_->mapEstModel(ubmMixture_, kMinMass, kVarFloor, kTauMean, kTauVar, kTauWeight);
    const auto* linear = dynamicCast<MixGaussDiagMap8Linear>(enrollMap_);
    // A full print takes enrollMap_ as it is, with the same Gaussian numbers as the background
    // model.
    if (!linear || sparseMassThreshold_ == 0.0f) {
        Array<float> masses;
        for (int g = 0; g < ubm_->getGaussN(); ++g) masses.pushBack(massOf(accu, g));
        return new SpeechPrintUbm(name_, speakerName, enrollMap_.get(), masses);
    }
    Array<unsigned int> kept;
    for (int g = 0; g < ubmRange_.count; ++g) {
        if (massOf(accu, g) > sparseMassThreshold_) kept.pushBack(static_cast<unsigned int>(g));
    }
    if (kept.empty()) return nullptr;
    const Ref<MixGaussDiagMap8Linear> sparse = linear->sparseCopy({ubmMixture_}, {kept});
    const int first = sparse->getMixture(sparse->indexOf(ubm_->nameOf(ubmMixture_))).firstGauss;
    // Covers the whole background model, as isFor() demands, while the masses follow the numbering
    // of the sparse map.
    Array<unsigned short> index(static_cast<unsigned>(ubm_->getGaussN()), SpeechPrintUbm::kNoGauss);
    Array<float> masses(static_cast<unsigned>(sparse->getGaussN()), 0.0f);
    for (int k = 0; k < kept.size(); ++k) {
        const int g = static_cast<int>(kept[k]);
        // If Gaussians 3 and 7 are kept and first is 0, index[3] becomes 0, index[7] becomes 1 and
        // the others stay kNoGauss.
        index[g] = static_cast<unsigned short>(first + k);
        masses[first + k] = massOf(accu, g);
    }
    return new SpeechPrintUbm(name_, speakerName, sparse.get(), index, masses);
}

// --- Classes

Array<float> SpeakerRecognitionUbm::getEnrollmentClassStatistics() {
    if (!isEnrolling()) return {};
    return getCommonClassStatisticsOperation(enrollMap_->getAccus().get());
}

// The masses come in the order of classNames_, on which stopEnrollment() relies when it pairs them
// with names.
Array<float> SpeakerRecognitionUbm::getCommonClassStatisticsOperation(MixGaussDiagAccu* accu) {
    struct Part {
        float mass = 0.0f;
        int heardN = 0;
    };
    const auto partOf = [&](const GaussRange& range) {
        Part part;
        for (int i = 0; i < range.count; ++i) {
            const float mass = massOf(*accu, range.first + i);
            part.mass += mass;
            // Counts the Gaussians that got any mass, which shows in the log whether a class rests
            // on many or few of them.
            if (mass > 0.0f) ++part.heardN;
        }
        return part;
    };
    const Ref<IWriter> log = Log::getInfo();
    *log << "\n";
    Array<float> masses;
    for (int c = 0; c < classes_.size(); ++c) {
        const Part part = partOf(classes_[c]);
        *log << "    Class #" << c << " (" << classNames_[c] << "): mass=" << part.mass
             << "  count=" << part.heardN << "\n";
        masses.pushBack(part.mass);
    }
    // Silence is only logged. At the end of an enrollment it shows zero, because its accumulators
    // were cleared before.
    const Part silence = partOf(silence_);
    *log << "    Sil: mass=" << silence.mass << " count=" << silence.heardN << "\n";
    return masses;
}

}  // namespace QEL
