/*
 * Tests single arcs by their input label, or lets all of them pass. The label tests read the
 * iterator's present fields, so it must stand on an arc when they are called.
 */
#pragma once

#include "base/IndexSet.h"
#include "fsm/Fsm.h"

namespace QEL {

/// Chooses the arcs that a search may take.
class FsmArcPredicate {
public:
    virtual bool operator()(const FsmArcIterator* arc) const = 0;
    // Lets a predicate be deleted through a pointer to this base.
    virtual ~FsmArcPredicate() = default;
};

class AllArcPredicate : public FsmArcPredicate {
public:
    bool operator()(const FsmArcIterator*) const override { return true; }
};

class CompareInpLabelArcPredicate : public FsmArcPredicate {
public:
    explicit CompareInpLabelArcPredicate(unsigned int label) : label_(label) {}
    bool operator()(const FsmArcIterator* arc) const override { return arc->inpLabel == label_; }

private:
    unsigned int label_;
};

class CompareInpLabelsArcPredicate : public FsmArcPredicate {
public:
    // Keeps the labels in a set of its own; from an empty array comes a predicate that accepts no
    // arc.
    explicit CompareInpLabelsArcPredicate(const Array<unsigned int>& labels) {
        for (unsigned int label : labels) labels_.put(label);
    }
    bool operator()(const FsmArcIterator* arc) const override {
        return labels_.contains(arc->inpLabel);
    }

private:
    IndexSet<int, unsigned int> labels_;
};

}  // namespace QEL
