#pragma once

#include "base/IndexIterator.h"
#include "base/Pair.h"
#include "modeler/GaussAccuPool.h"
#include "modeler/GaussPool.h"
#include "modeler/StcMap.h"

namespace QEL {

/// Consecutive Gaussians of a pool.
struct GaussSet {
    unsigned int gaussN = 0;
    /// The first Gaussian. `INDEXNULL` when there was no pool to make Gaussians in.
    int offset = INDEXNULL;
    int stcIndex = INDEXNULL;  ///< The transform for frames that this set scores.
};

class GaussSetIterator;

/// Groups the Gaussians of a pool into named sets, one for each mixture, beside their statistics
/// and the transforms that sets may have. Belongs to one thread at a time.
class GaussSetMap : public IndexMapRef<RefObject, int, String, GaussSet> {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussSetMap", RefObject)

public:
    using GaussFlags = Vector<unsigned short>;  ///< A mark for each Gaussian.
    using GaussList = Vector<unsigned short>;   ///< Places of Gaussians in their set.

    /// All arguments may be null.
    GaussSetMap(GaussPool* pool, GaussAccuPool* accus, StcMap* transforms = nullptr);
    // Replaces the pool by one of the same shape.
    void setGaussPool(GaussPool* pool);
    void setGaussAccuPool(GaussAccuPool* accus);
    /// Lets `accu` feed the statistics of transforms in place of those of Gaussians.
    void setStcAccuMode(bool on) { stcAccuMode = on; }

    /// Adds a set, with Gaussians of its own unless `offset` tells which ones. A known name keeps
    /// its set. Returns the index.
    int put(const String& name, unsigned int gaussN, const String& stcName, int offset);
    Ref<GaussSetIterator> begin() const;
    Ref<GaussSetIterator> find(int i) const;
    Ref<GaussSetIterator> find(const String& name) const;
    /// The set; throws when there is none with this index, or none of its Gaussians.
    const GaussSet& getSet(int i) const;
    /// The index of a set; throws for an unknown name.
    int castName(const String& name) const { return map_.castIndex(map_.getIndex(name)); }
    /// Returns the index of the transform, or `INDEXNULL` when there is no such set or transform.
    int assignStc(const String& setName, const String& stcName);

    /// Adds the sets to the present ones.
    void load(ObjectInputStream* in);
    void save(ObjectOutputStream* out) const;
    String toString() const override;
    String toString(int i) const;

    // The mean of the set's Gaussian k.
    Vector<float> getMean(int set, unsigned int k) const;
    Vector<float> getIvar(int set, unsigned int k) const;
    void setMean(const Vector<float>& v, int set, unsigned int k);
    void setIvar(const Vector<float>& v, int set, unsigned int k);

    /// The frame after the set's transform, or as it is when there is none.
    const Vector<float>& transform(const Vector<float>& x, int frameIndex,
                                   const GaussSet& set) const;
    /// Adds a frame to the statistics of a set, with the posterior of each Gaussian.
    void accu(const Vector<float>& x, int frameIndex, int set, const Vector<double>& gamma);
    /// Throws when `accu` would.
    void checkAccu(int set) const;
    void clearAccusModel(const String& name);

    // See `GaussPool` for the parameters.
    void mapEst(double minMass, double varFloor, double tauMean, double tauVar);
    int mapEstModel(const String& name, double minMass, double varFloor, double tauMean,
                    double tauVar);
    void mleModel(const String& name, double minMass, double varFloor);

    // Does nothing in this edition.
    void kmeans(const Matrix<float>& frames, int set, unsigned int iterations, bool randomInit);
    void rgsInit(const Matrix<float>& frames, int set);
    void mle(double minMass, double varFloor);
    void ebwEst(double a, double b, double c, double d);
    void ebwEst(double a, double b, double c, double d, const Ref<GaussPool>& prior);

    /// Makes a map over a copy of the pool, without statistics. Throws for a map with transforms.
    virtual Ref<GaussSetMap> copy() const;
    /// Copies the Gaussians of the other map's set with the same index.
    void copyModel(int set, GaussSetMap* other);
    /// Appends a set with its Gaussians and statistics.
    void addModel(GaussSetMap* other, int set);

    // These need sets that cover the pool without gaps. Results name Gaussians by their places in
    // their sets.

    /// Splits the `maxSplit` Gaussians of each set whose frames cost least, or all for 0. Begins
    /// new statistics.
    Array<GaussList> splitEach(unsigned int maxSplit, unsigned int factor);
    /// The same, but chooses `splitN` Gaussians among those of all sets.
    Array<GaussList> splitAll(unsigned int splitN, unsigned int factor);
    /// Joins each Gaussian with at most this mass to its nearest neighbour. Returns pairs: the
    /// Gaussian that stays and the one that it took in.
    Array<Pair<int, int>> thresholdMerge(int set, double threshold);
    /// Splits the heaviest Gaussians above this mass, until the set has `maxRefN` (-1 for no
    /// limit). Returns a mark for each split Gaussian of the old set.
    GaussFlags thresholdSplit(int set, double threshold, int maxRefN, double lo, double hi,
                              bool oneDim);

    Ref<GaussPool> gaussPool;
    Ref<GaussAccuPool> gaussAccuPool;
    Ref<StcMap> stcMap;
    bool stcAccuMode = false;

private:
    GaussPool& requirePool(const char* text = "No associated GaussPool available") const;
    void checkEstimation() const;
    bool hasTransform(const GaussSet& set) const { return stcMap && set.stcIndex != INDEXNULL; }
    /// The number in the pool of the set's Gaussian k.
    int gaussOf(int set, unsigned int k) const;
    /// Whether a range of Gaussians lies within the pool and its statistics, as far as there are
    /// any.
    bool isInPools(long long first, long long n) const;

    void requirePools() const;
    void checkTiling() const;
    int getGaussN(int i) const { return static_cast<int>(map_.valueAt(i).gaussN); }
    /// Lets every set begin where the one before ends.
    void updateOffsets();
    void checkSplitting(unsigned int factor) const;
    Array<GaussList> splitChosen(const Array<GaussList>& chosen, unsigned int factor);
    int nearestTo(int k, const GaussSet& set) const;
};

class GaussSetIterator : public MapIterator<int, const GaussSetMap> {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussSetIterator", RefObject)

public:
    using MapIterator::MapIterator;
    const String& getName() const { return getMap()->map().getKey(checked()); }
    unsigned int getGaussN() const { return getMap()->map().getValue(checked()).gaussN; }
    int getOffset() const { return getMap()->map().getValue(checked()).offset; }
    String toString() const override {
        return isNull() ? String("(null)") : getMap()->toString(getIndex());
    }

private:
    int checked() const;
};

}  // namespace QEL
