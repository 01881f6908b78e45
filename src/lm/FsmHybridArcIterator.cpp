/*
 * Walks the arcs that leave one hybrid state. The constructor finds out which sources the state
 * has, and `source_` and `index_` then form a cursor that moves through them. `findFrom` picks the
 * nearest label that a source offers, `seekLabel` starts over at the first source for it, and
 * `findNext` goes on from source to source. `setArc` works out cost and target and turns forbidden
 * arcs down, so that the search continues behind them. `minCost` answers for many labels at once
 * and leaves the cursor where it is.
 */
#include "lm/FsmHybridArcIterator.h"

#include <algorithm>

#include "fsm/FsmWeights.h"

namespace QEL {

namespace {

/// The label of the first arc whose label is this one or a higher one. `VOCABINDEXNULL` when there
/// is none.
template <class Arc>
unsigned int firstLabelFrom(const Array<Arc>& arcs, unsigned int label) {
    // A binary search, so the arcs must be sorted by label.
    const Arc* found = std::partition_point(
        arcs.begin(), arcs.end(), [label](const Arc& arc) { return arc.inpLabel < label; });
    return found == arcs.end() ? VOCABINDEXNULL : found->inpLabel;
}

/// The index of the next arc with this label, or -1.
template <class Arc>
int findBehind(const Array<Arc>& arcs, int index, unsigned int label) {
    // A negative index starts the search. Arcs of one label lie side by side, so later calls only
    // look one place further. With labels 3, 5, 5, 9 and label 5, index 1 gives 2, and index 2
    // gives -1 because 9 stands at place 3.
    if (index < 0) return findArc<Arc>(arcs, label);
    const int next = index + 1;
    return next < arcs.size() && arcs[next].inpLabel == label ? next : -1;
}

template <class Arc, class F>
void forEachWithLabel(const Array<Arc>& arcs, unsigned int label, F f) {
    for (int i = findBehind(arcs, -1, label); i >= 0; i = findBehind(arcs, i, label)) f(arcs[i]);
}

}  // namespace

template <class State>
FsmHybridArcIterator<State>::FsmHybridArcIterator(const State& state,
                                                  const FsmHybridTemplate<State>* fsm)
    : fsm_(fsm), state_(state), lmHistory_(state) {
    const bool isInGrammar = state.grammarState != State::kNoGrammar;
    leavingCost_ = fsm->grammarCost(state.grammarState);
    // An embedded grammar can be left only where it is complete, which is where its cost is
    // finite. Outside a grammar the cost is 0, so dictated text and new rules are both open.
    const bool canLeave = leavingCost_ < WORSTSCORE;
    if (canLeave) {
        add(Lm);
        add(Entry);
    }
    if (isInGrammar) {
        within_ = fsm->getGrammarArcs(state.grammarState);
        if (within_) add(Within);
    }
    if (canLeave && state.outerGrammarState != State::kNoGrammar) {
        addOuterSources(state.outerGrammarState);
    }
    // Must come before the next line, since `getEntryArcs` uses the machine of the embedded
    // grammars without testing for it.
    if (!fsm->grammarSet_) sources_ &= ~(1u << Entry);
    if (has(Entry)) entry_ = fsm->getEntryArcs();
}

template <class State>
void FsmHybridArcIterator<State>::addOuterSources(unsigned long long outerState) {
    const auto here = fsm_->getOuterGrammarEntryPoint(outerState);
    if (state_.newestWord() == VOCABINDEXNULL) {
        // The state lies in the outer grammar itself: its arcs go on, and dictated text may begin.
        outer_ = here->outerArcs;
        if (here->leadsToLm) {
            // A state in the outer grammar has no words of its own, so the model gets the context
            // of the transition. This state also carries the outer state, which `setArc` passes on
            // to each target in the text.
            lmHistory_ = here->lmEntryState;
        } else {
            // Takes back `Lm` and `Entry`, which the constructor has added already. Only the outer
            // arcs are left.
            sources_ = 0;
        }
    } else if (here->leadsToLm) {
        // The state lies in dictated text, behind which the grammar may go on.
        outer_ = fsm_->getOuterGrammarEntryPoint(here->grammarTarget)->outerArcs;
        entryWord_ = here->entryWord;
    }
    if (outer_) add(Outer);
}

template <class State>
int FsmHybridArcIterator<State>::size() const {
    // Counts arcs before `setArc` drops the forbidden ones, so a walk may meet fewer.
    int n = 0;
    if (has(Lm)) n += static_cast<int>(fsm_->getLmArcN());
    if (has(Within)) n += within_->size();
    if (has(Entry)) n += entry_->arcs.size();
    if (has(Outer)) n += outer_->size();
    return n;
}

template <class State>
void FsmHybridArcIterator<State>::compile() {
    if (!has(Lm)) return;
    // Makes a new line when words have joined the vocabulary. Others may hold the old one, so that
    // stays.
    const auto size = static_cast<int>(fsm_->lm_->vocab->getSize());
    if (scoreLine_ && scoreLine_->costs.size() >= size) return;
    const Array<unsigned int> history(ArrayRange<unsigned int>{
        lmHistory_.words.data(), lmHistory_.words.data() + State::kWordCount});
    Ref<ScoreLine> line(new ScoreLine);
    fsm_->lm_->negScoreLine(history, line->costs);
    scoreLine_ = line;
}

template <class State>
Ref<ScoreLine> FsmHybridArcIterator<State>::getAllScores(ScoreLine*) {
    compile();
    return scoreLine_;
}

template <class State>
ModelScore FsmHybridArcIterator<State>::lmCost(unsigned int word) {
    // Until somebody has asked for the whole line, each word is scored alone.
    if (!scoreLine_) return fsm_->lmCost(lmHistory_, word);
    // A word behind the end of the line has joined the vocabulary since the line was made.
    if (word >= static_cast<unsigned int>(scoreLine_->costs.size())) compile();
    return scoreLine_->costs[word];
}

template <class State>
ModelScore FsmHybridArcIterator<State>::ruleCost(unsigned int ruleToken) {
    // `WORSTSCORE` means that the rule has no cost of its own. Then the model's cost of the token
    // counts.
    const ModelScore own = fsm_->getGrammarRuleTransitionCost(ruleToken);
    return own == WORSTSCORE ? lmCost(ruleToken) : own;
}

template <class State>
ModelScore FsmHybridArcIterator<State>::outerWordCost() {
    // Without an entry word there is no text to end, or its transition names no closing word. The
    // arc then costs as much as a word inside a grammar.
    return entryWord_ == VOCABINDEXNULL ? fsm_->wordTransitionCost_ : lmCost(entryWord_);
}

template <class State>
bool FsmHybridArcIterator<State>::setArc(unsigned int label) {
    using Position = HybridPosition<State::kWordCount>;
    State target = lmHistory_;
    target.grammarState = Position::kNoGrammar;
    if (source_ == Lm) {
        target.addWord(label);
        cost = lmCost(label);
    } else if (source_ == Within) {
        const FsmCfgArc& arc = within_->arcs[index_];
        // Keeps the remembered words as they were on entry. The newest one is still the rule's
        // token, by which the cost of the next line is found when costs are carried forward.
        target = state_;
        target.grammarState = arc.next;
        cost = sumOfWeighted(arc.cost, fsm_->getWithinGrammarWordTransitionCost(target));
    } else if (source_ == Entry) {
        const HybridEntryArc& arc = entry_->arcs[index_];
        target.addWord(arc.ruleToken);
        target.grammarState = arc.grammarState;
        const ModelScore entering = ruleCost(arc.ruleToken);
        // The model's cost depends on the words before the rule, and the target has lost the
        // oldest of them. It is therefore recorded for the words inside the grammar. The token
        // must have been added to `target` by now, because the record is kept under the target's
        // words.
        if (fsm_->getGrammarRuleTransitionCost(arc.ruleToken) == WORSTSCORE) {
            fsm_->updateGrammarTransitionCostMatrix(target, entering);
        }
        cost = sumOfWeighted(arc.cost, entering);
    } else {
        const FsmCfgArc& arc = outer_->arcs[index_];
        // Having no words is what marks a state as lying in the outer grammar itself.
        target.clearWords();
        target.outerGrammarState = arc.next;
        cost = sumOfWeighted(arc.cost, outerWordCost());
    }
    if (source_ != Within) cost = sumOfWeighted(cost, leavingCost_);
    // Tested before `pack`, so that a forbidden target is not entered among the numbered states.
    if (cost >= WORSTSCORE) return false;
    next = fsm_->pack(target);
    inpLabel = label;
    return true;
}

template <class State>
bool FsmHybridArcIterator<State>::stepWithinSource(unsigned int label) {
    if (!has(source_)) return false;
    if (source_ == Lm) {
        using Table = typename FsmHybridTemplate<State>::WordTable;
        // The model has one arc per word. The first call moves `index_` from -1 to 0, and the
        // second ends the source.
        const bool isFirst = index_ < 0;
        index_ = 0;
        return isFirst && (fsm_->getWordTable().flags[label] & Table::IsProducible);
    }
    index_ = source_ == Entry ? findBehind(entry_->arcs, index_, label)
                              : findBehind(arcsOf(source_), index_, label);
    return index_ >= 0;
}

template <class State>
bool FsmHybridArcIterator<State>::findNext(unsigned int label) {
    while (source_ != None) {
        // Several arcs of one source may share the label, so the source is used up before the next
        // one is tried.
        while (stepWithinSource(label)) {
            if (setArc(label)) return valid = true;
        }
        source_ = static_cast<Source>(source_ + 1);
        index_ = -1;
    }
    return valid = false;
}

template <class State>
bool FsmHybridArcIterator<State>::seekLabel(unsigned int label) {
    using Table = typename FsmHybridTemplate<State>::WordTable;
    const Array<unsigned char>& flags = fsm_->getWordTable().flags;
    // Rule tokens only stand in the remembered words and are no labels of arcs. Labels behind the
    // vocabulary have no arcs either.
    const bool isWord =
        label < static_cast<unsigned int>(flags.size()) && !(flags[label] & Table::IsRuleToken);
    source_ = isWord ? Lm : None;
    index_ = -1;
    return findNext(label);
}

template <class State>
bool FsmHybridArcIterator<State>::findFrom(unsigned int label) {
    using Table = typename FsmHybridTemplate<State>::WordTable;
    const Array<unsigned char>& flags = fsm_->getWordTable().flags;
    const auto n = static_cast<unsigned int>(flags.size());
    while (true) {
        unsigned int nearest = VOCABINDEXNULL;
        if (has(Lm)) {
            unsigned int word = label;
            while (word < n && !(flags[word] & Table::IsProducible)) ++word;
            if (word < n) nearest = word;
        }
        if (has(Within)) nearest = std::min(nearest, firstLabelFrom(within_->arcs, label));
        if (has(Entry)) nearest = std::min(nearest, firstLabelFrom(entry_->arcs, label));
        if (has(Outer)) nearest = std::min(nearest, firstLabelFrom(outer_->arcs, label));
        if (nearest == VOCABINDEXNULL) {
            source_ = None;
            return valid = false;
        }
        // Fails when all arcs of this label are forbidden. The search then goes on behind the
        // label.
        if (seekLabel(nearest)) return true;
        label = nearest + 1;
    }
}

template <class State>
bool FsmHybridArcIterator<State>::nextArc(bool sameLabel) {
    // A failing `findNext` leaves `inpLabel` alone, so the next line can still count on from it.
    if (valid && findNext(inpLabel)) return true;
    return !sameLabel && findFrom(inpLabel + 1);
}

template <class State>
void FsmHybridArcIterator<State>::minCost(const ArrayRange<unsigned int>& labels,
                                          Array<ModelScore>& costs) {
    using Table = typename FsmHybridTemplate<State>::WordTable;
    const int n = labels.size();
    if (costs.size() < n) costs.resize(n);
    const Array<unsigned char>& flags = fsm_->getWordTable().flags;
    const auto flagsOf = [&](unsigned int word) {
        return word < static_cast<unsigned int>(flags.size()) ? flags[word] : 0;
    };
    if (has(Lm)) {
        compile();
        const ModelScore* line = scoreLine_->costs.data();
        for (int i = 0; i < n; ++i) {
            costs[i] = flagsOf(labels[i]) & Table::IsProducible ? line[labels[i]] : WORSTSCORE;
        }
        // Spares the second pass for plain dictated text, where nothing is left.
        if (leavingCost_.raw() != 0) {
            for (int i = 0; i < n; ++i) costs[i] = sumOfWeighted(costs[i], leavingCost_);
        }
    } else {
        std::fill(costs.begin(), costs.end(), WORSTSCORE);
    }
    // Several arcs may carry one label, and the cheapest wins. `wordCost` is a function so that it
    // runs only for a matching arc, since the cost inside a grammar can throw.
    const auto takeLowest = [&](Source source, auto wordCost) {
        for (int i = 0; i < n; ++i) {
            forEachWithLabel(arcsOf(source), labels[i], [&](const FsmCfgArc& arc) {
                costs[i] = min(costs[i], sumOfWeighted(arc.cost, wordCost()));
            });
        }
    };
    if (has(Within)) {
        takeLowest(Within, [&] { return fsm_->getWithinGrammarWordTransitionCost(state_); });
    }
    if (has(Entry)) {
        for (int i = 0; i < n; ++i) {
            // Saves the search for words with which no rule begins.
            if (!(flagsOf(labels[i]) & Table::BeginsRule)) continue;
            forEachWithLabel(entry_->arcs, labels[i], [&](const HybridEntryArc& arc) {
                costs[i] =
                    min(costs[i], sumOfWeighted(arc.cost, ruleCost(arc.ruleToken), leavingCost_));
            });
        }
    }
    if (has(Outer)) {
        takeLowest(Outer, [&] { return sumOfWeighted(outerWordCost(), leavingCost_); });
    }
}

template class FsmHybridArcIterator<FsmHybridState>;
template class FsmHybridArcIterator<FsmHybridState3o>;
template class FsmHybridArcIterator<FsmHybridState4>;
template class FsmHybridArcIterator<FsmHybridState4o>;

}  // namespace QEL
