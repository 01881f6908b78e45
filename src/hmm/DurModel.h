#pragma once

#include "base/IndexIterator.h"
#include "base/IndexMap.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Ref.h"

namespace QEL {

class DurModelIterator;
class DurModelMap;

/// What it costs to stay in an HMM for d frames: the base penalty, one for each frame, and one for
/// leaving.
class DurModel : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/DurModel", RefObject)

public:
    explicit DurModel(const String& name) : name(name) {}

    virtual void rescale(double factor) = 0;
    virtual ModelScore basePenalty() const = 0;
    virtual ModelScore incrPenalty(unsigned char d) const = 0;
    virtual ModelScore exitPenalty(unsigned char d) const = 0;
    virtual void write(ObjectOutputStream* out, DurModelMap* map) const = 0;

    const String name;  ///< The name of the topologies that the model is for.
};

/// Costs the weighted distance from the mean duration, in standard deviations.
class DurModelExp : public DurModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/DurModelExp", DurModel)

public:
    /// Mean and deviation are in frames.
    DurModelExp(const String& name, double mean, double stddev, double weight);
    /// Finds the map's model of this name, or makes it.
    static DurModelExp* newInstance(const String& name, double mean, double stddev, double weight,
                                    DurModelMap* map);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, DurModelMap* map);
    static void registerClassForDeserialization() { registerReader<DurModelExp>(); }

    void rescale(double factor) override;
    ModelScore basePenalty() const override { return basePenalty_; }
    ModelScore incrPenalty(unsigned char d) const override {
        return d > modeN_ ? incrPenalty_ : ModelScore(0);
    }
    ModelScore exitPenalty(unsigned char d) const override;
    void write(ObjectOutputStream* out, DurModelMap* map) const override;
    String toString() const override;

private:
    double mean_;
    double stddev_;
    int modeN_;  // The mean in whole frames.
    ModelScore basePenalty_;
    ModelScore incrPenalty_;
};

/// The duration models of an acoustic model by name. Their penalties contain the map's weight.
class DurModelMap : public IndexMapRef<RefObject, int, String, Ref<DurModel>> {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/DurModelMap", RefObject)

public:
    static Ref<DurModelMap> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<DurModelMap>(); }
    void write(ObjectOutputStream* out) const;

    int forName(const String& name) const { return getIndex(name); }
    Ref<DurModelIterator> find(const String& name) const;
    Ref<DurModelIterator> begin() const;
    double getDurWeight() const { return durWeight_; }
    /// Changes the models, but no topology that has taken penalties from them.
    void setDurWeight(double weight);
    String toString() const override;
    String toString(int i) const { return map_.getValue(i)->toString(); }

private:
    explicit DurModelMap(double durWeight) : durWeight_(durWeight) {}

    double durWeight_;
};

class DurModelIterator : public MapIterator<int, DurModelMap> {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/DurModelIterator", RefObject)

public:
    using MapIterator::MapIterator;

    const Ref<DurModel>& getDurModel() const { return getMap()->map().getValue(getIndex()); }
    /// Reads a model into the map and goes there.
    void read(ObjectInputStream* in);
    void write(ObjectOutputStream* out) const;
    String toString() const override {
        return isNull() ? String("(null)") : getMap()->toString(getIndex());
    }
};

}  // namespace QEL
