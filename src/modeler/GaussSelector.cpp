#include "modeler/GaussSelector.h"

namespace QEL {

Ref<GaussSelector> GaussSelector::loadObject(ObjectInputStream* in) {
    Ref<GaussSelector> selector;
    read(in, selector);
    return selector;
}

Ref<GaussActivation> GaussSelector::select(const Vector<float>& frame) const {
    const Ref<GaussActivation> selected = score(frame);
    if (selected->words.size() > modelGaussN_ / 32) return selected;
    const Ref<GaussActivation> complete(new GaussActivation);
    complete->words = selected->words;
    complete->resize(modelGaussN_);
    return complete;
}

}  // namespace QEL
