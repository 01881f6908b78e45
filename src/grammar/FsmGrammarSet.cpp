#include "grammar/FsmGrammarSet.h"

#include <algorithm>

#include "fsm/FsmTools.h"
#include "grammar/GrammarPathSearch.h"
#include "grammar/Rule.h"

namespace QEL {

namespace {

/// How much memory for arcs is kept for the next state. The start of a large grammar needs far more
/// than other states.
constexpr int kSpareN = 4096;
constexpr int kManyArcs = 1024;

}  // namespace

FsmGrammarSet::FsmGrammarSet(GrammarSet* grammarSet, Vocab* vocab, unsigned int arcCacheCapacity,
                             const Array<unsigned int>& vocXMap)
    : FsmGrammarSetAbstract(grammarSet, vocab, vocXMap),
      places_(*rules_),
      bundles_(places_, rules_->recursive),
      arcCache_(static_cast<int>(std::min(arcCacheCapacity, 0x7FFFFFFFu))),
      walk_(places_, *rules_, vocXMap_) {}

Ref<RefObject> FsmGrammarSet::readAndConstruct(ObjectInputStream* in, Vocab*, Vocab*) {
    constexpr unsigned int kArcCacheCapacity = 5000;
    Ref<Vocab> vocab;
    readNonNull(in, vocab);
    Ref<GrammarSet> set;
    readNonNull(in, set);
    set->commit();
    return new FsmGrammarSet(set.get(), vocab.get(), kArcCacheCapacity);
}

void FsmGrammarSet::setUsableBits(int bits) {
    const int before = usableBits_;
    FsmGrammarSetAbstract::setUsableBits(bits);
    if (stateN_ >= 1ULL << (bits - 1)) {
        usableBits_ = before;
        QEL_THROW(IndexOutOfBoundsException, "Too many grammar states for the usable bits.");
    }
    const unsigned long long flag = 1ULL << (bits - 1);
    places_.setStateBound(flag);
    bundles_.setFlag(flag);
}

unsigned long long FsmGrammarSet::initialRuleStateX(const String& ruleName) const {
    const unsigned int start = rules_->getRuleStart(ruleName);
    // Throws when the set has no such grammar.
    if (start == CompiledRules::kNoState) grammarSet_->getRuleStartIndex(ruleName);
    return start + 1;
}

Array<unsigned long long> FsmGrammarSet::getTopLevelRuleStates() const {
    Array<unsigned long long> states;
    for (unsigned int start : rules_->getEntryPoints()) states.pushBack(start + 1ULL);
    return states;
}

String FsmGrammarSet::toString() const {
    if (isRecursive()) QEL_THROW(GrammarException, "Grammar recursive.");
    return FsmTools::toString(this);
}

String FsmGrammarSet::toString(unsigned long long state) const {
    if (!isStateAmbiguous(state)) return String::valueOf(static_cast<long long>(state));
    return "stateBundle " + String::valueOf(static_cast<long long>(bundles_.numberOf(state)));
}

Ref<FsmArcIterator> FsmGrammarSet::arcs(unsigned long long state) const {
    if (Ref<FsmArcIterator> cached = arcCache_.getCache(state)) return cached;
    Array<FsmCfgArc> arcs;
    arcs.swap(spareArcs_);
    arcs.resize(0);
    if (isStateAmbiguous(state)) {
        const FsmWeightedBundle bundle = bundles_.membersOf(state);
        int i = 0;
        if (!bundles_.isWeighted(state)) {
            // The first member lies outermost. Where phrases can be repeated, it is the same in
            // thousands of bundles and leads to all phrases, so its arcs come from the cache.
            const Ref<FsmArcIterator> first = this->arcs(bundle.states[i++]);
            arcs = checkedCast<FsmArrayArcIterator>(first.get())->arcs;
        }
        // Walks from the others at once, since they may lead to the same thousands of places.
        walk_.begin(GrammarWalk::Limit::Stop);
        for (; i < bundle.states.size(); ++i) {
            walk_.findArcs(places_.placeOf(bundle.states[i]), bundle.costOf(i), arcs);
        }
    } else if (state == 0) {
        for (unsigned int entry : rules_->getEntryPoints()) {
            walk_.begin();
            walk_.findArcs({0, entry}, ModelScore(0), arcs);
        }
    } else if (stateN_ != 0) {
        walk_.begin();
        walk_.findArcs(places_.placeOf(state), ModelScore(0), arcs);
    }
    bundles_.cleanupArcs(arcs);
    const Ref<FsmArrayArcIterator> iterator(new FsmArrayArcIterator);
    iterator->arcs.construct_(arcs.begin(), arcs.end());
    if (arcs.size() >= kManyArcs) iterator->indexLabels();
    iterator->begin();
    arcCache_.putCache(state, iterator.get());
    if (arcs.capacity() <= kSpareN) arcs.swap(spareArcs_);
    return iterator;
}

ModelScore FsmGrammarSet::cost(unsigned long long state) const {
    const unsigned int known = costs_.getIndex(state);
    if (known != costs_.none) return costs_.valueAt(known);
    ModelScore result = WORSTSCORE;
    if (isStateAmbiguous(state)) {
        walk_.begin();  // Else the places of the walk before would count as visited.
        long long left = GrammarWalk::kMaxPlaces;
        const FsmWeightedBundle bundle = bundles_.membersOf(state);
        for (int i = 0; i < bundle.states.size(); ++i) {
            result = min(result, addRuleCosts(cost(bundle.states[i]), bundle.costOf(i)));
            if (result <= bundle.costOf(i)) break;
            left -= walk_.takeVisitedCount();
            if (left < 0) break;
        }
    } else if (state == 0) {
        for (unsigned int entry : rules_->getEntryPoints()) {
            walk_.begin();
            result = min(result, walk_.computeCost({0, entry}));
        }
    } else if (stateN_ != 0) {
        walk_.begin();
        result = walk_.computeCost(places_.placeOf(state, "cost:"));
    }
    costs_.put(state, result);
    return result;
}

void FsmGrammarSet::checkStart(unsigned long long state) const {
    if (state == 0) return;
    for (unsigned int entry : rules_->getEntryPoints()) {
        if (state == entry + 1ULL) return;
    }
    QEL_THROW(IllegalArgumentException, "The path does not start where a rule begins.");
}

Ref<IRuleParse> FsmGrammarSet::getRuleParse(const Array<unsigned long long>& states,
                                            const Array<String>& words) const {
    if (states.size() != words.size() + 1) {
        QEL_THROW(IllegalArgumentException, "len(states) should equal len(tokens)+1");
    }
    if (words.empty()) return getRuleParseForEmpty();
    const Ref<CFGTokenVocab> vocabulary = grammarSet_->getTokenVocab();
    Array<unsigned int> tokens;
    Array<unsigned int> labels;
    for (const String& word : words) {
        const unsigned int token = rules_->findToken(word, *vocabulary);
        if (token == static_cast<unsigned int>(rules_->tokens.size())) {
            QEL_THROW(NoSuchElementException, "Undefined word:" + word);
        }
        tokens.pushBack(token);
        labels.pushBack(vocXMap_[token]);
    }
    checkStart(states[0]);
    Array<unsigned long long> plain(states);
    for (int i = 1; i < plain.size(); ++i) {
        if (isStateAmbiguous(plain[i]) && !disambiguate(i, plain, labels)) {
            QEL_THROW(IllegalArgumentException, "Illegal state sequence");
        }
        if (plain[i] == 0 || stateN_ == 0) {
            QEL_THROW(IllegalArgumentException, "Illegal state sequence");
        }
    }
    GrammarPathSearch search(places_, *rules_);
    Array<unsigned int> path;
    for (int i = 0; i < tokens.size(); ++i) {
        search.append(plain[i], plain[i + 1], tokens[i], path);
        // Without the last state, since the next segment begins with it.
        path.resize(path.size() - 1);
    }
    if (path.empty()) return nullptr;
    const unsigned int end = rules_->getRuleEnd(rules_->getRuleIndex(path[0]));
    if (plain.back() == end + 1ULL) {
        path.pushBack(end);
    } else {
        search.append(plain.back(), end + 1ULL, GrammarPathSearch::kNoToken, path);
    }
    return rules_->getRuleParse(path);
}

/// Whether the word can come next. May be wrong in saying yes, since it only looks at the node
/// itself.
bool FsmGrammarSet::mayRead(unsigned long long state, unsigned int label) const {
    const unsigned int node = places_.placeOf(state).state;
    const unsigned int rule = rules_->getRuleIndex(node);
    const RuleData& data = *rules_->ruleData[rule];
    const std::uint32_t word = data.nodes[node - rules_->ruleStarts[rule]];
    if (RuleData::typeOf(word) != RuleData::RULE_TOKEN) return true;
    const std::uint32_t token = RuleData::payloadOf(word);
    return token < static_cast<std::uint32_t>(vocXMap_.size()) && vocXMap_[token] == label;
}

/// Replaces a run of bundles from `first` on by single states: those of the cheapest way to the
/// plain state behind the run, or to the end of the sentence. Of equal ways, the one with the
/// lowest first state wins, then the lowest second one, and so on.
bool FsmGrammarSet::disambiguate(int first, Array<unsigned long long>& states,
                                 const Array<unsigned int>& labels) const {
    struct Step {
        ModelScore cost;
        unsigned long long state;
        int previous;
    };
    const int n = states.size();
    // Refuses half a phrase early, since it would take longest.
    if (isStateAmbiguous(states[n - 1]) && cost(states[n - 1]) >= WORSTSCORE) return false;
    Array<Step> steps{{ModelScore(0), states[first - 1], -1}};
    Array<FsmCfgArc> found;
    int begin = 0;
    int end = first;
    for (bool inRun = true; inRun && end < n; ++end) {
        inRun = isStateAmbiguous(states[end]);
        Array<unsigned long long> targets = bundles_.membersOf(states[end]).states;
        if (bundles_.isWeighted(states[end])) std::sort(targets.begin(), targets.end());
        const unsigned int label = labels[end - 1];
        const auto take = [&](unsigned long long state, ModelScore wayCost, int previous) {
            if (wayCost < WORSTSCORE && (end + 1 == n || mayRead(state, labels[end])) &&
                std::binary_search(targets.begin(), targets.end(), state)) {
                steps.pushBack({wayCost, state, previous});
            }
        };
        const int stepN = steps.size();
        walk_.begin(GrammarWalk::Limit::Stop);
        for (int i = begin; i < stepN; ++i) {
            const Step step = steps[i];
            // Mostly, arcs that take long to find are in the cache. From many states, which may all
            // lead to the same places, a walk is faster.
            Ref<FsmArcIterator> known;
            if (end == first) {
                known = arcs(step.state);
            } else if (stepN - begin < FsmStateBundles::kManyTargets) {
                known = arcCache_.getCache(step.state);
            }
            if (!known) {
                found.resize(0);
                walk_.findArcs(places_.placeOf(step.state), step.cost, found);
                for (const FsmCfgArc& arc : found) {
                    if (arc.inpLabel == label) take(arc.next, arc.cost, i);
                }
                continue;
            }
            const auto& list = checkedCast<FsmArrayArcIterator>(known.get())->arcs;
            const int at = findArc<FsmCfgArc>(list, label);
            for (int a = at; a >= 0 && a < list.size() && list[a].inpLabel == label; ++a) {
                const FsmWeightedBundle next = bundles_.membersOf(list[a].next);
                const ModelScore wayCost = addRuleCosts(step.cost, list[a].cost);
                for (int m = 0; m < next.states.size(); ++m) {
                    take(next.states[m], addRuleCosts(wayCost, next.costOf(m)), i);
                }
            }
        }
        begin = stepN;
        std::sort(steps.begin() + begin, steps.end(), [](const Step& a, const Step& b) {
            if (a.cost != b.cost) return a.cost < b.cost;
            return a.previous != b.previous ? a.previous < b.previous : a.state < b.state;
        });
    }
    const bool isExit = isStateAmbiguous(states[end - 1]);
    int best = -1;
    ModelScore least = WORSTSCORE;
    for (int i = begin; i < steps.size() && steps[i].cost < least; ++i) {
        const ModelScore total =
            addRuleCosts(steps[i].cost, isExit ? cost(steps[i].state) : ModelScore(0));
        if (total >= least) continue;
        least = total;
        best = i;
    }
    if (best < 0) return false;
    for (int k = end - 1; k >= first; --k) {
        states[k] = steps[best].state;
        best = steps[best].previous;
    }
    return true;
}

Ref<IRuleParse> FsmGrammarSet::getRuleParseForEmpty() const {
    GrammarPathSearch search(places_, *rules_);
    Array<unsigned int> bestPath;
    ModelScore best = WORSTSCORE;
    for (unsigned int entry : rules_->getEntryPoints()) {
        Array<unsigned int> path;
        const ModelScore cost = search.appendEmpty(entry, path);
        if (cost >= best) continue;
        best = cost;
        bestPath = std::move(path);
    }
    if (best >= WORSTSCORE) QEL_THROW(GrammarException, "no valid empty parse in grammar");
    return rules_->getRuleParse(bestPath);
}

Array<Ref<IRuleParse>> FsmGrammarSet::getRuleParses(const Array<String>& words) const {
    struct Step {
        unsigned long long state;
        int previous;
    };
    Array<Ref<IRuleParse>> parses;
    if (words.empty()) return parses;
    Array<unsigned int> labels;
    for (const String& word : words) {
        labels.pushBack(vocab_->getIndex(word));
        if (labels.back() == VOCABINDEXNULL) {
            QEL_THROW(NoSuchElementException, "Undefined word:" + word);
        }
    }
    Array<Step> steps;
    steps.pushBack({initial(), -1});
    int begin = 0;
    for (unsigned int label : labels) {
        const int end = steps.size();
        for (int i = begin; i < end; ++i) {
            const Ref<FsmArcIterator> iterator = arcs(steps[i].state);
            for (bool more = iterator->seekLabel(label); more; more = iterator->nextArc(true)) {
                for (unsigned long long member : bundles_.membersOf(iterator->next).states) {
                    steps.pushBack({member, i});
                }
            }
        }
        begin = end;
    }
    for (int i = begin; i < steps.size(); ++i) {
        if (cost(steps[i].state) >= WORSTSCORE) continue;
        Array<unsigned long long> states;
        for (int s = i; s != -1; s = steps[s].previous) states.pushBack(steps[s].state);
        std::reverse(states.begin(), states.end());
        parses.pushBack(getRuleParse(states, words));
    }
    return parses;
}

}  // namespace QEL
