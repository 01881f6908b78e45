/*
 * Scales each frame's log power to between 0 and 1, by limits that follow the quiet and loud
 * frames around it. nextFrame reads 500 frames ahead and gives new powers to add, which keeps the
 * latest 1000 in a ring and has updateLimits renew the limits at intervals. Only then is the
 * wanted frame scaled. The limits live on in the profile, and setting a profile also empties the
 * ring.
 */
#include "feature/FeatNormPower.h"

#include <algorithm>
#include <cmath>

#include "base/Log.h"
#include "base/QuantileSelector.h"
#include "feature/FeatPower.h"

namespace QEL {

FeatNormPower::FeatNormPower(Feature* source, int updateInterval, float range, float floor)
    : SingleSourceFeature(source),
      range_(range),
      floor_(floor),
      powers_(kPowerN, 0.0f),
      updateInterval_(updateInterval),
      minPower_(floor),
      maxPower_(floor + range) {
    source->requestCacheSize(this, getReqCacheN(), getLookaheadN());
}

// Until the source has ended, a frame waits for the 500 behind it: with source frame 620 the last
// one is 120.
int FeatNormPower::getLastAvailableFrameX(bool& ended) {
    return getLastAvailableFrameX_(ended, kLookaheadN);
}

void FeatNormPower::add(float power) {
    powers_[writeIndex_] = power;
    if (++writeIndex_ == kPowerN) {
        writeIndex_ = 0;
        wrapped_ = true;
    }
    // Before the first update the limits just widen to take in each power. A minPower_ of exactly
    // 0 counts as unset and takes the power itself. With an interval below 1 this is skipped too,
    // and the limits stay as they were set.
    if (!wrapped_ && writeIndex_ < updateInterval_) {
        if (minPower_ == 0.0f || power < minPower_) minPower_ = power;
        maxPower_ = std::max({maxPower_, power, minPower_ + range_});
    }
    // The index goes back to 0 after 1000 powers, and 0 counts as a multiple too: an interval of
    // 300 updates at 300, 600, 900 and 0.
    if (updateInterval_ > 0 && writeIndex_ % updateInterval_ == 0) updateLimits();
}

void FeatNormPower::updateLimits() {
    const Array<float> known(ArrayRange<float>{
        powers_.begin(), wrapped_ ? powers_.end() : powers_.begin() + writeIndex_});
    const QuantileSelector<float> selector(known);
    const float low = selector.getQuantile(0.05f);
    const float high = selector.getQuantile(0.95f);
    double lowSum = 0.0;
    double highSum = 0.0;
    int lowN = 0;
    int highN = 0;
    for (float power : known) {
        if (power <= low) {
            // A silent frame has power 0 and would drag the mean down, so it counts as floor_.
            lowSum += static_cast<double>(std::max(power, floor_));
            ++lowN;
        }
        if (power >= high) {
            highSum += static_cast<double>(power);
            ++highN;
        }
    }
    minPower_ = static_cast<float>(lowSum / lowN);
    maxPower_ = std::max(static_cast<float>(highSum / highN), minPower_ + range_);
}

bool FeatNormPower::nextFrame() {
    const int want = wantedFrameX();
    pull(source_.get(), want + kLookaheadN);
    const int last = source_->getCurrentFrameX();
    // Frame 0 takes in powers 0 to 500, each later frame at most one more. Past the source's end
    // nothing is added and the limits stay.
    for (int t = want == 0 ? 0 : want + kLookaheadN; t <= std::min(want + kLookaheadN, last); ++t) {
        add(FeatPower::getLogPower(frameOf(source_.get(), t)));
    }
    if (last == FrameIndexNULL || last < want) return false;

    // The source may stand 500 frames ahead by now, which is why its cache has to hold 501.
    const float power = FeatPower::getLogPower(frameOf(source_.get(), want));
    *nextOutput(1) = power < minPower_   ? 0
                     : power > maxPower_ ? 65536
                                         : toValue((power - minPower_) / (maxPower_ - minPower_));
    return true;
}

void FeatNormPower::getFeatureProperties(Properties* properties) {
    properties->setProperty(getPropertyName("minPower"), floor_);
    properties->setProperty(getPropertyName("maxPower"), floor_ + range_);
}

void FeatNormPower::setFeatureProfile(Properties* profile) {
    const String minKey = getPropertyName("minPower");
    const String maxKey = getPropertyName("maxPower");
    writeIndex_ = 0;
    wrapped_ = false;
    minPower_ = profile->hasFloat(minKey) ? profile->getFloat(minKey) : floor_;
    maxPower_ = profile->hasFloat(maxKey) ? profile->getFloat(maxKey) : floor_ + range_;
    // NaN fails the comparison, so it leads to the starting limits as well.
    if (minPower_ <= maxPower_ && std::isfinite(maxPower_ - minPower_)) return;
    *Log::getErr() << "WARNING: FeatNormPower: impossible powers in a profile\n";
    minPower_ = floor_;
    maxPower_ = floor_ + range_;
}

void FeatNormPower::updateFeatureProfile(Properties* profile) {
    profile->setProperty(getPropertyName("minPower"), minPower_);
    profile->setProperty(getPropertyName("maxPower"), maxPower_);
}

// source, range, floor, update interval, name
void FeatNormPower::write(ObjectOutputStream* out) const {
    out->writeReference(source_);
    out->write(range_);
    out->write(floor_);
    out->write(updateInterval_);
    out->write(name_);
}

Ref<Feature> FeatNormPower::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    const float range = in->readFloat();
    const float floor = in->readFloat();
    const int updateInterval = in->readInt();
    const Ref<FeatNormPower> norm(new FeatNormPower(source.get(), updateInterval, range, floor));
    norm->name_ = in->readString();
    return norm;
}

}  // namespace QEL
