/*
 * Stores and loads the settings of a context, and derives those that have a range from one
 * speed-versus-accuracy number. The fields have no tags in the stream, so reading must follow the
 * order of writing exactly, with each optional field tied to the same version on both sides.
 * Writing chooses between versions 6 and 9, while reading takes 1 to 9 and leaves settings that an
 * older version lacks as they were. After loading, the ranged values are worked out again, which
 * replaces the stored ones.
 */
#include "recognition/RecognizerContextConfig.h"

#include <cmath>

#include "base/FixedPointNumber.h"
#include "util/Properties.h"

namespace QEL {

namespace {

// Stores a flag, the range only if there is one, and then the current value, which is there even
// with a range. The reader therefore has a usable value in both cases.
template <class T>
void writeTuned(ObjectOutputStream* out, const Ref<InterpolatedArray>& range, T value) {
    out->write(static_cast<bool>(range));
    if (range) out->writeReference(range);
    out->write(value);
}

template <class T>
void readTuned(ObjectInputStream* in, Ref<InterpolatedArray>& range, T& value) {
    // If the flag is false, the range stays as it was, which is null in a newly made config.
    if (in->readBoolean()) QEL::read(in, range);
    readItem(in, value);
}

// Without a range, the value that was set directly stays in force.
void apply(const Ref<InterpolatedArray>& range, float at, float& value) {
    if (range) value = range->getValue(at);
}

void apply(const Ref<InterpolatedArray>& range, float at, int& value) {
    if (range) value = nearestInt(range->getValue(at));
}

}  // namespace

// The sum is made in double because a float just below 0.5 would become 1 when 0.5 is added in
// float. Examples: 2.5 gives floor(3.0) = 3, and -2.5 gives floor(-2.0) = -2.
int nearestInt(float x) { return saturate<int>(std::floor(static_cast<double>(x) + 0.5)); }

void RecognizerContextConfig::setSpeedVsAccuracy(float value) {
    // An unchanged number needs no work, since the range setters call updateParams themselves.
    if (value == speedVsAccuracy) return;
    speedVsAccuracy = value;
    updateParams();
}

void RecognizerContextConfig::updateParams() {
    apply(beamWidthRange, speedVsAccuracy, beamWidth);
    apply(wordBeamWidthRange, speedVsAccuracy, wordBeamWidth);
    apply(heapBeamWidthRange, speedVsAccuracy, heapBeamWidth);
    // The counts are whole numbers, so the int overload rounds them: 12.5 from the range becomes
    // 13.
    apply(heapTopNRange, speedVsAccuracy, heapTopN);
    apply(globalTopNRange, speedVsAccuracy, globalTopN);
    apply(fastMatchWeightRange, speedVsAccuracy, fastMatchWeight);
    apply(topNRange, speedVsAccuracy, topN);
    apply(autoPunctBeamWidthRange, speedVsAccuracy, autoPunctBeamWidth);
}

// Writes the lowest version that can hold all settings which differ from the defaults.
void RecognizerContextConfig::write(ObjectOutputStream* out) const {
    // The newest group in use decides, because each version also holds the groups before it. With
    // only revivalFrameN set to 5, version 9 is written, along with trellisTreeParameter 5000 and
    // costCacheMaxTime -1.
    const bool hasTimes =
        revivalFrameN != -1 || completeTimeoutMs != -1 || incompleteTimeoutMs != -1;
    const int version = hasTimes                       ? 9
                        : costCacheMaxTime != -1       ? 8
                        : trellisTreeParameter != 5000 ? 7
                                                       : 6;
    out->write(version);
    out->write(fsmCacheSize);
    out->write(cleanUpN);
    if (version >= 7) out->write(trellisTreeParameter);
    if (version >= 8) out->write(costCacheMaxTime);
    if (version >= 9) {
        out->write(revivalFrameN);
        out->write(completeTimeoutMs);
        out->write(incompleteTimeoutMs);
        // The reader expects an object at this place in version 9, even though an empty one is
        // stored.
        out->writeReference(Ref<Properties>(new Properties));
    }
    out->write(lmPenalty);
    out->write(dictWeight);
    out->write(lmWeight);
    out->write(fillerCost);
    out->write(costCacheSize);
    out->write(latticeBeamWidth);
    out->write(rescoreLattice);
    out->write(posteriorScale);
    writeTuned(out, beamWidthRange, beamWidth);
    writeTuned(out, wordBeamWidthRange, wordBeamWidth);
    writeTuned(out, heapBeamWidthRange, heapBeamWidth);
    writeTuned(out, heapTopNRange, heapTopN);
    // Unlike the other ranges, this one has no flag before it, so it can't go through writeTuned.
    out->writeReference(globalTopNRange);
    out->write(globalTopN);
    writeTuned(out, fastMatchWeightRange, fastMatchWeight);
    writeTuned(out, topNRange, topN);
    out->write(acousticScoreFactor);
    out->write(activeDecoderBeamWidth);
    out->write(passiveDecoderBeamWidth);
    QEL::write(out, autoPunctTokens);
    out->write(autoPunctPenalty);
    writeTuned(out, autoPunctBeamWidthRange, autoPunctBeamWidth);
    out->write(insertAutoPunctTokens);
    out->write(acousticScorePenalty);
}

void RecognizerContextConfig::read(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version < 1 || version > 9) throwUnexpectedSerializedVersion(classInfo()->name, version);
    fsmCacheSize = in->readInt();
    cleanUpN = in->readInt();
    if (version >= 7) trellisTreeParameter = in->readInt();
    if (version >= 8) costCacheMaxTime = in->readInt();
    if (version >= 9) {
        revivalFrameN = in->readInt();
        completeTimeoutMs = in->readInt();
        incompleteTimeoutMs = in->readInt();
        Ref<Properties> extension;
        // Read only to move the stream on to lmPenalty; the object is dropped at the end of the
        // block.
        QEL::read(in, extension);
    }
    lmPenalty = in->readFloat();
    if (version >= 2) dictWeight = in->readFloat();
    lmWeight = in->readFloat();
    fillerCost = in->readFloat();
    costCacheSize = in->readInt();
    latticeBeamWidth = in->readFloat();
    rescoreLattice = in->readBoolean();
    posteriorScale = in->readFloat();
    readTuned(in, beamWidthRange, beamWidth);
    readTuned(in, wordBeamWidthRange, wordBeamWidth);
    readTuned(in, heapBeamWidthRange, heapBeamWidth);
    readTuned(in, heapTopNRange, heapTopN);
    if (version >= 4) {
        QEL::read(in, globalTopNRange);
        globalTopN = in->readInt();
    }
    readTuned(in, fastMatchWeightRange, fastMatchWeight);
    readTuned(in, topNRange, topN);
    acousticScoreFactor = in->readFloat();
    activeDecoderBeamWidth = in->readFloat();
    passiveDecoderBeamWidth = in->readFloat();
    if (version >= 3) {
        QEL::read(in, autoPunctTokens);
        autoPunctPenalty = in->readFloat();
        readTuned(in, autoPunctBeamWidthRange, autoPunctBeamWidth);
    }
    if (version >= 5) insertAutoPunctTokens = in->readBoolean();
    if (version >= 6) acousticScorePenalty = in->readFloat();
}

Ref<RecognizerContextConfig> RecognizerContextConfig::readAndConstruct(ObjectInputStream* in) {
    const Ref<RecognizerContextConfig> config(new RecognizerContextConfig);
    config->read(in);
    // The speed number isn't stored, so a new config has 0.5 here, and each ranged setting gets
    // its range's value at 0.5.
    config->updateParams();
    return config;
}

}  // namespace QEL
