/*
 * Trains the mixtures of a map: frames become posteriors, posteriors become statistics, and
 * statistics become new weights. Scoring leaves the costs of a mixture's Gaussians in costs_, from
 * which the posteriors are made; these go to the set map for the Gaussians and to the count pool
 * for the weights. Component k of the weights and counts belongs to Gaussian k of the set, so
 * splitting and merging must change all three alike.
 */
#include <cmath>

#include "base/Log.h"
#include "modeler/MixtureMap.h"

namespace QEL {

// Posteriors

void MixtureMap::computeGammas(FeatureFrame* frame, int frameIndex, int model,
                               Vector<double>& out) {
    const Vector<float>& x = toFloats(*frame);
    useFrame(x, frameIndex);
    scoreGaussians(x, frameIndex, partsOf(x, model), false);
    unsigned int unused;
    const double best = costs_.minimum(unused);
    out = costs_;
    double sum = 0.0;
    // Taking off the lowest cost makes the largest term exp(0) = 1, so high costs can't underflow
    // the sum to 0. Costs of 2 and 2 + ln 3 give 1 and 1/3, and after scaling 0.75 and 0.25.
    for (double& gamma : out) sum += gamma = std::exp(best - gamma);
    const double factor = 1.0 / sum;
    for (double& gamma : out) gamma *= factor;
}

// Statistics

bool MixtureMap::hasAccu() { return mixtureAccuPool && gaussSetMap->gaussAccuPool; }

void MixtureMap::modelAccu(FeatureFrame* frame, int frameIndex, int model, ModelScore weight) {
    modelAccu(toFloats(*frame), frameIndex, model, weight);
}

void MixtureMap::modelAccu(const Vector<float>& x, int frameIndex, int model, ModelScore weight) {
    requireCounts();
    requireWeights();
    const int setIndex = getMixture(model).setIndex;
    gaussSetMap->checkAccu(setIndex);
    // A raw weight of 256 gives a mass of 1, and 128 one of 0.5. The posteriors below sum to this
    // mass, not to 1.
    const double mass = weight.raw() * (1.0 / 256);
    const int n = mixturePool->getComponentN(getMixture(model).mixIndex);
    if (n == 0) return;
    posteriors_.resize(n);
    posteriors_[0] = mass;
    if (n > 1) {
        scoreGaussians(x, frameIndex, partsOf(x, model), true);
        double best = 1e20;
        for (const double cost : costs_) best = cost < best ? cost : best;
        double sum = 0.0;
        for (int k = 0; k < n; ++k) {
            const double behind = best - costs_[k];
            // Gaussians too far behind the best get exactly 0. With a threshold of -50, costs of
            // 10, 12 and 70 give 1, 0.135 and 0, and for a mass of 1 the posteriors 0.881, 0.119
            // and 0.
            posteriors_[k] = behind > expThresh_ ? std::exp(behind) : 0.0;
            sum += posteriors_[k];
        }
        // If no Gaussian passed the threshold, the frame is dropped before it reaches any
        // statistics, and nothing is divided by 0.
        if (!(sum > 0.0)) return;
        const double factor = mass / sum;
        for (double& posterior : posteriors_) posterior *= factor;
    }
    modelAccu(x, frameIndex, model, weight, posteriors_);
    // A lone Gaussian took the whole mass without being scored, so costs_ may still hold those of
    // another mixture.
    if (n == 1) return;
    double* const sums =
        gaussSetMap->gaussAccuPool->accuWLH.data() + gaussSetMap->getSet(setIndex).offset;
    for (int k = 0; k < n; ++k) sums[k] += mass * costs_[k];
}

// The weight goes unused, as the posteriors carry it. Both sizes are compared before anything is
// added, so a mismatch can't leave a frame in the statistics of the Gaussians that those of the
// weights lack.
void MixtureMap::modelAccu(const Vector<float>& x, int frameIndex, int model, ModelScore,
                           const Vector<double>& posteriors) {
    const Mixture& mixture = getMixture(model);
    const int n = requireWeights().getComponentN(mixture.mixIndex);
    if (n != posteriors.size()) {
        QEL_THROW(IllegalArgumentException, "must supply gaussN parameterWeights");
    }
    if (requireCounts().getComponentN(mixture.mixIndex) != n) {
        QEL_THROW(IllegalStateException, "A mixture has not as many weights as Gaussians");
    }
    gaussSetMap->accu(x, frameIndex, mixture.setIndex, posteriors);
    mixtureAccuPool->accu(x, mixture.mixIndex, posteriors);
}

void MixtureMap::accuPatterns(const Matrix<float>& patterns, int model, double weight) {
    requireCounts();
    for (int r = 0; r < patterns.rows(); ++r) {
        // Each row is copied into frame_, whose storage is reused, and its row number serves as
        // the frame index.
        frame_.resize(patterns.cols());
        std::copy_n(patterns[r], patterns.cols(), frame_.begin());
        modelAccu(frame_, r, model, ModelScore(weight));
    }
}

void MixtureMap::accuPatterns(ExtractorIterator* frames, const String& name, double weight) {
    accuPatterns(frames->getPatterns(), castName(name), weight);
}

// Weights

void MixtureMap::createWeights() {
    // Weights that are already there stay, so estimating one mixture doesn't replace the pool of
    // the others.
    if (!mixturePool) mixturePool = mixtureAccuPool->createMixturePool();
}

void MixtureMap::mle(double minCount) {
    if (!mixtureAccuPool) {
        QEL_THROW(NoSuchElementException, "No associated MixtureAccuPool object available");
    }
    createWeights();
    mixturePool->mle(mixtureAccuPool.get(), minCount);
}

void MixtureMap::mleModel(const String& name, double minCount) {
    if (!mixtureAccuPool) {
        QEL_THROW(NoSuchElementException, "No associated MixtureAccuPool object available");
    }
    const int mixIndex = getMixture(castName(name)).mixIndex;
    createWeights();
    mixturePool->mleMixture(mixtureAccuPool.get(), mixIndex, minCount);
}

// Adaptation starts from old weights, so unlike `mle` these functions need a pool and don't create
// one.
void MixtureMap::checkWeightEstimation() const {
    if (!mixtureAccuPool) {
        QEL_THROW(NoSuchElementException, "No associated MixtureAccuPool object available");
    }
    if (!mixturePool) {
        QEL_THROW(NoSuchElementException, "No associated MixturePool object available");
    }
}

void MixtureMap::mapEst(double minCount, double tau) {
    if (tau < 0.0) {
        Log::getInfo()->write("MixtureMap: no adaptation. Weight is -ve");
        return;
    }
    checkWeightEstimation();
    if (mixturePool->getSize() != mixtureAccuPool->getSize()) {
        QEL_THROW(IllegalArgumentException, "MixtureAccuPool/MixturePool mismatch");
    }
    Array<int> indices;  // Mixtures may share weights.
    Array<bool> isTaken(static_cast<unsigned>(mixturePool->getSize()), false);
    long long componentN = 0;
    for (int i = 0; i < getModelN(); ++i) {
        const int mixIndex = getMixture(i).mixIndex;
        const int n = mixturePool->getComponentN(mixIndex);
        if (n != mixtureAccuPool->getComponentN(mixIndex)) {
            QEL_THROW(IllegalArgumentException,
                      "Size mismatch at Mixture #" + std::to_string(mixIndex));
        }
        // Adapting shared weights twice would move them toward the same counts twice. Mixtures
        // with weights 4, 7 and 4 give the list 4, 7.
        if (isTaken[mixIndex]) continue;
        isTaken[mixIndex] = true;
        indices.pushBack(mixIndex);
        componentN += n;
    }
    // Adaptation waits until all sizes have been compared, so a mismatch throws while the weights
    // are still unchanged.
    int keptN = 0;
    for (const int i : indices) {
        keptN += mixturePool->mapEstMixture(mixtureAccuPool.get(), i, minCount, tau);
    }
    *Log::getInfo() << "mapEst: " << keptN << " of " << String::valueOf(componentN)
                    << " Mixture components not adapted due to small mass.\n";
}

// Other mixtures that share these weights change with them. A negative `tau` returns before the
// pools are even looked at.
void MixtureMap::mapEstModel(const String& name, double minCount, double tau) {
    if (tau < 0.0) {
        Log::getInfo()->write("MixtureMap: no adaptation. Weight is -ve");
        return;
    }
    checkWeightEstimation();
    mixturePool->mapEstMixture(mixtureAccuPool.get(), getMixture(castName(name)).mixIndex, minCount,
                               tau);
}

void MixtureMap::ebwEst(double) {
    if (!mixturePool) {
        QEL_THROW(NoSuchElementException, "No associated MixturePool object available");
    }
}

// Splitting and merging

Array<int> MixtureMap::weightsOver(int setIndex) const {
    const auto gaussN = static_cast<int>(gaussSetMap->getSet(setIndex).gaussN);
    Array<int> indices;
    for (int i = 0; i < getModelN(); ++i) {
        const Mixture& mixture = getMixture(i);
        if (mixture.setIndex != setIndex) continue;
        if (mixturePool->getComponentN(mixture.mixIndex) != gaussN ||
            mixtureAccuPool->getComponentN(mixture.mixIndex) != gaussN) {
            QEL_THROW(IllegalStateException, "A mixture has not as many weights as Gaussians");
        }
        pushBackUnique(indices, mixture.mixIndex);
    }
    // Changing shared weights would break a mixture over another set, whose Gaussians stay as they
    // are. This takes a pass of its own, since such a mixture may come before the one that puts
    // the weights into the list.
    for (int i = 0; i < getModelN(); ++i) {
        const Mixture& mixture = getMixture(i);
        if (mixture.setIndex != setIndex && QEL::find(indices, mixture.mixIndex) >= 0) {
            QEL_THROW(IllegalStateException, "Mixtures over several GaussSets share their weights");
        }
    }
    return indices;
}

void MixtureMap::thresholdSplit(int model, double threshold, int maxRefN, double lo, double hi,
                                bool oneDim) {
    requireWeights();
    requireCounts();
    const int setIndex = getMixture(model).setIndex;
    // This must come before the set changes: afterwards the sizes would differ, and a throw would
    // be too late to keep the set as it was.
    const Array<int> indices = weightsOver(setIndex);
    const Vector<unsigned short> flags =
        gaussSetMap->thresholdSplit(setIndex, threshold, maxRefN, lo, hi, oneDim);
    for (const int i : indices) {
        // Weights and counts follow the flags of the set. With 3 Gaussians and only the middle one
        // marked, both end up with 4 components.
        mixturePool->splitByFlag(i, flags, 2);
        mixtureAccuPool->split(i, flags, 2);
    }
}

void MixtureMap::thresholdSplit(const String& name, double threshold, int maxRefN, double lo,
                                double hi, bool oneDim) {
    thresholdSplit(castName(name), threshold, maxRefN, lo, hi, oneDim);
}

void MixtureMap::thresholdMerge(int model, double threshold) {
    requireWeights();
    requireCounts();
    const int setIndex = getMixture(model).setIndex;
    const Array<int> indices = weightsOver(setIndex);
    const Array<Pair<int, int>> pairs = gaussSetMap->thresholdMerge(setIndex, threshold);
    // Each index is merged once, even if several mixtures share it, as a second merge would remove
    // further components.
    for (const int i : indices) {
        mixturePool->merge(i, pairs);
        mixtureAccuPool->merge(i, pairs);
    }
}

void MixtureMap::thresholdMerge(const String& name, double threshold) {
    thresholdMerge(castName(name), threshold);
}

Ref<ModelerPartition> MixtureMap::createModelerPartition(const Array<Array<int>>& groups) const {
    if (!mixtureAccuPool) {
        QEL_THROW(NoSuchElementException, "No associated MixtureAccuPool object available");
    }
    Array<Array<int>> indices;
    IntegerMap<int, int, int> indexMap;
    for (const Array<int>& group : groups) {
        Array<int> members;
        for (const int model : group) {
            const int mixIndex = getMixture(model).mixIndex;
            // Only numbers that differ are stored. If models 0 and 2 use weights 0 and 5, the
            // group {0, 2} becomes {0, 5} and the map holds just 2 to 5.
            if (mixIndex != model) indexMap.put(model, mixIndex);
            members.pushBack(mixIndex);
        }
        indices.pushBack(members);
    }
    return mixtureAccuPool->createMixturePartition(indices, indexMap);
}

}  // namespace QEL
