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

/// No state.
inline constexpr unsigned long long FSMSTATENULL = ~0ULL;

/// One cost for each word of a vocabulary.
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
    /// An independent iterator at the same place.
    virtual Ref<FsmArcIterator> copy() const = 0;
    /// The number of arcs, wherever the iterator stands.
    virtual int size() const = 0;
    /// Prepares what later queries need.
    virtual void compile();
    virtual bool begin() = 0;
    /// Goes to the first arc with the label.
    virtual bool seekLabel(unsigned int label) = 0;
    /// Goes to the next arc; with `sameLabel` only when it has the present arc's input label.
    virtual bool nextArc(bool sameLabel) = 0;
    /// The lowest cost for each label, `WORSTSCORE` without an arc. Leaves the position undefined.
    virtual void minCost(const ArrayRange<unsigned int>& labels, Array<ModelScore>& costs);
    /// The lowest cost for each word: either the iterator's own line, or null with `line` filled.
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

/// The first of n sorted labels that is not below the label. They lie `stride` bytes apart.
inline const unsigned char* findLabel(const unsigned char* first, int n, int stride,
                                      unsigned int label) {
    const auto labelAt = [&](int i) {
        unsigned int other;
        std::memcpy(&other, first + i * stride, sizeof other);
        return other;
    };
    const auto isBelow = [&](int i) { return labelAt(i) < label; };
    // Labels number the words of a vocabulary, so in a long row a label mostly stands about where
    // its number says.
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
    // No branch hangs on the labels, which the processor could not foretell. While the way is long
    // it goes by quarters: memory delivers their three borders at once.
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

/// The position of the first arc with the label, or -1. Arcs are sorted by label.
template <class Arc>
int findArc(const ArrayRange<Arc>& arcs, unsigned int label) {
    static_assert(offsetof(Arc, inpLabel) == 0);
    const auto* found = reinterpret_cast<const Arc*>(
        detail::findLabel(reinterpret_cast<const unsigned char*>(arcs.begin()), arcs.size(),
                          static_cast<int>(sizeof(Arc)), label));
    return found != arcs.end() && found->inpLabel == label ? static_cast<int>(found - arcs.begin())
                                                           : -1;
}

/// Walks an array of arcs of its own. Whoever fills the array sorts it by input label.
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
    /// Makes `seekLabel` faster among thousands of arcs, which then have to stay.
    void indexLabels();

    Array<Arc> arcs;
    int position = -1;

private:
    void readArc(int k);

    Array<int> blocks_;  // By the upper bits of a label its first arc. None without an index.
    int blockBits_ = 0;
};

extern template class FsmArrayArcIteratorTemplate<FsmCfgArc>;

class FsmArrayArcIterator : public FsmArrayArcIteratorTemplate<FsmCfgArc> {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmArrayArcIterator", FsmArcIterator)
};

/// The interface of machines whose arcs may cost the same whenever they are asked for.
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
    /// The arcs that leave a state. A cached machine hands out one iterator for each state, which
    /// stands where its last user left it: begin with `begin` or `seekLabel`.
    virtual Ref<FsmArcIterator> arcs(unsigned long long state) const = 0;
    /// The exit cost; `WORSTSCORE` for a state that is not final.
    virtual ModelScore cost(unsigned long long state) const;
    virtual Ref<Vocab> getInputVocab() const = 0;
    /// Null when the machine emits nothing.
    virtual Ref<Vocab> getOutputVocab() const;
    using Object::toString;
    virtual String toString(unsigned long long state) const;
    virtual void write(ObjectOutputStream* out) const = 0;
    /// Whether an arc costs the same whenever it is asked for, until somebody changes the machine:
    /// what a `FixedCostFsm` says. Not virtual: that would move the operations of derived classes,
    /// which hosts call by their places.
    bool hasFixedCosts() const;

    /// The cheapest complete path whose labels the other machine can read too. Its cost is that of
    /// both machines by these weights, with the penalty for each arc. Without any such path the
    /// answer has no steps.
    Ref<FsmPath> bestPath(const Fsm* rescoring, ModelScore rescoringArcWeight,
                          ModelScore rescoringExitWeight, ModelScore arcWeight,
                          ModelScore exitWeight, ModelScore arcPenalty) const;
};

}  // namespace QEL
