/*
 * Normalises frames by a mean, and on request by an inverse deviation, that are learnt from the
 * frames themselves. addFrame gathers sums, update turns them into mean_ and isd_, and nextFrame
 * applies these. The sums stand for count_ new frames plus mass_ older ones, so a change to the
 * mass must scale the sums with it. Profiles and stored objects hold mean, deviation and mass but
 * no sums, which the setters rebuild.
 */
#include "feature/FeatNormMass.h"

#include <algorithm>
#include <cmath>

#include "base/Log.h"

namespace QEL {

namespace {

/// False for statistics that no frames can have, but a damaged profile may. Such a mean would stay
/// for ever.
bool arePossible(const Vector<float>& mean, const Vector<float>& isd, float mass) {
    // NaN fails both comparisons, so it is caught too. A zero in isd passes here, as setMeanIsd_
    // deals with it before.
    return std::isfinite(mass) &&
           std::all_of(mean.begin(), mean.end(), [](float x) { return std::abs(x) <= 32768.0f; }) &&
           std::all_of(isd.begin(), isd.end(), [](float x) { return x >= 0 && std::isfinite(x); });
}

}  // namespace

FeatNormMass::FeatNormMass(Feature* source, int lookaheadN)
    : SingleSourceFeature(source),
      dimension_(source->getDimN()),
      mean_(dimension_),
      isd_(dimension_),
      sum_(dimension_),
      sumSq_(dimension_),
      lookaheadN_(lookaheadN),
      minLookaheadN_(lookaheadN),
      currentLookaheadN_(lookaheadN) {
    if (lookaheadN < 0) QEL_THROW(IllegalArgumentException, "lookaheadN must be >=0");
    zeroMeanUnitVar();
    source->requestCacheSize(this, getReqCacheN(), getLookaheadN());
}

void FeatNormMass::setMinLookAheadN(int n) {
    // A value out of range switches the shrinking off, since both look-aheads are then equal.
    minLookaheadN_ = n >= 0 && n <= lookaheadN_ ? n : lookaheadN_;
    currentLookaheadN_ = lookaheadN_;
}

void FeatNormMass::zeroMeanUnitVar() {
    std::fill(mean_.begin(), mean_.end(), 0.0f);
    std::fill(isd_.begin(), isd_.end(), 1.0f);
    std::fill(sum_.begin(), sum_.end(), 0.0);
    std::fill(sumSq_.begin(), sumSq_.end(), 0.0);
    count_ = 0;
    mass_ = 0.0f;
}

void FeatNormMass::setMean(const Vector<float>& newMean, float newMass) {
    if (normalizesVariance_) {
        QEL_THROW(Exception, "Variance normalization requires to set both mean and isd");
    }
    if (newMean.size() != mean_.size()) {
        QEL_THROW(IllegalArgumentException, "Invalid dimension of mean vector");
    }
    mean_ = newMean;
    // Makes the sum look as if newMass frames with this mean had been heard: mean 2 with mass 100
    // gives 200, and 100 further frames of 4 bring it to 600 / 200 = 3 at the next update.
    for (int i = 0; i < mean_.size(); ++i) sum_[i] = static_cast<double>(newMass * mean_[i]);
    mass_ = newMass;
    count_ = 0;
    dropImpossible();
}

void FeatNormMass::setMeanIsd(const Vector<float>& newMean, const Vector<float>& newIsd,
                              float newMass) {
    if (!(newMass > 1.0f)) QEL_THROW(IllegalArgumentException, "Mass must be > 1");
    setMeanIsd_(newMean, newIsd, newMass);
}

void FeatNormMass::setMeanIsd_(const Vector<float>& newMean, const Vector<float>& newIsd,
                               float newMass) {
    if (newMean.size() != mean_.size() || newIsd.size() != mean_.size()) {
        QEL_THROW(IllegalArgumentException, "Invalid dimension of isd vector");
    }
    mean_ = newMean;
    isd_ = newIsd;
    bool hasZero = false;
    for (int i = 0; i < mean_.size(); ++i) {
        hasZero = hasZero || isd_[i] == 0.0f;
        sum_[i] = static_cast<double>(mean_[i] * newMass);
        // Undoes the formula of update: mean 3, isd 0.5 and mass 10 give (4 + 9) * 10 = 130, from
        // which 130 / 10 - 9 = 4 leads back to the isd 0.5. A zero isd makes this sum infinite,
        // which the reset below wipes out.
        sumSq_[i] =
            static_cast<double>((1.0f / (isd_[i] * isd_[i]) + mean_[i] * mean_[i]) * newMass);
    }
    mass_ = newMass;
    count_ = 0;
    if (hasZero) {
        *Log::getErr() << "WARNING: FeatNormMass: Inverse standard deviation can't be 0. Resetting "
                          "means.\n";
        zeroMeanUnitVar();
    }
    dropImpossible();
}

void FeatNormMass::dropImpossible() {
    if (arePossible(mean_, isd_, mass_)) return;
    *Log::getErr() << "WARNING: FeatNormMass: Impossible means or deviations. Resetting means.\n";
    zeroMeanUnitVar();
}

void FeatNormMass::update() {
    const float m = wholeMass();
    if (m == 0.0f) QEL_THROW(Exception, "FeatNorm: No frames accumulated, can not update");
    mass_ = m;
    // Scaling the sums with the mass keeps the mean but lowers the weight of old frames. With a
    // limit of 1000, 1000 old and 250 new frames make 1250, the factor is 0.8, and the new ones
    // count for a fifth.
    if (m > maxMass_) {
        const auto factor = static_cast<double>(maxMass_ / m);
        for (int i = 0; i < sum_.size(); ++i) {
            sum_[i] *= factor;
            sumSq_[i] *= factor;
        }
        mass_ = maxMass_;
    }
    for (int i = 0; i < mean_.size(); ++i) {
        // A dimension whose squares add up to nothing keeps its former mean and deviation.
        if (!(sumSq_[i] > 0.0)) continue;
        mean_[i] = static_cast<float>(sum_[i]) / mass_;
        const double variance =
            sumSq_[i] / static_cast<double>(mass_) - static_cast<double>(mean_[i] * mean_[i]);
        // Leaves the factor as it is for a value that hardly moves: it would become infinite, and
        // so would that in the profile.
        if (variance > 0.0) isd_[i] = static_cast<float>(1.0 / std::sqrt(variance));
    }
    count_ = 0;
}

void FeatNormMass::clear() {
    // Without mass it starts from neutral values. Otherwise the setters rebuild the sums from the
    // mean, which drops the frames added since. They get copies because they take references and
    // assign to the same members.
    if (mass_ == 0.0f) {
        zeroMeanUnitVar();
    } else if (normalizesVariance_) {
        setMeanIsd_(Vector<float>(mean_), Vector<float>(isd_), mass_);
    } else {
        setMean(Vector<float>(mean_), mass_);
    }
}

void FeatNormMass::setMass(float newMass) {
    if (wholeMass() == 0.0f) {
        clear();
        return;
    }
    // Brings pending frames in first, as they would otherwise be scaled without being counted in
    // mass_. With none pending, mass_ can't be 0 here, so the division has a divisor. From 1000 to
    // 100 the factor is 0.1 and the mean stays the same.
    if (count_ != 0) update();
    const auto factor = static_cast<double>(newMass / mass_);
    for (int i = 0; i < sum_.size(); ++i) {
        sum_[i] *= factor;
        sumSq_[i] *= factor;
    }
    mass_ = newMass;
}

bool FeatNormMass::resetFeature(IAudioStream*, bool flag) {
    // A look-ahead that has shrunk goes back to its full length; the statistics stay in either
    // case.
    if (flag) currentLookaheadN_ = lookaheadN_;
    emptyCache();
    return false;
}

int FeatNormMass::getLastAvailableFrameX(bool& ended) {
    return getLastAvailableFrameX_(ended, currentLookaheadN_);
}

void FeatNormMass::getFeatureProperties(Properties* properties) {
    properties->setProperty(
        new PropertyVectorFloat(getPropertyName("mean"), Vector<float>(dimension_)));
    // Being below 1, this makes setFeatureProfile use profileMass_ instead.
    properties->setProperty(getPropertyName("meanFrameN"), -1);
    if (!normalizesVariance_) return;
    Vector<float> ones(dimension_);
    std::fill(ones.begin(), ones.end(), 1.0f);
    properties->setProperty(new PropertyVectorFloat(getPropertyName("ivar"), ones));
}

void FeatNormMass::setFeatureProfile(Properties* profile) {
    const String meanKey = getPropertyName("mean");
    const String isdKey = getPropertyName("ivar");
    // With variance normalisation a mean alone won't do, as setMean would throw.
    const bool usable =
        profile->isDefined(meanKey) && (!normalizesVariance_ || profile->isDefined(isdKey));
    if (!usable) {
        *Log::getInfo() << "Resetting means.\n";
        zeroMeanUnitVar();
        return;
    }
    const Ref<PropertyVectorFloat> newMean = profile->get<PropertyVectorFloat>(meanKey);
    const String massKey = getPropertyName("meanFrameN");
    int n = profile->isDefined(massKey) ? profile->getInt(massKey) : 0;
    if (n < 1) n = saturate<int>(profileMass_);
    if (normalizesVariance_) {
        const Ref<PropertyVectorFloat> newIsd = profile->get<PropertyVectorFloat>(isdKey);
        // setMeanIsd refuses a mass of 1, so a stored 1 becomes 2.
        setMeanIsd(newMean->getValue(), newIsd->getValue(), static_cast<float>(std::max(n, 2)));
    } else {
        setMean(newMean->getValue(), static_cast<float>(n));
    }
}

void FeatNormMass::updateFeatureProfile(Properties* profile) {
    // Before anything was heard there is no mean to store, and `update` would throw.
    if (wholeMass() == 0) return;
    update();
    profile->setProperty(new PropertyVectorFloat(getPropertyName("mean"), mean_));
    if (normalizesVariance_) {
        profile->setProperty(new PropertyVectorFloat(getPropertyName("ivar"), isd_));
    } else {
        // Old deviations would no longer belong to the mean stored beside them.
        profile->remove(getPropertyName("ivar"));
    }
    profile->setProperty(getPropertyName("meanFrameN"), saturate<int>(mass_));
}

void FeatNormMass::addFrame(const FeatureFrame& frame) {
    // Starts the sums over well before a 32-bit count_ could wrap round. mean_ and isd_ stay in
    // use until the next update.
    if (count_ > 2000000000) {
        *Log::getErr() << "WARNING: FeatNorm: accu overflow, clearing accus\n";
        std::fill(sum_.begin(), sum_.end(), 0.0);
        std::fill(sumSq_.begin(), sumSq_.end(), 0.0);
        mass_ = 0.0f;
        count_ = 0;
    }
    if (frame.getValueN() != dimension_) {
        QEL_THROW(Exception, "FATAL: FeatNorm: feature / mean vector mismatch");
    }
    const int* values = frame.values();
    for (unsigned int i = 0; i < dimension_; ++i) {
        const float x = toReal(values[i]);
        sum_[i] += static_cast<double>(x);
        sumSq_[i] += static_cast<double>(x * x);
    }
    ++count_;
}

bool FeatNormMass::nextFrame() {
    const int want = wantedFrameX();
    // While shrinking, the look-ahead drops by one at every other frame, so until stays where it
    // was and no frame is added twice. From 10: frame 0 takes in 0 to 10, frame 1 reaches 1 + 9 =
    // 10 and adds none, frame 2 reaches 2 + 9 = 11 and adds 11.
    const bool shrinks = want % 2 == 1 && currentLookaheadN_ > minLookaheadN_;
    if (shrinks) --currentLookaheadN_;
    const int until = want + currentLookaheadN_;
    const bool complete = pull(source_.get(), until);
    const int last = source_->getCurrentFrameX();
    const int first = want == 0 ? 0 : shrinks ? until + 1 : until;
    for (int t = first; t <= until && t <= last; ++t) {
        addFrame(frameOf(source_.get(), t));
        // When the source can't fill the look-ahead, each frame still added is followed by an
        // update instead of waiting for the interval. With interval 0 this loop leaves the mean
        // alone.
        if (updateInterval_ != 0 &&
            (count_ >= static_cast<unsigned>(updateInterval_) || !complete)) {
            update();
        }
    }
    if (last == FrameIndexNULL || last < want) return false;

    const FeatureFrame& frame = frameOf(source_.get(), want);
    if (frame.getValueN() != dimension_) {
        QEL_THROW(Exception, "FATAL: FeatNorm: feature / mean vector mismatch");
    }
    const int* in = frame.values();
    int* out = nextOutput(dimension_);
    for (unsigned int i = 0; i < dimension_; ++i) {
        const float x = toReal(in[i]) - mean_[i];
        // The output has 16 fractional bits: value 3, mean 1 and isd 0.5 give 1.0, stored as
        // 65536. Extreme results stop at the limits of int.
        out[i] = saturate<int>(normalizesVariance_ ? isd_[i] * 65536.0f * x : x * 65536.0f);
    }
    return true;
}

// source, version, look-ahead, minimum look-ahead, maximum mass, profile mass, mass, update
// interval, mean, variance normalisation, with it the inverse deviations, name
void FeatNormMass::write(ObjectOutputStream* out) const {
    out->writeReference(source_);
    out->write(kVersion);
    out->write(lookaheadN_);
    out->write(minLookaheadN_);
    out->write(maxMass_);
    out->write(profileMass_);
    // Frames added since the last update aren't in this mass, nor in the mean below.
    out->write(mass_);
    out->write(updateInterval_);
    QEL::write(out, mean_);
    out->write(normalizesVariance_);
    if (normalizesVariance_) QEL::write(out, isd_);
    out->write(name_);
}

Ref<Feature> FeatNormMass::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    const int version = in->readInt();
    if (version != 2 && version != kVersion) {
        QEL_THROW(Exception, "new format requires lookaheadN");
    }
    const int lookaheadN = in->readSize(kMaxFeatureSize);
    // Version 2 has no minimum, so its look-ahead stays constant.
    const int minLookaheadN = version == kVersion ? in->readInt() : lookaheadN;
    const float maxMass = in->readFloat();
    const float profileMass = in->readFloat();
    const float mass = in->readFloat();
    const int updateInterval = in->readInt();
    Vector<float> mean;
    read(in, mean);
    const bool normalizesVariance = in->readBoolean();
    const Ref<FeatNormMass> norm(new FeatNormMass(source.get(), lookaheadN));
    if (!(maxMass > 0)) QEL_THROW(IOException, "FeatNormMass: impossible mass");
    if (updateInterval == 1) throwException(IllegalArgumentException(nullptr));
    norm->maxMass_ = maxMass;
    norm->profileMass_ = profileMass;
    norm->updateInterval_ = updateInterval;
    norm->normalizesVariance_ = normalizesVariance;
    norm->setMinLookAheadN(minLookaheadN);
    if (normalizesVariance) {
        Vector<float> isd;
        // Is read even without mass, since the name follows it. The private setter is used because
        // the stored mass may be 1 or lower.
        read(in, isd);
        if (mass > 0.0f) norm->setMeanIsd_(mean, isd, mass);
    } else if (mass > 0.0f) {
        norm->setMean(mean, mass);
    }
    norm->name_ = in->readString();
    return norm;
}

}  // namespace QEL
