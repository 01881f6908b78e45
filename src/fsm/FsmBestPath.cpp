#include <deque>

#include "base/Exception.h"
#include "base/Log.h"
#include "fsm/FsmPath.h"
#include "fsm/FsmWalk.h"
#include "fsm/FsmWeights.h"

namespace QEL {

namespace {

constexpr unsigned int kNone = 0xFFFFFFFF;

/// How often each pair may be expanded on average in a search with negative cycles. After that,
/// ways stay as they are, so that the search ends. Other searches have no such limit.
constexpr int kStartsPerPair = 16;

/// A pair of states, one of each machine, and the cheapest known way to it.
struct FsmBackPtr {
    unsigned long long state;
    unsigned long long rescoringState;
    /// The pair before on the way. None for the start and the pairs right behind it.
    unsigned int back;
    unsigned int label;
    ModelScore cost;
    unsigned int chain;  ///< The next pair with the same state of the first machine.
};

class FsmBackPtrTable {
public:
    struct State {
        unsigned int head = kNone;  ///< The latest pair with this state.
        int queuedN = 0;
        bool isDone = false;  ///< Whether its arcs were followed since the last change.
    };

    const Array<FsmBackPtr>& records() const { return records_; }
    unsigned int indexOf(unsigned long long state) {
        const unsigned int index = states_.put(state);
        if (index >= static_cast<unsigned>(perState_.size())) perState_.pushBack(State{});
        return index;
    }
    unsigned long long stateAt(unsigned int index) const { return states_.keyAt(index); }
    State& at(unsigned int index) { return perState_[index]; }
    /// The cost of a pair whose arcs are about to be followed. Counts how often that happens.
    ModelScore startFrom(unsigned int record) {
        ++startN_;
        return records_[record].cost;
    }

    /// Takes an arc from the pair `back`, which costs `cost` to reach. Returns false when this
    /// isn't a cheaper way to the arc's target.
    bool relax(unsigned int index, unsigned long long rescoringState, ModelScore cost,
               ModelScore arcCost, unsigned int back, unsigned int label) {
        hasNegativeArcs_ = hasNegativeArcs_ || arcCost < ModelScore{};
        const ModelScore total = sumOfWeighted(cost, arcCost);
        const unsigned int known = pairs_.put({index, rescoringState});
        if (known == static_cast<unsigned>(records_.size())) {
            records_.pushBack(
                {stateAt(index), rescoringState, back, label, total, perState_[index].head});
            perState_[index].head = known;
            return true;
        }
        FsmBackPtr& record = records_[known];
        if (total >= record.cost || !mayChangeWay(known, back)) return false;
        record.back = back;
        record.label = label;
        record.cost = total;
        return true;
    }

private:
    struct Pair {
        unsigned int index;
        unsigned long long rescoringState;

        bool operator==(const Pair&) const = default;
        std::uint32_t hashCode() const {
            return index * 0x9E3779B1u ^ Type<unsigned long long>::hashCode(rescoringState);
        }
    };

    /// Whether a cheaper way to a pair may come from the pair `before`. Not when the way there
    /// passes the pair itself: that is a negative cycle, in which the search would run for ever.
    /// With such cycles, the best way without repeats can't be found in useful time. So after a
    /// while all ways stay as they are, and only their costs are updated.
    bool mayChangeWay(unsigned int record, unsigned int before) {
        if (!hasNegativeArcs_) return true;
        if (record != 0 && before == records_[record].back) return true;
        if (hasNegativeCycles_ && startN_ / kStartsPerPair >= records_.size()) return false;
        while (before != kNone && before != record) before = records_[before].back;
        if (before != record && record != 0) return true;
        hasNegativeCycles_ = true;
        return false;
    }

    Array<FsmBackPtr> records_;
    IndexSet<unsigned int, Pair> pairs_{16};  // A pair has the same index here and in `records_`.
    IndexSet<unsigned int, unsigned long long> states_{16};
    Array<State> perState_;
    long long startN_ = 0;
    bool hasNegativeArcs_ = false;
    bool hasNegativeCycles_ = false;
};

/// Translates the labels of one vocabulary into those of another one.
class LabelMap {
public:
    LabelMap(const Vocab* from, const Vocab* to) : isSame_(from == to) {
        if (isSame_) return;
        const unsigned int n = from->getSize();
        *Log::getInfo() << "\nFsm::bestPath Mapping vocabulary with " << static_cast<int>(n)
                        << " entries.";
        labels_.ensureCapacity(n);
        for (unsigned int i = 0; i < n; ++i) {
            const String word = from->getWord(i);
            labels_.pushBack(to->getIndex(word));
            if (labels_.back() == VOCABINDEXNULL) {
                QEL_THROW(IllegalStateException, "No valid mapping for: " + word);
            }
        }
    }
    /// Translates a label. False when the vocabulary has no word for it.
    bool map(unsigned int& label) const {
        if (isSame_ || label == VOCABINDEXNULL) return true;
        if (label >= static_cast<unsigned>(labels_.size())) return false;
        label = labels_[label];
        return true;
    }

private:
    bool isSame_;
    Array<unsigned int> labels_;
};

}  // namespace

// When a cheaper way to a state is found, the state is expanded again at once. That corrects costs
// before they spread.
Ref<FsmPath> Fsm::bestPath(const Fsm* rescoring, ModelScore rescoringArcWeight,
                           ModelScore rescoringExitWeight, ModelScore arcWeight,
                           ModelScore exitWeight, ModelScore arcPenalty) const {
    const Ref<Vocab> vocab = getInputVocab();
    const Ref<Vocab> rescoringVocab = rescoring->getInputVocab();
    const auto refuseWithout = [](bool isThere, const char* message) {
        if (!isThere) QEL_THROW(IllegalStateException, message);
    };
    refuseWithout(bool(rescoringVocab), "Rescoring FSM has not input Vocab.");
    const unsigned long long rescoringStart = rescoring->initial();
    refuseWithout(rescoringStart != FSMSTATENULL, "Rescoring FSM has no initial state.");
    const unsigned long long start = initial();
    refuseWithout(start != FSMSTATENULL, "This FSM has no initial state.");
    refuseWithout(bool(vocab), "This FSM has not input Vocab.");
    const LabelMap labels(vocab.get(), rescoringVocab.get());

    FsmBackPtrTable table;
    std::deque<unsigned int> queue;
    const auto append = [&](unsigned int index) {
        if (table.at(index).queuedN > 0) return;
        queue.push_back(index);
        ++table.at(index).queuedN;
    };
    struct Step {
        unsigned int label;
        unsigned int rescoringLabel;
        ModelScore cost;  // The cost with its weight and the penalty.
        unsigned int target;
        bool hasWord;
    };
    Array<Step> steps;
    // Copies the arcs, since a cached machine has one iterator for each state.
    const auto gather = [&](unsigned long long state) {
        steps.resize(0);
        forEachArc(this, state, [&](const FsmArcIterator& arc) {
            unsigned int label = arc.inpLabel;
            const bool hasWord = labels.map(label);
            steps.pushBack({arc.inpLabel, label,
                            sumOfWeighted(weigh(arcWeight, arc.cost), arcPenalty),
                            table.indexOf(arc.next), hasWord});
        });
    };
    const auto expand = [&](const Step& step, FsmArcIterator* arc, ModelScore cost,
                            unsigned int back, auto onChange) {
        if (!step.hasWord) return;
        for (bool more = arc->seekLabel(step.rescoringLabel); more; more = arc->nextArc(true)) {
            const ModelScore arcCost =
                sumOfWeighted(step.cost, weigh(rescoringArcWeight, arc->cost));
            if (table.relax(step.target, arc->next, cost, arcCost, back, step.label)) onChange();
        }
    };

    const unsigned int startIndex = table.indexOf(start);
    table.relax(startIndex, rescoringStart, ModelScore{}, ModelScore{}, kNone, VOCABINDEXNULL);
    gather(start);
    const Ref<FsmArcIterator> startArc = rescoring->arcs(rescoringStart);
    for (const Step& step : steps) {
        append(step.target);
        expand(step, startArc.get(), ModelScore{}, kNone, [] {});
    }
    table.at(startIndex).isDone = true;

    while (!queue.empty()) {
        const unsigned int index = queue.front();
        queue.pop_front();
        --table.at(index).queuedN;
        table.at(index).isDone = true;
        gather(table.stateAt(index));
        for (unsigned int i = table.at(index).head; i != kNone; i = table.records()[i].chain) {
            const ModelScore cost = table.startFrom(i);
            const Ref<FsmArcIterator> arc = rescoring->arcs(table.records()[i].rescoringState);
            for (const Step& step : steps) {
                expand(step, arc.get(), cost, i, [&] {
                    FsmBackPtrTable::State& target = table.at(step.target);
                    if (!target.isDone) return append(step.target);
                    target.isDone = false;
                    queue.push_front(step.target);
                    ++target.queuedN;
                });
            }
        }
    }

    const Array<FsmBackPtr>& records = table.records();
    const Ref<FsmPath> path(new FsmPath(vocab.get()));
    path->startState = start;
    ModelScore best = WORSTSCORE;
    unsigned int end = kNone;
    for (int i = 0; i < records.size(); ++i) {
        const ModelScore exitCost =
            sumOfWeighted(weigh(exitWeight, this->cost(records[i].state)),
                          weigh(rescoringExitWeight, rescoring->cost(records[i].rescoringState)));
        const ModelScore total = sumOfWeighted(exitCost, records[i].cost);
        if (total >= best) continue;
        best = total;
        end = static_cast<unsigned>(i);
        path->finalCost = exitCost;
    }
    unsigned int length = 0;
    for (unsigned int i = end; i != kNone; i = records[i].back) ++length;
    for (unsigned int i = end; i != kNone; i = records[i].back) {
        const FsmBackPtr& record = records[i];
        const ModelScore before = record.back == kNone ? ModelScore{} : records[record.back].cost;
        path->set(--length, record.cost - before, record.state, record.label, FsmPath::Match);
    }
    return path;
}

}  // namespace QEL
