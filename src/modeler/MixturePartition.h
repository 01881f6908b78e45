#pragma once

#include "base/IntegerMap.h"
#include "modeler/Modeler.h"

namespace QEL {

class MixtureAccuPoolLinear;

/// A grouping of mixtures, by the indices of their weights.
class MixturePartition : public ModelerPartition {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixturePartition", ModelerPartition)

public:
    MixturePartition(const Array<Array<int>>& groups, const IntegerMap<int, int, int>& indexMap)
        : ModelerPartition(groups), indexMap_(indexMap) {}

    /// Maps the numbers of models to the indices of their weights, where these differ.
    const IntegerMap<int, int, int>& getIndexMap() const { return indexMap_; }

private:
    IntegerMap<int, int, int> indexMap_;
};

/// Groups that are judged by their summed counts.
class MixtureLinearPartition : public MixturePartition {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixtureLinearPartition", MixturePartition)

public:
    MixtureLinearPartition(MixtureAccuPoolLinear* accus, const Array<Array<int>>& groups,
                           const IntegerMap<int, int, int>& indexMap);

    double partition(const Array<Array<int>>& parts, unsigned int first, unsigned int count,
                     double minGain, Array<Array<unsigned int>>& result) const override;
    /// The lower, the fewer components each group keeps to.
    double getEntropy() const { return entropy_; }

private:
    Ref<MixtureAccuPoolLinear> accus_;
    double entropy_ = 0.0;
};

}  // namespace QEL
