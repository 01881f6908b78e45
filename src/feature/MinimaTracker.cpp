#include "feature/MinimaTracker.h"

#include <algorithm>

#include "feature/Feature.h"

namespace QEL {

namespace {

constexpr int kVersion = 0;

}  // namespace

MinimaTracker::MinimaTracker(float alpha, unsigned int windowN, unsigned int subWindowN)
    : window(windowN, 0.0f), windowN(windowN), alpha(alpha), subWindowN(subWindowN) {}

bool MinimaTracker::addSample(float energy) {
    window[pos] = energy;
    if (pos == 0) {
        updateNoiseEstimate();
        minPos = 0;
        windowMin = saturate<int>(energy);
    } else if (energy < static_cast<float>(windowMin)) {
        minPos = pos;
        windowMin = saturate<int>(energy);
    }
    if (++pos >= windowN) pos = 0;
    return true;
}

bool MinimaTracker::updateNoiseEstimate() {
    // The neighbours of the minimum are less of a matter of chance than the minimum.
    const bool inside = minPos != 0 && minPos != windowN - 1;
    return smoothNoiseEstimate(inside ? std::min(window[minPos - 1], window[minPos + 1])
                                      : static_cast<float>(windowMin));
}

bool MinimaTracker::smoothNoiseEstimate(float value) {
    estimate = smoothing * estimate + (1.0f - smoothing) * value;
    return true;
}

// version, window, position, window length, alpha, estimate, sub-window count, smoothing
void MinimaTracker::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    QEL::write(out, window);
    out->write(pos);
    out->write(windowN);
    out->write(alpha);
    out->write(estimate);
    out->write(subWindowN);
    out->write(smoothing);
}

Ref<MinimaTracker> MinimaTracker::readAndConstruct(ObjectInputStream* in) {
    if (in->readInt() != kVersion) {
        QEL_THROW(IOException, "Outdated binary recognizer format, please re-compile recognizer.");
    }
    const Ref<MinimaTracker> tracker(new MinimaTracker(0.2f, 200, 1));
    read(in, tracker->window);
    const int pos = in->readInt();
    const int windowN = in->readInt();
    if (pos < 0 || pos >= windowN || windowN != tracker->window.size()) {
        QEL_THROW(IOException, "MinimaTracker: position outside the window");
    }
    tracker->pos = static_cast<unsigned>(pos);
    tracker->windowN = static_cast<unsigned>(windowN);
    tracker->alpha = in->readFloat();
    tracker->estimate = in->readFloat();
    tracker->subWindowN = static_cast<unsigned>(in->readInt());
    tracker->smoothing = in->readFloat();
    return tracker;
}

}  // namespace QEL
