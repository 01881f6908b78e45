#pragma once

#include "inducer/ImmutableInstMap.h"
#include "inducer/InducerTree.h"

namespace QEL {

/// The first question of a flat tree. Codes for places in the context are those of `FlatContext`.
struct UnrolledInducerTreePartition {
    bool operator==(const UnrolledInducerTreePartition&) const = default;

    unsigned char offset_ = 0;
    unsigned short attrib_ = 0;
    /// The child for each value: that of value v has the index v + 1. Index 0 is for units without
    /// a value.
    Array<unsigned short> children_;
};

/// Any further question. Bit s of the mask tells which of the two children to take for slot s.
struct UnrolledBinaryInducerTreePartition {
    bool operator==(const UnrolledBinaryInducerTreePartition&) const = default;

    unsigned char offset_ = 0;
    unsigned char attrib_ = 0;
    unsigned short child0_ = 0;
    unsigned short child1_ = 0;
    unsigned long long mask_ = 0;
};

void write(ObjectOutputStream* out, const UnrolledInducerTreePartition& question);
void read(ObjectInputStream* in, UnrolledInducerTreePartition& question);
void write(ObjectOutputStream* out, const UnrolledBinaryInducerTreePartition& question);
void read(ObjectInputStream* in, UnrolledBinaryInducerTreePartition& question);

/// A decision tree in flat tables: the first question indexes a table, each further one tests a
/// bit.
class ImmutableInducerTree : public Inducer {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/ImmutableInducerTree", Inducer)

public:
    /// Throws for a tree that is too large for the tables.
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

    /// Lists the children of a question, in the order of the values that lead to them. Also finds
    /// the child for each value, and the child to take when there is no unit or no value.
    static void getAllChildNodes(const InducerTreePartition* question,
                                 const AbstractInstMap* instMap, IndexSet<int, int>& children,
                                 Array<int>& byValue, int& fallbackChild);

private:
    static constexpr int kVersion = 4;

    /// A code with this bit is the number of a model. Any other code is that of a node.
    static constexpr unsigned short kModelBit = 0x8000;
    static constexpr int kMaxValueN = 62;

    using Node = UnrolledBinaryInducerTreePartition;

    class Flattening;

    ImmutableInducerTree(AbstractInstMap* instMap, Modeler* modeler, int left, int right);
    void check() const;
    /// Goes from the root to a model. slotOf(offset, attribute) must return the slot that the
    /// context has there.
    template <class F>
    int walk(F slotOf) const;

    /// The inventory if it is an `ImmutableInstMap`, else null.
    const ImmutableInstMap* compactUnits_;
    UnrolledInducerTreePartition root_;
    Array<Node> partitions_;
};

}  // namespace QEL
