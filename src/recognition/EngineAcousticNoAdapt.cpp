/*
 * Runs an acoustic engine whose trade between speed and accuracy hangs on one number. The setters
 * of speed, ranges and batch scoring store their value and call `updateParams`, which derives the
 * beam and the mixture mode and hands both to the modeler feature. The front end gives the frame
 * rate and takes the speaker's properties, which `setProfile` loads from a profile and
 * `updateProfile` puts back. A stored engine is read through the same `setFeature` and
 * `updateParams`, so the frame rate and the beam needn't be stored.
 */
#include "recognition/EngineAcousticNoAdapt.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "recognition/DbUserProfile.h"

namespace QEL {

EngineAcousticNoAdapt::EngineAcousticNoAdapt(HmmSet* hmmSet) : AbstractEngineAcoustic(hmmSet) {
    // No range is set yet, so this passes a beam of 0 and no summing.
    updateParams();
}

// the base, version, front end, ranges, whether mixtures are summed, fast match
void EngineAcousticNoAdapt::write(ObjectOutputStream* out) const {
    AbstractEngineAcoustic::write(out);
    // The version, which the reading constructor compares with 0. The writes below must keep the
    // order of its reads.
    out->write(0);
    out->writeReference(feature_);
    out->writeReference(xTreeBeamRange_);
    out->writeReference(topAllRange_);
    out->write(topAll_);
    out->writeReference(fastMatch_);
}

EngineAcousticNoAdapt::EngineAcousticNoAdapt(ObjectInputStream* in) : AbstractEngineAcoustic(in) {
    const int version = in->readInt();
    if (version != 0) throwUnexpectedSerializedVersion(classInfo()->name, version);
    Ref<Feature> stage;
    readNonNull(in, stage);
    // `setFeature` tests this too, but here bad data give an IOException instead of an
    // IllegalArgumentException. The negated comparison also refuses NaN.
    if (!(stage->getFramesPerSecond() > 0)) {
        QEL_THROW(IOException, "EngineAcousticNoAdapt: no frame rate");
    }
    setFeature(stage.get());
    read(in, xTreeBeamRange_);
    read(in, topAllRange_);
    topAll_ = in->readBoolean();
    read(in, fastMatch_);
    updateParams();
}

void EngineAcousticNoAdapt::refuse(const char* operation) {
    QEL_THROW(Exception, std::string("EngineAcousticNoAdapt::") + operation + " disabled");
}

void EngineAcousticNoAdapt::setFeature(Feature* feature) {
    if (!feature || !(feature->getFramesPerSecond() > 0)) {
        QEL_THROW(IllegalArgumentException, "The acoustic engine needs features at some rate.");
    }
    this->feature_ = feature;
    framesPerSecond_ = feature->getFramesPerSecond();
    *Log::getInfo() << "EngineAcousticNoAdapt: " << framesPerSecond_ << " frames per second\n";
}

void EngineAcousticNoAdapt::setProfile(DbUserProfile* profile) {
    Ref<Properties> state = profile ? profile->getFeatureProperties() : nullptr;
    // Without a profile or stored properties the front end still gets a set, an empty one.
    if (!state) state = new Properties;
    if (feature_) feature_->setProfile(state.get());
}

void EngineAcousticNoAdapt::updateProfile(DbUserProfile* profile, ResultContainer*) {
    // Unlike `setProfile`, this needs a profile that isn't null.
    Ref<Properties> state = profile->getFeatureProperties();
    if (!state) state = new Properties;
    if (feature_) feature_->updateProfile(state.get());
    // Don't store an empty set, since it would hide that of the parents.
    if (!state->getKeys().empty()) profile->setFeatureProperties(state.get());
}

void EngineAcousticNoAdapt::setSpeedVsAccuracy(float value) {
    speedVsAccuracy_ = value;
    updateParams();
}

void EngineAcousticNoAdapt::setXTreeBeamRange(const Array<float>& values) {
    xTreeBeamRange_ = new InterpolatedArray(values);
    updateParams();
}

void EngineAcousticNoAdapt::setTopAllRange(const Array<float>& values) {
    topAllRange_ = new InterpolatedArray(values);
    updateParams();
}

void EngineAcousticNoAdapt::setBatchScoring(bool value) {
    batchScoring_ = value;
    updateParams();
}

float EngineAcousticNoAdapt::getXTreeBeam() const {
    return xTreeBeamRange_ ? xTreeBeamRange_->getValue(speedVsAccuracy_) : 0.0f;
}

void EngineAcousticNoAdapt::updateParams() {
    // Without a range, `topAll_` keeps the value that was read, or false. With one, an
    // interpolated 0.5 gives true and 0.4 false.
    if (topAllRange_) topAll_ = topAllRange_->getValue(speedVsAccuracy_) >= 0.5f;
    // Batch scoring masks `topAll_` but doesn't change it, so the mode comes back when batch
    // scoring is turned off.
    getModelerFeature()->setSpeedVsAccuracy(topAll_ && !batchScoring_, getXTreeBeam());
}

}  // namespace QEL
