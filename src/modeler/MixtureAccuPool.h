#pragma once

#include "base/Matrix.h"
#include "modeler/MixturePartition.h"
#include "modeler/MixturePool.h"

namespace QEL {

/// Counts how much the components of mixtures were used. Mixtures have the same indices as in the
/// weight pool.
class MixtureAccuPool : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixtureAccuPool", RefObject)

public:
    using RefObject::toString;
    virtual String toString(int i) const = 0;
    virtual int getSize() const = 0;
    virtual int getCapacity() const = 0;
    /// Whether both pools have as many components in each mixture.
    virtual bool isCompatible(MixtureAccuPool* other) const = 0;
    virtual int getComponentN(int i) const = 0;
    /// Sets the counts of a mixture to 0.
    virtual void initSingle(int i) = 0;
    virtual void scale(double factor) = 0;
    /// Appends a mixture of n components.
    virtual int add(unsigned int n) = 0;
    virtual int addVector(const Vector<double>& v) = 0;
    virtual void incrCapacity(int n) = 0;
    /// Makes a pool that gives all components of these mixtures the same weight.
    virtual Ref<MixturePool> createMixturePool() const = 0;

    /// Adds the posteriors of a frame.
    virtual void accu(const Vector<float>& frame, int i, const Vector<double>& posteriors) = 0;
    /// The sum of a mixture's counts.
    virtual float getCount(int i) const = 0;
    virtual Ref<MixturePartition> createMixturePartition(
        const Array<Array<int>>& groups, const IntegerMap<int, int, int>& indexMap) const = 0;
    /// Reads stored counts of the same shape and adds them.
    virtual void loadObjectAdd(ObjectInputStream* in) = 0;
    virtual void write(ObjectOutputStream* out) const = 0;

    /// Adds the count of each pair's second component to that of the first, and removes the second.
    virtual void merge(int i, const Array<Pair<int, int>>& pairs) = 0;
    /// Replaces each marked component by n new ones, each with half of its count.
    virtual void split(int i, const Vector<unsigned short>& flags, unsigned int n) = 0;
    /// Appends a copy of another pool's mixture.
    virtual int addModel(MixtureAccuPool* other, int i) = 0;
};

}  // namespace QEL
