#pragma once

#include "inducer/ImmutableInstMap.h"
#include "inducer/InducerTree.h"

namespace QEL {

/// A decision tree in flat tables: the first question indexes a table, each further one tests a
/// bit.
class ImmutableInducerTree : public Inducer {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/ImmutableInducerTree", Inducer)

public:
    /// Refuses what is too large for the tables.
    explicit ImmutableInducerTree(const InducerTree* source);
    static Ref<ImmutableInducerTree> construct(const InducerTree* source) {
        return new ImmutableInducerTree(source);
    }
    static Ref<ImmutableInducerTree> readAndConstruct(ObjectInputStream* in,
                                                      AbstractInstMap* instMap, Modeler* modeler);
    static void registerClassForDeserialization() { registerReader<ImmutableInducerTree>(); }

    Array<unsigned short> getUsedAttribsForXWContextOffset(short offset) const override;
    int getModelIndex(const Context* context) const override;
    int getModelIndex(const FlatContext& context) const override;
    int put(const Context* context, int model, float weight) override;
    void write(ObjectOutputStream* out) const override;

    bool operator==(const ImmutableInducerTree& other) const;

    /// The children of a question in the order of the values that lead to them, the child of each
    /// value, and the one where there is no unit or no value.
    static void getAllChildNodes(const InducerTreePartition* question,
                                 const AbstractInstMap* instMap, IndexSet<int, int>& children,
                                 Array<int>& byValue, int& fallbackChild);

private:
    /// A code with this bit is a model, any other a node.
    static constexpr unsigned short kModelBit = 0x8000;

    struct Root {
        unsigned char offset = 0;
        unsigned short attrib = 0;
        Array<unsigned short> children;  // Slot 0 without a value, slot v + 1 for value v.

        bool operator==(const Root&) const = default;
    };
    struct Node {
        unsigned char offset = 0;
        unsigned char attrib = 0;
        unsigned short child0 = 0;
        unsigned short child1 = 0;
        unsigned long long mask = 0;

        bool operator==(const Node&) const = default;
    };

    class Flattening;

    ImmutableInducerTree(AbstractInstMap* instMap, Modeler* modeler, int left, int right);
    void check() const;
    /// slotOf(offset, attribute) tells which answer the context gives.
    template <class F>
    int walk(F slotOf) const;

    const ImmutableInstMap* compactUnits_;  ///< The inventory, when it is of this kind.
    Root root_;
    Array<Node> partitions_;
};

}  // namespace QEL
