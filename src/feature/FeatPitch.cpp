#include "feature/FeatPitch.h"

#include <algorithm>

namespace QEL {

namespace {

constexpr int kTailN = 4;

}  // namespace

FeatPitch::FeatPitch(Feature* adc, unsigned int delayMs)
    : SingleSourceFeature(adc), delayMs(delayMs), tailN(kTailN) {
    const Ref<FeatAdc> framing = checkedCast<FeatAdc>(adc);
    const unsigned int sampleRate = framing->getSampleRate();
    shiftN = framing->getShiftN();
    const unsigned long long frames =
        (framing->getDimN() + 1ull * delayMs * sampleRate / 1000) / shiftN + 3;
    if (frames > kMaxFeatureSize) QEL_THROW(IllegalArgumentException, "FeatPitch: delay too long");
    lookaheadN = static_cast<unsigned>(frames);

    tracker.callback = this;
    tracker.samplesPerSec = static_cast<int>(sampleRate);
    tracker.blockSize = static_cast<int>(shiftN);
    tracker.startOffset = 0;
    tracker.minF0 = 50;
    tracker.maxF0 = 550;
    tracker.lookAheadMs = static_cast<int>(delayMs);
    source->requestCacheSize(this, lookaheadN, lookaheadN);
}

bool FeatPitch::resetFeature(IAudioStream*, bool) {
    emptyCache();
    tracker.restart();
    pending.clear();
    consumedN = 0;
    lastPitch = 0.0f;
    tailN = kTailN;
    return false;
}

void FeatPitch::ProcessPitchData(const int* values, int n) {
    pending.insert(pending.end(), values, values + n);
}

/// Gives the tracker what the next frame adds to the signal, or the signal's end.
void FeatPitch::feedTracker() {
    if (!pull(source.get(), consumedN)) {
        tracker.CompleteSampleData();
        return;
    }
    const FeatureFrame& frame = frameOf(source.get(), consumedN);
    const unsigned int windowN = frame.getValueN();
    const unsigned int n = consumedN++ == 0 ? windowN : std::min(shiftN, windowN);
    samples.resize(n);
    std::transform(frame.values() + windowN - n, frame.values() + windowN, samples.begin(),
                   [](int value) { return static_cast<short>(value >> 16); });
    tracker.ProcessSampleData(samples.data(), static_cast<int>(n));
    tracker.Flush();
}

bool FeatPitch::nextFrame() {
    while (pending.empty() && !tracker.isComplete()) feedTracker();
    if (!pending.empty()) {
        const int value = toValue(static_cast<float>(pending.front()));
        pending.pop_front();
        lastPitch = toReal(value);
        *nextOutput(1) = value;
        return true;
    }
    if (tailN < 1) return false;
    --tailN;
    *nextOutput(1) = toValue(lastPitch);
    return true;
}

// source, delay, name
void FeatPitch::write(ObjectOutputStream* out) const {
    out->writeReference(source);
    out->write(delayMs);
    out->write(name);
}

Ref<Feature> FeatPitch::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    const int delayMs = in->readSize(kMaxFeatureSize);
    const Ref<FeatPitch> pitch(new FeatPitch(source.get(), static_cast<unsigned>(delayMs)));
    pitch->name = in->readString();
    return pitch;
}

}  // namespace QEL
