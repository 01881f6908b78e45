#include "fsm/ZeroCostNodes.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "fsm/FsmWalk.h"

namespace QEL {

namespace {

[[noreturn]] void throwMalformed(const char* what) {
    QEL_THROW(IOException, String("malformed fsm without costs: ") + what);
}

}  // namespace

ZeroCostNode::ZeroCostNode(ModelScore exitCost, int arcN, NodeType type, const char* className) {
    if (exitCost != ModelScore{} && exitCost != WORSTSCORE) {
        throwException(String(className) + " can only handle exit costs 0 & WORSTSCORE");
    }
    if (arcN > kMaxArcN) {
        throwException(String(className) + " can only handle 8191 arcs, not " +
                       String::valueOf(arcN));
    }
    bits_ = static_cast<std::uint16_t>(arcN | type << 13 | (exitCost == WORSTSCORE ? 0 : 0x8000));
}

void write(ObjectOutputStream* out, const ZeroCostMemStats& stats) {
    out->write(stats.nodeN);
    out->write(stats.targetN);
    out->write(stats.arcN);
}

void read(ObjectInputStream* in, ZeroCostMemStats& stats) {
    stats.nodeN = in->readCount();
    stats.targetN = in->readCount();
    stats.arcN = in->readCount();
}

template <class F>
void ZeroCostNodes::forEachNode(F f) const {
    for (unsigned int offset = 0; offset < size();) {
        const ZeroCostNode node = nodeAt(offset);
        f(offset, node);
        offset += node.sizeInBytes();
    }
}

/// Calls f(offset) for each target that a node stores.
template <class F>
void ZeroCostNodes::forEachTarget(unsigned int offset, F f) const {
    const ZeroCostNode node = nodeAt(offset);
    for (int i = 0; i < node.targetN(); ++i) {
        f(offset + (node.type() == ZeroCostNode::GeneralNode ? node.labelAt(i) + 4 : node.kTarget));
    }
}

Array<unsigned int> ZeroCostNodes::offsets() const {
    Array<unsigned int> offsets;
    offsets.ensureCapacity(static_cast<std::size_t>(nodeN_));
    forEachNode([&](unsigned int offset, ZeroCostNode) { offsets.pushBack(offset); });
    return offsets;
}

ZeroCostMemStats ZeroCostNodes::collectMemStats() const {
    ZeroCostMemStats stats;
    forEachNode([&](unsigned int, ZeroCostNode node) { stats.add(node); });
    return stats;
}

unsigned int ZeroCostNodes::append(ZeroCostNode node) {
    const unsigned int offset = size();
    const std::uint16_t bits = node.bits();
    bytes_.resize(static_cast<int>(offset + node.sizeInBytes()));
    std::memcpy(bytes_.data() + offset, &bits, sizeof bits);
    ++nodeN_;
    return offset;
}

ZeroCostNode::NodeType ZeroCostNodes::typeFor(const ArrayRange<int>& targets) const {
    const auto follow = [&](int step) {
        return std::adjacent_find(targets.begin(), targets.end(),
                                  [&](int a, int b) { return b != a + step; }) == targets.end();
    };
    if (targets.size() == 0) return ZeroCostNode::AllArcsLeadIntoConsecutiveNodesAfterThisOne;
    if (follow(1)) {
        return targets[0] == nodeN_ + 1 ? ZeroCostNode::AllArcsLeadIntoConsecutiveNodesAfterThisOne
                                        : ZeroCostNode::AllArcsLeadIntoConsecutiveNodes;
    }
    return follow(0) ? ZeroCostNode::AllArcsLeadIntoSameNode : ZeroCostNode::GeneralNode;
}

void ZeroCostNodes::add(ZeroCostNode node, const ArrayRange<unsigned int>& labels,
                        const ArrayRange<int>& targets) {
    const unsigned int offset = append(node);
    for (int i = 0; i < labels.size(); ++i) setWord(offset + node.labelAt(i), labels[i]);
    int next = 0;
    forEachTarget(offset, [&](unsigned int place) {
        setWord(place, static_cast<std::uint32_t>(targets[next++]));
    });
}

void ZeroCostNodes::turnTargetsIntoOffsets() {
    const Array<unsigned int> offsets = this->offsets();
    for (unsigned int offset : offsets) {
        forEachTarget(offset, [&](unsigned int place) { setWord(place, offsets[wordAt(place)]); });
    }
    hasOffsets_ = true;
    minimizeCapacity();
}

void ZeroCostNodes::logTypes() const {
    int nodeN[4] = {};
    int arcN[4] = {};
    forEachNode([&](unsigned int, ZeroCostNode node) {
        ++nodeN[node.type()];
        arcN[node.type()] += node.arcN();
    });
    const char* names[] = {"GeneralNode", "AllArcsLeadIntoSameNode nodes",
                           "AllArcsLeadIntoConsecutiveNodes nodes",
                           "AllArcsLeadIntoConsecutiveNodesAfterThisOne nodes"};
    for (int type = 0; type < 4; ++type) {
        *Log::getInfo() << nodeN[type] << " " << names[type] << " with " << arcN[type] << " arcs\n";
    }
}

// statistics; nodes: header, arcs: label, and the number of the target where the
// type stores one, which the types with a single target do behind the first label
void ZeroCostNodes::write(ObjectOutputStream* out) const {
    QEL::write(out, collectMemStats());
    const Array<unsigned int> offsets = hasOffsets_ ? this->offsets() : Array<unsigned int>();
    forEachNode([&](unsigned int offset, ZeroCostNode node) {
        out->write(node.bits());
        const bool isGeneral = node.type() == ZeroCostNode::GeneralNode;
        for (int i = 0; i < node.arcN(); ++i) {
            const unsigned int place = offset + node.labelAt(i);
            out->write(wordAt(place));
            if (i >= node.targetN()) continue;
            const unsigned int target = wordAt(isGeneral ? place + 4 : offset + node.kTarget);
            const unsigned int* at = std::lower_bound(offsets.begin(), offsets.end(), target);
            out->write(hasOffsets_ ? static_cast<unsigned int>(at - offsets.begin()) : target);
        }
    });
}

void ZeroCostNodes::read(ObjectInputStream* in) {
    ZeroCostMemStats claimed;
    QEL::read(in, claimed);
    if (claimed.nodeN == 0) throwMalformed("no node");
    if (claimed.getMemUsageInBytes() > 0x7FFFFFFF) throwMalformed("too large");

    ZeroCostMemStats found;
    for (int i = 0; i < claimed.nodeN; ++i) {
        const ZeroCostNode node(static_cast<std::uint16_t>(in->readShort()));
        found.add(node);
        if (found.targetN > claimed.targetN || found.arcN > claimed.arcN) break;
        const bool isGeneral = node.type() == ZeroCostNode::GeneralNode;
        // How many consecutive nodes the arcs lead to, from the first target on.
        const int span =
            node.type() == ZeroCostNode::AllArcsLeadIntoConsecutiveNodes ? node.arcN() : 1;
        if (node.type() == ZeroCostNode::AllArcsLeadIntoConsecutiveNodesAfterThisOne &&
            i + 1 + node.arcN() > claimed.nodeN) {
            throwMalformed("target outside");
        }
        const unsigned int offset = append(node);
        for (int k = 0; k < node.arcN(); ++k) {
            const unsigned int place = offset + node.labelAt(k);
            setWord(place, static_cast<std::uint32_t>(in->readInt()));
            if (k >= node.targetN()) continue;
            const int target = in->readInt();
            if (target < 0 || target > claimed.nodeN - span) throwMalformed("target outside");
            setWord(isGeneral ? place + 4 : offset + node.kTarget,
                    static_cast<std::uint32_t>(target));
        }
    }
    if (found.targetN != claimed.targetN || found.arcN != claimed.arcN) {
        throwMalformed("nodes and counts differ");
    }
    minimizeCapacity();
}

template <bool hasDenseStates>
int ZeroCostArcIterator<hasDenseStates>::size() const {
    throwException(hasDenseStates ? "not implemented: FsmZeroCostsArcIterator::size"
                                  : "not implemented: CompactFsmZeroCostsArcIterator::size");
}

template <bool hasDenseStates>
bool ZeroCostArcIterator<hasDenseStates>::readArcData() {
    valid = arcIndex_ < node_.arcN();
    if (!valid) return false;
    const unsigned int place = offset_ + node_.labelAt(arcIndex_);
    inpLabel = nodes_->wordAt(place);
    next = node_.type() == ZeroCostNode::GeneralNode ? nodes_->wordAt(place + 4) : target_;
    return true;
}

template <bool hasDenseStates>
unsigned int ZeroCostArcIterator<hasDenseStates>::targetOfFirst() const {
    switch (node_.type()) {
        case ZeroCostNode::GeneralNode:
            return 0;
        case ZeroCostNode::AllArcsLeadIntoConsecutiveNodesAfterThisOne:
            return nodeAfter(state_);
        default:
            return nodes_->wordAt(offset_ + node_.kTarget);
    }
}

template <bool hasDenseStates>
bool ZeroCostArcIterator<hasDenseStates>::begin() {
    arcIndex_ = 0;
    target_ = targetOfFirst();
    return readArcData();
}

template <bool hasDenseStates>
bool ZeroCostArcIterator<hasDenseStates>::nextArc(bool sameLabel) {
    if (!valid) return false;
    const unsigned int label = inpLabel;
    if (++arcIndex_ < node_.arcN() && node_.type() >= node_.AllArcsLeadIntoConsecutiveNodes) {
        target_ = nodeAfter(target_);
    }
    if (readArcData() && sameLabel && inpLabel != label) valid = false;
    return valid;
}

/// The index of the first arc with this label, or -1.
template <bool hasDenseStates>
int ZeroCostArcIterator<hasDenseStates>::find(unsigned int label) const {
    const int n = node_.arcN();
    const int shift = node_.type() == ZeroCostNode::GeneralNode ? 3 : 2;
    const unsigned char* labels = nodes_->data() + offset_ + node_.labelAt(0);
    const auto found =
        static_cast<int>((detail::findLabel(labels, n, 1 << shift, label) - labels) >> shift);
    return found < n && labelAt(found) == label ? found : -1;
}

template <bool hasDenseStates>
bool ZeroCostArcIterator<hasDenseStates>::seekLabel(unsigned int label) {
    const int found = find(label);
    valid = found >= 0;
    if (!valid) return false;
    arcIndex_ = found;
    target_ = targetOfFirst();
    if (node_.type() >= node_.AllArcsLeadIntoConsecutiveNodes) {
        for (int i = 0; i < found; ++i) target_ = nodeAfter(target_);
    }
    return readArcData();
}

template <bool hasDenseStates>
void ZeroCostArcIterator<hasDenseStates>::minCost(const ArrayRange<unsigned int>& labels,
                                                  Array<ModelScore>& costs) {
    if (costs.size() < labels.size()) costs.resize(labels.size());
    for (int i = 0; i < labels.size(); ++i) {
        costs[i] = find(labels[i]) >= 0 ? ModelScore{} : WORSTSCORE;
    }
}

template class ZeroCostArcIterator<false>;
template class ZeroCostArcIterator<true>;

ZeroCostSource::ZeroCostSource(const Fsm* fsm, NodeCheck check) {
    states.put(fsm->initial());
    for (int i = 0; i < states.getSize(); ++i) {
        unsigned int last = 0;
        forEachArc(fsm, states.keyAt(i), [&](const FsmArcIterator& arc) {
            if (arc.cost != ModelScore{}) throwException("can only handle arcs with cost 0\n");
            if (check) checkOrder(last, arc.inpLabel);
            last = arc.inpLabel;
            labels.pushBack(arc.inpLabel);
            targets.pushBack(states.put(arc.next));
        });
        ends.pushBack(labels.size());
        exitCosts.pushBack(fsm->cost(states.keyAt(i)));
        if (check) check(exitCosts.back(), labelsOf(i).size());
    }
}

void ZeroCostSource::checkOrder(unsigned int before, unsigned int label) {
    if (before > label) {
        throwException("can only handle input fsms with arcs sorted by VocabIndex");
    }
}

}  // namespace QEL
