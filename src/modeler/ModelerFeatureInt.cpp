#include "modeler/ModelerFeatureInt.h"

namespace QEL {

ModelerFeatureInt::ModelerFeatureInt(const Array<Ref<ModelerFeature>>& modelers,
                                     const Array<double>& weights)
    : subModelers(modelers), modelerWeights(weights) {
    if (modelers.empty() || modelers.size() != weights.size()) {
        QEL_THROW(IllegalArgumentException, "ModelerFeatureInt needs a weight for each modeler");
    }
}

int ModelerFeatureInt::indexOf(const String& modelName) const {
    const int known = intItems.getIndex(modelName);
    if (known != intItems.none) return known;
    IntItem item;
    for (int k = 0; k < subModelers.size(); ++k) {
        item.indices.pushBack(subModelers[k]->indexOf(modelName));
        if (isNullModel(item.indices.back())) {
            QEL_THROW(
                IllegalArgumentException,
                String("Model ") + modelName + " not defined in Modeler " + String::valueOf(k));
        }
    }
    return intItems.put(modelName, item);
}

const String& ModelerFeatureInt::nameOf(int i) const {
    return subModelers[0]->nameOf(intItems.getValue(i).indices[0]);
}

void ModelerFeatureInt::modelScore(FeatureFrame* frame, int frameIndex, const int* models,
                                   ModelScore* costs, unsigned int count) {
    for (unsigned int i = 0; i < count; ++i) {
        const IntItem& item = intItems.getValue(models[i]);
        long long total = 0;
        for (int k = 0; k < subModelers.size(); ++k) {
            ModelScore cost = WORSTSCORE;
            subModelers[k]->modelScore(frame, frameIndex, &item.indices[k], &cost, 1);
            total += weigh(ModelScore(modelerWeights[k]), cost).raw();
        }
        costs[i] = ModelScore::fromRawSaturated(total);
    }
}

void ModelerFeatureInt::modelAccu(FeatureFrame* frame, int frameIndex, int model,
                                  ModelScore weight) {
    const IntItem& item = intItems.getValue(model);
    for (int k = 0; k < subModelers.size(); ++k) {
        subModelers[k]->modelAccu(frame, frameIndex, item.indices[k], weight);
    }
}

String ModelerFeatureInt::toString() const {
    StringBuffer text("<ModelerFeatureInt>\n");
    for (int i = 0; i < getModelN(); ++i) {
        text->append("<IntItem ");
        text->append(nameOf(i));
        text->append(" ");
        for (const int index : intItems.getValue(i).indices) text->append_("%d ", index);
        text->append(">\n");
    }
    text->append("</ModelerFeatureInt>");
    return text;
}

void ModelerFeatureInt::write(ObjectOutputStream*) const {
    QEL_THROW(NotImplementedException, "ModelerFeatureInt::write");
}

}  // namespace QEL
