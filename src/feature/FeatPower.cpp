/*
 * Reduces each source frame to one number, the base-10 logarithm of its mean square plus 1.
 * nextFrame stores it frame by frame, while getLogPower needs no object and so also serves
 * FeatNormPower.
 */
#include "feature/FeatPower.h"

#include <algorithm>
#include <cmath>

namespace QEL {

FeatPower::FeatPower(Feature* source) : SingleSourceFeature(source) {
    source->requestCacheSize(this, 1, 0);
}

float FeatPower::getLogPower(const FeatureFrame& frame) {
    const int* values = frame.values();
    const unsigned int n = frame.getValueN();
    double sum = 0.0;
    for (unsigned int i = 0; i < n; ++i) {
        const float x = toReal(values[i]);
        sum += static_cast<double>(x * x);
    }
    // Adding 1 makes silence 0 and keeps results from going negative; values that are all 3 give
    // log10(9 + 1) = 1. An empty frame divides by 1 and gives 0.
    return static_cast<float>(std::log10(sum / std::max(n, 1u) + 1.0));
}

bool FeatPower::nextFrame() {
    const FeatureFrame* frame = nextSourceFrame();
    if (!frame) return false;
    const int value = toValue(getLogPower(*frame));
    *nextOutput(1) = value;
    return true;
}

// source, name
void FeatPower::write(ObjectOutputStream* out) const {
    out->writeReference(source_);
    out->write(name_);
}

Ref<Feature> FeatPower::readAndConstruct(ObjectInputStream* in) {
    const Ref<FeatPower> power(new FeatPower(readSource(in).get()));
    power->name_ = in->readString();
    return power;
}

}  // namespace QEL
