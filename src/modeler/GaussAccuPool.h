#pragma once

#include "modeler/Modeler.h"

namespace QEL {

class GaussPool;

/// A variance that can be divided by and has a logarithm. Sums of a single frame, or of a narrow
/// Gaussian far from 0, leave rounding errors of either sign in its place.
inline double soundVariance(double variance) { return variance > 1e-10 ? variance : 1e-10; }

/// What the Gaussians of a pool have seen: summed weights, weighted frames and, depending on the
/// kind, weighted squares. Its models are the Gaussians. Belongs to one thread at a time.
class GaussAccuPool : public ModelerFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussAccuPool", ModelerFeature)

public:
    /// How many more places than needed `add` makes when the pool is full.
    static int incrementN_;

    /// Makes an empty pool with room for `capacity` Gaussians.
    GaussAccuPool(int capacity, unsigned int dimN);

    /// Appends Gaussians without statistics and returns the index of the first.
    int add();
    int add(int n);

    bool hasNames() const override { return false; }
    int getModelN() const override { return size; }
    int indexOf(const String& name) const override;
    const String& nameOf(int i) const override;
    using ModelerFeature::modelScore;
    void modelScore(FeatureFrame* frame, int frameIndex, const int* models, ModelScore* costs,
                    unsigned int count) override;
    using ModelerFeature::modelAccu;
    void modelAccu(FeatureFrame* frame, int frameIndex, int g, ModelScore weight) override;

    String toString() const override;
    virtual String toString(int g) const;
    virtual void initSingle(int g);
    /// Appends the sum of two Gaussians and returns its index.
    virtual int addFrom(int i, int j);
    virtual void incrCapacity(int n);
    /// Makes the Gaussians that these statistics describe.
    virtual Ref<GaussPool> createGaussPool() const = 0;
    /// The sum of squares of a dimension. Not every kind of statistics has one.
    virtual double getAccuVarScalar(int g, unsigned int d) const;
    virtual Vector<double> getAccuVar(int g) const;
    virtual void setAccuVar(int g, const Vector<double>& v);

    virtual void scale(double factor);
    /// Adds Gaussian s of a pool of the same kind to Gaussian t, except for `accuWLH`.
    virtual void accuFrom(GaussAccuPool* source, int s, int t) = 0;
    /// Adds a frame to consecutive Gaussians, to each with its own weight.
    virtual void accu(const Vector<float>& pattern, int frameIndex, int first,
                      const Vector<double>& posterior);

    /// How much likelihood is lost when two Gaussians, or two groups of them, become one.
    virtual double dist(int i, int j) const = 0;
    virtual double dist(const Array<int>& a, const Array<int>& b) const = 0;

    /// Reads a stored pool of the same kind and shape and adds its statistics.
    virtual void loadObjectAdd(ObjectInputStream* in) = 0;

    virtual void remove(int g);
    /// Replaces each marked Gaussian by n Gaussians without statistics.
    virtual void split(const Vector<unsigned short>& flags, unsigned int n);
    /// Throws when `split` would.
    void checkSplit(const Vector<unsigned short>& flags, unsigned int n) const;
    /// Copies n Gaussians over others that are in use.
    virtual void copyRange(int first, GaussAccuPool* source, int firstSource, int n);

    int capacity;
    unsigned int dimN;
    int size = 0;
    SimpleMatrix<double> accuMean;  ///< The sum of the weighted frames, a row for each Gaussian.
    Vector<double> accuMass;        ///< The sum of the weights.
    Vector<double> accuWLH;         ///< The sum of the weighted costs.

protected:
    bool isInUse(int g) const { return g >= 0 && g < size; }
    /// Throws for Gaussians that are not in use.
    void checkRange(int first, int n) const;
    /// Throws when `modelAccu` can't take this frame and Gaussian.
    void checkFrame(const FeatureFrame& frame, int g) const;
    /// Throws when `accuFrom` can't take these arguments.
    void checkAddition(const GaussAccuPool& source, int s, int t) const;

    /// The summed means of some Gaussians, and their summed mass. For `dist`.
    Vector<double> sumOf(const Array<int>& gauss, double& mass) const;

    // What each kind of statistics adds to the sums that all have.

    /// Adds a frame of `dimN` values to everything but `accuWLH`.
    virtual void addFrame(const float* x, int g, double weight);
    /// Copies all statistics of a Gaussian of the same kind of pool.
    virtual void copyGauss(int to, const GaussAccuPool& source, int g);
    /// Adds all statistics of a Gaussian of the same kind of pool, except for `accuWLH`.
    virtual void addGauss(int to, const GaussAccuPool& source, int g);

    // The stored form begins with the shape; then come the sums, the kind's own ones last.
    void writeShape(ObjectOutputStream* out) const;
    void writeSums(ObjectOutputStream* out) const;
    void readShape(ObjectInputStream* in);
    void readSums(ObjectInputStream* in);
    /// Reads a pool of class T, and throws unless it has the shape of this one. For
    /// `loadObjectAdd`.
    template <class T>
    Ref<T> readLike(ObjectInputStream* in) const {
        Ref<T> pool;
        readNonNull(in, pool);
        checkSameShape(*pool);
        return pool;
    }
    /// Adds the common sums of all Gaussians.
    void addSums(const GaussAccuPool& other);

    /// The common sums as text, up to the end of the row of means.
    StringBuffer describe(int g) const;
    static void appendRow(StringBuffer& text, const double* row, unsigned int n);

private:
    void checkSameShape(const GaussAccuPool& other) const;
};

}  // namespace QEL
