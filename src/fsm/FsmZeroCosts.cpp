#include "fsm/FsmZeroCosts.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

FsmZeroCosts::FsmZeroCosts(const Fsm* fsm) : inputVocab_(fsm->getInputVocab()) {
    const ZeroCostSource source(fsm);
    const int n = source.size();
    const Array<unsigned long long> ids = source.states.getKeys();
    const bool keepsIds =
        *std::max_element(ids.begin(), ids.end()) == static_cast<unsigned long long>(n) - 1;
    if (keepsIds) *Log::getInfo() << "keeping original state indexes\n";
    // These turn places in the order of discovery into the state numbers here, and back.
    const auto numberOf = [&](int i) { return keepsIds ? static_cast<int>(ids[i]) : i; };
    const auto sourceOf = [&](int number) {
        return keepsIds ? source.states.getIndex(static_cast<unsigned>(number)) : number;
    };

    Array<int> targets;
    for (int number = 0; number < n; ++number) {
        const int i = sourceOf(number);
        const ArrayRange<unsigned int> labels = source.labelsOf(i);
        for (int k = 1; k < labels.size(); ++k) source.checkOrder(labels[k - 1], labels[k]);
        targets.resize(0);
        for (int target : source.targetsOf(i)) targets.pushBack(numberOf(target));
        nodes_.add<FsmZeroCostsNode>(source.exitCosts[i], labels, targets);
    }
    nodes_.minimizeCapacity();
    nodeOfState_ = nodes_.offsets();
    if (!keepsIds) sourceStates_ = ids;
    initialState_ = static_cast<unsigned>(numberOf(0));
    const auto bytes = nodes_.size() + 4 * static_cast<unsigned int>(n) +
                       8 * static_cast<unsigned int>(sourceStates_.size());
    *Log::getInfo() << "FsmZeroCosts " << n << " nodes => " << String::valueOf(bytes) << " bytes\n";
    nodes_.logTypes();
}

FsmZeroCosts::FsmZeroCosts(ObjectInputStream* in, Vocab* input) : inputVocab_(input) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    nodes_.read(in);
    nodeOfState_ = nodes_.offsets();
    const int initialState = in->readInt();
    if (initialState < 0 || initialState >= nodes_.nodeN()) {
        QEL_THROW(IOException, "FsmZeroCosts: the initial state is none of its states");
    }
    initialState_ = static_cast<unsigned int>(initialState);
    if (in->readBoolean()) readElements(in, sourceStates_, nodes_.nodeN());
}

Ref<Fsm> FsmZeroCosts::readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab*) {
    return new FsmZeroCosts(in, input);
}

// version, nodes, initial state, whether the states had other numbers, and those
void FsmZeroCosts::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    nodes_.write(out);
    out->write(static_cast<int>(initialState_));
    out->write(!sourceStates_.empty());
    for (unsigned long long state : sourceStates_) out->write(state);
}

unsigned int FsmZeroCosts::offsetOf(unsigned long long state) const {
    if (state >= static_cast<unsigned long long>(nodeOfState_.size())) {
        QEL_THROW(IllegalArgumentException, "Illegal/unknown state index");
    }
    return nodeOfState_[static_cast<std::ptrdiff_t>(state)];
}

Ref<FsmArcIterator> FsmZeroCosts::arcs(unsigned long long state) const {
    return new FsmZeroCostsArcIterator(&nodes_, offsetOf(state), static_cast<unsigned int>(state));
}

ModelScore FsmZeroCosts::cost(unsigned long long state) const {
    return nodes_.nodeAt(offsetOf(state)).exitCost();
}

}  // namespace QEL
