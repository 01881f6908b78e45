/*
 * Estimates a noise level from the minima of an energy signal. Samples fill a ring-shaped window
 * while the lowest one and its position are noted. Each time the position returns to the start,
 * the minimum of the finished pass is blended into the estimate and the search begins anew.
 */
#include "feature/MinimaTracker.h"

#include <algorithm>

#include "feature/Feature.h"

namespace QEL {

MinimaTracker::MinimaTracker(float alpha, unsigned int windowN, unsigned int subWindowN)
    : window_(windowN, 0.0f), windowN_(windowN), alpha_(alpha), subWindowN_(subWindowN) {}

bool MinimaTracker::addSample(float energy) {
    window_[pos_] = energy;
    if (pos_ == 0) {
        // Must come before the two assignments below, which discard the minimum of the previous
        // pass.
        updateNoiseEstimate();
        minPos_ = 0;
        windowMin_ = saturate<int>(energy);
    } else if (energy < static_cast<float>(windowMin_)) {
        minPos_ = pos_;
        windowMin_ = saturate<int>(energy);
    }
    if (++pos_ >= windowN_) pos_ = 0;
    return true;
}

bool MinimaTracker::updateNoiseEstimate() {
    // Takes the lower neighbour of the minimum, since the minimum itself is largely chance.
    const bool inside = minPos_ != 0 && minPos_ != windowN_ - 1;
    return smoothNoiseEstimate(inside ? std::min(window_[minPos_ - 1], window_[minPos_ + 1])
                                      : static_cast<float>(windowMin_));
}

bool MinimaTracker::smoothNoiseEstimate(float value) {
    // With a smoothing of 0.9, an estimate of 100 and a value of 50 give 95.
    estimate_ = smoothing_ * estimate_ + (1.0f - smoothing_) * value;
    return true;
}

// version, window, position, window length, alpha, estimate, sub-window count, smoothing
void MinimaTracker::write(ObjectOutputStream* out) const {
    // readAndConstruct reads the fields in this same order, so a change here needs one there and a
    // new version number.
    out->write(kVersion);
    QEL::write(out, window_);
    out->write(pos_);
    out->write(windowN_);
    out->write(alpha_);
    out->write(estimate_);
    out->write(subWindowN_);
    out->write(smoothing_);
}

Ref<MinimaTracker> MinimaTracker::readAndConstruct(ObjectInputStream* in) {
    if (in->readInt() != kVersion) {
        QEL_THROW(IOException, "Outdated binary recognizer format, please re-compile recognizer.");
    }
    // These arguments only serve to create the object; the stored values replace them.
    const Ref<MinimaTracker> tracker(new MinimaTracker(0.2f, 200, 1));
    read(in, tracker->window_);
    const int pos = in->readInt();
    const int windowN = in->readInt();
    // addSample writes at the position before it checks for the end, so the position must lie
    // inside the window. This also rejects an empty window.
    if (pos < 0 || pos >= windowN || windowN != tracker->window_.size()) {
        QEL_THROW(IOException, "MinimaTracker: position outside the window");
    }
    tracker->pos_ = static_cast<unsigned>(pos);
    tracker->windowN_ = static_cast<unsigned>(windowN);
    tracker->alpha_ = in->readFloat();
    tracker->estimate_ = in->readFloat();
    tracker->subWindowN_ = static_cast<unsigned>(in->readInt());
    tracker->smoothing_ = in->readFloat();
    return tracker;
}

}  // namespace QEL
