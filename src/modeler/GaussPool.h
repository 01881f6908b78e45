#pragma once

#include "base/FixedPointNumber.h"
#include "modeler/GaussSelector.h"
#include "modeler/Modeler.h"

namespace QEL {

class GaussAccuPool;
class GaussAccuPoolDiagDT;

/// Gaussians in full precision, addressed by number. Models are built, adapted, clustered and
/// converted with them; recognizers score with smaller forms. The cost of a Gaussian for a frame is
/// its norm factor plus the squared distance, weighted by 1 / (2 variance). A mixture is a range of
/// consecutive Gaussians. Belongs to one thread at a time: scoring writes the caches.
class GaussPool : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussPool", RefObject)

public:
    static constexpr double floor_ = 1e-20;
    static constexpr double ltp_ = 1.8378770664093453;  ///< ln(2 pi)
    static constexpr double pi_ = 3.141592653589793;
    static constexpr float missScore_ = 1e20f;  ///< Marks a cached cost that is not known.

    explicit GaussPool(int capacity);
    /// Reads a reference to a pool, which may be null.
    static Ref<GaussPool> loadObject(ObjectInputStream* in);

    using RefObject::toString;
    virtual String toString(int g) const = 0;
    virtual Ref<GaussPool> copy() const;

    virtual int getSize() const = 0;
    virtual int getCapacity() const = 0;
    virtual unsigned int getDimN() const = 0;
    virtual void initSingle(int g) = 0;
    virtual void init() = 0;
    /// Makes Gaussians with the mean 0 and the variance 1, and returns the first.
    virtual int add() = 0;
    virtual int add(int n) = 0;
    virtual void incrCapacity(int n) = 0;

    /// The part of the cost that depends on the variances only.
    virtual float normFactor(int g) const = 0;
    /// Computes all norm factors anew.
    virtual void normalize() = 0;
    virtual float getNorm(int g) const = 0;
    virtual void setNorm(int g, float norm) = 0;
    virtual float getMeanScalar(int g, unsigned int d) const = 0;
    virtual void getMean_(int g, Vector<float>& out) const = 0;
    virtual void setMean(int g, const Vector<float>& v) = 0;
    // The inverse variance as the cost has it: 1 / (2 variance).
    virtual float getIvarScalar(int g, unsigned int d) const = 0;
    virtual void getInvConv(int g, Vector<float>& out) const = 0;
    virtual void setIvar(int g, const Vector<float>& v) = 0;
    /// Copies the Gaussian that has the same number in another pool.
    virtual void copyGauss(int g, const Ref<GaussPool>& source) = 0;

    /// Makes statistics for these Gaussians, all 0.
    virtual Ref<GaussAccuPool> createAccus() = 0;
    virtual Ref<GaussAccuPool> createAccusForDT(bool cancelStats) = 0;

    /// Makes the caches ready for a frame, unless its index is `INDEXNULL`.
    virtual void clearCache(const Vector<float>& x, int frameIndex);

    /// Replaces each marked Gaussian by n, in pairs to both sides of the old mean: u deviations
    /// away in each dimension, or with `oneDim` in the broadest one only, u being drawn from [lo,
    /// hi).
    virtual void split(const Vector<unsigned short>& flags, unsigned int n, double lo, double hi,
                       bool oneDim) = 0;
    virtual void mle(GaussAccuPool* accus, double minMass, double varFloor) = 0;
    /// Makes a range of Gaussians anew from statistics.
    virtual void mleModel(GaussAccuPool* accus, int first, unsigned int count, double minMass,
                          double varFloor) = 0;
    virtual void ebwEst(GaussAccuPoolDiagDT* accus, double a, double b, double c, double d,
                        const Ref<GaussPool>& prior) = 0;
    /// Moves a range of Gaussians toward statistics. Each tau tells how many frames the old means
    /// and variances count for; a negative one keeps them. Returns how many Gaussians had less than
    /// `minMass`.
    virtual int mapEstModel(GaussAccuPool* accus, int first, unsigned int count, double minMass,
                            double varFloor, double tauMean, double tauVar) = 0;
    /// Merges Gaussian j and its statistics into Gaussian i. Gaussian j stays in place without
    /// mass.
    virtual void merge(GaussAccuPool* accus, int i, int j);
    /// How much likelihood is lost by merging two Gaussians.
    virtual double GaussDistance(GaussAccuPool* accus, int i, int j);
    virtual void remove(int g);
    /// Copies n Gaussians over others that are in use.
    virtual void copyRange(int first, GaussPool* source, int firstSource, int n);

    virtual void write(ObjectOutputStream* out) const = 0;

    /// Writes the cost of each Gaussian from `first` on, plus its weight. With a frame index, costs
    /// are remembered for the next call, except with `noCache`. The index of the transform is not
    /// used.
    void scoreN(const Vector<float>& x, int frameIndex, int transformIndex, int first,
                const Vector<float>& weights, Vector<double>& out, bool noCache);
    /// The cost of the best Gaussian of a range, and its place in the range.
    ModelScore score1(const Vector<float>& x, int frameIndex, int first, unsigned int count,
                      unsigned short& best);
    // The same without caches, and without checks of the arguments.
    virtual void scoreN_(const Vector<float>& x, int first, Vector<double>& out) const = 0;
    virtual ModelScore score1_(const Vector<float>& x, int first, unsigned int count,
                               unsigned short& best) const = 0;
    /// Whether the caches belong to this frame.
    bool isCached(const Vector<float>& x, int frameIndex) const;
    /// Throws for Gaussians that are not in use.
    void checkRange(int first, long long n) const;

    int cachedFrame = INDEXNULL;  ///< The index of the frame whose costs the caches hold.
    Vector<float> cachedInput;    ///< The values of that frame.
    Vector<float> scoreCache;
    // Results of `score1`, at the index of each range's first Gaussian.
    Vector<float> bestCostCache;
    Vector<unsigned short> bestIndexCache;
    Vector<unsigned int> bestCountCache;  ///< The size of each range.
    Ref<GaussSelector> selector;          ///< While there is one, the pool refuses to score.
    /// The cost with which the search for the best Gaussian begins.
    ModelScore scoreCeiling{100};

protected:
    /// Empties the caches. To be called by all that changes or moves a Gaussian.
    void forgetFrame() { cachedFrame = INDEXNULL; }
    void resizeCaches(int capacity);
    void refuseSelector() const;
    void checkDimension(const Vector<float>& x) const;
};

}  // namespace QEL
