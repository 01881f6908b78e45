#pragma once

#include <vector>

namespace ORV {

/// Finds runs of high values: silence, attack, speech, release.
class FourStateSegmenter {
public:
    enum State { Silence, Attack, Speech, Release };

    int speechThreshold = 0;   ///< In the attack state.
    int attackThreshold = 0;   ///< In silence.
    int outThreshold = 0;      ///< In speech and release.
    int speechStartMin = 1;    ///< Frames that make an attack speech, or silence again.
    int speechEndMin = 1;      ///< Frames that make a release silence.
    int speechRestartMin = 0;  ///< Frames that make a release speech again.

    void setThresholds(int threshold) {
        speechThreshold = attackThreshold = outThreshold = threshold;
    }
    /// The number of values that are averaged. A change forgets the values so far.
    void setSmoothingWidth(int width);
    int getSmoothingWidth() const { return static_cast<int>(history_.size()); }

    /// The offset raises all thresholds but an out threshold of 0. Returns the smoothed value.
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
