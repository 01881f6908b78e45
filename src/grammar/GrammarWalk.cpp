#include "grammar/GrammarWalk.h"

#include <algorithm>

#include "grammar/Rule.h"

namespace QEL {

namespace {

/// Room that is kept for the next walk.
constexpr int kMaxKeptVisits = 4096;

}  // namespace

void GrammarWalk::Frame::arrive(RuleNodeIndex node, ModelScore wayCost) {
    arcs.restart(node);
    cost = wayCost;
    if (arcs.ruleData->isEnd(node)) best = min(best, cost);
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
    ModelScore exitCost = WORSTSCORE;
    frames_.resize(0);
    pending_.resize(0);
    enter(from, cost);
    while (!frames_.empty()) {
        if (!step(out)) continue;
        const Frame ended = frames_.takeBack();
        if (ended.best >= WORSTSCORE) continue;
        if (ended.context == 0) {
            exitCost = min(exitCost, ended.best);
            continue;
        }
        const GrammarPlaces::Context& context = places_.contextAt(ended.context);
        enter({context.caller, context.back}, ended.best);
    }
    return exitCost;
}

/// Whether to go on from a place: when nobody has been there, or only at a higher cost. With the
/// first way alone, a phrase would cost more or less by the order in which a rule names its parts.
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

void GrammarWalk::enter(const GrammarPlace& p, ModelScore cost) {
    if (!claim(p, cost)) return;
    const unsigned int rule = rules_.getRuleIndex(p.state);
    const RuleData* data = rules_.ruleData[rule].get();
    Frame frame{};
    frame.context = p.context;
    frame.ruleStart = rules_.ruleStarts[rule];
    frame.arcs.ruleData = data;
    frame.best = WORSTSCORE;
    frame.pendingBase = frame.alternativesBase = pending_.size();
    frame.arrive(data->skipTrivial(p.state - frame.ruleStart), cost);
    frames_.pushBack(frame);
}

/// Follows one arc of the rule at the top. True when none is left.
bool GrammarWalk::step(Array<FsmCfgArc>* out) {
    Frame& frame = frames_.back();
    if (!frame.arcs.nextArc()) {
        if (pending_.size() == frame.pendingBase) return true;
        // The cheapest comes first, or what follows the alternatives would be visited for each.
        const auto isDearer = [](const Pending& a, const Pending& b) { return a.cost > b.cost; };
        Pending* const alternatives = pending_.begin() + frame.alternativesBase;
        if (!std::is_sorted(alternatives, pending_.end(), isDearer)) {
            std::stable_sort(alternatives, pending_.end(), isDearer);
        }
        const Pending next = pending_.takeBack();
        frame.alternativesBase = pending_.size();
        frame.arrive(next.node, next.cost);
        return false;
    }
    const ModelScore cost = addRuleCosts(frame.cost, scoreOfRuleCost(frame.arcs.cost));
    const RuleData& data = *frame.arcs.ruleData;
    if (frame.arcs.arcKind == RuleArcs::Token) {
        if (out) addWord(frame, frame.arcs.node, cost, *out);
    } else if (frame.arcs.arcKind == RuleArcs::Reference) {
        const unsigned int state = frame.ruleStart + frame.arcs.node;
        const unsigned long long context = places_.enterRule({frame.context, state});
        enter({context, rules_.getReferencedState(state)}, cost);
    } else {
        const RuleNodeIndex node = data.skipTrivial(frame.arcs.target);
        if (!claim({frame.context, frame.ruleStart + node}, cost)) return false;
        const std::uint32_t type = RuleData::typeOf(data.nodes[node]);
        if (type != RuleData::RULE_TOKEN && type != RuleData::RULE_NAME_GARBAGE) {
            pending_.pushBack({node, cost});
        } else if (out) {
            addWord(frame, node, cost, *out);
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
