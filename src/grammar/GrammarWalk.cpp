#include "grammar/GrammarWalk.h"

#include <algorithm>

#include "grammar/Rule.h"

namespace QEL {

namespace {

/// Room that is kept for the next walk.
constexpr int kMaxKeptVisits = 4096;

}  // namespace

bool GrammarWalk::isDearer(const Dearer& a, const Dearer& b) {
    return a.cost != b.cost ? a.cost > b.cost : a.position > b.position;
}

void GrammarWalk::Frame::arrive(RuleNodeIndex node) {
    arcs.restart(node);
    hasEnd |= arcs.ruleData->isEnd(node);
}

void GrammarWalk::begin(Limit limit) {
    limit_ = limit;
    claimedCount_ = 0;
    if (++generation_ == 0 || visited_.size() > kMaxKeptVisits) {
        visited_.removeAllElements();
        generation_ = 1;
    }
    visitedCount_ = 0;
}

ModelScore GrammarWalk::follow(const GrammarPlace& from, ModelScore cost, Array<FsmCfgArc>* out) {
    frames_.resize(0);
    pending_.resize(0);
    dearer_.resize(0);
    cost_ = cost;
    if (claim(from, cost)) enter(from);
    do {
        while (!frames_.empty()) {
            if (!step(out)) continue;
            const Frame ended = frames_.takeBack();
            if (!ended.hasEnd || cost_ >= WORSTSCORE) continue;
            if (ended.context == 0) {
                if (!out) return cost_;
                continue;
            }
            const GrammarPlaces::Context& context = places_.contextAt(ended.context);
            const GrammarPlace behind{context.caller, context.back};
            if (claim(behind, cost_)) enter(behind);
        }
    } while (enterDearer());
    return WORSTSCORE;
}

/// Goes on from the cheapest of the places that were left for later. False when there is none.
bool GrammarWalk::enterDearer() {
    while (!dearer_.empty()) {
        std::pop_heap(dearer_.begin(), dearer_.end(), isDearer);
        const Dearer next = dearer_.takeBack();
        if (visited_[slotOf(next.position)].cost < next.cost) continue;
        cost_ = next.cost;
        enter(places_.placeOf(next.position + 1));
        return true;
    }
    return false;
}

/// Whether to go on from a place: nobody has been there, or only at a higher cost. If only the
/// first way counted, the cost of a phrase would depend on the order in which a rule names its
/// parts.
bool GrammarWalk::claim(const GrammarPlace& p, ModelScore cost) {
    if (2 * visitedCount_ >= visited_.size()) growVisited();
    const unsigned long long position = places_.positionOf(p);
    Visit& visit = visited_[slotOf(position)];
    const bool isKnown = visit.generation == generation_;
    if (isKnown && cost >= visit.cost) return false;
    visit = {position, generation_, cost};
    visitedCount_ += !isKnown;
    if (isKnown || limit_ == Limit::Stop) return ++claimedCount_ <= kMaxPlaces;
    if (visitedCount_ > kMaxPlaces) QEL_THROW(IllegalStateException, "State space overflow");
    return true;
}

int GrammarWalk::slotOf(unsigned long long position) const {
    const auto mask = static_cast<std::uint32_t>(visited_.size()) - 1;
    auto i = static_cast<std::uint32_t>(position * 0x9E3779B97F4A7C15 >> 32) & mask;
    while (visited_[i].generation == generation_ && visited_[i].position != position) {
        i = (i + 1) & mask;
    }
    return static_cast<int>(i);
}

void GrammarWalk::growVisited() {
    Array<Visit> old(std::max(64u, 2u * unsigned(visited_.size())), Visit{});
    visited_.swap(old);
    for (const Visit& visit : old) {
        if (visit.generation == generation_) visited_[slotOf(visit.position)] = visit;
    }
}

void GrammarWalk::enter(const GrammarPlace& p) {
    const unsigned int rule = rules_.getRuleIndex(p.state);
    const RuleData* data = rules_.ruleData[rule].get();
    Frame frame{};
    frame.context = p.context;
    frame.ruleStart = rules_.ruleStarts[rule];
    frame.arcs.ruleData = data;
    frame.pendingBase = pending_.size();
    frame.arrive(data->skipTrivial(p.state - frame.ruleStart));
    frames_.pushBack(frame);
}

/// Follows one arc of the innermost open rule. True when it has none left.
bool GrammarWalk::step(Array<FsmCfgArc>* out) {
    Frame& frame = frames_.back();
    if (!frame.arcs.nextArc()) {
        if (pending_.size() == frame.pendingBase) return true;
        frame.arrive(pending_.takeBack());
        return false;
    }
    const ModelScore cost = addRuleCosts(cost_, scoreOfRuleCost(frame.arcs.cost));
    const RuleData& data = *frame.arcs.ruleData;
    if (frame.arcs.arcKind == RuleArcs::Token) {
        if (out) addWord(frame, frame.arcs.node, cost, *out);
    } else if (frame.arcs.arcKind == RuleArcs::Reference) {
        const unsigned int state = frame.ruleStart + frame.arcs.node;
        const unsigned long long context = places_.enterRule({frame.context, state});
        const GrammarPlace start{context, rules_.getReferencedState(state)};
        if (claim(start, cost)) enter(start);
    } else {
        const RuleNodeIndex node = data.skipTrivial(frame.arcs.target);
        const GrammarPlace place{frame.context, frame.ruleStart + node};
        if (!claim(place, cost)) return false;
        const std::uint32_t type = RuleData::typeOf(data.nodes[node]);
        if (type == RuleData::RULE_TOKEN || type == RuleData::RULE_NAME_GARBAGE) {
            if (out) addWord(frame, node, cost, *out);
        } else if (cost == cost_) {
            pending_.pushBack(node);
        } else {
            dearer_.pushBack({cost, places_.positionOf(place)});
            std::push_heap(dearer_.begin(), dearer_.end(), isDearer);
        }
    }
    return false;
}

void GrammarWalk::addWord(const Frame& frame, RuleNodeIndex node, ModelScore cost,
                          Array<FsmCfgArc>& out) {
    const RuleData& data = *frame.arcs.ruleData;
    const std::uint32_t token = RuleData::payloadOf(data.nodes[node]);
    if (token >= static_cast<std::uint32_t>(words_.size())) return;
    const unsigned int word = words_[token];
    if (word == VOCABINDEXNULL) return;
    const RuleNodeIndex next = data.skipTrivial(node + 1);
    out.pushBack(
        {word, cost, places_.targetOf({frame.context, frame.ruleStart + next}, data.isEnd(next))});
}

}  // namespace QEL
