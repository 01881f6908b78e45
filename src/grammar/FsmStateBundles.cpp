#include "grammar/FsmStateBundles.h"

#include <algorithm>
#include <atomic>

#include "base/Log.h"
#include "base/StringBuffer.h"
#include "grammar/GrammarWalk.h"

namespace QEL {

namespace {

/// In a recursive set, a bundle with more members is searched for members that lead to the same
/// phrases.
constexpr int kManyMembers = 256;
/// How many members all weighted bundles may have together. Repeats may make new bundles with each
/// word, without end.
constexpr int kMaxWeightedMembers = 1 << 20;

/// A member of a weighted bundle that is being made.
struct Member {
    unsigned long long state;
    ModelScore cost;
};
unsigned long long stateOf(const Member& member) { return member.state; }
unsigned long long stateOf(unsigned long long state) { return state; }

/// Whether the arc can be taken. Forbidden parts have the worst cost.
bool isOpen(const FsmCfgArc& arc) { return arc.cost < WORSTSCORE; }

std::uint32_t hashStates(const Array<unsigned long long>& states) {
    std::uint32_t h = 0;
    for (unsigned long long state : states) h = h * 33 + static_cast<std::uint32_t>(state);
    return h;
}

}  // namespace

std::uint32_t FsmStateIndexBundle::hashCode() const { return hashStates(states); }

std::uint32_t FsmWeightedBundle::hashCode() const {
    std::uint32_t h = hashStates(states);
    for (ModelScore cost : costs) h = h * 33 + static_cast<std::uint32_t>(cost.raw());
    return h;
}

String FsmStateIndexBundle::toString() const {
    StringBuffer text(32);
    text->append("< ");
    for (int i = 0; i < states.size(); ++i) {
        if (i) text->append(", ");
        text->append(String::valueOf(static_cast<long long>(states[i])));
    }
    text->append(">");
    return text;
}

FsmWeightedBundle FsmStateBundles::membersOf(unsigned long long state) const {
    if (!isBundle(state)) return {{state}, {}};
    if (isWeighted(state)) {
        return weightedBundles_.getKey(static_cast<unsigned int>(state - firstWeighted()));
    }
    const unsigned long long index = numberOf(state);
    if (index >= freeBundles_.getHighWater()) QEL_THROW(IndexOutOfBoundsException, nullptr);
    return {freeBundles_.getKey(static_cast<unsigned int>(index)).states, {}};
}

/// Tidies the arcs of a state: leaves one for each word and target. Joins the targets that a word
/// reaches without cost, or all its targets when many have costs.
void FsmStateBundles::cleanupArcs(Array<FsmCfgArc>& arcs) {
    if (arcs.size() < 2) return;
    static std::atomic<bool> warned = false;
    std::sort(arcs.begin(), arcs.end(), [](const FsmCfgArc& a, const FsmCfgArc& b) {
        return a.inpLabel != b.inpLabel ? a.inpLabel < b.inpLabel : a.next < b.next;
    });
    const auto isFree = [this](const FsmCfgArc& arc) {
        return arc.cost.raw() == 0 && !isWeighted(arc.next);
    };
    bool weighted = false;
    FsmCfgArc* const end = arcs.end();
    FsmCfgArc* kept = arcs.begin();
    for (const FsmCfgArc* arc = kept; arc != end;) {
        FsmCfgArc* const group = kept;
        const unsigned int label = arc->inpLabel;
        for (; arc != end && arc->inpLabel == label; ++arc) {
            if (kept != group && kept[-1].next == arc->next) {
                kept[-1].cost = min(kept[-1].cost, arc->cost);
                continue;
            }
            weighted = weighted || (kept != group && arc->cost.raw() != 0);
            *kept++ = *arc;
        }
        const auto freeN = std::count_if(group, kept, isFree);
        if (std::count_if(group, kept, isOpen) - freeN >= kManyTargets) {
            FsmCfgArc* const joined = joinWeighted(group, kept);
            if (joined != kept) {
                kept = joined;
                continue;
            }
        }
        if (freeN < 2) continue;
        Array<unsigned long long> targets;
        for (const FsmCfgArc* free = group; free != kept; ++free) {
            if (!isFree(*free)) continue;
            for (unsigned long long member : membersOf(free->next).states) {
                targets.pushBack(member);
            }
        }
        kept = std::remove_if(group, kept, isFree);
        *kept++ = {label, ModelScore::fromRaw(0), bundle(std::move(targets))};
    }
    arcs.removeElements(kept, end);
    if (weighted && !warned.exchange(true)) {
        Log::getInfo()->write("FsmGrammarSet is not determinized due to weights\n");
    }
}

/// Replaces the arcs of one word by a single arc to a weighted bundle. Forbidden arcs stay before
/// it. Returns the new end of the arcs, or the old one when the bundle would be too large.
FsmCfgArc* FsmStateBundles::joinWeighted(FsmCfgArc* begin, FsmCfgArc* end) {
    ModelScore least = WORSTSCORE;
    for (const FsmCfgArc* arc = begin; arc != end; ++arc) least = min(least, arc->cost);
    Array<Member> members;
    for (const FsmCfgArc* arc = begin; arc != end; ++arc) {
        if (!isOpen(*arc)) continue;
        const ModelScore cost = arc->cost - least;
        if (!isBundle(arc->next)) {
            members.pushBack({arc->next, cost});
            continue;
        }
        const FsmWeightedBundle target = membersOf(arc->next);
        for (int i = 0; i < target.states.size(); ++i) {
            members.pushBack({target.states[i], addRuleCosts(cost, target.costOf(i))});
        }
        if (members.size() > kMaxWeightedMembers) return end;
    }
    std::sort(members.begin(), members.end(), [](const Member& a, const Member& b) {
        return a.state != b.state ? a.state < b.state : a.cost < b.cost;
    });
    const auto isSame = [](const Member& a, const Member& b) { return a.state == b.state; };
    members.removeElements(std::unique(members.begin(), members.end(), isSame), members.end());
    std::sort(members.begin(), members.end(), [](const Member& a, const Member& b) {
        return a.cost != b.cost ? a.cost < b.cost : a.state < b.state;
    });
    dropTwins(members);
    FsmWeightedBundle joined;
    for (const Member& member : members) {
        joined.states.pushBack(member.state);
        joined.costs.pushBack(member.cost);
    }
    unsigned int index = weightedBundles_.getIndex(joined);
    if (index == weightedBundles_.none) {
        const unsigned int bundleN =
            std::max(freeBundles_.getHighWater(), weightedBundles_.getHighWater());
        const int memberN = weightedMemberN_ + joined.states.size();
        if (bundleN >= flag_ / 2 || memberN > kMaxWeightedMembers) return end;
        weightedMemberN_ = memberN;
        index = weightedBundles_.put(joined);
    }
    const unsigned int label = begin->inpLabel;
    end = std::remove_if(begin, end, isOpen);
    *end++ = {label, least, firstWeighted() + index};
    return end;
}

/// When there are many members, leaves only the first of those that have the same future. Rules
/// that call themselves can double their number with each word.
template <class T>
void FsmStateBundles::dropTwins(Array<T>& members) {
    if (members.size() <= kManyMembers || !isRecursive_) return;
    IndexSet<unsigned int, unsigned long long> futures(members.size());
    const auto isKnown = [&](const T& member) {
        const unsigned int knownN = futures.getSize();
        futures.put(places_.futureOf(stateOf(member)));
        return futures.getSize() == knownN;
    };
    members.removeElements(std::remove_if(members.begin(), members.end(), isKnown), members.end());
}

unsigned long long FsmStateBundles::bundle(Array<unsigned long long> states) {
    std::sort(states.begin(), states.end());
    states.removeElements(std::unique(states.begin(), states.end()), states.end());
    dropTwins(states);
    const FsmStateIndexBundle key{std::move(states)};
    unsigned int index = freeBundles_.getIndex(key);
    if (index == freeBundles_.none) {
        const unsigned long long most = weightedBundles_.getSize() == 0 ? flag_ : flag_ / 2;
        if (freeBundles_.getHighWater() >= most) {
            QEL_THROW(IndexOutOfBoundsException, "Index set overflow.");
        }
        index = freeBundles_.put(key);
    }
    return flag_ | index;
}

}  // namespace QEL
