/*
 * Ties an acoustic engine to its HMM set and to the instance map found through the set's
 * topologies.
 */
#include "recognition/AbstractEngineAcoustic.h"

#include "base/Exception.h"

namespace QEL {

AbstractEngineAcoustic::AbstractEngineAcoustic(HmmSet* hmmSet) : hmmSet_(hmmSet) {
    if (!hmmSet) QEL_THROW(IllegalArgumentException, "An acoustic engine needs HMMs.");
    instMap_ = hmmSet->getTopoMap()->getInstMap();
}

AbstractEngineAcoustic::AbstractEngineAcoustic(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != 0) throwUnexpectedSerializedVersion(classInfo()->name, version);
    readNonNull(in, hmmSet_);
    instMap_ = hmmSet_->getTopoMap()->getInstMap();
}

void AbstractEngineAcoustic::write(ObjectOutputStream* out) const {
    // The map isn't saved; the reading constructor takes it from the set again.
    out->write(0);
    out->writeReference(hmmSet_);
}

}  // namespace QEL
