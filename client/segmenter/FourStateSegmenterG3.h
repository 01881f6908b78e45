#pragma once

namespace ORV {

/// Turns a measure of the frames into a score: 100 and more above the threshold, then falling to 0
/// while it stays below.
class FourStateSegmenterG3 {
public:
    int threshold = 0;
    int speechEndMinTime = 1;  ///< Frames; the score falls for twice as long.
    float enforceCoeff = 0;    ///< What the score gains above the threshold,
    float deforceCoeff = 0;    ///< and what it loses far below,
    int deforceLimit = 0;      ///< which is below this percentage of it.

    /// The margin raises the threshold.
    int processFrame_(int frame, long long value, int margin);
    void resetDetection_() { lastAbove_ = -10000; }

private:
    int lastAbove_ = -10000;
};

}  // namespace ORV
