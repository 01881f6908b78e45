#pragma once

#include "connect/HnnPredictor.h"
#include "connect/Sampler.h"

namespace QEL {

class HnnTree;

/// A node or leaf of a net tree. Each is a model.
class HnnItem : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/HnnItem", RefObject)

public:
    explicit HnnItem(const String& name) : name(name) {}
    virtual void write(ObjectOutputStream* out, const HnnTree* tree) const = 0;
    String toString() const override;

    const String name;
    short depth = 0;  ///< How many nodes are above the item. Derived by `HnnTree::update`.
    /// The way from the root to the item: the position of the child in each node, the first one in
    /// the lowest bits. Derived by `HnnTree::update`.
    long long direct = 0;
    double count = 0.0;  ///< How many frames belong to it.

protected:
    /// The part of the text that all items have: their attributes.
    String attributesToString() const;
};

/// An inner node, which chooses among its children.
class HnnNode : public HnnItem {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/HnnNode", HnnItem)

public:
    using HnnItem::HnnItem;
    /// Makes a node over items of the tree and enters it there.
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
    /// The file for the node's patterns. Throws for a name that leads out of the directory.
    String samplePathIn(const String& directory) const;

    Ref<Sampler> sampler;         ///< May be null.
    Ref<HnnPredictor> predictor;  ///< Null when all children are equally likely.
    Array<int> childA;            ///< The numbers of the children in the tree.
};

class HnnLeaf : public HnnItem {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/HnnLeaf", HnnItem)

public:
    HnnLeaf(const String& name, int gaussX) : HnnItem(name), gaussX(gaussX) {}
    /// Makes a leaf and enters it into the tree.
    static Ref<HnnLeaf> newInstance(const String& name, int gaussX, HnnTree* tree);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, HnnTree* tree);
    static void registerClassForDeserialization() { registerReader<HnnLeaf>(); }

    void write(ObjectOutputStream* out, const HnnTree* tree) const override;
    String toString() const override;

    int gaussX;  ///< The number of the leaf's accumulator, or `INDEXNULL`.
};

}  // namespace QEL
