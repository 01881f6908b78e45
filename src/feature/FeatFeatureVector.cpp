#include "feature/FeatFeatureVector.h"

namespace QEL {

namespace {

constexpr int kVersion = 1;

}  // namespace

unsigned int FeatFeatureVector::getSupportedFrameRateFeature(const IAudioStream* other) {
    const IDsrStream* frames = dynamicCast<IDsrStream>(other);
    return frames && frames->getDimension() >= dimN ? framesPerSecond : 0;
}

bool FeatFeatureVector::resetFeature(IAudioStream* newStream, bool) {
    emptyCache();
    stream = dynamicCast<IDsrStream>(newStream);
    if (!stream) return newStream == nullptr;
    if (stream->getDimension() < dimN) {
        stream = nullptr;
        return false;
    }
    frameBuffer.resize(static_cast<int>(stream->getDimension()));
    return true;
}

int FeatFeatureVector::getLastAvailableFrameX(bool& ended) {
    if (!stream) return FrameIndexNULL;
    const int last = wantedFrameX() - 1 + static_cast<int>(stream->available());
    ended = !stream->isActive();
    return last < 0 ? FrameIndexNULL : last;
}

bool FeatFeatureVector::nextFrame() {
    if (!stream || !stream->read(frameBuffer.data())) return false;
    int* out = nextOutput(dimN);
    for (unsigned int i = 0; i < dimN; ++i) out[i] = toValue(frameBuffer[i]);
    return true;
}

// version, dimension, frames per second
void FeatFeatureVector::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->write(dimN);
    out->write(framesPerSecond);
}

Ref<Feature> FeatFeatureVector::readAndConstruct(ObjectInputStream* in) {
    if (in->readInt() != kVersion) {
        QEL_THROW(IOException,
                  "FeatFeatureVector::loadObject found incompatible binary recognizer format, "
                  "please re-compile recognizer.");
    }
    const auto dimN = static_cast<unsigned>(in->readSize(kMaxFeatureSize));
    const auto framesPerSecond = static_cast<unsigned>(in->readInt());
    return new FeatFeatureVector(dimN, framesPerSecond);
}

}  // namespace QEL
