#include "fsm/FsmTools.h"

#include <algorithm>

#include "base/Exception.h"
#include "fsm/FsmGraph.h"
#include "fsm/FsmWalk.h"

namespace QEL {

namespace {

/// How many states a determinized machine may have before its growth is checked: so many in any
/// case, and some more for each state of the input. Without cycles the work always ends, but with
/// them it may go on for ever.
constexpr int kResultStatesFree = 100000;
constexpr long long kResultStatesPerInputState = 16;

using Member = FsmTools::StateCostPair;

/// The sets of input states, each of which becomes a state of the result. The cost of a member is
/// the part that arcs of the result don't have yet.
class Subsets {
public:
    int size() const { return hashes_.size(); }
    ArrayRange<Member> at(int subset) const {
        return {members_.begin() + ends_[subset], members_.begin() + ends_[subset + 1]};
    }
    const Array<Member>& members() const { return members_; }

    /// The number of a set, which is added when it is new. Members must be sorted.
    int put(const Array<Member>& subset) {
        const std::uint32_t hash = hashOf(subset);
        std::uint32_t at = hash & mask();
        for (; slots_[at] >= 0; at = (at + 1) & mask()) {
            const int known = slots_[at];
            if (hashes_[known] != hash) continue;
            const ArrayRange<Member> other = this->at(known);
            if (std::equal(other.begin(), other.end(), subset.begin(), subset.end())) return known;
        }
        for (const Member& member : subset) members_.pushBack(member);
        ends_.pushBack(members_.size());
        slots_[at] = size();
        hashes_.pushBack(hash);
        if (2 * size() > slots_.size()) rehash();
        return size() - 1;
    }

private:
    static std::uint32_t hashOf(const Array<Member>& subset) {
        std::uint32_t hash = 0;
        const auto mix = [&](std::uint32_t x) {
            hash = (hash ^ x) * 0x9E3779B1u;
            hash ^= hash >> 15;
        };
        for (const Member& member : subset) {
            mix(static_cast<std::uint32_t>(member.state));
            mix(static_cast<std::uint32_t>(member.state >> 32) +
                static_cast<std::uint32_t>(member.cost.raw()));
        }
        return hash;
    }
    std::uint32_t mask() const { return static_cast<std::uint32_t>(slots_.size()) - 1; }
    void rehash() {
        slots_ = Array<int>(2 * static_cast<unsigned>(slots_.size()), -1);
        for (int i = 0; i < size(); ++i) {
            std::uint32_t at = hashes_[i] & mask();
            while (slots_[at] >= 0) at = (at + 1) & mask();
            slots_[at] = i;
        }
    }

    Array<Member> members_;
    Array<int> ends_{0};
    Array<std::uint32_t> hashes_;
    // A hash table with the numbers of the sets; -1 for an empty slot. Its size is a power of two.
    Array<int> slots_ = Array<int>(1024u, -1);
};

/// An arc of a member of the set.
struct Move {
    unsigned int label;
    int arrival;
    ModelScore cost;
    unsigned long long target;

    friend bool operator<(const Move& a, const Move& b) {
        if (a.label != b.label) return a.label < b.label;
        if (a.target != b.target) return a.target < b.target;
        return a.cost < b.cost;
    }
};

/// All moves with the same label. They become a single arc.
struct Group {
    unsigned int label;
    int arrival;  ///< When the first of these moves was found.
    int first;
    int last;
    ModelScore cost;
    int target;
};

/// Sorts the labels of a state into the order in which their targets get numbers. Stored graphs and
/// numbers in other files rely on it. It is that of a hash map which grows as labels come: by
/// bucket, and within a bucket the latest first.
void sortForNumbering(Array<Group*>& groups) {
    if (groups.size() < 2) return;
    std::uint32_t room = 16;
    while (room < static_cast<std::uint32_t>(groups.size())) room = 2 * room + 1;
    const std::uint32_t bucketN = Hash::getPrimeGreaterOrEqual(room / 4);
    std::sort(groups.begin(), groups.end(), [&](const Group* a, const Group* b) {
        const std::uint32_t x = a->label % bucketN, y = b->label % bucketN;
        return x != y ? x < y : a->arrival > b->arrival;
    });
}

/// Whether most sets have the same states as some other set, and only the costs differ.
bool differInCosts(const Subsets& subsets) {
    Array<int> order;
    for (int i = 0; i < subsets.size(); ++i) order.pushBack(i);
    const auto isBefore = [&](int a, int b) {
        const ArrayRange<Member> x = subsets.at(a), y = subsets.at(b);
        return std::lexicographical_compare(
            x.begin(), x.end(), y.begin(), y.end(),
            [](const Member& m, const Member& n) { return m.state < n.state; });
    };
    std::sort(order.begin(), order.end(), isBefore);
    int distinct = 1;
    for (int i = 1; i < order.size(); ++i) distinct += isBefore(order[i - 1], order[i]);
    return distinct < subsets.size() / 2;
}

/// Throws when the result for a machine with cycles has become far too large.
class GrowthLimit {
public:
    explicit GrowthLimit(const Fsm* fsm) : fsm_(fsm) {}

    void check(const Subsets& subsets) {
        if (subsets.size() <= kResultStatesFree || isAcyclic_) return;
        for (; counted_ < subsets.members().size(); ++counted_) {
            inputStates_.put(subsets.members()[counted_].state);
        }
        if (subsets.size() <=
            kResultStatesFree + kResultStatesPerInputState * inputStates_.getSize()) {
            return;
        }
        if (FsmTools::isCyclic(fsm_)) {
            QEL_THROW(Exception,
                      differInCosts(subsets)
                          ? "FsmTools::determinizeWeightedFsm fails: the costs of a cycle leave no "
                            "finite deterministic fsm"
                          : "FsmTools::determinizeWeightedFsm fails: the deterministic fsm is too "
                            "large");
        }
        isAcyclic_ = true;
    }

private:
    const Fsm* fsm_;
    IndexSet<int, unsigned long long> inputStates_;
    int counted_ = 0;
    bool isAcyclic_ = false;
};

template <bool isWeighted>
Ref<Fsm> determinize(const Fsm* fsm) {
    const Ref<FsmGraph> result(new FsmGraph(fsm->getInputVocab().get(), nullptr));
    FsmGraphTemplate<FsmGraphArc>& graph = result->graph;
    Subsets subsets;
    GrowthLimit limit(fsm);
    Array<Move> moves;
    Array<Group> groups;
    Array<Group*> numbering;
    Array<Member> subset;

    const auto exitCostOf = [&](const Array<Member>& members) {
        ModelScore lowest = WORSTSCORE;
        for (const Member& member : members) {
            const ModelScore cost = fsm->cost(member.state);
            if (cost < WORSTSCORE) lowest = min(lowest, cost + member.cost);
        }
        return lowest;
    };
    const auto gather = [&](const Member& member) {
        forEachArc(fsm, member.state, [&](const FsmArcIterator& arc) {
            const ModelScore cost = isWeighted ? member.cost + arc.cost : ModelScore{};
            moves.pushBack({arc.inpLabel, moves.size(), cost, arc.next});
        });
    };
    const auto group = [&] {
        if (!std::is_sorted(moves.begin(), moves.end())) std::sort(moves.begin(), moves.end());
        groups.resize(0);
        for (int i = 0; i < moves.size(); ++i) {
            if (i == 0 || moves[i].label != moves[i - 1].label) {
                groups.pushBack({moves[i].label, moves[i].arrival, i, i, WORSTSCORE, 0});
            }
            Group& last = groups.back();
            last.arrival = std::min(last.arrival, moves[i].arrival);
            last.last = i + 1;
        }
        numbering.resize(0);
        for (Group& g : groups) numbering.pushBack(&g);
        sortForNumbering(numbering);
    };
    /// Collects the targets of a group. When several moves lead to the same target, the first one
    /// is the cheapest. Forbidden moves are left out if there are others, since sums with their
    /// costs would wrap and become the best.
    const auto collect = [&](Group& g) {
        for (int i = g.first; i < g.last; ++i) g.cost = min(g.cost, moves[i].cost);
        subset.resize(0);
        for (int i = g.first; i < g.last; ++i) {
            if (i > g.first && moves[i].target == moves[i - 1].target) continue;
            if (moves[i].cost >= WORSTSCORE && g.cost < WORSTSCORE) continue;
            subset.pushBack({moves[i].target, moves[i].cost});
        }
        for (Member& member : subset) member.cost -= g.cost;
    };

    subset.pushBack({fsm->initial(), ModelScore{}});
    subsets.put(subset);
    graph.putState(0);
    graph.setCost(0, isWeighted ? fsm->cost(fsm->initial()) : exitCostOf(subset));
    for (int i = 0; i < subsets.size(); ++i) {
        moves.resize(0);
        // Asking a lazy machine for arcs is fine here, since the sets aren't moved meanwhile.
        for (const Member& member : subsets.at(i)) gather(member);
        if (moves.empty()) continue;
        group();
        const unsigned int source = graph.putState(static_cast<unsigned>(i));
        for (Group* g : numbering) {
            collect(*g);
            const int known = subsets.size();
            g->target = subsets.put(subset);
            if (g->target < known) continue;
            graph.setCost(static_cast<unsigned>(g->target), exitCostOf(subset));
            if (isWeighted) limit.check(subsets);
        }
        Array<FsmGraphArc>& arcs = graph.arcs[source];
        arcs.ensureCapacity(static_cast<std::size_t>(groups.size()));
        for (const Group& g : groups) {
            arcs.pushBack({g.label, VOCABINDEXNULL, g.cost, static_cast<unsigned>(g.target)});
        }
    }
    return result;
}

void check(bool holds, const char* expression, int line = __builtin_LINE()) {
    if (holds) return;
    detail::logAssertion(detail::SourcePath(__FILE__).text, line);
    detail::assertionFailed(expression);
}

}  // namespace

Ref<Fsm> FsmTools::determinizeFsm(const Fsm* fsm) { return determinize<false>(fsm); }

Ref<Fsm> FsmTools::determinizeWeightedFsm(const Fsm* fsm) { return determinize<true>(fsm); }

Ref<Fsm> FsmTools::reverseFsm(const Fsm* fsm) {
    bool hasEpsilonArcs;
    const Ref<Fsm> reversed = reverseFsmWithEpsilonArcs(fsm, VOCABINDEXNULL, hasEpsilonArcs);
    return hasEpsilonArcs ? epsilonRemoval(reversed.get(), VOCABINDEXNULL) : reversed;
}

Ref<Fsm> FsmTools::reverseWeightedFsm(const Fsm* fsm) {
    bool hasEpsilonArcs;
    const Ref<Fsm> reversed = reverseFsmWithEpsilonArcs(fsm, VOCABINDEXNULL, hasEpsilonArcs);
    return hasEpsilonArcs ? weightedEpsilonRemoval(reversed.get(), VOCABINDEXNULL) : reversed;
}

// Reverses and determinizes twice, which gives the fewest states.
Ref<Fsm> FsmTools::minimizeFsm(const Fsm* fsm) {
    const Ref<Fsm> half = determinizeFsm(reverseFsm(fsm).get());
    return determinizeFsm(reverseFsm(half.get()).get());
}

Ref<Fsm> FsmTools::minimizeBideterminizableWeightedFsm(const Fsm* fsm) {
    const Ref<Fsm> half = determinizeWeightedFsm(reverseWeightedFsm(fsm).get());
    return determinizeWeightedFsm(reverseWeightedFsm(half.get()).get());
}

Ref<Fsm> FsmTools::minimizeWeightedFsm(const Fsm* fsm) {
    const Ref<Fsm> pushed = pushCosts(fsm);

    // Replaces each pair of label and cost by a symbol of its own. With the common exit cost put
    // aside, that makes a machine without costs.
    IndexSet<int, LabelCostPair> label2labelCostPair(16);
    ModelScore globalExitCost = WORSTSCORE;
    const Ref<FsmGraph> encoded(new FsmGraph(pushed->getInputVocab().get(), nullptr));
    reachable(
        pushed.get(),
        [&](unsigned long long state, const FsmArcIterator& arc) {
            const int pairIndex = label2labelCostPair.put({arc.inpLabel, arc.cost});
            encoded->graph.putArc_(
                state, {static_cast<unsigned>(pairIndex), arc.outLabel, ModelScore{}, arc.next});
        },
        [&](unsigned long long state) {
            const ModelScore origExitCost = pushed->cost(state);
            if (origExitCost >= WORSTSCORE) return;
            if (globalExitCost != WORSTSCORE) {
                check(origExitCost == globalExitCost, "origExitCost==globalExitCost");
            }
            globalExitCost = origExitCost;
            encoded->setCost(state, ModelScore{});
        });
    encoded->graph.sortArcs();

    const Ref<Fsm> minimal = minimizeFsm(encoded.get());
    const Ref<FsmGraph> decoded(new FsmGraph(minimal->getInputVocab().get(), nullptr));
    reachable(
        minimal.get(),
        [&](unsigned long long state, const FsmArcIterator& arc) {
            const auto pairIndex = static_cast<int>(arc.inpLabel);
            check(label2labelCostPair.isLive(pairIndex), "label2labelCostPair.defined(pairIndex)");
            const LabelCostPair& pair = label2labelCostPair.keyAt(pairIndex);
            decoded->graph.putArc_(state, {pair.label, arc.outLabel, pair.cost, arc.next});
        },
        [&](unsigned long long state) {
            const ModelScore deweightedExitCost = minimal->cost(state);
            if (deweightedExitCost >= WORSTSCORE) return;
            check(deweightedExitCost == ModelScore(0), "deweightedExitCost==ModelScore(0)");
            decoded->setCost(state, globalExitCost);
        });
    decoded->graph.sortArcs();
    return decoded;
}

}  // namespace QEL
