#pragma once

#include "modeler/GaussSetMap.h"
#include "modeler/MixtureAccuPool.h"

namespace QEL {

/// A mixture: its weights, by their index in the weight pools, and its Gaussians.
struct Mixture {
    int mixIndex = INDEXNULL;
    int setIndex = INDEXNULL;
};

/// Frames to learn from.
class ExtractorIterator {
public:
    virtual ~ExtractorIterator() = default;
    /// The frames, one in each row.
    virtual const Matrix<float>& getPatterns() const = 0;
};

class MixtureIterator;

/// Gaussian mixtures in full precision, which models for recognizers are trained with and made of.
/// A mixture costs what all its Gaussians say together, or its best one. Unlike other models, they
/// write caches while they score: one thread at a time.
///
///     map = new MixtureMap(new MixtureAccuPoolLinear, sets);
///     map->put("a", "set of a", INDEXNULL);                       // ... and all others
///     map->mle(0);                                                // makes the weights
///     for (...) {                                                 // each pass over all frames
///         sets->clearAccusModel("set of a");
///         map->mixtureAccuPool->initSingle(map->getMixture(map->indexOf("a")).mixIndex);
///         for (...) map->modelAccu(frame, t, map->indexOf("a"), ModelScore(1));
///         sets->mapEstModel("set of a", 1, 0.01, 0, 0);
///         map->mleModel("a", 1);
///     }
class MixtureMap : public IndexMapRef<ModelerFeature, int, String, Mixture> {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixtureMap", ModelerFeature)

public:
    struct UnpreparedFeature : PreparedFeature {
        int frameIndex = INDEXNULL;
        Ref<FeatureFrame> frame;
    };

    MixtureMap(MixturePool* pool, GaussSetMap* sets);
    MixtureMap(MixtureAccuPool* accus, GaussSetMap* sets);
    // Replaces the weights by a pool of the same kind.
    void setMixturePool(MixturePool* pool);
    void setMixtureAccuPool(MixtureAccuPool* accus);
    void setGaussSetMap(GaussSetMap* sets) { gaussSetMap = sets; }
    /// How much more than the best one a Gaussian may cost to count at all. Given as a number below
    /// 0.
    void setExpThresh(double threshold);

    /// Adds a mixture over a set, with weights of its own unless `mixIndex` tells which ones. A
    /// known name keeps its mixture. Returns the index.
    int put(const String& name, const String& setName, int mixIndex);
    bool hasNames() const override { return true; }
    int getModelN() const override { return map_.getSize(); }
    int indexOf(const String& name) const override;
    const String& nameOf(int i) const override { return map_.getKey(i); }
    Ref<MixtureIterator> begin() const;
    Ref<MixtureIterator> find(int i) const;
    Ref<MixtureIterator> find(const String& name) const;
    const Mixture& getMixture(int i) const { return map_.getValue(i); }

    void modelScore(FeatureFrame* frame, int frameIndex, const int* models, ModelScore* costs,
                    unsigned int count) override;
    Ref<PreparedFeature> prepareFeature(FeatureFrame* frame, int frameIndex) override;
    /// Writes the cost of models[i] into costs[f][i].
    void modelScore(const Array<Ref<PreparedFeature>>& frames, const Array<int>& models,
                    Array<ModelScore*>& costs) override;
    using ModelerFeature::modelScore;
    void setSpeedVsAccuracy(bool allGaussians, float beam) override;
    Ref<ModelerFeature> copy() const override;

    /// The posterior of each Gaussian of a mixture.
    void computeGammas(FeatureFrame* frame, int frameIndex, int model, Vector<double>& out);

    // Training. Each frame is added to the statistics with a weight.
    bool hasAccu() override;
    void modelAccu(FeatureFrame* frame, int frameIndex, int model, ModelScore weight) override;
    void modelAccu(const Vector<float>& x, int frameIndex, int model, ModelScore weight);
    /// The same with posteriors that the caller has computed, and that contain the weight already.
    void modelAccu(const Vector<float>& x, int frameIndex, int model, ModelScore weight,
                   const Vector<double>& posteriors) override;
    void accuPatterns(const Matrix<float>& patterns, int model, double weight);
    void accuPatterns(ExtractorIterator* frames, const String& name, double weight);

    // Estimates only the weights. Gaussians are estimated through the set map.
    void mle(double minCount);
    void mleModel(const String& name, double minCount);
    void mapEst(double minCount, double tau);
    void mapEstModel(const String& name, double minCount, double tau);
    void ebwEst(double);

    // These change a mixture's set, and with it all other mixtures over that set. For the
    // parameters, see `GaussSetMap`.
    void thresholdSplit(int model, double threshold, int maxRefN, double lo, double hi,
                        bool oneDim);
    void thresholdSplit(const String& name, double threshold, int maxRefN, double lo, double hi,
                        bool oneDim);
    void thresholdMerge(int model, double threshold);
    void thresholdMerge(const String& name, double threshold);

    Ref<ModelerPartition> createModelerPartition(const Array<Array<int>>& groups) const override;

    /// Always throws: weights and Gaussians are stored separately.
    void write(ObjectOutputStream* out) const override;
    void saveShallow(ObjectOutputStream* out) const;
    /// Reads mixtures and adds them to the present ones. Their weights and Gaussians must be there
    /// already.
    void loadShallow(ObjectInputStream* in);
    String toString() const override;
    String toString(int i) const;
    String stringOf(int i) const;

    Ref<MixturePool> mixturePool;
    Ref<MixtureAccuPool> mixtureAccuPool;
    Ref<GaussSetMap> gaussSetMap;

private:
    /// What is needed to score a mixture.
    struct Parts {
        const Vector<float>& weights;
        const GaussSet& set;
        GaussPool& pool;
    };

    const String& setNameOf(int i) const;
    MixturePool& requireWeights() const;
    MixtureAccuPool& requireCounts() const;
    int castName(const String& name) const { return map_.castIndex(map_.getIndex(name)); }
    Parts partsOf(const Vector<float>& x, int model) const;
    const Vector<float>& toFloats(const FeatureFrame& frame);
    void useFrame(const Vector<float>& x, int frameIndex);
    ModelScore scoreBest(const Vector<float>& x, int frameIndex, const Parts& parts);
    ModelScore scoreAll(const Vector<float>& x, int frameIndex, const Parts& parts);
    void scoreGaussians(const Vector<float>& x, int frameIndex, const Parts& parts, bool noCache);

    /// Throws when the weights can't be estimated. For `mapEst` and similar functions.
    void checkWeightEstimation() const;
    void createWeights();
    /// The indices of the weights that all mixtures over a set use, each once. Throws when these
    /// can't follow a change of the set.
    Array<int> weightsOver(int setIndex) const;

    bool allGaussians_ = true;
    double expThresh_ = -50.0;
    Vector<float> frame_;
    Vector<double> costs_;  // The costs of a mixture's Gaussians, with their weights.
    Vector<double> posteriors_;
};

class MixtureIterator : public MapIterator<int, const MixtureMap, &MixtureMap::getModelN> {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixtureIterator", RefObject)

public:
    using MapIterator::MapIterator;
    String toString() const override {
        return isNull() ? String("(null)") : getMap()->toString(getIndex());
    }
};

}  // namespace QEL
