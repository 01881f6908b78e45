#pragma once

#include <cstring>

#include "base/IndexSet.h"
#include "fsm/Fsm.h"

namespace QEL {

/// The head of a node, 16 bits: whether the state is final, how the targets of its arcs are stored,
/// and the number of arcs.
class ZeroCostNode {
public:
    enum NodeType {
        GeneralNode,              ///< Has a label and a target for each arc.
        AllArcsLeadIntoSameNode,  ///< Has a single target, then the labels. So has the next type.
        AllArcsLeadIntoConsecutiveNodes,
        AllArcsLeadIntoConsecutiveNodesAfterThisOne,  ///< Has only labels.
    };
    static constexpr int kMaxArcN = 8191;

    explicit ZeroCostNode(std::uint16_t bits) : bits_(bits) {}

    std::uint16_t bits() const { return bits_; }
    ModelScore exitCost() const { return bits_ & 0x8000 ? ModelScore{} : WORSTSCORE; }
    NodeType type() const { return static_cast<NodeType>(bits_ >> 13 & 3); }
    int arcN() const { return bits_ & kMaxArcN; }
    int targetN() const {
        if (type() == GeneralNode) return arcN();
        return type() == AllArcsLeadIntoConsecutiveNodesAfterThisOne ? 0 : 1;
    }
    unsigned int sizeInBytes() const {
        return 2 + 4 * static_cast<unsigned int>(arcN() + targetN());
    }
    // Offsets from the start of the node.
    static constexpr unsigned int kTarget = 2;  ///< The target, in types that have a single one.
    unsigned int labelAt(int arc) const {
        const auto k = static_cast<unsigned int>(arc);
        return type() == GeneralNode ? 2 + 8 * k
                                     : 2 + 4 * static_cast<unsigned int>(targetN()) + 4 * k;
    }

protected:
    /// Throws when a machine can't hold such a state. The error names `className`.
    ZeroCostNode(ModelScore exitCost, int arcN, NodeType type, const char* className);

private:
    std::uint16_t bits_;
};

// One class of nodes for each class of machines, so that errors name the right one.
class CompactFsmZeroCostsNode : public ZeroCostNode {
public:
    CompactFsmZeroCostsNode(ModelScore exitCost, int arcN, NodeType type)
        : ZeroCostNode(exitCost, arcN, type, "CompactFsmZeroCostsNode") {}
};

class FsmZeroCostsNode : public ZeroCostNode {
public:
    FsmZeroCostsNode(ModelScore exitCost, int arcN, NodeType type)
        : ZeroCostNode(exitCost, arcN, type, "FsmZeroCostsNode") {}
};

/// Counts what some nodes contain. Stored before them.
struct ZeroCostMemStats {
    void add(ZeroCostNode node) {
        ++nodeN;
        targetN += node.targetN();
        arcN += node.arcN();
    }
    long long getMemUsageInBytes() const { return 2 * (nodeN + 2 * (0LL + targetN + arcN)); }

    int nodeN = 0;
    int targetN = 0;  ///< The number of targets that are stored.
    int arcN = 0;
};

using CompactFsmZeroCostMemStats = ZeroCostMemStats;
using FsmZeroCostMemStats = ZeroCostMemStats;

void write(ObjectOutputStream* out, const ZeroCostMemStats& stats);
/// Reads the counts. Throws for negative numbers.
void read(ObjectInputStream* in, ZeroCostMemStats& stats);

/// The states of a machine without costs, packed one behind the other. Targets are the numbers of
/// nodes at first. After `turnTargetsIntoOffsets`, they are their offsets.
class ZeroCostNodes {
public:
    /// Adds a node behind the last one. Targets are numbers of nodes, which may be added later.
    template <class Node>
    void add(ModelScore exitCost, const ArrayRange<unsigned int>& labels,
             const ArrayRange<int>& targets) {
        add(Node(exitCost, labels.size(), typeFor(targets)), labels, targets);
    }
    /// Reads the nodes. Throws when a target lies outside of them.
    void read(ObjectInputStream* in);
    void write(ObjectOutputStream* out) const;
    void turnTargetsIntoOffsets();
    void minimizeCapacity() { bytes_.minimizeCapacity(); }
    /// Writes to the info log how many nodes and arcs there are of each type.
    void logTypes() const;

    const unsigned char* data() const { return bytes_.data(); }
    unsigned int size() const { return static_cast<unsigned int>(bytes_.size()); }
    int nodeN() const { return nodeN_; }
    /// The offset of each node.
    Array<unsigned int> offsets() const;

    ZeroCostNode nodeAt(unsigned int offset) const {
        std::uint16_t bits;
        std::memcpy(&bits, bytes_.data() + offset, sizeof bits);
        return ZeroCostNode(bits);
    }
    std::uint32_t wordAt(unsigned int offset) const {
        std::uint32_t word;
        std::memcpy(&word, bytes_.data() + offset, sizeof word);
        return word;
    }

private:
    /// The type of node that stores these targets in the least room.
    ZeroCostNode::NodeType typeFor(const ArrayRange<int>& targets) const;
    void add(ZeroCostNode node, const ArrayRange<unsigned int>& labels,
             const ArrayRange<int>& targets);
    ZeroCostMemStats collectMemStats() const;
    template <class F>
    void forEachNode(F f) const;
    template <class F>
    void forEachTarget(unsigned int offset, F f) const;
    unsigned int append(ZeroCostNode node);
    void setWord(unsigned int offset, std::uint32_t word) {
        std::memcpy(bytes_.data() + offset, &word, sizeof word);
    }

    Array<unsigned char> bytes_;
    int nodeN_ = 0;
    bool hasOffsets_ = false;
};

/// Walks the arcs of a node, which all cost 0. The nodes must live longer than the iterator. States
/// are numbers or offsets of nodes, whichever the targets are.
template <bool hasDenseStates>
class ZeroCostArcIterator : public FsmArcIterator {
public:
    ZeroCostArcIterator(const ZeroCostNodes* nodes, unsigned int offset, unsigned int state)
        : nodes_(nodes), offset_(offset), state_(state), node_(nodes->nodeAt(offset)) {
        cost = ModelScore{};
        begin();
    }

    Ref<FsmArcIterator> copy() const override { return new ZeroCostArcIterator(*this); }
    int size() const override;
    bool begin() override;
    bool seekLabel(unsigned int label) override;
    bool nextArc(bool sameLabel) override;
    void minCost(const ArrayRange<unsigned int>& labels, Array<ModelScore>& costs) override;

private:
    bool readArcData();
    unsigned int targetOfFirst() const;
    std::uint32_t labelAt(int arc) const { return nodes_->wordAt(offset_ + node_.labelAt(arc)); }
    int find(unsigned int label) const;
    unsigned int nodeAfter(unsigned int state) const {
        return state + (hasDenseStates ? 1 : nodes_->nodeAt(state).sizeInBytes());
    }

    const ZeroCostNodes* nodes_;
    unsigned int offset_;
    unsigned int state_;
    ZeroCostNode node_;
    int arcIndex_ = 0;
    unsigned int target_ = 0;
};

using CompactFsmZeroCostsArcIterator = ZeroCostArcIterator<false>;
using FsmZeroCostsArcIterator = ZeroCostArcIterator<true>;
extern template class ZeroCostArcIterator<false>;
extern template class ZeroCostArcIterator<true>;

/// All that can be reached in a machine, with states numbered in the order in which they were
/// found. Copied, since a lazy machine may not give the same twice.
class ZeroCostSource {
public:
    using NodeCheck = void (*)(ModelScore exitCost, int arcN);

    /// Throws when an arc has a cost. `check` is called for each state, and may throw for what a
    /// machine can't hold.
    explicit ZeroCostSource(const Fsm* fsm, NodeCheck check = nullptr);

    /// Throws when the labels of a state are not sorted.
    static void checkOrder(unsigned int before, unsigned int label);

    int size() const { return states.getSize(); }
    ArrayRange<unsigned int> labelsOf(int i) const {
        return {labels.begin() + ends[i], labels.begin() + ends[i + 1]};
    }
    ArrayRange<int> targetsOf(int i) const {
        return {targets.begin() + ends[i], targets.begin() + ends[i + 1]};
    }

    IndexSet<int, unsigned long long> states{16};
    Array<unsigned int> labels;
    Array<int> targets;
    Array<int> ends{0};
    Array<ModelScore> exitCosts;
};

}  // namespace QEL
