#pragma once

#include "base/Array.h"
#include "base/Ref.h"

namespace QEL {

/// The lowest and the highest power of a signal in the latest time, as logarithms.
class NormPower : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/NormPower", RefObject)

public:
    /// The lowest and the highest power are quantiles of the latest `ringSize` observations. Those
    /// below `floor` don't count. Both are at least `range` apart, and are updated after
    /// `updateInterval` observations.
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
    int newN_ = 0;  ///< How many observations have come since the last update.
    float minPower_;
    float maxPower_;
};

}  // namespace QEL
