#pragma once

#include "modeler/GaussAccuPool.h"

namespace QEL {

class GaussPoolFull;

/// Statistics of Gaussians with full covariances.
class GaussAccuPoolFull : public GaussAccuPool {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussAccuPoolFull", GaussAccuPool)

public:
    GaussAccuPoolFull(int capacity, unsigned int dimN);
    /// Makes statistics for each Gaussian of the pool.
    explicit GaussAccuPoolFull(GaussPoolFull* pool);
    static Ref<GaussAccuPoolFull> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<GaussAccuPoolFull>(); }

    using GaussAccuPool::modelAccu;
    void modelAccu(FeatureFrame* frame, int frameIndex, int g, ModelScore weight) override;
    void accuFrom(GaussAccuPool* source, int s, int t) override;
    void scale(double factor) override;
    void initSingle(int g) override;
    void incrCapacity(int n) override;
    Ref<GaussPool> createGaussPool() const override;

    /// The symmetric Kullback-Leibler divergence of two Gaussians; 0 when one has less than
    /// `minMass`. A Gaussian below the floor counts with its variances only.
    double klDist(int i, int j, double minMass, double varFloor) const;

    // Always throws.
    double dist(int i, int j) const override;
    double dist(const Array<int>& a, const Array<int>& b) const override;

    void write(ObjectOutputStream* out) const override;
    void loadObjectAdd(ObjectInputStream* in) override;
    using GaussAccuPool::toString;
    String toString(int g) const override;

    /// The sums of weighted products, of which only the lower triangle counts. Matrices are empty
    /// for places that are not in use.
    Array<Matrix<double>> accuVar;

protected:
    void addFrame(const float* x, int g, double weight) override;
    void copyGauss(int to, const GaussAccuPool& source, int g) override;
    void addGauss(int to, const GaussAccuPool& source, int g) override;

private:
    Matrix<double> covarianceOf(int g, const Vector<double>& mean) const;
    Matrix<double> inverseOf(const Matrix<double>& covariance, int g, double varFloor) const;
};

}  // namespace QEL
