#pragma once

#include "base/IndexMapper.h"
#include "base/IndexSet.h"
#include "hmm/Hmm.h"
#include "hmm/TopoMap.h"
#include "modeler/Modeler.h"

namespace QEL {

/// HMMs by number. They are only ever added, and equal ones are one.
class HmmSet : public IndexSetRef<RefObject, int, Ref<Hmm>> {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/HmmSet", RefObject)

public:
    HmmSet(TopoMap* topoMap, ModelerFeature* modeler);
    explicit HmmSet(ObjectInputStream* in);
    static Ref<HmmSet> readAndConstruct(ObjectInputStream* in) { return new HmmSet(in); }
    static void registerClassForDeserialization() { registerReader<HmmSet>(); }

    virtual void write(ObjectOutputStream* out) const;
    String toString() const override { return getClass()->name; }
    String toString(int hmm) const;

    using IndexSetRef::getIndex;
    using IndexSetRef::put;
    /// The number of the HMM with this topology and these models, which is made when it is new.
    int put(Topo* topo, const Array<int>& models);
    int getIndex(const Topo* topo, const int* models) const;
    int castIndex(int hmm) const { return set_.castIndex(hmm); }
    const Ref<Hmm>& operator[](int hmm) const { return set_.getKey(hmm); }
    /// An HMM, without a check of the number.
    const Hmm& at(int hmm) const { return *set_.keyAt(hmm); }

    const Ref<ModelerFeature>& getModeler() const { return modeler_; }
    const Ref<TopoMap>& getTopoMap() const { return topoMap_; }
    /// Replaces the models by others that have the same number and names.
    void setModeler(ModelerFeature* modeler);

    void saveSubset(ObjectOutputStream* out, const Array<int>& hmms) const;
    void loadSubset(ObjectInputStream* in, Array<int>& hmms);
    /// Numbers the topologies and models that the HMMs use.
    void mapIndices(IndexMapper<int>& topos, IndexMapper<int>& models) const;
    /// Finds an HMM in another set, with the same topology and models by name. Returns its number
    /// there.
    static int mapHmmIndex(const HmmSet* from, int hmm, HmmSet* to);
    static Array<int> mapHmmIndexes(const HmmSet* from, HmmSet* to);

protected:
    Ref<ModelerFeature> modeler_;
    Ref<TopoMap> topoMap_;

private:
    static constexpr signed char kVersion = 6;

    int topoIndexOf(const Hmm& hmm) const { return topoMap_->indexOf(hmm.getTopo()->name); }
};

/// Whether `other` can take the place of `current`.
bool isCompatibleModeler(Modeler* current, Modeler* other);

}  // namespace QEL
