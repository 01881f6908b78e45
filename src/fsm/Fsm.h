#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "base/Array.h"
#include "base/FixedPointNumber.h"
#include "base/Ref.h"
#include "base/String.h"
#include "word/Vocab.h"

namespace QEL {

class FsmPath;

/// Stands for no state.
inline constexpr unsigned long long FSMSTATENULL = ~0ULL;

/// A cost for each word of a vocabulary.
class ScoreLine : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/ScoreLine", RefObject)

public:
    Array<ModelScore> costs;
};

/// A walk over the arcs that leave a state, sorted by input label. Callers read the fields of the
/// present arc directly. Serves one thread at a time.
class FsmArcIterator : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmArcIterator", RefObject)

public:
    FsmArcIterator() = default;
    FsmArcIterator(const FsmArcIterator&) = default;

    String toString() const override { return toString(nullptr, nullptr); }
    /// A copy that moves by itself. It begins at the same place.
    virtual Ref<FsmArcIterator> copy() const = 0;
    /// The number of arcs, wherever the iterator stands.
    virtual int size() const = 0;
    /// Prepares what later calls need.
    virtual void compile();
    virtual bool begin() = 0;
    /// Goes to the first arc with this label. False when there is none.
    virtual bool seekLabel(unsigned int label) = 0;
    /// Goes to the next arc. With `sameLabel`, only if it has the same input label as the present
    /// one.
    virtual bool nextArc(bool sameLabel) = 0;
    /// Finds the lowest cost for each of these labels; `WORSTSCORE` where there is no arc. Leaves
    /// the position undefined.
    virtual void minCost(const ArrayRange<unsigned int>& labels, Array<ModelScore>& costs);
    /// Finds the lowest cost for each word of the vocabulary. Returns the iterator's own line, or
    /// null after filling `line`.
    virtual Ref<ScoreLine> getAllScores(ScoreLine* line);

    String toString(const Vocab* input, const Vocab* output) const;

    bool valid = false;  ///< Whether the iterator stands on an arc.
    unsigned int inpLabel = VOCABINDEXNULL;
    unsigned int outLabel = VOCABINDEXNULL;
    ModelScore cost = WORSTSCORE;
    unsigned long long next = FSMSTATENULL;
};

/// An arc without output label.
struct FsmCfgArc {
    unsigned int inpLabel;
    ModelScore cost;
    unsigned long long next;
};

namespace detail {

/// Finds the first of n sorted labels that is not below `label`. Labels lie `stride` bytes apart.
inline const unsigned char* findLabel(const unsigned char* first, int n, int stride,
                                      unsigned int label) {
    const auto labelAt = [&](int i) {
        unsigned int other;
        std::memcpy(&other, first + i * stride, sizeof other);
        return other;
    };
    const auto isBelow = [&](int i) { return labelAt(i) < label; };
    // Labels are the numbers of words. In a long row, a label therefore mostly stands about where
    // its number suggests.
    if (n > 64) {
        constexpr int kReach = 4;
        const unsigned int lowest = labelAt(0);
        const unsigned int highest = labelAt(n - 1);
        if (label <= lowest) return first;
        if (label > highest) return first + n * stride;
        const float share =
            static_cast<float>(label - lowest) / static_cast<float>(highest - lowest);
        const int guess = static_cast<int>(share * static_cast<float>(n - 1));
        const int from = std::clamp(guess - kReach, 0, n - 2 * kReach);
        if (!isBelow(from)) {
            n = from;
        } else if (isBelow(from + 2 * kReach - 1)) {
            first += (from + 2 * kReach) * stride;
            n -= from + 2 * kReach;
        } else {
            first += from * stride;
            n = 2 * kReach;
        }
    }
    // Without branches that depend on the labels, since the processor couldn't foretell them. While
    // the range is long it is divided into quarters: memory delivers the three borders at the same
    // time.
    while (n > 32) {
        const int quarter = n / 4;
        const int skipped =
            isBelow(quarter - 1) + isBelow(2 * quarter - 1) + isBelow(3 * quarter - 1);
        first += skipped * quarter * stride;
        n -= 3 * quarter;
    }
    while (n > 0) {
        const int half = (n + 1) / 2;
        first += -static_cast<int>(isBelow(half - 1)) & (half * stride);
        n -= half;
    }
    return first;
}

}  // namespace detail

/// The index of the first arc with this label, or -1. Arcs must be sorted by label.
template <class Arc>
int findArc(const ArrayRange<Arc>& arcs, unsigned int label) {
    static_assert(offsetof(Arc, inpLabel) == 0);
    const auto* found = reinterpret_cast<const Arc*>(
        detail::findLabel(reinterpret_cast<const unsigned char*>(arcs.begin()), arcs.size(),
                          static_cast<int>(sizeof(Arc)), label));
    return found != arcs.end() && found->inpLabel == label ? static_cast<int>(found - arcs.begin())
                                                           : -1;
}

/// Walks an array of arcs that it holds itself. Whoever fills the array must sort it by input
/// label.
template <class Arc>
class FsmArrayArcIteratorTemplate : public FsmArcIterator {
public:
    Ref<FsmArcIterator> copy() const override;
    int size() const override { return static_cast<int>(arcs.size()); }
    bool begin() override;
    bool seekLabel(unsigned int label) override;
    bool nextArc(bool sameLabel) override;
    void minCost(const ArrayRange<unsigned int>& labels, Array<ModelScore>& costs) override;
    virtual bool isNull() const;
    /// Makes `seekLabel` faster when there are thousands of arcs. These mustn't change afterwards.
    void indexLabels();

    Array<Arc> arcs;
    int position = -1;

private:
    void readArc(int k);

    // For each value of a label's upper bits, the index of the first arc. Empty without an index.
    Array<int> blocks_;
    int blockBits_ = 0;
};

extern template class FsmArrayArcIteratorTemplate<FsmCfgArc>;

class FsmArrayArcIterator : public FsmArrayArcIteratorTemplate<FsmCfgArc> {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmArrayArcIterator", FsmArcIterator)
};

/// An interface for machines whose arcs may always cost the same.
class FixedCostFsm {
public:
    virtual bool hasFixedCosts() const = 0;

protected:
    ~FixedCostFsm() = default;
};

/// A weighted finite-state machine: rule grammars, language models, lattices and graphs alike.
class Fsm : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/Fsm", RefObject)

public:
    /// The start state, or `FSMSTATENULL` when the machine accepts nothing.
    virtual unsigned long long initial() const;
    /// The arcs that leave a state. A cached machine returns the same iterator each time, wherever
    /// its last user has left it: call `begin` or `seekLabel` first.
    virtual Ref<FsmArcIterator> arcs(unsigned long long state) const = 0;
    /// The cost of ending in a state; `WORSTSCORE` when that isn't possible.
    virtual ModelScore cost(unsigned long long state) const;
    virtual Ref<Vocab> getInputVocab() const = 0;
    /// The vocabulary of output labels. Null when the machine has no output.
    virtual Ref<Vocab> getOutputVocab() const;
    using Object::toString;
    virtual String toString(unsigned long long state) const;
    virtual void write(ObjectOutputStream* out) const = 0;
    /// Whether an arc always costs the same, as long as nobody changes the machine. A
    /// `FixedCostFsm` tells; for all other machines this is false. Not virtual: that would move the
    /// operations of derived classes, which hosts call by their places.
    bool hasFixedCosts() const;

    /// Finds the cheapest complete path whose labels another machine can read, too. The costs of
    /// both machines are added with these weights, and the penalty for each arc. Has no steps when
    /// there is no such path.
    Ref<FsmPath> bestPath(const Fsm* rescoring, ModelScore rescoringArcWeight,
                          ModelScore rescoringExitWeight, ModelScore arcWeight,
                          ModelScore exitWeight, ModelScore arcPenalty) const;
};

}  // namespace QEL
