#include "grammar/GrammarPathSearch.h"

#include <algorithm>

#include "grammar/GrammarWalk.h"
#include "grammar/Rule.h"

namespace QEL {

namespace {

/// A record takes ten times as much memory as a place of a walk.
constexpr int kMaxRecords = 1 << 19;

}  // namespace

void GrammarPathSearch::append(unsigned long long from, unsigned long long to, unsigned int token,
                               Array<unsigned int>& path) {
    layWaypoints(from, to);
    if (find(token, path) >= WORSTSCORE) {
        QEL_THROW(IllegalArgumentException, "Couldn't re-construct path.");
    }
}

ModelScore GrammarPathSearch::appendEmpty(unsigned int entry, Array<unsigned int>& path) {
    waypoints_ = {{0, entry}, {0, rules_.getRuleEnd(rules_.getRuleIndex(entry))}};
    return find(kNoToken, path);
}

/// The places that a path must pass: where rules are entered and left.
void GrammarPathSearch::layWaypoints(unsigned long long from, unsigned long long to) {
    const bool fromStart = from == 0;
    const GrammarPlace last = places_.placeOf(to);
    const GrammarPlace first = fromStart ? GrammarPlace{0, 0} : places_.placeOf(from);
    waypoints_.resize(0);
    unsigned long long context = last.context;
    for (; context > first.context; context = places_.contextAt(context).caller) {
        const GrammarPlaces::Context& call = places_.contextAt(context);
        waypoints_.pushBack({call.caller, ruleStart(call.back)});
    }
    std::reverse(waypoints_.begin(), waypoints_.end());
    if (waypoints_.empty()) {
        waypoints_.pushBack({0, fromStart ? ruleStart(last.state) : 0});
    }
    if (!fromStart) waypoints_[0] = first;
    context = first.context;
    for (; context > last.context; context = places_.contextAt(context).caller) {
        const GrammarPlaces::Context& call = places_.contextAt(context);
        waypoints_.pushBack({call.caller, call.back});
    }
    if (first.context <= last.context || !(waypoints_.back() == last)) {
        waypoints_.pushBack(last);
    }
}

void GrammarPathSearch::open(int record) {
    stack_.pushBack(~record);
    const Key& key = records_[record].key;
    // Of several the first one stays open longest.
    if (!liesBehind(key.place, key.consumed)) {
        opened_.put(visitOf(key.place, key.consumed), record);
    }
    records_[record].isOpen = true;
}

/// Whether the present path has been there.
bool GrammarPathSearch::liesBehind(const GrammarPlace& place, bool consumed) const {
    const int* const record = opened_.find(visitOf(place, consumed));
    if (!record || *record >= records_.size() || !records_[*record].isOpen) return false;
    // It may be of a former search.
    const Key& key = records_[*record].key;
    return key.place == place && key.consumed == consumed;
}

void GrammarPathSearch::push(const Key& key, int parent, ModelScore cost) {
    if (records_.size() == kMaxRecords) QEL_THROW(IllegalStateException, "State space overflow");
    stack_.pushBack(records_.pushBack({key, parent, cost}));
}

/// Depth first; the first of several cheapest paths wins. What follows from a record hangs on its
/// key alone, so another with the same key is only followed when it is cheaper.
ModelScore GrammarPathSearch::find(unsigned int token, Array<unsigned int>& path) {
    const auto waypointCount = static_cast<unsigned int>(waypoints_.size());
    records_.resize(0);
    stack_.resize(0);
    if (followed_.getSize()) followed_.removeAllElements();
    int bestRecord = -1;
    ModelScore best = WORSTSCORE;
    push({waypoints_[0], 1, token == kNoToken, false}, -1, ModelScore::fromRaw(0));
    while (!stack_.empty() && best.raw() != 0) {
        const int r = stack_.takeBack();
        if (r < 0) {
            records_[~r].isOpen = false;
            followed_.put(records_[~r].key, records_[~r].cost);
            continue;
        }
        const FsmGrammarSetBackPointer record = records_[r];
        if (bestRecord != -1 && record.cost >= best) continue;
        const int known = followed_.getIndex(record.key);
        if (known != followed_.none && followed_.valueAt(known) <= record.cost) continue;
        Key key = record.key;
        if (key.place == waypoints_[key.next]) {
            const bool isLast = key.next + 1 == waypointCount;
            if (key.consumed && isLast) {
                if (record.cost < best) {
                    best = record.cost;
                    bestRecord = r;
                }
                continue;
            }
            open(r);
            if (key.consumed) {
                ++key.next;
            } else if (!key.split) {
                // The word may come before the waypoint is passed again, or after.
                if (!isLast) {
                    push({key.place, key.next + 1, false, false}, record.parent, record.cost);
                }
                key.split = true;
            } else if (isLast) {
                continue;
            } else {
                ++key.next;
            }
        } else {
            open(r);
        }
        expand(r, key, token);
    }
    if (bestRecord == -1) return WORSTSCORE;
    const int begin = path.size();
    for (int r = bestRecord; r != -1; r = records_[r].parent) {
        path.pushBack(records_[r].key.place.state);
    }
    std::reverse(path.begin() + begin, path.end());
    return best;
}

void GrammarPathSearch::expand(int parent, const Key& key, unsigned int token) {
    const GrammarPlace place = key.place;
    const ModelScore cost = records_[parent].cost;
    const unsigned int rule = rules_.getRuleIndex(place.state);
    const unsigned int start = rules_.ruleStarts[rule];
    const auto pushAt = [&](const GrammarPlace& next, bool consumed, ModelScore wayCost) {
        push({next, key.next, consumed, key.split}, parent, wayCost);
    };
    RuleArcs arcs;
    arcs.ruleData = rules_.ruleData[rule].get();
    arcs.restart(place.state - start);
    if (arcs.ruleData->isEnd(arcs.node) && place.context != 0) {
        const GrammarPlaces::Context& call = places_.contextAt(place.context);
        pushAt({call.caller, call.behindCall}, key.consumed, cost);
        return;
    }
    const auto isToken = [](std::uint32_t word) {
        const std::uint32_t type = RuleData::typeOf(word);
        return type == RuleData::RULE_TOKEN || type == RuleData::RULE_NAME_GARBAGE;
    };
    while (arcs.nextArc()) {
        const GrammarPlace target{place.context, start + arcs.target};
        if (arcs.arcKind == RuleArcs::Reference) {
            pushAt({places_.enterRule(place), rules_.getReferencedState(place.state)}, key.consumed,
                   cost);
        } else if (arcs.arcKind == RuleArcs::Token) {
            if (!key.consumed && RuleData::payloadOf(arcs.word()) == token) {
                pushAt(target, true, cost);
            }
        } else {
            // Only where the path branches: a look from each place of a row would take the square
            // of its length.
            if (!key.consumed && arcs.arcNumber > 0) {
                const RuleData& data = *arcs.ruleData;
                const RuleNodeIndex next = data.skipTrivial(arcs.target);
                if (isToken(data.nodes[next])) {
                    if (RuleData::payloadOf(data.nodes[next]) != token) continue;
                    // Nor can it end before another word than the one that is looked for.
                    const RuleNodeIndex behind = data.skipTrivial(next + 1);
                    const GrammarPlace end{place.context, start + behind};
                    if (isToken(data.nodes[behind]) && !(end == waypoints_.back())) continue;
                }
            }
            if (liesBehind(target, key.consumed)) continue;
            pushAt(target, key.consumed, addRuleCosts(cost, scoreOfRuleCost(arcs.cost)));
        }
    }
}

}  // namespace QEL
