#pragma once

#include "modeler/MixtureAccuPool.h"

namespace QEL {

/// Counts for weights that are the same for every frame.
class MixtureAccuPoolLinear : public MixtureAccuPool {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixtureAccuPoolLinear", MixtureAccuPool)

public:
    static Ref<MixtureAccuPoolLinear> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<MixtureAccuPoolLinear>(); }

    String toString() const override;
    String toString(int i) const override;
    int getSize() const override { return counts_.getSize(); }
    int getCapacity() const override { return counts_.getCapacity(); }
    bool isCompatible(MixtureAccuPool* other) const override;
    int getComponentN(int i) const override { return getCounts(i).size(); }
    const Vector<double>& getCounts(int i) const;
    void initSingle(int i) override;
    void scale(double factor) override;
    int add(unsigned int n) override;
    int addVector(const Vector<double>& v) override { return counts_.add(v); }
    void incrCapacity(int n) override { counts_.incrCapacity(n); }
    Ref<MixturePool> createMixturePool() const override;

    void accu(const Vector<float>& frame, int i, const Vector<double>& posteriors) override;
    float getCount(int i) const override;
    Ref<MixturePartition> createMixturePartition(
        const Array<Array<int>>& groups, const IntegerMap<int, int, int>& indexMap) const override;
    void loadObjectAdd(ObjectInputStream* in) override;
    void write(ObjectOutputStream* out) const override { counts_.write(out); }
    void merge(int i, const Array<Pair<int, int>>& pairs) override;
    void split(int i, const Vector<unsigned short>& flags, unsigned int n) override;
    int addModel(MixtureAccuPool* other, int i) override;

    /// Groups rows of counts so that each group keeps to few columns. The centers, a row for each
    /// group, are where it begins, unless `randomInit` chooses, and then the summed counts.
    /// Returns their entropy.
    static double kmeans(const Matrix<double>& data, unsigned int iterations, bool randomInit,
                         Matrix<double>& centers, Array<unsigned int>& assignment);

private:
    MixtureVectors<double> counts_;
};

}  // namespace QEL
