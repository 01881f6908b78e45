#pragma once

#include "modeler/GaussAccuPool.h"

namespace QEL {

class GaussPoolRad;

/// Statistics of Gaussians with one variance for all dimensions.
class GaussAccuPoolRad : public GaussAccuPool {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussAccuPoolRad", GaussAccuPool)

public:
    GaussAccuPoolRad(int capacity, unsigned int dimN);
    /// Makes statistics for each Gaussian of the pool, which must have some.
    explicit GaussAccuPoolRad(GaussPoolRad* pool);
    static Ref<GaussAccuPoolRad> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<GaussAccuPoolRad>(); }

    void accuFrom(GaussAccuPool* source, int s, int t) override;
    void scale(double factor) override;
    void initSingle(int g) override;
    void incrCapacity(int n) override;
    Ref<GaussPool> createGaussPool() const override;
    // An equal share of the sum over all dimensions.
    double getAccuVarScalar(int g, unsigned int) const override { return accuVar[g] / dimN; }
    Vector<double> getAccuVar(int g) const override;
    void setAccuVar(int g, const Vector<double>& v) override;

    // The loss of log-likelihood when groups become one Gaussian.
    double dist(int i, int j) const override;
    double dist(const Array<int>& a, const Array<int>& b) const override;
    double likelihoodRatio(const Vector<double>& s1, double r1, double m1, const Vector<double>& s2,
                           double r2, double m2) const;

    void write(ObjectOutputStream* out) const override;
    void loadObjectAdd(ObjectInputStream* in) override;
    using GaussAccuPool::toString;
    String toString(int g) const override;

    Vector<double> accuVar;  ///< The sum of the weighted squares of all dimensions.

protected:
    void addFrame(const float* x, int g, double weight) override;
    void copyGauss(int to, const GaussAccuPool& source, int g) override;
    void addGauss(int to, const GaussAccuPool& source, int g) override;
};

}  // namespace QEL
