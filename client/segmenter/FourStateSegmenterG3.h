#pragma once

namespace ORV {

/// Turns the value of each frame into a score. The score is at least 100 while the value is above
/// the threshold, and then falls to 0.
class FourStateSegmenterG3 {
public:
    int threshold = 0;
    int speechEndMinTime = 1;  ///< In frames. The score needs twice this time to fall to 0.
    float enforceCoeff = 0;    ///< How much values above the threshold raise the score.
    float deforceCoeff = 0;    ///< How much values far below the threshold lower the score.
    /// Values are far below when they are less than this percentage of the threshold.
    int deforceLimit = 0;

    /// `margin` is added to the threshold.
    int processFrame_(int frame, long long value, int margin);
    void resetDetection_() { lastAbove_ = -10000; }

private:
    int lastAbove_ = -10000;
};

}  // namespace ORV
