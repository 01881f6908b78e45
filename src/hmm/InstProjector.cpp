#include "hmm/InstProjector.h"

#include "base/Exception.h"

namespace QEL {

InstProjector::InstProjector(AbstractInstMap* instMap, const Array<unsigned short>& attribs)
    : instMap_(instMap), attribs_(attribs), classSet_(std::in_place, std::uint16_t{16}) {
    instClasses_.resize_(instMap->getSize(), kNoClass);
}

Ref<InstProjector> InstProjector::construct(AbstractInstMap* instMap,
                                            const Array<unsigned short>& attribs) {
    return new InstProjector(instMap, attribs);
}

// version, units, class of each unit, representatives
void InstProjector::write(ObjectOutputStream* out) const {
    out->write(short{2});
    out->writeReference(instMap_);
    out->write(instClasses_.size());
    for (unsigned short c : instClasses_) out->write(int{c});
    out->write(representatives_.size());
    for (unsigned short unit : representatives_) out->write(unit == InstIndexNULL ? -1 : int{unit});
}

InstProjector::InstProjector(ObjectInputStream* in) {
    const int version = in->readShort();
    if (version != 1 && version != 2) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    readNonNull(in, instMap_);
    const auto cut = [](int x) { return static_cast<unsigned short>(x); };
    readElements<int>(in, instClasses_, in->readCount(), cut);
    readElements<int>(in, representatives_, in->readCount(), cut);
    for (unsigned short c : instClasses_) {
        if (c != kNoClass && c >= getClassN())
            QEL_THROW(IOException, "InstProjector: no such class");
    }
}

void InstProjector::projectInst(unsigned short unit, Array<unsigned short>& out) const {
    for (unsigned short attrib : attribs_) out.pushBack(instMap_->getAttribValue(unit, attrib));
}

std::u16string InstProjector::projectionOf(unsigned short unit) const {
    std::u16string values;
    for (unsigned short attrib : attribs_) {
        values += static_cast<char16_t>(instMap_->getAttribValue(unit, attrib));
    }
    return values;
}

/// Whether the inventory has the unit. Makes room for one that it has gained.
bool InstProjector::isKnown(unsigned short unit) const {
    const int unitN = instMap_->getSize();
    if (unit >= unitN) return false;
    if (unit >= instClasses_.size()) instClasses_.resize_(unitN, kNoClass);
    return true;
}

unsigned short InstProjector::registerInst(unsigned short unit) {
    if (!classSet_) QEL_THROW(Exception, "InstProjector::registerInst");
    if (unit < instClasses_.size() && instClasses_[unit] != kNoClass) return instClasses_[unit];
    if (!isKnown(unit)) return static_cast<unsigned short>(getClassN());
    const unsigned short c = classSet_->put(projectionOf(unit));
    instClasses_[unit] = c;
    if (c == representatives_.size()) {
        representatives_.pushBack(attribs_.empty() ? InstIndexNULL : unit);
    }
    return c;
}

void InstProjector::registerInstIfClassAlreadyExists(unsigned short unit) const {
    if (!classSet_) QEL_THROW(Exception, "InstProjector::registerInstIfClassAlreadyExists");
    if (isKnown(unit)) instClasses_[unit] = classSet_->getIndex(projectionOf(unit));
}

unsigned short InstProjector::classOf(unsigned short unit) const {
    if (unit == InstIndexNULL) return static_cast<unsigned short>(getClassN());
    if (unit < instClasses_.size() && instClasses_[unit] != kNoClass) return instClasses_[unit];
    registerInstIfClassAlreadyExists(unit);
    return unit < instClasses_.size() ? instClasses_[unit]
                                      : static_cast<unsigned short>(getClassN());
}

int InstProjector::entryOf_(unsigned short unit) const {
    if (unit == InstIndexNULL || !classSet_) return getClassN();
    const unsigned short c = classOf(unit);
    return c == kNoClass ? getClassN() : c;
}

}  // namespace QEL
