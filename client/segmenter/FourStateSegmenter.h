#pragma once

#include <vector>

namespace ORV {

/// Finds times with high values. It goes through the states silence, attack, speech and release.
class FourStateSegmenter {
public:
    enum State { Silence, Attack, Speech, Release };

    int speechThreshold = 0;  ///< Holds in the state `Attack`.
    int attackThreshold = 0;  ///< Holds in the state `Silence`.
    int outThreshold = 0;     ///< Holds in the states `Speech` and `Release`.
    /// How many frames turn an attack into speech, or back into silence.
    int speechStartMin = 1;
    int speechEndMin = 1;      ///< How many frames turn a release into silence.
    int speechRestartMin = 0;  ///< How many frames turn a release back into speech.

    void setThresholds(int threshold) {
        speechThreshold = attackThreshold = outThreshold = threshold;
    }
    /// Sets how many values are averaged. If the number changes, former values are forgotten.
    void setSmoothingWidth(int width);
    int getSmoothingWidth() const { return static_cast<int>(history_.size()); }

    /// Takes the value of a frame and returns the smoothed value. `offset` raises all thresholds,
    /// except an `outThreshold` of 0.
    int processFrame_(int value, int offset);
    void setState_(State state) { state_ = state; }
    State getState_() const { return state_; }

private:
    int smooth(int value);

    State state_ = Silence;
    int aboveCount_ = 0;
    int belowCount_ = 0;
    std::vector<int> history_ = std::vector<int>(1);
    std::size_t writeIndex_ = 0;
    int filled_ = 0;
    long long sum_ = 0;
};

}  // namespace ORV
