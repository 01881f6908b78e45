#pragma once

#include "base/Array.h"
#include "base/Exception.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Ref.h"
#include "base/StringBuffer.h"
#include "hmm/TrellisToken.h"

namespace QEL {

class ScoreCache;
class TopoFwd;
class TopoMap;

/// The shape of an HMM: its states and the costs of moving between them. Many HMMs share one.
class Topo : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/Topo", RefObject)

public:
    Topo(const String& name, const Array<unsigned short>& insts) : name(name), insts(insts) {}

    String toString() const override { return name; }
    /// The topology as text, with the names of its states.
    virtual String toString(TopoMap* map) const;
    /// Takes an HMM through one frame. `models` has a model for each state, `tokens` a token for
    /// each and one for leaving the HMM, which makes n. Returns the best cost of all tokens.
    virtual ModelScore evaluate(const int* models, TrellisToken* tokens, int n,
                                const ScoreCache& cache) const = 0;
    /// `evaluate` for costs of 16 bits. `norm` is subtracted from every acoustic cost.
    virtual TinyScore normalizeAndEvaluate(const int* models, TinyTrellisToken* tokens, int n,
                                           const ScoreCache& cache, TinyScore norm) const;
    virtual void write(ObjectOutputStream* out) const { write(out, insts); }
    /// Writes the topology with other numbers for the units that name its states.
    void write(ObjectOutputStream* out, const Array<unsigned short>& insts) const;

    int getStateN() const { return insts.size(); }
    /// This topology if it is of the most frequent kind, else null.
    virtual const TopoFwd* asForward() const { return nullptr; }
    /// Throws when the states have no names.
    const Array<unsigned short>& getStateArray() const;

    String name;
    Array<unsigned short> insts;  ///< The unit that names each state.

protected:
    /// Name and states of a stored topology.
    explicit Topo(ObjectInputStream* in);
    virtual void writeCosts(ObjectOutputStream* out) const = 0;
};

namespace detail {

/// Limits the cost of a transition so that sums with it stay in range.
ModelScore limitCost(ModelScore cost);

// Parts of texts about topologies. With a map, states have the names of their units.

/// The element's first attribute has the name as its value.
void appendHead(StringBuffer& text, const char* elementAndAttribute, const String& name);
/// An attribute, unless the cost is 0.
void appendCost(StringBuffer& text, const char* name, ModelScore cost);
void appendStates(StringBuffer& text, const TopoMap* map, const Array<unsigned short>& insts);
/// Appends an element for each state.
void appendStateItems(StringBuffer& text, const char* element, const TopoMap* map,
                      const Array<unsigned short>& insts);

}  // namespace detail

void readAsUShortArray(ObjectInputStream* in, Array<unsigned short>& array);
void writeAsUShortArray(ObjectOutputStream* out, const Array<unsigned short>& array);

/// From left to right, with the same costs in all states.
class TopoFwd : public Topo {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/TopoFwd", Topo)

public:
    TopoFwd(const String& name, const Array<unsigned short>& insts, ModelScore loopCost,
            ModelScore fwdCost);
    explicit TopoFwd(ObjectInputStream* in);
    /// Finds the map's topology of this name, or makes it.
    static TopoFwd* newInstance(const String& name, const Array<unsigned short>& insts,
                                ModelScore loopCost, ModelScore fwdCost, TopoMap* map);
    static Ref<TopoFwd> readAndConstruct(ObjectInputStream* in) { return new TopoFwd(in); }
    static void registerClassForDeserialization() { registerReader<TopoFwd>(); }

    String toString() const override { return toText(nullptr); }
    String toString(TopoMap* map) const override { return toText(map); }
    ModelScore evaluate(const int* models, TrellisToken* tokens, int n,
                        const ScoreCache& cache) const override;
    TinyScore normalizeAndEvaluate(const int* models, TinyTrellisToken* tokens, int n,
                                   const ScoreCache& cache, TinyScore norm) const override;
    const TopoFwd* asForward() const override { return this; }
    /// `evaluate` where the first state is reached. State s has the model models[s], and model m
    /// costs costs[m].
    template <class Models>
    ModelScore evaluateReached(Models models, TrellisToken* tokens, int n,
                               const ModelScore* costs) const;
    ModelScore getLoopCost() const { return loopCost_; }
    ModelScore getFwdCost() const { return fwdCost_; }

private:
    String toText(const TopoMap* map) const;
    void setCosts(ModelScore loopCost, ModelScore fwdCost);
    void writeCosts(ObjectOutputStream* out) const override;

    ModelScore fwdCost_;
    ModelScore loopCost_;
    TinyScore tinyFwdCost_;
    TinyScore tinyLoopCost_;
};

template <class Models>
ModelScore TopoFwd::evaluateReached(Models models, TrellisToken* tokens, int n,
                                    const ModelScore* costs) const {
    const auto speak = [&](int s) { return min(tokens[s].score + costs[models[s]], WORSTSCORE); };
    const ModelScore e0 = speak(0);
    const std::uint32_t w0 = tokens[0].word;
    const ModelScore from0 = e0 + fwdCost_;
    const ModelScore s0 = e0 + loopCost_;
    tokens[0].score = s0;
    if (n != 4) {
        ModelScore best = s0;
        ModelScore from = from0;
        std::uint32_t word = w0;
        int s = 1;
        for (; s < n - 1 && tokens[s].isReachable(); ++s) {
            const ModelScore e = speak(s);
            const std::uint32_t w = tokens[s].word;
            const ModelScore loop = e + loopCost_;
            const ModelScore score = min(loop, from);
            tokens[s] = {score, from < loop ? word : w};
            best = min(best, score);
            from = e + fwdCost_;
            word = w;
        }
        tokens[s] = {from, word};
        return min(best, from);
    }
    // By far the most frequent case: three states, of which mostly all are reached.
    if (!tokens[1].isReachable()) {
        tokens[1] = {from0, w0};
        return min(s0, from0);
    }
    const ModelScore e1 = speak(1);
    const std::uint32_t w1 = tokens[1].word;
    const ModelScore loop1 = e1 + loopCost_;
    const ModelScore from1 = e1 + fwdCost_;
    const ModelScore s1 = min(loop1, from0);
    tokens[1] = {s1, from0 < loop1 ? w0 : w1};
    if (!tokens[2].isReachable()) {
        tokens[2] = {from1, w1};
        return min(min(s0, s1), from1);
    }
    const ModelScore e2 = speak(2);
    const std::uint32_t w2 = tokens[2].word;
    const ModelScore loop2 = e2 + loopCost_;
    const ModelScore s2 = min(loop2, from1);
    const ModelScore s3 = e2 + fwdCost_;
    tokens[2] = {s2, from1 < loop2 ? w1 : w2};
    tokens[3] = {s3, w2};
    return min(min(s0, s1), min(s2, s3));
}

/// The costs of staying in each state, of going on, and of going on past the next state.
class SkipCosts {
public:
    ModelScore getLoopCost(int s) const { return costs_[position(s, 0, "getLoopCost")]; }
    ModelScore getFwdCost(int s) const { return costs_[position(s, 1, "getFwdCost")]; }
    ModelScore getSkipCost(int s) const { return costs_[position(s, 2, "getSkipCost")]; }
    void setLoopCost(int s, ModelScore c) { set(position(s, 0, "setLoopCost"), c); }
    void setFwdCost(int s, ModelScore c) { set(position(s, 1, "setFwdCost"), c); }
    void setSkipCost(int s, ModelScore c) { set(position(s, 2, "setSkipCost"), c); }

protected:
    /// `owner` is the name of the class for messages and elements.
    SkipCosts(const char* owner, int stateN, ModelScore loopCost, ModelScore fwdCost,
              ModelScore skipCost);
    void readTable(ObjectInputStream* in);
    void writeTable(ObjectOutputStream* out) const { QEL::write(out, costs_); }
    /// Appends an element with the costs of each state.
    void appendItems(StringBuffer& text, const TopoMap* map,
                     const Array<unsigned short>& insts) const;

    Array<ModelScore> costs_;  // Loop, forward and skip for each state.
    Array<TinyScore> tinyCosts_;

private:
    int position(int s, int kind, const char* operation) const;
    void set(int position, ModelScore cost);

    const char* owner_;
};

/// From left to right, past one state as well, with costs of their own for each state.
class TopoSkip : public Topo, public SkipCosts {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/TopoSkip", Topo)

public:
    TopoSkip(const String& name, const Array<unsigned short>& insts, ModelScore loopCost,
             ModelScore fwdCost, ModelScore skipCost);
    explicit TopoSkip(ObjectInputStream* in);
    static TopoSkip* newInstance(const String& name, const Array<unsigned short>& insts,
                                 ModelScore loopCost, ModelScore fwdCost, ModelScore skipCost,
                                 TopoMap* map);
    static Ref<TopoSkip> readAndConstruct(ObjectInputStream* in) { return new TopoSkip(in); }
    static void registerClassForDeserialization() { registerReader<TopoSkip>(); }

    String toString() const override { return toText(nullptr); }
    String toString(TopoMap* map) const override { return toText(map); }
    ModelScore evaluate(const int* models, TrellisToken* tokens, int n,
                        const ScoreCache& cache) const override;
    TinyScore normalizeAndEvaluate(const int* models, TinyTrellisToken* tokens, int n,
                                   const ScoreCache& cache, TinyScore norm) const override;

private:
    String toText(const TopoMap* map) const;
    void writeCosts(ObjectOutputStream* out) const override { writeTable(out); }
};

/// A topology in which each state lasts one frame.
class TopoStrictlyFwd : public Topo {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/TopoStrictlyFwd", Topo)

public:
    TopoStrictlyFwd(const String& name, const Array<unsigned short>& insts) : Topo(name, insts) {}
    explicit TopoStrictlyFwd(ObjectInputStream* in) : Topo(in) {}
    static TopoStrictlyFwd* newInstance(const String& name, const Array<unsigned short>& insts,
                                        TopoMap* map);
    static Ref<TopoStrictlyFwd> readAndConstruct(ObjectInputStream* in) {
        return new TopoStrictlyFwd(in);
    }
    static void registerClassForDeserialization() { registerReader<TopoStrictlyFwd>(); }

    String toString() const override { return toText(nullptr); }
    String toString(TopoMap* map) const override { return toText(map); }
    ModelScore evaluate(const int* models, TrellisToken* tokens, int n,
                        const ScoreCache& cache) const override;

private:
    String toText(const TopoMap* map) const;
    void writeCosts(ObjectOutputStream*) const override {}
};

}  // namespace QEL
