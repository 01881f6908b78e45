#pragma once

#include <cmath>

#include "modeler/GaussAccuPool.h"

namespace QEL {

class GaussPoolDiag;

/// Statistics of Gaussians with one variance for each dimension.
class GaussAccuPoolDiag : public GaussAccuPool {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussAccuPoolDiag", GaussAccuPool)

public:
    GaussAccuPoolDiag(int capacity, unsigned int dimN);
    /// Makes statistics for each Gaussian of the pool.
    explicit GaussAccuPoolDiag(GaussPoolDiag* pool);
    static Ref<GaussAccuPoolDiag> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<GaussAccuPoolDiag>(); }

    /// Skips weights near 0, and logs masses that no training comes to.
    void accu(const Vector<float>& pattern, int frameIndex, int first,
              const Vector<double>& posterior) override;
    void accuFrom(GaussAccuPool* source, int s, int t) override;
    void copyRange(int first, GaussAccuPool* source, int firstSource, int n) override;
    void scale(double factor) override;
    void initSingle(int g) override;
    void incrCapacity(int n) override;
    Ref<GaussPool> createGaussPool() const override;
    double getAccuVarScalar(int g, unsigned int d) const override { return accuVar[g][d]; }
    Vector<double> getAccuVar(int g) const override;
    void setAccuVar(int g, const Vector<double>& v) override;

    /// Twice the symmetric Kullback-Leibler divergence of two Gaussians, plus `massWeight` times
    /// the negative entropy of their masses. Stops early at `bound`; Gaussians below `minMass`
    /// count with their masses only.
    double klDist(int i, int j, double massWeight, double bound, double minMass) const;

    // The loss of log-likelihood when groups become one Gaussian; 0 when one has no mass.
    double dist(int i, int j) const override;
    double dist(const Array<int>& a, const Array<int>& b) const override;
    double likelihoodRatio(const Vector<double>& s1, const Vector<double>& q1, double m1,
                           const Vector<double>& s2, const Vector<double>& q2, double m2) const;
    double likelihoodRatio(const Array<Vector<double>>& s, const Array<Vector<double>>& q,
                           const Array<double>& m) const;

    void write(ObjectOutputStream* out) const override;
    void loadObjectAdd(ObjectInputStream* in) override;
    using GaussAccuPool::toString;
    String toString(int g) const override;

    SimpleMatrix<double> accuVar;  ///< The sum of the weighted squares, a row for each Gaussian.

protected:
    /// Frames with such a weight are left out.
    static bool isNegligible(double weight) { return !(std::abs(weight) >= 1e-10); }
    void addAll(const GaussAccuPoolDiag& other);

    void addFrame(const float* x, int g, double weight) override;
    void copyGauss(int to, const GaussAccuPool& source, int g) override;
    void addGauss(int to, const GaussAccuPool& source, int g) override;
};

}  // namespace QEL
