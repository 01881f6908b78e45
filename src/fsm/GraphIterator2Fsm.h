#pragma once

#include "base/IndexMap.h"
#include "fsm/Fsm.h"
#include "fsm/IGraphIterator.h"

namespace QEL {

/// The arcs of a graph's state, and of all states to which empty arcs lead from it. In the order of
/// the graph, so not sorted: `nextArc(true)` only finds arcs that stand side by side.
class GraphFsmArcIterator : public FsmArcIterator {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/GraphFsmArcIterator", FsmArcIterator)

public:
    GraphFsmArcIterator() = default;
    /// With `keepEmptyArcs`, empty arcs are shown like all others.
    GraphFsmArcIterator(const IGraphIterator* graph, unsigned long long state,
                        bool keepEmptyArcs = false) {
        Init(graph, state, keepEmptyArcs);
    }

    /// Begins anew with another state.
    void Init(const IGraphIterator* graph, unsigned long long state, bool keepEmptyArcs);

    Ref<FsmArcIterator> copy() const override { return new GraphFsmArcIterator(*this); }
    int size() const override { return targets_.size(); }
    bool begin() override { return moveTo(0); }
    bool seekLabel(unsigned int label) override;
    bool nextArc(bool sameLabel) override;

    /// The lowest cost of ending in this state, or in one to which empty arcs lead.
    ModelScore getExitCost() const { return exitCost_; }

private:
    bool moveTo(int position);

    int position_ = -1;
    Array<unsigned long long> targets_;
    Array<unsigned int> labels_;
    Array<ModelScore> costs_;
    ModelScore exitCost_ = WORSTSCORE;
};

/// Shows a graph of words as a machine. Serves one thread at a time.
class GraphIterator2Fsm : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/GraphIterator2Fsm", Fsm)

public:
    explicit GraphIterator2Fsm(const IGraphIterator* graph, bool keepEmptyArcs = false)
        : graph_(graph->copy()), keepEmptyArcs_(keepEmptyArcs) {}
    static Ref<GraphIterator2Fsm> construct(const IGraphIterator* graph,
                                            bool keepEmptyArcs = false) {
        return new GraphIterator2Fsm(graph, keepEmptyArcs);
    }

    unsigned long long initial() const override;
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override;
    Ref<Vocab> getInputVocab() const override { return graph_->getVocab(); }
    void write(ObjectOutputStream* out) const override;

private:
    Ref<IGraphIterator> graph_;
    mutable IndexMap<unsigned int, unsigned long long, ModelScore> exitCosts_;
    bool keepEmptyArcs_;
};

}  // namespace QEL
