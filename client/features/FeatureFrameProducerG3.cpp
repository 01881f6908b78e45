#include "client/features/FeatureFrameProducerG3.h"

namespace ORV {

FeatureFrame FeatureFrameProducerG3::makeFrame() const {
    FeatureFrame frame;
    frame.samples.resize(window_.size());
    frame.bandEnergies.resize(bandEnergies_.size());
    frame.cepstrum.resize(cepstrum_.size());
    return frame;
}

bool FeatureFrameProducerG3::nextFrameG3(const short* shiftSamples, FeatureFrame& frame) {
    if (!produceFrame(shiftSamples)) return false;
    copyWindow(frame.samples.data());
    frame.scaleShift = scaleShift_;
    frame.bandEnergies = bandEnergies_;
    frame.cepstrum = cepstrum_;
    frame.pitch = pitch_;
    frame.pitchQuality = pitchQuality_;
    return true;
}

int FeatureFrameProducerG3::nextFramesG3(const short* samples, int count, FeatureFrame* ring,
                                         int ringSize, int index) {
    int frameCount = 0;
    forEachShift(samples, count, [&](const short* shift) {
        if (nextFrameG3(shift, ring[(index + frameCount) % ringSize])) ++frameCount;
    });
    return frameCount;
}

}  // namespace ORV
