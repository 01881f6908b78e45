#pragma once

#include "connect/HnnPredictor.h"
#include "connect/Sampler.h"

namespace QEL {

class HnnTree;

/// A model of a net tree.
class HnnItem : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/HnnItem", RefObject)

public:
    explicit HnnItem(const String& name) : name(name) {}
    virtual void write(ObjectOutputStream* out, const HnnTree* tree) const = 0;
    String toString() const override;

    const String name;
    short depth = 0;       ///< Nodes above the item when paths were last derived.
    long long direct = 0;  ///< Its way from the root then, the first choice in the lowest bits.
    double count = 0.0;    ///< Frames that belong to it.

protected:
    /// The attributes that all items have.
    String attributesToString() const;
};

/// Chooses among its children.
class HnnNode : public HnnItem {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/HnnNode", HnnItem)

public:
    using HnnItem::HnnItem;
    /// A node over items of the tree, which it enters there.
    static Ref<HnnNode> newInstance(const String& name, const Array<String>& childNames,
                                    HnnTree* tree);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, HnnTree* tree);
    static void registerClassForDeserialization() { registerReader<HnnNode>(); }

    void write(ObjectOutputStream* out, const HnnTree* tree) const override;
    String toString() const override;

    /// Replaces the sampler by one that keeps about `targetN` patterns, or all if that is 0.
    int createSampler(int bufferN, int dimN, int targetN);
    /// Writes the patterns, if any, to a file of the node's name.
    void saveSampler(const String& path, bool flag) const;
    void normalizeSampler(const Vector<float>& mean, const Vector<float>& scale);
    /// Where the node's patterns go. Refuses a name that leads out of the directory.
    String samplePathIn(const String& directory) const;

    Ref<Sampler> sampler;         ///< May be null.
    Ref<HnnPredictor> predictor;  ///< Null when all children are equally likely.
    Array<int> childA;            ///< The children's numbers.
};

class HnnLeaf : public HnnItem {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/HnnLeaf", HnnItem)

public:
    HnnLeaf(const String& name, int gaussX) : HnnItem(name), gaussX(gaussX) {}
    /// A leaf that it enters into the tree.
    static Ref<HnnLeaf> newInstance(const String& name, int gaussX, HnnTree* tree);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, HnnTree* tree);
    static void registerClassForDeserialization() { registerReader<HnnLeaf>(); }

    void write(ObjectOutputStream* out, const HnnTree* tree) const override;
    String toString() const override;

    int gaussX;  ///< The leaf's accumulator, or `INDEXNULL`.
};

}  // namespace QEL
