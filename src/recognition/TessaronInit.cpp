#include "recognition/TessaronInit.h"

#include "util/Properties.h"
#include "util/Property.h"

namespace QEL {

// One line a class, in the order of the headers above.
void TessaronInit() {
    Properties::registerClassForDeserialization();
    PropertyBoolean::registerClassForDeserialization();
    PropertyFloat::registerClassForDeserialization();
    PropertyInt::registerClassForDeserialization();
    PropertyString::registerClassForDeserialization();
    PropertyVectorFloat::registerClassForDeserialization();
}

}  // namespace QEL
