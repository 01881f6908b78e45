/*
 * Estimates the quiet and the loud level of a signal from quantiles over a ring of recent log
 * powers. The addObservation() overloads turn a block into one logarithm and pass it to
 * addPowerObservation(), which stores it. The getters first recompute the bounds if more than
 * updateInterval_ observations have come, so they can change the state.
 */
#include "audio/NormPower.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "audio/AdcUtil.h"
#include "base/Exception.h"
#include "base/QuantileSelector.h"

namespace QEL {

NormPower::NormPower(int ringSize, int updateInterval, float range, float floor, float lowQuantile,
                     float highQuantile)
    : range_(range),
      floor_(floor),
      lowQuantile_(lowQuantile),
      highQuantile_(highQuantile),
      updateInterval_(updateInterval),
      minPower_(floor),
      maxPower_(floor + range) {
    if (ringSize < 1) QEL_THROW(IllegalArgumentException, "NormPower needs room for observations");
    ring_.resize(ringSize);
}

void NormPower::addPowerObservation(float power) {
    if (newN_ < INT_MAX) ++newN_;
    // Written as a negation so that NaN is refused as well.
    if (!(power >= floor_)) return;
    ring_[next_] = power;
    if (++next_ == ring_.size()) {
        next_ = 0;
        hasWrapped_ = true;
    }
    // Early on, single values move the bounds directly. With an interval of 10 and a larger ring,
    // this holds for the first 9 stored values.
    if (hasWrapped_ || next_ >= updateInterval_) return;
    // A floor of 0 makes the minimum start at 0, which no accepted power can undercut. So 0 counts
    // as not set.
    if (minPower_ == 0 || power < minPower_) minPower_ = power;
    maxPower_ = std::max({maxPower_, power, minPower_ + range_});
}

void NormPower::addObservation(const Array<short>& block) {
    const float power = AdcUtil::getPower(block.data(), static_cast<unsigned>(block.size()));
    // Adding 1 keeps the logarithm finite for silence: power 0 gives 0, and 99 gives 2.
    addPowerObservation(static_cast<float>(std::log10(static_cast<double>(power) + 1)));
}

void NormPower::addObservation(const Array<float>& vector) {
    double sum = 0;
    for (const float x : vector) sum += static_cast<double>(x * x);
    addPowerObservation(static_cast<float>(std::log10(sum / vector.size() + 1)));
}

void NormPower::updateOnDemand() {
    if (updateInterval_ > 0 && newN_ > updateInterval_) update();
}

float NormPower::getMinPower() {
    updateOnDemand();
    return minPower_;
}

float NormPower::getMaxPower() {
    updateOnDemand();
    return maxPower_;
}

void NormPower::update() {
    newN_ = 0;
    // Before the first wrap, only the slots below next_ hold observations.
    const QuantileSelector<float> powers(
        Array<float>(ArrayRange<float>{ring_.begin(), hasWrapped_ ? ring_.end() : &ring_[next_]}));
    minPower_ = powers.getQuantile(lowQuantile_);
    maxPower_ = std::max(powers.getQuantile(highQuantile_), minPower_ + range_);
}

}  // namespace QEL
