/*
 * Turns overlapping sample frames back into one signal, feeds it to a pitch tracker and gives out
 * one value a frame. nextFrame feeds the tracker frame by frame until its callback has put values
 * into pending_ or the tracker is complete. The queue is needed because one call may bring several
 * values, while each output frame takes one.
 */
#include "feature/FeatPitch.h"

#include <algorithm>

namespace QEL {

namespace {

constexpr int kTailN = 4;

}  // namespace

FeatPitch::FeatPitch(Feature* adc, unsigned int delayMs)
    : SingleSourceFeature(adc), delayMs_(delayMs), tailN_(kTailN) {
    const Ref<FeatAdc> framing = checkedCast<FeatAdc>(adc);
    const unsigned int sampleRate = framing->getSampleRate();
    shiftN_ = framing->getShiftN();
    // With 400 values a frame, a shift of 160, 16000 samples a second and 100 ms this gives (400 +
    // 1600) / 160 + 3 = 15 frames. The product is 64 bits wide, so a long delay can't wrap around
    // before the check.
    const unsigned long long frames =
        (framing->getDimN() + 1ull * delayMs * sampleRate / 1000) / shiftN_ + 3;
    if (frames > kMaxFeatureSize) QEL_THROW(IllegalArgumentException, "FeatPitch: delay too long");
    lookaheadN_ = static_cast<unsigned>(frames);

    tracker_.callback = this;
    tracker_.samplesPerSec = static_cast<int>(sampleRate);
    tracker_.blockSize = static_cast<int>(shiftN_);
    tracker_.startOffset = 0;
    tracker_.minF0 = 50;
    tracker_.maxF0 = 550;
    tracker_.lookAheadMs = static_cast<int>(delayMs);
    // lookaheadN_ has to be set by now, since the source asks this object for it.
    source_->requestCacheSize(this, lookaheadN_, lookaheadN_);
}

bool FeatPitch::resetFeature(IAudioStream*, bool) {
    emptyCache();
    tracker_.restart();
    pending_.clear();
    consumedN_ = 0;
    lastPitch_ = 0.0f;
    tailN_ = kTailN;
    return false;
}

void FeatPitch::ProcessPitchData(const int* values, int n) {
    pending_.insert(pending_.end(), values, values + n);
}

/// Gives the tracker what the next frame adds to the signal, or the signal's end.
void FeatPitch::feedTracker() {
    if (!pull(source_.get(), consumedN_)) {
        tracker_.CompleteSampleData();
        return;
    }
    const FeatureFrame& frame = frameOf(source_.get(), consumedN_);
    const unsigned int windowN = frame.getValueN();
    // Frame 0 gives its whole window, later ones just their newest samples, or overlaps would be
    // heard twice: with a window of 400 and a shift of 160, samples 0 to 399, then 400 to 559.
    const unsigned int n = consumedN_++ == 0 ? windowN : std::min(shiftN_, windowN);
    samples_.resize(n);
    std::transform(frame.values() + windowN - n, frame.values() + windowN, samples_.begin(),
                   [](int value) { return static_cast<short>(value >> 16); });
    tracker_.ProcessSampleData(samples_.data(), static_cast<int>(n));
    tracker_.Flush();
}

bool FeatPitch::nextFrame() {
    while (pending_.empty() && !tracker_.isComplete()) feedTracker();
    if (!pending_.empty()) {
        const int value = toValue(static_cast<float>(pending_.front()));
        pending_.pop_front();
        lastPitch_ = toReal(value);
        *nextOutput(1) = value;
        return true;
    }
    // The signal is used up, so the last pitch, or 0 if there was none, goes out four more times.
    if (tailN_ < 1) return false;
    --tailN_;
    *nextOutput(1) = toValue(lastPitch_);
    return true;
}

// source, delay, name
void FeatPitch::write(ObjectOutputStream* out) const {
    out->writeReference(source_);
    out->write(delayMs_);
    out->write(name_);
}

Ref<Feature> FeatPitch::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    const int delayMs = in->readSize(kMaxFeatureSize);
    const Ref<FeatPitch> pitch(new FeatPitch(source.get(), static_cast<unsigned>(delayMs)));
    pitch->name_ = in->readString();
    return pitch;
}

}  // namespace QEL
