#include "modeler/GaussSelector.h"

namespace QEL {

Ref<GaussSelector> GaussSelector::loadObject(ObjectInputStream* in) {
    Ref<GaussSelector> selector;
    read(in, selector);
    return selector;
}

}  // namespace QEL
