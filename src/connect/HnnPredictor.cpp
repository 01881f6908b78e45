#include "connect/HnnPredictor.h"

#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/StringBuffer.h"

namespace QEL {

int HnnPredictorMap::put(HnnPredictor* predictor) {
    return map_.put(predictor->getName(), predictor);
}

HnnPredictor* HnnPredictorMap::find(const String& name) const {
    const int i = map_.getIndex(name);
    return i == map_.none ? nullptr : map_.valueAt(i).get();
}

// count, predictors
void HnnPredictorMap::write(ObjectOutputStream* out) const {
    out->write(getSize());
    map_.forEach([&](int i) { out->writeReference(map_.valueAt(i)); });
}

void HnnPredictorMap::read(ObjectInputStream* in) {
    for (int n = in->readInt(); n > 0; --n) {
        Ref<HnnPredictor> predictor;
        readNonNull(in, predictor);
        put(predictor.get());
    }
}

String HnnPredictorMap::toString() const {
    StringBuffer text(64);
    text->append_("<HnnPredictorMap size=\"%d\">", getSize());
    map_.forEach([&](int i) {
        text->append(map_.valueAt(i)->toString());
        text->append("\n");
    });
    text->append("</HnnPredictorMap>");
    return text;
}

}  // namespace QEL
