#pragma once

#include "base/IndexIterator.h"
#include "base/IndexMap.h"
#include "hmm/DurModel.h"
#include "hmm/Topo.h"
#include "inducer/AbstractInstMap.h"
#include "modeler/Modeler.h"

namespace QEL {

class TopoIterator;

/// The topologies of an acoustic model by name and number, and the units that name their states.
class TopoMap : public IndexMapRef<Modeler, int, String, Ref<Topo>> {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/TopoMap", Modeler)

public:
    /// Units and duration models may be null.
    explicit TopoMap(AbstractInstMap* instMap, DurModelMap* durModelMap = nullptr)
        : instMap_(instMap), durModelMap_(durModelMap) {}
    explicit TopoMap(ObjectInputStream* in);
    static Ref<TopoMap> readAndConstruct(ObjectInputStream* in) { return new TopoMap(in); }
    static void registerClassForDeserialization() { registerReader<TopoMap>(); }

    bool hasNames() const override { return true; }
    int getModelN() const override { return getSize(); }
    int indexOf(const String& name) const override { return getIndex(name); }
    const String& nameOf(int i) const override { return map_.getKey(i); }
    void write(ObjectOutputStream* out) const override;
    String toString() const override;
    String toString(int t) const;

    /// Replaces the topology of the same name. One with durations takes the penalties of the
    /// duration model of its name.
    int put(Topo* topo);
    /// Finds the topology of this name, or takes the one that `make` returns.
    template <class T, class Make>
    T* findOrPut(const String& name, Make make) {
        int t = forName(name);
        if (t == INDEXNULL) t = put(Ref<Topo>(make()).get());
        return checkedCast<T>(map_.valueAt(t).get());
    }
    int forName(const String& name) const { return getIndex(name); }
    const Ref<Topo>& operator[](int t) const { return map_.getValue(t); }
    Ref<TopoIterator> find(const String& name) const;
    Ref<TopoIterator> begin() const;

    const Ref<AbstractInstMap>& getInstMap() const { return instMap_; }
    /// Names the states by the units of the same names in another inventory. With null, the
    /// topologies stay as they are.
    void setInstMap(AbstractInstMap* map);

    bool hasDurModelMap() const { return static_cast<bool>(durModelMap_); }
    const Ref<DurModelMap>& getDurModelMap() const { return durModelMap_; }
    /// The topologies take the penalties of these models. Null only for an empty map.
    void setDurModelMap(DurModelMap* map);

    // Stores the topologies, and the names of the units that they use.
    void saveShallow(ObjectOutputStream* out) const;
    void loadShallow(ObjectInputStream* in);
    // Stores only the names of some topologies: the reader has them.
    void saveSubset(ObjectOutputStream* out, const Array<int>& topos) const;
    void loadSubset(ObjectInputStream* in, Array<int>& topos);

private:
    static constexpr signed char kVersion = 0;

    void minimizeCapacity() { map_.minimizeCapacity(); }
    void requireInstMap() const;

    Ref<AbstractInstMap> instMap_;
    Ref<DurModelMap> durModelMap_;
};

class TopoIterator : public MapIterator<int, const TopoMap> {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/TopoIterator", RefObject)

public:
    using MapIterator::MapIterator;
    String toString() const override {
        return isNull() ? String("(null)") : getMap()->toString(getIndex());
    }
};

}  // namespace QEL
