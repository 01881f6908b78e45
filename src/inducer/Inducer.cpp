#include "inducer/Inducer.h"

#include "base/Exception.h"

namespace QEL {

void Inducer::init(AbstractInstMap* instMap, Modeler* modeler, short contextLeft,
                   short contextRight) {
    QEL_ASSERT_AS(modeler, "modeler!=0");
    modeler_ = modeler;
    instMap_ = instMap;
    contextLeft_ = contextLeft;
    contextRight_ = contextRight;
    xwContextLeft_ = xwContextRight_ = 0;
}

int Inducer::getModel(const Context* context) const {
    const Ref<ContextFrame> frame(new ContextFrame(context, 0, contextLeft_, contextRight_));
    return getModelIndex(static_cast<const Context*>(frame.get()));
}

void Inducer::writeModel(ObjectOutputStream* out, int model) const {
    const bool isNamed = model != INDEXNULL && modeler_->hasNames();
    out->write(isNamed);
    if (isNamed) {
        out->write(modeler_->nameOf(model));
    } else {
        out->write(model);
    }
}

int Inducer::readModel(ObjectInputStream* in) const {
    if (in->readBoolean()) return modeler_->indexOf(in->readString());
    const int model = in->readInt();
    if (model != INDEXNULL && (model < 0 || model >= modeler_->getModelN())) {
        QEL_THROW(IOException, String(getClass()->name) + ": no such model");
    }
    return model;
}

Array<unsigned short> Inducer::getUsedAttribsForXWContextOffset(short offset) const {
    Array<unsigned short> attribs;
    if (offset < -xwContextLeft_ || offset > xwContextRight_) return attribs;
    for (int a = 0; a < instMap_->getAttribN(); ++a)
        attribs.pushBack(static_cast<unsigned short>(a));
    return attribs;
}

}  // namespace QEL
