/*
 * Copies the mixtures of a full-precision map and their diagonal Gaussians into flat tables. A
 * first pass over the mixtures checks them and finds how many rows are needed, and a second one
 * fills the rows. Numbers stay those of the pool, so a set's offset plus k leads to the same
 * Gaussian in the pool and in the tables.
 */
#include "modeler/MixtureMapContents.h"

#include "modeler/MixtureMap.h"
#include "modeler/MixturePoolLinear.h"

namespace QEL {

MixtureMapContents::MixtureMapContents(const MixtureMap* map, Transforms transforms) {
    if (!map->mixturePool) QEL_THROW(IllegalArgumentException, "MixtureMap has no MixturePool.");
    MixturePoolLinear& weights = *checkedCast<MixturePoolLinear>(map->mixturePool.get());
    if (!map->gaussSetMap) QEL_THROW(IllegalArgumentException, "MixtureMap has no GaussSetMap.");
    const GaussSetMap& sets = *map->gaussSetMap;
    if (transforms == Transforms::Refused && sets.stcMap) {
        QEL_THROW(IllegalArgumentException, "This Modeler does not support STC-based models");
    }
    if (!sets.gaussPool) QEL_THROW(IllegalArgumentException, "GaussSetMap has no GaussPool.");
    pool = checkedCast<GaussPoolDiag>(sets.gaussPool.get());

    // The size is the highest end of a set, not the sum of the counts: sets at offsets 0 and 5
    // with 3 and 2 Gaussians need 7 rows, and rows 3 and 4 stay unmarked.
    int gaussN = 0;
    for (int i = 0; i < map->getModelN(); ++i) {
        const Mixture& mixture = map->getMixture(i);
        const GaussSet& set = sets.getSet(mixture.setIndex);
        // The second pass counts weights but writes the rows of the set, so unequal counts would
        // leave rows unfilled or reach beyond the set.
        if (weights.getComponentN(mixture.mixIndex) != static_cast<int>(set.gaussN)) {
            QEL_THROW(IllegalStateException, "A mixture has not as many weights as Gaussians");
        }
        const int count = static_cast<int>(set.gaussN);
        mixtures.pushBack({map->nameOf(i), set.offset, count, set.stcIndex});
        gaussN = std::max(gaussN, set.offset + count);
    }
    const int dimN = static_cast<int>(pool->getDimN());
    means = Matrix<float>(gaussN, dimN);
    ivars = Matrix<float>(gaussN, dimN);
    weightCosts = Vector<float>(static_cast<unsigned>(gaussN));
    costs = Vector<float>(static_cast<unsigned>(gaussN));
    isInMixture = Array<bool>(static_cast<unsigned>(gaussN), false);
    for (int i = 0; i < mixtures.size(); ++i) {
        const Vector<float>& mixtureWeights = weights.getAt(map->getMixture(i).mixIndex);
        for (int k = 0; k < mixtureWeights.size(); ++k) {
            const int g = mixtures[i].firstGauss + k;
            isInMixture[g] = true;
            weightCosts[g] = mixtureWeights[k];
            costs[g] = mixtureWeights[k] + pool->normFactor(g);
            for (int d = 0; d < dimN; ++d) {
                means[g][d] = pool->getMeanScalar(g, static_cast<unsigned>(d));
                ivars[g][d] = pool->getIvarScalar(g, static_cast<unsigned>(d));
            }
        }
    }
}

}  // namespace QEL
