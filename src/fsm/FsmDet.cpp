#include "fsm/FsmDet.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/ObjectInputStream.h"
#include "base/Stack.h"
#include "base/StringBuffer.h"
#include "fsm/FsmText.h"
#include "fsm/FsmWalk.h"

namespace QEL {

std::uint32_t FsmStateIndexArray::hashCode() const {
    std::uint32_t hash = 0;
    for (unsigned long long state : states) hash = hash * 33 + static_cast<std::uint32_t>(state);
    return hash;
}

FsmDet::FsmDet(Fsm* fsm)
    : fsm_(fsm), graph_(new FsmGraph(fsm->getInputVocab().get(), fsm->getOutputVocab().get())) {
    subsets_.put({{fsm->initial()}});
    graph_->setInitial(0);
    graph_->setCost(0, fsm->cost(fsm->initial()));
}

Ref<RefObject> FsmDet::readAndConstruct(ObjectInputStream*, Vocab*, Vocab*) {
    throwException(NotImplementedException(nullptr));
}

void FsmDet::registerClassForDeserialization() { registerReader<FsmDet>(); }

void FsmDet::write(ObjectOutputStream*) const { throwException(NotImplementedException(nullptr)); }

Ref<FsmArcIterator> FsmDet::arcs(unsigned long long state) const {
    const Ref<FsmArcIterator> known = graph_->arcs(state);
    if (known->valid) return known;
    if (state >= static_cast<unsigned long long>(subsets_.getSize())) {
        QEL_THROW(IllegalArgumentException, "Illegal/unknown state index");
    }
    expand(state);
    return graph_->arcs(state);
}

void FsmDet::expand(unsigned long long state) const {
    Array<FsmGraphArc> arcs;
    const FsmStateIndexArray members = subsets_.keyAt(static_cast<int>(state));
    for (unsigned long long member : members.states) {
        forEachArc(fsm_.get(), member, [&](const FsmArcIterator& arc) {
            arcs.pushBack({arc.inpLabel, arc.outLabel, arc.cost, arc.next});
        });
    }
    std::sort(arcs.begin(), arcs.end());
    // Computed before anything is added, since it may throw: a state with only some of its arcs
    // would pass for a complete one.
    Array<float> exitCosts;
    for (const FsmGraphArc& arc : arcs) exitCosts.pushBack(fsm_->cost(arc.next).toFloat());
    for (int i = 0; i < arcs.size();) {
        const FsmGraphArc first = arcs[i];
        FsmStateIndexArray targets;
        // Uses floats, which drop the low bits of large costs.
        float cost = WORSTSCORE.toFloat();
        float exitCost = cost;
        for (; i < arcs.size() && arcs[i].inpLabel == first.inpLabel &&
               arcs[i].outLabel == first.outLabel;
             ++i) {
            const unsigned long long target = arcs[i].next;
            if (targets.states.empty() || targets.states.back() != target) {
                targets.states.pushBack(target);
            }
            cost = std::min(cost, arcs[i].cost.toFloat());
            exitCost = std::min(exitCost, exitCosts[i]);
        }
        const auto target = static_cast<unsigned int>(subsets_.put(targets));
        graph_->put(state, first.inpLabel, first.outLabel, ModelScore(cost), target);
        graph_->setCost(target, ModelScore(exitCost));
    }
}

void FsmDet::createRec(unsigned long long state) const {
    IndexSet<int, unsigned long long> visited(16);
    Stack<unsigned long long> waiting;
    waiting.push(state);
    while (!waiting.empty()) {
        const unsigned long long next = waiting.pop();
        if (visited.contains(next)) continue;
        visited.put(next);
        // The first target is to come next, so it must lie on top.
        const int first = waiting.size();
        forEachArc(this, next, [&](const FsmArcIterator& arc) { waiting.push(arc.next); });
        std::reverse(waiting.begin() + first, waiting.end());
    }
}

String FsmDet::toString() const {
    createRec(initial());
    const Ref<Vocab> input = getInputVocab(), output = getOutputVocab();
    StringBuffer text("<FsmDet>\n");
    for (int state = 0; state < subsets_.getSize(); ++state) {
        const auto id = static_cast<unsigned int>(state);
        text->append_("  <FsmDetNode state=\"%d\"", state);
        if (cost(id) < WORSTSCORE) {
            text->append(" cost=\"");
            text->append(cost(id));
            text->append("\"");
        }
        text->append(">\n");
        forEachArc(this, id, [&](const FsmArcIterator& arc) {
            text->append("    <FsmDetArc inpLabel=\"");
            text->append(labelText(input.get(), arc.inpLabel, "-"));
            text->append("\" outLabel=\"");
            text->append(labelText(output.get(), arc.outLabel, "-"));
            text->append("\" cost=\"");
            text->append(arc.cost);
            text->append_("\" next=\"%d\"/>\n", static_cast<int>(arc.next));
        });
        text->append("  </FsmDetNode>\n");
    }
    text->append("</FsmDet>\n");
    return text;
}

}  // namespace QEL
