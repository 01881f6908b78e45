#pragma once

#include "base/IndexSet.h"
#include "fsm/Fsm.h"

namespace QEL {

/// A stored arc. Ordered by labels and target; the cost takes no part.
struct FsmGraphArc {
    unsigned int inpLabel;
    unsigned int outLabel;
    ModelScore cost;
    unsigned long long next;

    friend bool operator<(const FsmGraphArc& a, const FsmGraphArc& b) {
        if (a.inpLabel != b.inpLabel) return a.inpLabel < b.inpLabel;
        if (a.outLabel != b.outLabel) return a.outLabel < b.outLabel;
        return a.next < b.next;
    }
};

/// States with their exit costs and arcs. A state has an index, by which the arrays go, in the
/// order in which states were added. Targets of arcs need not be states.
template <class Arc>
class FsmGraphTemplate {
public:
    static constexpr unsigned int none = IndexSet<unsigned int, unsigned long long>::none;

    /// The state's index; adds the state when it is new. The first one becomes the initial state.
    unsigned int putState(unsigned long long state);
    unsigned int indexOf(unsigned long long state) const {
        // Most graphs are numbered as they grow.
        if (state < states.getHighWater() && states.keyAt(unsigned(state)) == state) {
            return static_cast<unsigned int>(state);
        }
        return states.getIndex(state);
    }
    unsigned int size() const { return states.getHighWater(); }
    /// An absent state stays absent when the cost is `WORSTSCORE`.
    void setCost(unsigned long long state, ModelScore cost);
    ModelScore getCost(unsigned long long state) const;
    /// Puts the arc in front of those that are equal to it.
    void putArc(unsigned long long from, const Arc& arc);
    /// Leaves the arc unsorted. When all are there, `sortArcs` gives the order of `putArc`.
    void putArc_(unsigned long long from, const Arc& arc) { arcs[putState(from)].pushBack(arc); }
    void sortArcs();
    Array<unsigned long long> finalStates() const;
    void removeAllElements();

    IndexSet<unsigned int, unsigned long long> states{16};
    Array<ModelScore> costs;
    Array<Array<Arc>> arcs;  ///< Sorted.
    unsigned long long initial = FSMSTATENULL;
};

extern template class FsmGraphTemplate<FsmGraphArc>;

/// Walks the arcs of a state where they lie in the graph, which must outlive it. Adding other
/// states meanwhile does no harm.
template <class Arc>
class FsmGraphArcIteratorTemplate : public FsmArcIterator {
public:
    FsmGraphArcIteratorTemplate(const FsmGraphTemplate<Arc>* graph, unsigned int state)
        : graph_(graph), state_(state) {
        begin();
    }

    Ref<FsmArcIterator> copy() const override;
    int size() const override { return list().size(); }
    bool begin() override;
    bool seekLabel(unsigned int label) override;
    bool nextArc(bool sameLabel) override;

private:
    ArrayRange<Arc> list() const {
        if (state_ >= static_cast<unsigned int>(graph_->arcs.size())) return {};
        return graph_->arcs[state_];
    }
    void readArc(const Arc& arc);

    const FsmGraphTemplate<Arc>* graph_;
    unsigned int state_;  // The index.
    int position_ = -1;
};

extern template class FsmGraphArcIteratorTemplate<FsmGraphArc>;

struct FsmArcInfo {
    unsigned long long source;
    unsigned int inpLabel;
    unsigned int outLabel;
    ModelScore cost;
    unsigned long long next;
};

/// The editable machine. States have any numbers that the user likes. One thread may change it
/// while no other reads it.
class FsmGraph : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmGraph", Fsm)

public:
    /// Either vocabulary may be null.
    FsmGraph(Vocab* input, Vocab* output) : inputVocab_(input), outputVocab_(output) {}
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization();
    /// What can be reached in a machine, under the same state numbers.
    static Ref<FsmGraph> copy(const Fsm* fsm);

    unsigned long long initial() const override { return graph.initial; }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override { return graph.getCost(state); }
    Ref<Vocab> getInputVocab() const override { return inputVocab_; }
    Ref<Vocab> getOutputVocab() const override { return outputVocab_; }
    using Fsm::toString;
    String toString() const override;
    /// Refuses arcs that lack a word before it writes anything.
    void write(ObjectOutputStream* out) const override;
    /// Adds a stored graph. Words that the vocabularies lack are added to them.
    void read(ObjectInputStream* in, Vocab* input, Vocab* output);

    virtual void put(unsigned long long from, unsigned int inLabel, unsigned int outLabel,
                     ModelScore cost, unsigned long long to);
    /// An arc without output.
    void put(unsigned long long from, const String& word, ModelScore cost, unsigned long long to);
    void put(unsigned long long from, const String& inWord, const String& outWord, ModelScore cost,
             unsigned long long to);
    /// An arc that consumes nothing.
    void putOutput(unsigned long long from, const String& word, ModelScore cost,
                   unsigned long long to);
    /// False when no arc between the states has the input label.
    bool removeArcs(unsigned long long from, unsigned long long to, unsigned int inLabel);

    unsigned int putState(unsigned long long state) { return graph.putState(state); }
    void setCost(unsigned long long state, ModelScore cost) { graph.setCost(state, cost); }
    void setInitial(unsigned long long state);
    unsigned int getStateN() const { return graph.size(); }
    Array<unsigned long long> finalStates() const { return graph.finalStates(); }
    /// Sets the entry of each input word that labels an arc, and clears all others.
    void getUsedWords(Array<bool>& used) const;
    void removeAllElements() { graph.removeAllElements(); }
    /// One more than the highest number of a state or of an arc's target: from here on numbers are
    /// free.
    unsigned long long getStateBound() const;

    /// Adds the other graph's arcs and final states, their numbers raised by the offset. The
    /// initial state stays.
    void copy(const FsmGraph* other, unsigned long long offset);
    /// Accepts then what either of the graphs accepts.
    void join(const FsmGraph* other);
    /// Accepts then what this graph accepts followed by what the other accepts.
    void append(const FsmGraph* other);
    /// Accepts then one or more repetitions.
    void kleene();

    /// Adds what can be reached in a machine without cycles, numbered so that every arc leads to a
    /// higher number, from 0 on. Nothing changes when there is a cycle.
    void topologicSort(const Fsm* fsm);
    /// Walks a machine depth first from a state on. Adds the states in the order in which they are
    /// finished and the arcs as they are met. Throws when there is a cycle.
    static void dfsRec(const Fsm* fsm, unsigned long long state, Array<unsigned long long>& order,
                       Array<FsmArcInfo>& arcs,
                       IndexSet<unsigned long long, unsigned long long>& finished,
                       IndexSet<unsigned long long, unsigned long long>& visiting);

    FsmGraphTemplate<FsmGraphArc> graph;

private:
    void checkVocabs(const char* operation, const FsmGraph* other) const;

    Ref<Vocab> inputVocab_;
    Ref<Vocab> outputVocab_;
};

}  // namespace QEL
