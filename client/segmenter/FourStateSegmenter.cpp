/*
 * Smooths each value with a running average and then moves the state by one step at most per
 * frame. The frame that enters `Attack` or `Release` isn't counted there, so both last for at
 * least one more frame.
 */
#include "client/segmenter/FourStateSegmenter.h"

#include <algorithm>

namespace ORV {

void FourStateSegmenter::setSmoothingWidth(int width) {
    width = std::max(width, 1);
    if (width == getSmoothingWidth()) return;
    history_.assign(static_cast<std::size_t>(width), 0);
    writeIndex_ = 0;
    filled_ = 0;
    sum_ = 0;
}

int FourStateSegmenter::smooth(int value) {
    sum_ += value - static_cast<long long>(history_[writeIndex_]);
    history_[writeIndex_] = value;
    writeIndex_ = (writeIndex_ + 1) % history_.size();
    filled_ = std::min(filled_ + 1, getSmoothingWidth());
    // Divides by the number of values seen so far: with a width of 4, the values 8 and 4 give 8
    // and then 6.
    return static_cast<int>(sum_ / filled_);
}

int FourStateSegmenter::processFrame_(int value, int offset) {
    const int smoothed = smooth(value);
    const auto isAbove = [&](int threshold) { return smoothed >= 1LL * threshold + offset; };
    const bool staysIn = outThreshold == 0 ? smoothed >= 0 : isAbove(outThreshold);
    switch (state_) {
        case Silence:
            if (!isAbove(attackThreshold)) break;
            state_ = Attack;
            aboveCount_ = belowCount_ = 0;
            break;
        case Attack:
            // Frames below must come in a row, those above needn't: with a minimum of 3, above,
            // below, above, above reaches speech.
            if (isAbove(speechThreshold)) {
                belowCount_ = 0;
                if (++aboveCount_ < speechStartMin) break;
                state_ = Speech;
                aboveCount_ = 0;
            } else if (++belowCount_ >= speechStartMin) {
                state_ = Silence;
                aboveCount_ = belowCount_ = 0;
            }
            break;
        case Speech:
            if (staysIn) break;
            state_ = Release;
            aboveCount_ = belowCount_ = 0;
            break;
        case Release:
            // Counts each frame of the release, above or below, but only a frame below can end it
            // in silence.
            ++belowCount_;
            if (!staysIn) {
                aboveCount_ = 0;
                if (belowCount_ < speechEndMin) break;
                state_ = Silence;
                belowCount_ = 0;
            } else if (++aboveCount_ >= speechRestartMin) {
                state_ = Speech;
                belowCount_ = 0;
            }
            break;
    }
    return smoothed;
}

}  // namespace ORV
