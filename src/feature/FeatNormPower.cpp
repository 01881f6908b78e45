#include "feature/FeatNormPower.h"

#include <algorithm>

#include "base/QuantileSelector.h"
#include "feature/FeatPower.h"

namespace QEL {

FeatNormPower::FeatNormPower(Feature* source, int updateInterval, float range, float floor)
    : SingleSourceFeature(source),
      range(range),
      floor(floor),
      powers(kPowerN, 0.0f),
      updateInterval(updateInterval),
      minPower(floor),
      maxPower(floor + range) {
    source->requestCacheSize(this, getReqCacheN(), getLookaheadN());
}

int FeatNormPower::getLastAvailableFrameX(bool& ended) {
    return getLastAvailableFrameX_(ended, kLookaheadN);
}

void FeatNormPower::add(float power) {
    powers[writeIndex] = power;
    if (++writeIndex == kPowerN) {
        writeIndex = 0;
        wrapped = true;
    }
    if (!wrapped && writeIndex < updateInterval) {
        if (minPower == 0.0f || power < minPower) minPower = power;
        maxPower = std::max({maxPower, power, minPower + range});
    }
    if (updateInterval > 0 && writeIndex % updateInterval == 0) updateLimits();
}

void FeatNormPower::updateLimits() {
    const Array<float> known(
        ArrayRange<float>{powers.begin(), wrapped ? powers.end() : powers.begin() + writeIndex});
    const QuantileSelector<float> selector(known);
    const float low = selector.getQuantile(0.05f);
    const float high = selector.getQuantile(0.95f);
    double lowSum = 0.0;
    double highSum = 0.0;
    int lowN = 0;
    int highN = 0;
    for (float power : known) {
        if (power <= low) {
            lowSum += static_cast<double>(std::max(power, floor));
            ++lowN;
        }
        if (power >= high) {
            highSum += static_cast<double>(power);
            ++highN;
        }
    }
    minPower = static_cast<float>(lowSum / lowN);
    maxPower = std::max(static_cast<float>(highSum / highN), minPower + range);
}

bool FeatNormPower::nextFrame() {
    const int want = wantedFrameX();
    pull(source.get(), want + kLookaheadN);
    const int last = source->getCurrentFrameX();
    for (int t = want == 0 ? 0 : want + kLookaheadN; t <= std::min(want + kLookaheadN, last); ++t) {
        add(FeatPower::getLogPower(frameOf(source.get(), t)));
    }
    if (last == FrameIndexNULL || last < want) return false;

    const float power = FeatPower::getLogPower(frameOf(source.get(), want));
    *nextOutput(1) = power < minPower   ? 0
                     : power > maxPower ? 65536
                                        : toValue((power - minPower) / (maxPower - minPower));
    return true;
}

void FeatNormPower::getFeatureProperties(Properties* properties) {
    properties->setProperty(getPropertyName("minPower"), floor);
    properties->setProperty(getPropertyName("maxPower"), floor + range);
}

void FeatNormPower::setFeatureProfile(Properties* profile) {
    const String minKey = getPropertyName("minPower");
    const String maxKey = getPropertyName("maxPower");
    writeIndex = 0;
    wrapped = false;
    minPower = profile->hasFloat(minKey) ? profile->getFloat(minKey) : floor;
    maxPower = profile->hasFloat(maxKey) ? profile->getFloat(maxKey) : floor + range;
}

void FeatNormPower::updateFeatureProfile(Properties* profile) {
    profile->setProperty(getPropertyName("minPower"), minPower);
    profile->setProperty(getPropertyName("maxPower"), maxPower);
}

// source, range, floor, update interval, name
void FeatNormPower::write(ObjectOutputStream* out) const {
    out->writeReference(source);
    out->write(range);
    out->write(floor);
    out->write(updateInterval);
    out->write(name);
}

Ref<Feature> FeatNormPower::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    const float range = in->readFloat();
    const float floor = in->readFloat();
    const int updateInterval = in->readInt();
    const Ref<FeatNormPower> norm(new FeatNormPower(source.get(), updateInterval, range, floor));
    norm->name = in->readString();
    return norm;
}

}  // namespace QEL
