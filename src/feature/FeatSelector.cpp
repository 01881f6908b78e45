/*
 * Chooses, at a stream's first frame, the one source that delivers, and from then on copies its
 * frames. Until that choice, questions about rate and progress are answered from all sources;
 * afterwards the chosen one decides. resetFeature drops the choice, so that the next stream
 * chooses anew.
 */
#include "feature/FeatSelector.h"

#include <algorithm>

#include "base/Log.h"

namespace QEL {

FeatSelector::FeatSelector(const Array<Ref<Feature>>& sources) : sources_(sources) {
    if (sources.empty()) QEL_THROW(IllegalArgumentException, "No source features.");
    for (const Ref<Feature>& source : sources) {
        // getDimN reads sources_[0], so this has to come after the check for an empty list.
        if (source->getDimN() != getDimN()) {
            QEL_THROW(IllegalArgumentException, "Source feature dimensions differ.");
        }
    }
}

float FeatSelector::getFramesPerSecond() const {
    float lowest = sources_[0]->getFramesPerSecond();
    float highest = lowest;
    float rate = lowest;
    for (const Ref<Feature>& source : sources_) {
        // Without a choice the rate of the last source is returned. The spread is checked either
        // way: 100 and 80 warn, 100 and 99.5 don't.
        rate = source->getFramesPerSecond();
        lowest = std::min(lowest, rate);
        highest = std::max(highest, rate);
    }
    if (selected_) rate = selected_->getFramesPerSecond();
    if (highest - lowest > 1.0f) {
        *Log::getInfo() << "WARNING: FeatSelector source features frame-per-second range is ["
                        << lowest << ", " << highest << "], using " << rate << "\n";
    }
    return rate;
}

int FeatSelector::getLastAvailableFrameX(bool& ended) {
    if (selected_) return selected_->getLastAvailableFrameX(ended);
    ended = true;
    int last = -1;
    for (const Ref<Feature>& source : sources_) {
        bool sourceEnded = false;
        const int x = source->getLastAvailableFrameX(sourceEnded);
        // The farthest source counts, and ended goes with it; on a tie the earlier source stays.
        if (x <= last) continue;
        last = x;
        ended = sourceEnded;
    }
    return last < 0 ? FrameIndexNULL : last;
}

bool FeatSelector::resetFeature(IAudioStream*, bool) {
    emptyCache();
    selected_ = nullptr;
    return false;
}

bool FeatSelector::nextFrame() {
    if (!selected_) {
        Feature* active = nullptr;
        for (const Ref<Feature>& source : sources_) {
            // The others are asked even after one has delivered, since two active sources are an
            // error and not a choice.
            if (!source->nextFrame()) continue;
            if (active) {
                QEL_THROW(Exception,
                          "FeatSelector::nextFrame found several active source features.");
            }
            active = source.get();
        }
        // Nothing is chosen, so the next call asks all sources again.
        if (!active) return false;
        selected_ = active;
    }
    // Asking has already moved the chosen source to its first frame. For that frame pull finds the
    // source far enough, so nothing is skipped.
    const int want = wantedFrameX();
    if (!pull(selected_.get(), want)) return false;
    const FeatureFrame& frame = frameOf(selected_.get(), want);
    std::copy_n(frame.values(), frame.getValueN(), nextOutput(frame.getValueN()));
    return true;
}

// version, source count, sources
void FeatSelector::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->write(sources_.size());
    for (const Ref<Feature>& source : sources_) out->writeReference(source);
}

Ref<Feature> FeatSelector::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const int sourceCount = in->readCount();
    Array<Ref<Feature>> sources;
    for (int i = 0; i < sourceCount; ++i) sources.pushBack(readSource(in));
    return new FeatSelector(sources);
}

}  // namespace QEL
