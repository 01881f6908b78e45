#pragma once

#include "inducer/ImmutableInstMap.h"
#include "inducer/InducerTree.h"

namespace QEL {

/// The first question of a flat tree. A place in the context has a code as in `FlatContext`.
struct UnrolledInducerTreePartition {
    bool operator==(const UnrolledInducerTreePartition&) const = default;

    unsigned char offset_ = 0;
    unsigned short attrib_ = 0;
    Array<unsigned short> children_;  ///< Slot 0 without a value, slot v + 1 for value v.
};

/// Each further question. Bit s of the mask chooses the child for slot s.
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
    static constexpr int kVersion = 4;

    /// A code with this bit is a model, any other a node.
    static constexpr unsigned short kModelBit = 0x8000;
    static constexpr int kMaxValueN = 62;

    using Node = UnrolledBinaryInducerTreePartition;

    class Flattening;

    ImmutableInducerTree(AbstractInstMap* instMap, Modeler* modeler, int left, int right);
    void check() const;
    /// slotOf(offset, attribute) tells which answer the context gives.
    template <class F>
    int walk(F slotOf) const;

    const ImmutableInstMap* compactUnits_;  ///< The inventory, when it is of this kind.
    UnrolledInducerTreePartition root_;
    Array<Node> partitions_;
};

}  // namespace QEL
