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

    /// Makes the step i and all before it when they are absent.
    void set(unsigned int i, ModelScore cost, unsigned long long state, unsigned int label,
             unsigned char operation);
    /// The word of a step, or "<NULL>".
    String getInputWord(unsigned int i) const;
    using Object::toString;
    String toString(bool withStates) const;

    Ref<Vocab> vocab;
    Array<unsigned int> labels;
    Array<unsigned long long> states;  ///< Where the steps lead.
    Array<ModelScore> costs;
    Array<unsigned char> operations;
    unsigned long long startState = FSMSTATENULL;
    ModelScore finalCost = WORSTSCORE;

protected:
    /// New steps are not set.
    void resize(int n);
};

/// Aligns a part of an input with a way through a machine. The labels are those of the input.
class FsmIslandPath : public FsmPath {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmIslandPath", FsmPath)

public:
    FsmIslandPath(Vocab* inputVocab, Vocab* machineVocab)
        : FsmPath(inputVocab), machineVocab(machineVocab) {}

    void set(unsigned int i, ModelScore cost, unsigned long long state, unsigned int inputLabel,
             unsigned int machineLabel);
    /// Takes over steps that were collected from the end. Other arrays may not be shorter than
    /// the input labels.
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
