/*
 * Scores a frame by how far it exceeds the threshold, or else by the time since the last frame
 * that reached it, which `lastAbove_` keeps between calls.
 */
#include "client/segmenter/FourStateSegmenterG3.h"

#include <algorithm>

#include "base/FixedPointNumber.h"

namespace ORV {

int FourStateSegmenterG3::processFrame_(int frame, long long value, int margin) {
    const long long raised = 1LL * threshold + margin;
    // Scores are limited, so that several can be added.
    constexpr int kMaxScore = 1 << 28;
    const auto scaled = [&](float coefficient, long long difference) {
        // The added 1 avoids a division by zero when the threshold is 0.
        const int score = QEL::saturate<int>(coefficient * 100 * static_cast<float>(difference) /
                                             static_cast<float>(threshold + 1LL));
        return std::clamp(score, -kMaxScore, kMaxScore);
    };
    if (value >= raised) {
        lastAbove_ = frame;
        return scaled(enforceCoeff, value - raised) + 100;
    }
    const int below = frame - lastAbove_;
    // With a `speechEndMinTime` of 10, the score is 95 after one frame, 50 after ten and 5 after
    // nineteen.
    if (below < 2 * speechEndMinTime) return 100 + 100 * below / (-2 * speechEndMinTime);
    if (value >= raised * deforceLimit / 100) return 0;
    return scaled(deforceCoeff, value - raised / 2);
}

}  // namespace ORV
