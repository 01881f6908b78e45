#pragma once

#include "modeler/MixturePool.h"

namespace QEL {

class MixtureAccuPoolLinear;

/// Weights that are the same for every frame.
class MixturePoolLinear : public MixturePool {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixturePoolLinear", MixturePool)

public:
    MixturePoolLinear() = default;
    /// Makes equal weights for all mixtures of the statistics.
    MixturePoolLinear(MixtureAccuPoolLinear* accus, double minCount);
    static Ref<MixturePoolLinear> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<MixturePoolLinear>(); }

    String toString() const override;
    String toString(int i) const override;
    Ref<MixturePool> copy() const override;
    int getSize() const override { return weights_.getSize(); }
    int getCapacity() const override { return weights_.getCapacity(); }
    bool isCompatible(MixturePool* other) const override;
    int getComponentN(int i) const override;
    void initSingle(int i) override;
    int add(unsigned int n) override;
    int addVector(const Vector<float>& v) override { return weights_.add(v); }
    Vector<float>& getAt(int i) override;
    void incrCapacity(int n) override { weights_.incrCapacity(n); }
    Ref<MixtureAccuPool> createAccus() const override;
    const Vector<float>& getWeights(const Vector<float>&, int i) const override {
        weights_.check(i);
        return weights_[i];
    }

    void split(int i, const Vector<unsigned short>& components, unsigned int n) override;
    void splitByFlag(int i, const Vector<unsigned short>& flags, unsigned int n) override;
    void merge(int i, const Array<Pair<int, int>>& pairs) override;
    void mle(MixtureAccuPool* accus, double minCount) override;
    void mleMixture(MixtureAccuPool* accus, int i, double minCount) override;
    int mapEstMixture(MixtureAccuPool* accus, int i, double minCount, double tau) override;
    void copyWeights(int i, const Ref<MixturePool>& other) override;
    void write(ObjectOutputStream* out) const override { weights_.write(out); }

private:
    /// The counts of a mixture. Throws when they don't fit the weights.
    const Vector<double>& countsOf(MixtureAccuPool* accus, int i) const;

    MixtureVectors<float> weights_;
};

}  // namespace QEL
