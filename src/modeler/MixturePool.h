#pragma once

#include "base/ObjectInputStream.h"
#include "modeler/MixtureVectors.h"

namespace QEL {

class MixtureAccuPool;

/// The weights of many mixtures, one for each Gaussian. Weights are costs: the negative natural
/// logarithms of the shares.
class MixturePool : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixturePool", RefObject)

public:
    using RefObject::toString;
    virtual String toString(int i) const = 0;
    virtual Ref<MixturePool> copy() const;
    virtual int getSize() const = 0;
    virtual int getCapacity() const = 0;
    /// Whether both pools have as many components in each mixture.
    virtual bool isCompatible(MixturePool* other) const = 0;
    virtual int getComponentN(int i) const = 0;
    /// Gives all components the same weight.
    virtual void initSingle(int i) = 0;
    /// Appends a mixture of n equal components.
    virtual int add(unsigned int n) = 0;
    virtual int addVector(const Vector<float>& v) = 0;
    virtual Vector<float>& getAt(int i) = 0;
    virtual void incrCapacity(int n) = 0;
    /// Makes counts for these mixtures, all 0.
    virtual Ref<MixtureAccuPool> createAccus() const = 0;
    virtual const Vector<float>& getWeights(const Vector<float>& frame, int i) const = 0;

    /// Replaces each listed component by n, which share its weight.
    virtual void split(int i, const Vector<unsigned short>& components, unsigned int n) = 0;
    /// The same for each marked component.
    virtual void splitByFlag(int i, const Vector<unsigned short>& flags, unsigned int n) = 0;
    /// Adds the weight of each pair's second component to that of the first, and removes the
    /// second.
    virtual void merge(int i, const Array<Pair<int, int>>& pairs) = 0;

    virtual void mle(MixtureAccuPool* accus, double minCount) = 0;
    /// Makes the weights of a mixture anew from counts.
    virtual void mleMixture(MixtureAccuPool* accus, int i, double minCount) = 0;
    /// Moves the weights of a mixture toward the counts. The old weights count as much as `tau`
    /// frames. Returns 1 when there were too few frames.
    virtual int mapEstMixture(MixtureAccuPool* accus, int i, double minCount, double tau) = 0;
    virtual void copyWeights(int i, const Ref<MixturePool>& other) = 0;
    virtual void write(ObjectOutputStream* out) const = 0;
};

}  // namespace QEL
