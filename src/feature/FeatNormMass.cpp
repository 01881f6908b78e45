#include "feature/FeatNormMass.h"

#include <cmath>

#include "base/Log.h"

namespace QEL {

namespace {

constexpr int kVersion = 3;

}  // namespace

FeatNormMass::FeatNormMass(Feature* source, int lookaheadN)
    : SingleSourceFeature(source),
      dimension(source->getDimN()),
      mean(dimension),
      isd(dimension),
      sum(dimension),
      sumSq(dimension),
      lookaheadN(lookaheadN),
      minLookaheadN(lookaheadN),
      currentLookaheadN(lookaheadN) {
    if (lookaheadN < 0) QEL_THROW(IllegalArgumentException, "lookaheadN must be >=0");
    zeroMeanUnitVar();
    source->requestCacheSize(this, getReqCacheN(), getLookaheadN());
}

void FeatNormMass::setMinLookAheadN(int n) {
    minLookaheadN = n >= 0 && n <= lookaheadN ? n : lookaheadN;
    currentLookaheadN = lookaheadN;
}

void FeatNormMass::zeroMeanUnitVar() {
    std::fill(mean.begin(), mean.end(), 0.0f);
    std::fill(isd.begin(), isd.end(), 1.0f);
    std::fill(sum.begin(), sum.end(), 0.0);
    std::fill(sumSq.begin(), sumSq.end(), 0.0);
    count = 0;
    mass = 0.0f;
}

void FeatNormMass::setMean(const Vector<float>& newMean, float newMass) {
    if (normalizesVariance) {
        QEL_THROW(Exception, "Variance normalization requires to set both mean and isd");
    }
    if (newMean.size() != mean.size()) {
        QEL_THROW(IllegalArgumentException, "Invalid dimension of mean vector");
    }
    mean = newMean;
    for (int i = 0; i < mean.size(); ++i) sum[i] = static_cast<double>(newMass * mean[i]);
    mass = newMass;
    count = 0;
}

void FeatNormMass::setMeanIsd(const Vector<float>& newMean, const Vector<float>& newIsd,
                              float newMass) {
    if (newMean.size() != mean.size() || newIsd.size() != mean.size()) {
        QEL_THROW(IllegalArgumentException, "Invalid dimension of isd vector");
    }
    if (!(newMass > 1.0f)) QEL_THROW(IllegalArgumentException, "Mass must be > 1");
    mean = newMean;
    isd = newIsd;
    bool hasZero = false;
    for (int i = 0; i < mean.size(); ++i) {
        hasZero = hasZero || isd[i] == 0.0f;
        sum[i] = static_cast<double>(mean[i] * newMass);
        sumSq[i] = static_cast<double>((1.0f / (isd[i] * isd[i]) + mean[i] * mean[i]) * newMass);
    }
    mass = newMass;
    count = 0;
    if (hasZero) {
        *Log::getErr() << "WARNING: FeatNormMass: Inverse standard deviation can't be 0. Resetting "
                          "means.\n";
        zeroMeanUnitVar();
    }
}

void FeatNormMass::update() {
    const float m = static_cast<float>(count) + mass;
    if (m == 0.0f) QEL_THROW(Exception, "FeatNorm: No frames accumulated, can not update");
    mass = m;
    if (m > maxMass) {
        const auto factor = static_cast<double>(maxMass / m);
        for (int i = 0; i < sum.size(); ++i) {
            sum[i] *= factor;
            sumSq[i] *= factor;
        }
        mass = maxMass;
    }
    for (int i = 0; i < mean.size(); ++i) {
        if (!(sumSq[i] > 0.0)) continue;
        mean[i] = static_cast<float>(sum[i]) / mass;
        const double variance =
            sumSq[i] / static_cast<double>(mass) - static_cast<double>(mean[i] * mean[i]);
        // A value that hardly moves would get an infinite factor, and the profile with it.
        if (variance > 0.0) isd[i] = static_cast<float>(1.0 / std::sqrt(variance));
    }
    count = 0;
}

void FeatNormMass::clear() {
    if (mass == 0.0f) {
        zeroMeanUnitVar();
    } else if (normalizesVariance) {
        setMeanIsd(Vector<float>(mean), Vector<float>(isd), mass);
    } else {
        setMean(Vector<float>(mean), mass);
    }
}

void FeatNormMass::setMass(float newMass) {
    if (static_cast<float>(count) + mass == 0.0f) {
        clear();
        return;
    }
    if (count != 0) update();
    const auto factor = static_cast<double>(newMass / mass);
    for (int i = 0; i < sum.size(); ++i) {
        sum[i] *= factor;
        sumSq[i] *= factor;
    }
    mass = newMass;
}

bool FeatNormMass::resetFeature(IAudioStream*, bool flag) {
    if (flag) currentLookaheadN = lookaheadN;
    emptyCache();
    return false;
}

int FeatNormMass::getLastAvailableFrameX(bool& ended) {
    return getLastAvailableFrameX_(ended, currentLookaheadN);
}

void FeatNormMass::getFeatureProperties(Properties* properties) {
    properties->setProperty(
        new PropertyVectorFloat(getPropertyName("mean"), Vector<float>(dimension)));
    properties->setProperty(getPropertyName("meanFrameN"), -1);
    if (!normalizesVariance) return;
    Vector<float> ones(dimension);
    std::fill(ones.begin(), ones.end(), 1.0f);
    properties->setProperty(new PropertyVectorFloat(getPropertyName("ivar"), ones));
}

void FeatNormMass::setFeatureProfile(Properties* profile) {
    const String meanKey = getPropertyName("mean");
    const String isdKey = getPropertyName("ivar");
    const bool usable =
        profile->isDefined(meanKey) && (!normalizesVariance || profile->isDefined(isdKey));
    if (!usable) {
        *Log::getInfo() << "Resetting means.\n";
        zeroMeanUnitVar();
        return;
    }
    const Ref<PropertyVectorFloat> newMean = profile->get<PropertyVectorFloat>(meanKey);
    const String massKey = getPropertyName("meanFrameN");
    int n = profile->isDefined(massKey) ? profile->getInt(massKey) : 0;
    if (n < 1) n = saturate<int>(profileMass);
    if (normalizesVariance) {
        const Ref<PropertyVectorFloat> newIsd = profile->get<PropertyVectorFloat>(isdKey);
        setMeanIsd(newMean->getValue(), newIsd->getValue(), static_cast<float>(std::max(n, 2)));
    } else {
        setMean(newMean->getValue(), static_cast<float>(n));
    }
}

void FeatNormMass::updateFeatureProfile(Properties* profile) {
    // A new speaker's profile must be readable before anything was heard.
    if (static_cast<float>(count) + mass == 0.0f) return;
    update();
    profile->setProperty(new PropertyVectorFloat(getPropertyName("mean"), mean));
    if (normalizesVariance) {
        profile->setProperty(new PropertyVectorFloat(getPropertyName("ivar"), isd));
    } else {
        profile->remove(getPropertyName("ivar"));
    }
    profile->setProperty(getPropertyName("meanFrameN"), saturate<int>(mass));
}

void FeatNormMass::addFrame(const FeatureFrame& frame) {
    if (count > 2000000000) {
        *Log::getErr() << "WARNING: FeatNorm: accu overflow, clearing accus\n";
        std::fill(sum.begin(), sum.end(), 0.0);
        std::fill(sumSq.begin(), sumSq.end(), 0.0);
        mass = 0.0f;
        count = 0;
    }
    if (frame.getValueN() != dimension) {
        QEL_THROW(Exception, "FATAL: FeatNorm: feature / mean vector mismatch");
    }
    const int* values = frame.values();
    for (unsigned int i = 0; i < dimension; ++i) {
        const float x = toReal(values[i]);
        sum[i] += static_cast<double>(x);
        sumSq[i] += static_cast<double>(x * x);
    }
    ++count;
}

bool FeatNormMass::nextFrame() {
    const int want = wantedFrameX();
    const bool shrinks = want % 2 == 1 && currentLookaheadN > minLookaheadN;
    if (shrinks) --currentLookaheadN;
    const int until = want + currentLookaheadN;
    const bool complete = pull(source.get(), until);
    const int last = source->getCurrentFrameX();
    const int first = want == 0 ? 0 : shrinks ? until + 1 : until;
    for (int t = first; t <= until && t <= last; ++t) {
        addFrame(frameOf(source.get(), t));
        if (updateInterval != 0 && (count >= static_cast<unsigned>(updateInterval) || !complete)) {
            update();
        }
    }
    if (last == FrameIndexNULL || last < want) return false;

    const FeatureFrame& frame = frameOf(source.get(), want);
    if (frame.getValueN() != dimension) {
        QEL_THROW(Exception, "FATAL: FeatNorm: feature / mean vector mismatch");
    }
    const int* in = frame.values();
    int* out = nextOutput(dimension);
    for (unsigned int i = 0; i < dimension; ++i) {
        const float x = toReal(in[i]) - mean[i];
        out[i] = saturate<int>(normalizesVariance ? isd[i] * 65536.0f * x : x * 65536.0f);
    }
    return true;
}

// source, version, look-ahead, minimum look-ahead, maximum mass, profile mass, mass, update
// interval, mean, variance normalisation, with it the inverse deviations, name
void FeatNormMass::write(ObjectOutputStream* out) const {
    out->writeReference(source);
    out->write(kVersion);
    out->write(lookaheadN);
    out->write(minLookaheadN);
    out->write(maxMass);
    out->write(profileMass);
    out->write(mass);
    out->write(updateInterval);
    QEL::write(out, mean);
    out->write(normalizesVariance);
    if (normalizesVariance) QEL::write(out, isd);
    out->write(name);
}

Ref<Feature> FeatNormMass::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    const int version = in->readInt();
    if (version != 2 && version != kVersion) {
        QEL_THROW(Exception, "new format requires lookaheadN");
    }
    const int lookaheadN = in->readSize(kMaxFeatureSize);
    const int minLookaheadN = version == kVersion ? in->readInt() : lookaheadN;
    const float maxMass = in->readFloat();
    const float profileMass = in->readFloat();
    const float mass = in->readFloat();
    const int updateInterval = in->readInt();
    Vector<float> mean;
    read(in, mean);
    const bool normalizesVariance = in->readBoolean();
    const Ref<FeatNormMass> norm(new FeatNormMass(source.get(), lookaheadN));
    if (updateInterval == 1) throwException(IllegalArgumentException(nullptr));
    norm->maxMass = maxMass;
    norm->profileMass = profileMass;
    norm->updateInterval = updateInterval;
    norm->normalizesVariance = normalizesVariance;
    norm->setMinLookAheadN(minLookaheadN);
    if (normalizesVariance) {
        Vector<float> isd;
        read(in, isd);
        if (mass > 0.0f) norm->setMeanIsd(mean, isd, mass);
    } else if (mass > 0.0f) {
        norm->setMean(mean, mass);
    }
    norm->name = in->readString();
    return norm;
}

}  // namespace QEL
