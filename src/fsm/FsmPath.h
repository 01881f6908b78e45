#pragma once

#include "fsm/Fsm.h"

namespace QEL {

/// A way through a machine, a step for each label. All arrays have as many items as there are
/// steps.
class FsmPath : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmPath", RefObject)

public:
    enum Operation : unsigned char { NotSet, Match, Insertion, Deletion, Substitution };

    explicit FsmPath(Vocab* vocab) : vocab(vocab) {}

    /// Sets step i. Adds steps up to there when they are missing.
    void set(unsigned int i, ModelScore cost, unsigned long long state, unsigned int label,
             unsigned char operation);
    /// The word of a step, or "<NULL>".
    String getInputWord(unsigned int i) const;
    using Object::toString;
    String toString(bool withStates) const;

    Ref<Vocab> vocab;
    Array<unsigned int> labels;
    Array<unsigned long long> states;  ///< The state to which each step leads.
    Array<ModelScore> costs;
    Array<unsigned char> operations;
    unsigned long long startState = FSMSTATENULL;
    ModelScore finalCost = WORSTSCORE;

protected:
    /// Changes the number of steps. New ones have no values yet.
    void resize(int n);
};

/// A part of an input, aligned with a path through a machine. The labels are those of the input.
class FsmIslandPath : public FsmPath {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmIslandPath", FsmPath)

public:
    FsmIslandPath(Vocab* inputVocab, Vocab* machineVocab)
        : FsmPath(inputVocab), machineVocab(machineVocab) {}

    void set(unsigned int i, ModelScore cost, unsigned long long state, unsigned int inputLabel,
             unsigned int machineLabel);
    /// Takes over steps that were collected from the last to the first. No array may be shorter
    /// than that of the input labels.
    void setArraysReverse(const Array<ModelScore>& costs, const Array<unsigned long long>& states,
                          const Array<unsigned int>& inputLabels,
                          const Array<unsigned int>& machineLabels);
    using FsmPath::toString;
    String toString() const override;

    Ref<Vocab> machineVocab;
    Array<unsigned int> machineLabels;
    // Where the part begins and ends in the input.
    int start = 0;
    int end = 0;
    ModelScore totalCost{};

private:
    void setStep(int i, ModelScore cost, unsigned long long state, unsigned int inputLabel,
                 unsigned int machineLabel);
};

}  // namespace QEL
