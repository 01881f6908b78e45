#include "modeler/ModelerFeatureInt.h"

namespace QEL {

ModelerFeatureInt::ModelerFeatureInt(const Array<Ref<ModelerFeature>>& modelers,
                                     const Array<double>& weights)
    : subModelers_(modelers), modelerWeights_(weights) {
    if (modelers.empty() || modelers.size() != weights.size()) {
        QEL_THROW(IllegalArgumentException, "ModelerFeatureInt needs a weight for each modeler");
    }
}

int ModelerFeatureInt::indexOf(const String& modelName) const {
    const int known = intItems_.getIndex(modelName);
    if (known != intItems_.none) return known;
    IntItem item;
    for (int k = 0; k < subModelers_.size(); ++k) {
        item.indices.pushBack(subModelers_[k]->indexOf(modelName));
        if (isNullModel(item.indices.back())) {
            QEL_THROW(
                IllegalArgumentException,
                String("Model ") + modelName + " not defined in Modeler " + String::valueOf(k));
        }
    }
    return intItems_.put(modelName, item);
}

const String& ModelerFeatureInt::nameOf(int i) const {
    return subModelers_[0]->nameOf(intItems_.getValue(i).indices[0]);
}

void ModelerFeatureInt::modelScore(FeatureFrame* frame, int frameIndex, const int* models,
                                   ModelScore* costs, unsigned int count) {
    for (unsigned int i = 0; i < count; ++i) {
        const IntItem& item = intItems_.getValue(models[i]);
        long long total = 0;
        for (int k = 0; k < subModelers_.size(); ++k) {
            ModelScore cost = WORSTSCORE;
            subModelers_[k]->modelScore(frame, frameIndex, &item.indices[k], &cost, 1);
            total += weigh(ModelScore(modelerWeights_[k]), cost).raw();
        }
        costs[i] = ModelScore::fromRawSaturated(total);
    }
}

void ModelerFeatureInt::modelAccu(FeatureFrame* frame, int frameIndex, int model,
                                  ModelScore weight) {
    const IntItem& item = intItems_.getValue(model);
    for (int k = 0; k < subModelers_.size(); ++k) {
        subModelers_[k]->modelAccu(frame, frameIndex, item.indices[k], weight);
    }
}

String ModelerFeatureInt::toString() const {
    StringBuffer text("<ModelerFeatureInt>\n");
    for (int i = 0; i < getModelN(); ++i) {
        text->append("<IntItem ");
        text->append(nameOf(i));
        text->append(" ");
        for (const int index : intItems_.getValue(i).indices) text->append_("%d ", index);
        text->append(">\n");
    }
    text->append("</ModelerFeatureInt>");
    return text;
}

void ModelerFeatureInt::write(ObjectOutputStream*) const {
    QEL_THROW(NotImplementedException, "ModelerFeatureInt::write");
}

}  // namespace QEL
