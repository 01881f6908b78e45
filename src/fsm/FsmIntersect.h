#pragma once

#include "base/IndexMap.h"
#include "fsm/Fsm.h"

namespace QEL {

struct FsmStateIndexPair {
    unsigned long long state1;
    unsigned long long state2;

    bool operator==(const FsmStateIndexPair&) const = default;
    std::uint32_t hashCode() const {
        return Type<unsigned long long>::hashCode(state1) * 0x9E3779B1u ^
               Type<unsigned long long>::hashCode(state2) * 0x85EBCA77u;
    }
};

/// Accepts what two machines both accept, without building that machine. A state is a pair of their
/// states, which gets its number when it is first met. Costs are added with the weights. Serves one
/// thread at a time.
class FsmIntersect : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmIntersect", Fsm)

public:
    using FillerWords = IndexMap<int, unsigned int, ModelScore>;

    FsmIntersect(Fsm* fsm1, Fsm* fsm2, ModelScore weight1, ModelScore weight2);
    /// Adds the words of the fillers to the input vocabulary.
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization();

    unsigned long long initial() const override { return 0; }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override;
    Ref<Vocab> getInputVocab() const override { return fsm1_->getInputVocab(); }
    Ref<Vocab> getOutputVocab() const override { return fsm1_->getOutputVocab(); }
    void write(ObjectOutputStream* out) const override;

    unsigned long long getStateInFsm1(unsigned long long state) const {
        return pairAt(state).state1;
    }
    unsigned long long getStateInFsm2(unsigned long long state) const {
        return pairAt(state).state2;
    }

    /// For each machine, words at which it stays in its state, at a cost, while the other one
    /// moves. They go before its own arcs.
    FillerWords fillers1, fillers2;

private:
    static constexpr int kVersion = 1;

    friend class FsmIntersectArcIterator;

    FsmStateIndexPair pairAt(unsigned long long state) const;

    Ref<Fsm> fsm1_, fsm2_;
    ModelScore weight1_, weight2_;
    mutable IndexSet<unsigned int, FsmStateIndexPair> pairs_{16};
};

/// Walks the arcs that two states have in common: all arcs of the first machine with a label that
/// the second one can read. Fillers of the first machine are only found by `seekLabel`.
class FsmIntersectArcIterator : public FsmArcIterator {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmIntersectArcIterator", FsmArcIterator)

public:
    FsmIntersectArcIterator(const FsmIntersect* owner, FsmStateIndexPair state,
                            const FsmArcIterator* arc1, const FsmArcIterator* arc2);

    Ref<FsmArcIterator> copy() const override { return new FsmIntersectArcIterator(*this); }
    int size() const override;
    void compile() override;
    bool begin() override;
    bool seekLabel(unsigned int label) override;
    bool nextArc(bool sameLabel) override;

private:
    FsmIntersectArcIterator(const FsmIntersectArcIterator& other);

    /// What an arc means for one of the machines.
    struct Side {
        unsigned long long next;
        ModelScore cost;
    };
    Side side1(unsigned int label) const;
    Side side2(unsigned int label) const;
    bool stays1(unsigned int label) const { return isSought_ && owner_->fillers1.contains(label); }
    bool stays2(unsigned int label) const { return owner_->fillers2.contains(label); }
    bool take(unsigned int label);
    bool takeNextLabel();
    bool leave();

    Ref<const FsmIntersect> owner_;
    FsmStateIndexPair state_;
    Ref<FsmArcIterator> arc1_, arc2_;
    bool isSought_ = false;  // Whether `seekLabel` has led to the present arc.
};

}  // namespace QEL
