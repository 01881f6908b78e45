#pragma once

#include "base/IndexSet.h"
#include "fsm/Fsm.h"

namespace QEL {

/// An arc of a graph. Ordered by its labels and its target, but not by its cost.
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

/// States with their exit costs and arcs. Each state has an index in the arrays, in the order in
/// which states were added. The target of an arc needn't be a state of the graph.
template <class Arc>
class FsmGraphTemplate {
public:
    static constexpr unsigned int none = IndexSet<unsigned int, unsigned long long>::none;

    /// The index of a state, which is added when it is new. The first state becomes the initial
    /// one.
    unsigned int putState(unsigned long long state);
    unsigned int indexOf(unsigned long long state) const {
        // A guess first: in most graphs, the number of a state is its index.
        if (state < states.getHighWater() && states.keyAt(unsigned(state)) == state) {
            return static_cast<unsigned int>(state);
        }
        return states.getIndex(state);
    }
    unsigned int size() const { return states.getHighWater(); }
    /// Sets the exit cost of a state. Adds the state when it is new, but not for `WORSTSCORE`.
    void setCost(unsigned long long state, ModelScore cost);
    ModelScore getCost(unsigned long long state) const;
    /// Adds an arc, before all that are equal to it.
    void putArc(unsigned long long from, const Arc& arc);
    /// Adds an arc without sorting. When all are added, call `sortArcs`: that gives the same order
    /// as `putArc`.
    void putArc_(unsigned long long from, const Arc& arc) { arcs[putState(from)].pushBack(arc); }
    void sortArcs();
    Array<unsigned long long> finalStates() const;
    void removeAllElements();

    IndexSet<unsigned int, unsigned long long> states{16};
    Array<ModelScore> costs;
    Array<Array<Arc>> arcs;  ///< The arcs of each state, sorted.
    unsigned long long initial = FSMSTATENULL;
};

extern template class FsmGraphTemplate<FsmGraphArc>;

/// Walks the arcs of a state right in the graph, which must live longer than the iterator. Other
/// states may be added meanwhile.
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
    unsigned int state_;  // The index of the state.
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

/// A machine that can be edited. States may have any numbers. While a thread changes it, no other
/// may read it.
class FsmGraph : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmGraph", Fsm)

public:
    /// Either vocabulary may be null.
    FsmGraph(Vocab* input, Vocab* output) : inputVocab_(input), outputVocab_(output) {}
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization();
    /// Copies all that can be reached in a machine. States keep their numbers.
    static Ref<FsmGraph> copy(const Fsm* fsm);

    unsigned long long initial() const override { return graph.initial; }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override { return graph.getCost(state); }
    Ref<Vocab> getInputVocab() const override { return inputVocab_; }
    Ref<Vocab> getOutputVocab() const override { return outputVocab_; }
    using Fsm::toString;
    String toString() const override;
    /// When arcs lack a word, throws before it has written anything.
    void write(ObjectOutputStream* out) const override;
    /// Adds a stored graph to this one. Words that the vocabularies lack are added to them.
    void read(ObjectInputStream* in, Vocab* input, Vocab* output);

    virtual void put(unsigned long long from, unsigned int inLabel, unsigned int outLabel,
                     ModelScore cost, unsigned long long to);
    /// Adds an arc without output.
    void put(unsigned long long from, const String& word, ModelScore cost, unsigned long long to);
    void put(unsigned long long from, const String& inWord, const String& outWord, ModelScore cost,
             unsigned long long to);
    /// Adds an arc that reads no word.
    void putOutput(unsigned long long from, const String& word, ModelScore cost,
                   unsigned long long to);
    /// Removes all arcs between two states with this input label. False when there are none.
    bool removeArcs(unsigned long long from, unsigned long long to, unsigned int inLabel);

    unsigned int putState(unsigned long long state) { return graph.putState(state); }
    void setCost(unsigned long long state, ModelScore cost) { graph.setCost(state, cost); }
    void setInitial(unsigned long long state);
    unsigned int getStateN() const { return graph.size(); }
    Array<unsigned long long> finalStates() const { return graph.finalStates(); }
    /// Marks all input words that an arc has, and clears the other marks.
    void getUsedWords(Array<bool>& used) const;
    void removeAllElements() { graph.removeAllElements(); }
    /// The lowest number that is higher than those of all states and all targets of arcs.
    unsigned long long getStateBound() const;

    /// Adds the arcs and final states of another graph, with `offset` added to their numbers. The
    /// initial state stays the same.
    void copy(const FsmGraph* other, unsigned long long offset);
    /// Makes the graph accept all that either of both graphs accepts.
    void join(const FsmGraph* other);
    /// Makes the graph accept whatever it accepts now, followed by whatever the other graph
    /// accepts.
    void append(const FsmGraph* other);
    /// Makes the graph accept what it accepts now, once or several times in a row.
    void kleene();

    /// Adds all that can be reached in a machine. States get numbers from 0 on, so that every arc
    /// leads to a higher one. When the machine has a cycle, throws and changes nothing.
    void topologicSort(const Fsm* fsm);
    /// Walks a machine depth first. Adds states in the order in which they are done, and arcs as
    /// they are met. Throws when there is a cycle.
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
