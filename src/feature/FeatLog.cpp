/*
 * Compresses the first values of a source frame with ln(1 + x), one frame in, one frame out.
 * nextFrame keeps no statistics between frames, and getLog, being static, can be used without an
 * object.
 */
#include "feature/FeatLog.h"

#include <cmath>

namespace QEL {

FeatLog::FeatLog(Feature* source, unsigned int dimN) : SingleSourceFeature(source), dimN_(dimN) {
    // nextFrame indexes the source frame up to dimN - 1, so a larger dimN would read past its
    // values.
    if (dimN > source->getDimN()) {
        QEL_THROW(IllegalArgumentException, "FeatLog: more values than the source has");
    }
}

float FeatLog::getLog(int value) {
    // The curve passes through 0 at 0, so this cut leaves no step. An input whose toReal is 1.0
    // gives about 0.693.
    if (value < 0) return 0.0f;
    // Uses the logarithm for doubles, so that the last bit is the same on all processors.
    return static_cast<float>(std::log(static_cast<double>(1.0f + toReal(value))));
}

bool FeatLog::nextFrame() {
    const FeatureFrame* frame = nextSourceFrame();
    if (!frame) return false;
    int* out = nextOutput(dimN_);
    for (unsigned int i = 0; i < dimN_; ++i)
        out[i] = toValue(getLog((*frame)[static_cast<int>(i)]));
    return true;
}

// source, dimension, name
void FeatLog::write(ObjectOutputStream* out) const {
    out->writeReference(source_);
    out->write(dimN_);
    out->write(name_);
}

Ref<Feature> FeatLog::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    const int dimN = in->readSize(kMaxFeatureSize);
    const Ref<FeatLog> log(new FeatLog(source.get(), static_cast<unsigned>(dimN)));
    log->name_ = in->readString();
    return log;
}

}  // namespace QEL
