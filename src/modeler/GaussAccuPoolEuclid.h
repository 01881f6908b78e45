#pragma once

#include "modeler/GaussAccuPool.h"

namespace QEL {

class GaussPoolEuclid;

/// Statistics of Gaussians that are nothing but means.
class GaussAccuPoolEuclid : public GaussAccuPool {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussAccuPoolEuclid", GaussAccuPool)

public:
    GaussAccuPoolEuclid(int capacity, unsigned int dimN) : GaussAccuPool(capacity, dimN) {}
    /// Makes statistics for each Gaussian of the pool, which must have some.
    explicit GaussAccuPoolEuclid(GaussPoolEuclid* pool);
    static Ref<GaussAccuPoolEuclid> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<GaussAccuPoolEuclid>(); }

    void accuFrom(GaussAccuPool* source, int s, int t) override;
    Ref<GaussPool> createGaussPool() const override;

    // By how much the squared distances from the means grow when groups become one.
    double dist(int i, int j) const override;
    double dist(const Array<int>& a, const Array<int>& b) const override;
    double likelihoodRatio(const Vector<double>& s1, double m1, const Vector<double>& s2,
                           double m2) const;

    void write(ObjectOutputStream* out) const override;
    void loadObjectAdd(ObjectInputStream* in) override;
    using GaussAccuPool::toString;
    String toString(int g) const override;
};

}  // namespace QEL
