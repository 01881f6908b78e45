#include "recognition/EngineAcousticNoAdapt.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "recognition/DbUserProfile.h"

namespace QEL {

EngineAcousticNoAdapt::EngineAcousticNoAdapt(HmmSet* hmmSet) : AbstractEngineAcoustic(hmmSet) {
    updateParams();
}

// the base, version, front end, ranges, whether mixtures are summed, fast match
void EngineAcousticNoAdapt::write(ObjectOutputStream* out) const {
    AbstractEngineAcoustic::write(out);
    out->write(0);
    out->writeReference(feature);
    out->writeReference(xTreeBeamRange);
    out->writeReference(topAllRange);
    out->write(topAll);
    out->writeReference(fastMatch);
}

EngineAcousticNoAdapt::EngineAcousticNoAdapt(ObjectInputStream* in) : AbstractEngineAcoustic(in) {
    const int version = in->readInt();
    if (version != 0) throwUnexpectedSerializedVersion(classInfo()->name, version);
    Ref<Feature> stage;
    readNonNull(in, stage);
    if (!(stage->getFramesPerSecond() > 0)) {
        QEL_THROW(IOException, "EngineAcousticNoAdapt: no frame rate");
    }
    setFeature(stage.get());
    read(in, xTreeBeamRange);
    read(in, topAllRange);
    topAll = in->readBoolean();
    read(in, fastMatch);
    updateParams();
}

void EngineAcousticNoAdapt::refuse(const char* operation) {
    QEL_THROW(Exception, std::string("EngineAcousticNoAdapt::") + operation + " disabled");
}

void EngineAcousticNoAdapt::setFeature(Feature* feature) {
    if (!feature || !(feature->getFramesPerSecond() > 0)) {
        QEL_THROW(IllegalArgumentException, "The acoustic engine needs features at some rate.");
    }
    this->feature = feature;
    framesPerSecond = feature->getFramesPerSecond();
    *Log::getInfo() << "EngineAcousticNoAdapt: " << framesPerSecond << " frames per second\n";
}

void EngineAcousticNoAdapt::setProfile(DbUserProfile* profile) {
    Ref<Properties> state = profile ? profile->getFeatureProperties() : nullptr;
    if (!state) state = new Properties;
    if (feature) feature->setProfile(state.get());
}

void EngineAcousticNoAdapt::updateProfile(DbUserProfile* profile, ResultContainer*) {
    Ref<Properties> state = profile->getFeatureProperties();
    if (!state) state = new Properties;
    if (feature) feature->updateProfile(state.get());
    // An empty set would hide that of the parents.
    if (!state->getKeys().empty()) profile->setFeatureProperties(state.get());
}

void EngineAcousticNoAdapt::setSpeedVsAccuracy(float value) {
    speedVsAccuracy = value;
    updateParams();
}

void EngineAcousticNoAdapt::setXTreeBeamRange(const Array<float>& values) {
    xTreeBeamRange = new InterpolatedArray(values);
    updateParams();
}

void EngineAcousticNoAdapt::setTopAllRange(const Array<float>& values) {
    topAllRange = new InterpolatedArray(values);
    updateParams();
}

void EngineAcousticNoAdapt::setBatchScoring(bool value) {
    batchScoring = value;
    updateParams();
}

float EngineAcousticNoAdapt::getXTreeBeam() const {
    return xTreeBeamRange ? xTreeBeamRange->getValue(speedVsAccuracy) : 0.0f;
}

void EngineAcousticNoAdapt::updateParams() {
    if (topAllRange) topAll = topAllRange->getValue(speedVsAccuracy) >= 0.5f;
    getModelerFeature()->setSpeedVsAccuracy(topAll && !batchScoring, getXTreeBeam());
}

}  // namespace QEL
