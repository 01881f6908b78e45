#include "feature/FeatFeatureVector.h"

namespace QEL {

unsigned int FeatFeatureVector::getSupportedFrameRateFeature(const IAudioStream* other) {
    const IDsrStream* frames = dynamicCast<IDsrStream>(other);
    return frames && frames->getDimension() >= dimN_ ? framesPerSecond_ : 0;
}

bool FeatFeatureVector::resetFeature(IAudioStream* newStream, bool) {
    emptyCache();
    stream_ = dynamicCast<IDsrStream>(newStream);
    if (!stream_) return newStream == nullptr;
    if (stream_->getDimension() < dimN_) {
        stream_ = nullptr;
        return false;
    }
    frameBuffer_.resize(static_cast<int>(stream_->getDimension()));
    return true;
}

int FeatFeatureVector::getLastAvailableFrameX(bool& ended) {
    if (!stream_) return FrameIndexNULL;
    const int last = wantedFrameX() - 1 + static_cast<int>(stream_->available());
    ended = !stream_->isActive();
    return last < 0 ? FrameIndexNULL : last;
}

bool FeatFeatureVector::nextFrame() {
    if (!stream_ || !stream_->read(frameBuffer_.data())) return false;
    int* out = nextOutput(dimN_);
    for (unsigned int i = 0; i < dimN_; ++i) out[i] = toValue(frameBuffer_[i]);
    return true;
}

// version, dimension, frames per second
void FeatFeatureVector::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->write(dimN_);
    out->write(framesPerSecond_);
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
