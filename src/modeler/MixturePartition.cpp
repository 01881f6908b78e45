/*
 * Judges a grouping of mixtures by adding up the counts of each group's members and taking the
 * entropy of the sums. This happens once, at construction, so counts added to the pool later don't
 * change it.
 */
#include "modeler/MixturePartition.h"

#include "modeler/Disabled.h"
#include "modeler/MixtureAccuPoolLinear.h"

namespace QEL {

MixtureLinearPartition::MixtureLinearPartition(MixtureAccuPoolLinear* accus,
                                               const Array<Array<int>>& groups,
                                               const IntegerMap<int, int, int>& indexMap)
    : MixturePartition(groups, indexMap), accus_(accus) {
    Matrix<double> sums;
    bool hasWidth = false;
    for (int g = 0; g < groups.size(); ++g) {
        for (const int member : groups[g]) {
            const Vector<double>& counts = accus->getCounts(member);
            // The width is known only from the first member, whichever group it is in. Groups {0,
            // 1} and {2} with counts (1, 3), (2, 0) and (4, 4) give the rows (3, 3) and (4, 4).
            if (!hasWidth) sums = Matrix<double>(groups.size(), counts.size());
            hasWidth = true;
            if (counts.size() != sums.cols()) {
                QEL_THROW(IllegalArgumentException, "Mixture distribution width is inconsistent.");
            }
            for (int k = 0; k < counts.size(); ++k) sums[g][k] += counts[k];
        }
    }
    entropy_ = sums.entropy();
}

double MixtureLinearPartition::partition(const Array<Array<int>>&, unsigned int, unsigned int,
                                         double, Array<Array<unsigned int>>&) const {
    disabled("MixtureLinearPartition::partition");
    return 0.0;
}

}  // namespace QEL
