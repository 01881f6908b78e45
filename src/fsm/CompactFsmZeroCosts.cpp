/*
 * Packs a machine without costs into one run of nodes, in which the number of a state is the byte
 * offset of its node. Both constructors fill `nodes_` and then call `finishNodes`, which marks
 * where nodes begin. `arcs` and `cost` depend on these marks, since they pass the state through
 * `check` before they touch a node.
 */
#include "fsm/CompactFsmZeroCosts.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

CompactFsmZeroCosts::CompactFsmZeroCosts(const Fsm* fsm) : inputVocab_(fsm->getInputVocab()) {
    const ZeroCostSource source(fsm, [](ModelScore exitCost, int arcN) {
        CompactFsmZeroCostsNode(exitCost, arcN, ZeroCostNode::GeneralNode);
    });
    for (int i = 0; i < source.size(); ++i) {
        nodes_.add<CompactFsmZeroCostsNode>(source.exitCosts[i], source.labelsOf(i),
                                            source.targetsOf(i));
    }
    // Has to follow the last added node, because the marks are sized by the final number of bytes.
    finishNodes();
    *Log::getInfo() << "fsm " << nodes_.nodeN() << " nodes => " << String::valueOf(nodes_.size())
                    << " bytes\n";
    nodes_.logTypes();
}

CompactFsmZeroCosts::CompactFsmZeroCosts(ObjectInputStream* in, Vocab* input) : inputVocab_(input) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    nodes_.read(in);
    finishNodes();
}

Ref<Fsm> CompactFsmZeroCosts::readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab*) {
    return new CompactFsmZeroCosts(in, input);
}

void CompactFsmZeroCosts::finishNodes() {
    nodes_.turnTargetsIntoOffsets();
    // One bit serves two bytes, as nodes begin at even offsets: a node at offset 6 sets bit 3.
    beginsNode_.resize(static_cast<int>(nodes_.size() / 2));
    for (unsigned int offset : nodes_.offsets()) beginsNode_.set(static_cast<int>(offset / 2));
}

// version, nodes
void CompactFsmZeroCosts::write(ObjectOutputStream* out) const {
    // The vocabulary isn't stored, so whoever reads the machine must supply it.
    out->write(kVersion);
    nodes_.write(out);
}

unsigned int CompactFsmZeroCosts::check(unsigned long long state) const {
    // The range is tested first, which keeps the bit index within the set. Without the test for
    // odd numbers, 7 would be halved to 3 and pass for the node at 6.
    if (state >= nodes_.size() || state % 2 || !beginsNode_.test(static_cast<int>(state / 2))) {
        QEL_THROW(IllegalArgumentException, "Illegal/unknown state index");
    }
    return static_cast<unsigned int>(state);
}

Ref<FsmArcIterator> CompactFsmZeroCosts::arcs(unsigned long long state) const {
    const unsigned int offset = check(state);
    return new CompactFsmZeroCostsArcIterator(&nodes_, offset, offset);
}

ModelScore CompactFsmZeroCosts::cost(unsigned long long state) const {
    return nodes_.nodeAt(check(state)).exitCost();
}

}  // namespace QEL
