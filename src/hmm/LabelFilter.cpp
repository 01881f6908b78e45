#include "hmm/LabelFilter.h"

#include "base/Exception.h"
#include "hmm/LabelItemIterator.h"

namespace QEL {

LabelFilterAttribBinary::LabelFilterAttribBinary(const String& attribName,
                                                 const AbstractInstMap* units, bool useMatching)
    : attribName_(attribName),
      attrib_(units->getAttribIndex(attribName)),
      useMatching_(useMatching) {
    if (attrib_ == AttribIndexNULL) {
        QEL_THROW(IllegalArgumentException,
                  "No attribute '" + attribName + "' defined in InstMap.");
    }
    if (units->getAttribValueN(attrib_) != 2) {
        QEL_THROW(IllegalArgumentException, "Attribute '" + attribName + "' is not binary.");
    }
}

double LabelFilterAttribBinary::gamma(LabelItemIterator* cursor) {
    const unsigned short unit = cursor->getInst();
    const bool has = cursor->getInstMap()->getAttribValue(unit, attrib_) != 0;
    return has == useMatching_ ? 1.0 : 0.0;
}

String LabelFilterAttribBinary::toString() const {
    return "<LabelFilterAttribBinary attribName=\"" + attribName_ + "\" useMatching=\"" +
           (useMatching_ ? "T" : "F") + "\"/>";
}

}  // namespace QEL
