#pragma once

#include "base/Array.h"
#include "base/Ref.h"

namespace QEL {

/// The least and the most power of a signal lately, as logarithms.
class NormPower : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/NormPower", RefObject)

public:
    /// Minimum and maximum are quantiles of the last observations that are not below the floor, at
    /// least the range apart. They are found again after `updateInterval` observations.
    NormPower(int ringSize, int updateInterval, float range, float floor, float lowQuantile,
              float highQuantile);

    void addPowerObservation(float power);
    void addObservation(const Array<short>& block);
    void addObservation(const Array<float>& vector);

    float getMinPower();
    float getMaxPower();
    void update();

private:
    void updateOnDemand();

    float range_;
    float floor_;
    float lowQuantile_;
    float highQuantile_;
    Array<float> ring_;
    int next_ = 0;
    bool hasWrapped_ = false;
    int updateInterval_;
    int newN_ = 0;  ///< Observations since the last update.
    float minPower_;
    float maxPower_;
};

}  // namespace QEL
