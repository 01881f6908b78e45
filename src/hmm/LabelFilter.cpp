/*
 * Weighs the frames of a label with 1 or 0 by a two-valued attribute of their unit. The
 * constructors turn the attribute's name into a number and refuse names that are unknown or not
 * binary, so gamma only looks up that number for the cursor's current unit.
 */
#include "hmm/LabelFilter.h"

#include "base/Exception.h"
#include "hmm/LabelItemIterator.h"

namespace QEL {

LabelFilterAttribBinary::LabelFilterAttribBinary(const String& attribName, const AttribMap* attribs,
                                                 bool useMatching)
    : attribName_(attribName), attrib_(attribs->getIndex(attribName)), useMatching_(useMatching) {
    requireBinary("AttribMap",
                  [&] { return dynamicCast<AttribBinary>(attribs->getAttrib(attrib_)); });
}

LabelFilterAttribBinary::LabelFilterAttribBinary(const String& attribName,
                                                 const AbstractInstMap* units, bool useMatching)
    : attribName_(attribName),
      attrib_(units->getAttribIndex(attribName)),
      useMatching_(useMatching) {
    requireBinary("InstMap", [&] { return units->getAttribValueN(attrib_) == 2; });
}

template <class F>
void LabelFilterAttribBinary::requireBinary(const char* map, F isBinary) const {
    // Comes before isBinary, which looks the attribute up by this number.
    if (attrib_ == AttribIndexNULL) {
        QEL_THROW(IllegalArgumentException,
                  "No attribute '" + attribName_ + "' defined in " + map + ".");
    }
    if (!isBinary()) {
        QEL_THROW(IllegalArgumentException, "Attribute '" + attribName_ + "' is not binary.");
    }
}

// The number comes from the constructor's map but is used with the cursor's inventory, so both
// must number their attributes alike.
double LabelFilterAttribBinary::gamma(LabelItemIterator* cursor) {
    const unsigned short unit = cursor->getInst();
    const bool has = cursor->getInstMap()->getAttribValue(unit, attrib_) != 0;
    // With useMatching_ false, a unit without the attribute gives false == false and counts 1.
    return has == useMatching_ ? 1.0 : 0.0;
}

String LabelFilterAttribBinary::toString() const {
    return "<LabelFilterAttribBinary attribName=\"" + attribName_ + "\" useMatching=\"" +
           (useMatching_ ? "T" : "F") + "\"/>";
}

}  // namespace QEL
