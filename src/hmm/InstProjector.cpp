#include "hmm/InstProjector.h"

#include "base/Exception.h"

namespace QEL {

InstProjector::InstProjector(AbstractInstMap* instMap, const Array<unsigned short>& attribs)
    : instMap(instMap), attribs(attribs), classSet(std::in_place, std::uint16_t{16}) {
    instClasses.resize_(instMap->getSize(), kNoClass);
}

Ref<InstProjector> InstProjector::construct(AbstractInstMap* instMap,
                                            const Array<unsigned short>& attribs) {
    return new InstProjector(instMap, attribs);
}

// version, units, class of each unit, representatives
void InstProjector::write(ObjectOutputStream* out) const {
    out->write(short{2});
    out->writeReference(instMap);
    out->write(instClasses.size());
    for (unsigned short c : instClasses) out->write(int{c});
    out->write(representatives.size());
    for (unsigned short unit : representatives) out->write(unit == InstIndexNULL ? -1 : int{unit});
}

InstProjector::InstProjector(ObjectInputStream* in) {
    const int version = in->readShort();
    if (version != 1 && version != 2) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    readNonNull(in, instMap);
    const auto cut = [](int x) { return static_cast<unsigned short>(x); };
    readElements<int>(in, instClasses, in->readCount(), cut);
    readElements<int>(in, representatives, in->readCount(), cut);
    for (unsigned short c : instClasses) {
        if (c != kNoClass && c >= getClassN())
            QEL_THROW(IOException, "InstProjector: no such class");
    }
}

void InstProjector::projectInst(unsigned short unit, Array<unsigned short>& out) const {
    for (unsigned short attrib : attribs) out.pushBack(instMap->getAttribValue(unit, attrib));
}

std::u16string InstProjector::projectionOf(unsigned short unit) const {
    std::u16string values;
    for (unsigned short attrib : attribs) {
        values += static_cast<char16_t>(instMap->getAttribValue(unit, attrib));
    }
    return values;
}

/// Makes room for a unit that the inventory gained.
bool InstProjector::isKnown(unsigned short unit) const {
    const int unitN = instMap->getSize();
    if (unit >= unitN) return false;
    if (unit >= instClasses.size()) instClasses.resize_(unitN, kNoClass);
    return true;
}

unsigned short InstProjector::registerInst(unsigned short unit) {
    if (!classSet) QEL_THROW(Exception, "InstProjector::registerInst");
    if (!isKnown(unit)) return static_cast<unsigned short>(getClassN());
    if (instClasses[unit] != kNoClass) return instClasses[unit];
    const unsigned short c = classSet->put(projectionOf(unit));
    instClasses[unit] = c;
    if (c == representatives.size()) {
        representatives.pushBack(attribs.empty() ? InstIndexNULL : unit);
    }
    return c;
}

void InstProjector::registerInstIfClassAlreadyExists(unsigned short unit) const {
    if (!classSet) QEL_THROW(Exception, "InstProjector::registerInstIfClassAlreadyExists");
    if (isKnown(unit)) instClasses[unit] = classSet->getIndex(projectionOf(unit));
}

unsigned short InstProjector::classOf(unsigned short unit) const {
    if (unit == InstIndexNULL) return static_cast<unsigned short>(getClassN());
    if (unit < instClasses.size() && instClasses[unit] != kNoClass) return instClasses[unit];
    registerInstIfClassAlreadyExists(unit);
    return unit < instClasses.size() ? instClasses[unit] : static_cast<unsigned short>(getClassN());
}

int InstProjector::entryOf_(unsigned short unit) const {
    if (unit == InstIndexNULL || !classSet) return getClassN();
    const unsigned short c = classOf(unit);
    return c == kNoClass ? getClassN() : c;
}

}  // namespace QEL
