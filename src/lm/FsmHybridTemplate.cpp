/*
 * Joins an N-gram model with grammars inside dictated text and, for some state types, grammars
 * around it. Setting grammars adds their tokens to the vocabulary, builds a machine, and drops the
 * cached arcs, flags and entry points, which const methods build again on demand. `arcs` hands a
 * state to the iterator, which comes back here for costs, entry arcs and packed targets. While
 * `isHybrid` is false, states are plain N-gram ids and the grammar parts are passed over. Paths of
 * states can be turned back into rule parses, and the settings are stored and read in one fixed
 * order.
 */
#include "lm/FsmHybridTemplate.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "base/Log.h"
#include "base/ObjectOutputStream.h"
#include "fsm/FsmWeights.h"
#include "grammar/FsmGrammarSet.h"
#include "grammar/FsmGrammarSetCompact.h"
#include "grammar/FsmGrammarSetDet.h"
#include "lattice/Hypo.h"
#include "lm/FsmHybridArcIterator.h"

namespace QEL {

namespace {

/// Marks the default cost among the stored costs of rules.
constexpr ModelScore kDefaultCostMark = ModelScore::fromRaw(0x4D28F);

// Contexts are stored with this many words for each state type, so the stored form has the same
// layout for all.
constexpr int kStoredContextSize = 3;

IWriter& info() { return *Log::getInfo(); }

/// Whether the states of a grammar machine fit into so many bits. It has a state for each node and
/// each chain of calls.
bool fits(const GrammarSet& set, int bits) {
    // Half the range of the field. For 8 bits the limit is 128: with 9 call chains, 12 states give
    // 10 * 12 = 120 and fit, while 13 give 130 and don't. Testing `callN` first bounds the factor
    // before it is multiplied.
    const std::uint64_t limit = 1ULL << (bits - 1);
    const std::uint64_t callN = set.getCompiledRules()->countCallChains();
    return callN < limit && (callN + 1) * set.getStateN() < limit;
}

// The rule "numbers.digit" gets the token "<numbers.digit>". `addRuleTokens` and `getEntryArcs`
// must build it alike, or the rule is not found.
String ruleTokenOf(const String& ruleName) { return "<" + ruleName + ">"; }

}  // namespace

template <class State>
FsmHybridTemplate<State>::FsmHybridTemplate(LanguageModel* lm) : FsmHybridBase(lm), lm_(lm) {
    const unsigned int start = lm->vocab->getIndex("<s>");
    if (start == VOCABINDEXNULL && !State::kBits.countsWords) {
        QEL_THROW(IllegalStateException, "FsmHybrid: Vocab items <s> missing.");
    }
    baseInitialState_.words.fill(start);
    // Packing throws when something doesn't fit into a state, so this shows at construction.
    pack(baseInitialState_);
    initialState_ = defaultInitialState_ = baseInitialState_;
    defaultInitialHistory_.words.fill(start);
    initialHistory_ = defaultInitialHistory_;
}

template <class State>
unsigned long long FsmHybridTemplate<State>::initial() const {
    // The start is kept in both forms, since grammars may come and go while the machine lives.
    return isHybrid() ? pack(initialState_) : initialHistory_.id();
}

template <class State>
unsigned long long FsmHybridTemplate<State>::defaultInitial() const {
    return isHybrid() ? pack(defaultInitialState_) : defaultInitialHistory_.id();
}

template <class State>
void FsmHybridTemplate<State>::setInitialState(const Array<unsigned int>& words) {
    if (kHasOuterGrammars && outerGrammarSet_) {
        info() << "FsmHybridTemplate::setInitialState: Overriding initial state of outer grammar "
                  "FsmHybrid; won't have any effect.\n";
        return;
    }
    State state;
    state.clearWords();
    // The last words count, and they are set against the end. With two remembered words, "a b c"
    // gives "b c", and "c" alone gives the start word and "c".
    const int n = std::min(words.size(), kWordCount);
    std::copy(words.end() - n, words.end(), state.words.end() - n);
    NgramState history = defaultInitialHistory_;
    for (int i = 0; i < kWordCount; ++i) {
        // A gap must be filled: a newest word of `VOCABINDEXNULL` would mean that the state lies
        // in an outer grammar.
        if (state.words[i] == VOCABINDEXNULL) {
            state.words[i] = baseInitialState_.words[i];
        } else {
            history.words[i] = state.words[i];
        }
    }
    initialHistory_ = history;
    pack(state);
    initialState_ = state;
}

template <class State>
void FsmHybridTemplate<State>::resetInitialState() {
    initialHistory_ = defaultInitialHistory_;
    initialState_ = defaultInitialState_;
}

template <class State>
Ref<FsmArcIterator> FsmHybridTemplate<State>::arcs(unsigned long long state) const {
    if (!isHybrid()) return arcsAfter(lm_.get(), NgramState(state));
    const Ref<FsmArcIterator> arcs(new FsmHybridArcIterator<State>(unpack(state), this));
    arcs->begin();
    return arcs;
}

template <class State>
ModelScore FsmHybridTemplate<State>::lmCost(const State& history, unsigned int word) const {
    std::array<unsigned int, kWordCount + 1> words;
    *std::copy(history.words.begin(), history.words.end(), words.begin()) = word;
    // The words are ordered from oldest to newest. For two remembered words the array is "a b
    // word", and the 2 passed here is the index of the word to score.
    return LanguageModel::toCost(lm_->score(words.data(), kWordCount));
}

template <class State>
ModelScore FsmHybridTemplate<State>::grammarCost(unsigned long long grammarState) const {
    // Outside a grammar nothing has to be ended. A grammar state whose machine has been removed
    // can't be ended at all.
    if (grammarState == State::kNoGrammar) return ModelScore(0);
    return grammarFsm_ ? grammarFsm_->cost(grammarState) : WORSTSCORE;
}

template <class State>
ModelScore FsmHybridTemplate<State>::cost(unsigned long long id) const {
    State state;
    if (isHybrid()) {
        state = unpack(id);
    } else {
        state.words = NgramState(id).words;
    }
    const ModelScore inside = grammarCost(state.grammarState);
    // An embedded grammar that is not complete forbids the path to end here.
    if (inside >= WORSTSCORE) return WORSTSCORE;

    unsigned int exitWord = getExitSymbol();
    ModelScore outside(0);
    if (outerGrammarSet_) {
        // The state lies in the outer grammar itself. There is no dictated text to close, so no
        // exit word is scored.
        if (state.newestWord() == VOCABINDEXNULL) {
            return sumOfWeighted(inside, outerGrammarFsm_->cost(state.outerGrammarState));
        }
        const Ref<EntryPoint> entry = getOuterGrammarEntryPoint(state.outerGrammarState);
        if (!entry->leadsToLm) return WORSTSCORE;
        // Inside dictated text the state remembers where the outer grammar was left. The path ends
        // as if the text's token had been taken, so the target's cost counts, and the transition's
        // word takes the place of the exit symbol.
        outside = outerGrammarFsm_->cost(entry->grammarTarget);
        exitWord = entry->entryWord;
    }
    if (outside >= WORSTSCORE || exitWord == VOCABINDEXNULL) return sumOfWeighted(inside, outside);
    return sumOfWeighted(inside, outside, lmCost(state, exitWord));
}

template <class State>
String FsmHybridTemplate<State>::toString(unsigned long long state) const {
    const Vocab* vocab = lm_->vocab.get();
    return isHybrid() ? unpack(state).toString(vocab) : NgramState(state).toString(vocab);
}

template <class State>
void FsmHybridTemplate<State>::flushTransientCaches() {
    const Ref<HybridStateMapper> mapper(new HybridStateMapper);
    // The start states outlive the flush, so they must be known to the new mapper before it
    // replaces the old one. States numbered earlier must not be used afterwards.
    for (const State* state : {&initialState_, &defaultInitialState_, &baseInitialState_}) {
        state->pack(*mapper);
    }
    stateMapper_ = mapper;
    // Entry points are kept by outer state, and the same number means something else once the
    // outer machine has changed.
    outerEntryPoints_.removeAllElements();
}

template <class State>
void FsmHybridTemplate<State>::forgetGrammarArcs() {
    // These three go together: building the entry arcs also collects the rule tokens, and the word
    // table is made from both.
    entryArcs_ = nullptr;
    grammarRuleTokens_.removeAllElements();
    wordTable_.isValid = false;
}

template <class State>
void FsmHybridTemplate<State>::addTokens(const GrammarSet& set) {
    Vocab& vocab = *lm_->vocab;
    const Ref<CFGTokenVocab> tokens = set.getTokenVocab();
    tokens->texts.forEach([&](unsigned int i) {
        const String token = tokens->texts.keyAt(i);
        // A word that the model already has keeps its activation, so it can still be dictated
        // although a grammar uses it.
        if (vocab.getIndex(token) != VOCABINDEXNULL) return;
        vocab.put(token);
        // The word is only in grammars, so it can't be dictated.
        setLmWordActivation(token, false);
    });
}

template <class State>
void FsmHybridTemplate<State>::addRuleTokens(const GrammarSet& set) {
    Vocab& vocab = *lm_->vocab;
    for (unsigned int entry : set.getEntryPoints()) {
        const String token = ruleTokenOf(set.getGrammarName(entry) + "." + set.getRuleName(entry));
        // The model can score this token itself, so it gets no default cost.
        if (vocab.getIndex(token) != VOCABINDEXNULL) continue;
        info() << "Active public rule " << token
               << " does not appear in LM vocab - add to lm Vocab and use fudge factor as "
                  "weights\n";
        if (defaultGrammarTransitionCost_ != WORSTSCORE) {
            // Stores a mark and not the cost, so that a later change of the default also reaches
            // this rule.
            setGrammarRuleTransitionCost(token, kDefaultCostMark);
        }
        // Needed when there is no default cost. Otherwise the call above has added the token
        // already.
        vocab.put(token);
    }
}

template <class State>
Ref<FsmGrammarSetBase> FsmHybridTemplate<State>::makeGrammarFsm(GrammarSet* set,
                                                                bool determinized) {
    Vocab* vocab = lm_->vocab.get();
    Ref<FsmGrammarSetBase> fsm;
    if (determinized) {
        info() << "FsmHybrid uses determinized fsm grammar set\n";
        // The machine adds the names of its rules to the vocabulary. They are no words.
        const unsigned int size = vocab->getSize();
        fsm = new FsmGrammarSetDet(set, vocab);
        for (unsigned int word = size; word < vocab->getSize(); ++word) {
            setLmWordActivation(vocab->getWord(word), false);
        }
    } else if (std::is_same_v<State, FsmHybridState> && fits(*set, State::kBits.grammar)) {
        info() << "FsmHybrid uses regular fsm grammar set\n";
        fsm = new FsmGrammarSet(set, vocab, 0);
    } else {
        info() << "FsmHybrid uses compact fsm grammar set for embedded grammars\n";
        return makeCompactFsm(set);
    }
    fsm->setUsableBits(State::kBits.grammar);
    return fsm;
}

/// Makes a machine whose states have small numbers. The one inside keeps all its bits, since 25,000
/// calls need more than 32.
template <class State>
Ref<FsmGrammarSetBase> FsmHybridTemplate<State>::makeCompactFsm(GrammarSet* set) const {
    return new FsmGrammarSetCompact(
        Ref<FsmGrammarSet>(new FsmGrammarSet(set, lm_->vocab.get(), 0)).get());
}

template <class State>
void FsmHybridTemplate<State>::setGrammarSet(IGrammarSet* set, bool determinized) {
    const Ref<GrammarSet> grammarSet(checkedCast<GrammarSet>(set));
    Ref<FsmGrammarSetBase> fsm;
    if (grammarSet) {
        // The order matters. Tokens must be in the vocabulary before the machine is built on it,
        // and a rule whose token is unknown gets no entry arcs. The new machine stays local until
        // it is complete. A null set skips all this and removes the grammars.
        grammarSet->commit();
        addTokens(*grammarSet);
        addRuleTokens(*grammarSet);
        fsm = makeGrammarFsm(grammarSet.get(), determinized);
        flushTransientCaches();
    }
    // The cached arcs and flags come from the former machine, so they go together with it.
    forgetGrammarArcs();
    grammarFsm_ = fsm;
    grammarSet_ = grammarSet;
    determinized_ = determinized;
}

template <class State>
void FsmHybridTemplate<State>::setOuterGrammarSet(IGrammarSet* set) {
    const Ref<GrammarSet> grammarSet(checkedCast<GrammarSet>(set));
    // A null set is accepted by each state type, so `readPartial` can pass on a stored set that is
    // empty.
    if (grammarSet && !kHasOuterGrammars) {
        QEL_THROW(Exception, "FsmHybridBase type doesn't support outer grammars");
    }
    Ref<FsmGrammarSetBase> fsm;
    // Without outer grammars the start falls back to the base state, and words given to
    // `setInitialState` are dropped.
    State start = baseInitialState_;
    if (grammarSet) {
        grammarSet->commit();
        addTokens(*grammarSet);
        fsm = makeCompactFsm(grammarSet.get());
        info() << "FsmHybrid uses compact fsm grammar set for outer grammars\n";
        start.clearWords();
        start.outerGrammarState = fsm->initial();
        // Throws before a member has changed if the start doesn't fit into a state.
        pack(start);
    }
    outerGrammarFsm_ = fsm;
    outerGrammarSet_ = grammarSet;
    initialState_ = defaultInitialState_ = start;
    forgetGrammarArcs();
    // Must follow the new initial states, because it packs them into the new mapper.
    flushTransientCaches();
}

template <class State>
State FsmHybridTemplate<State>::contextOf(const Array<String>& words) const {
    State state;
    state.clearWords();
    const int n = std::min(words.size(), kWordCount);
    // Fills from the end. Missing, null and unknown words stay `VOCABINDEXNULL`, which the caller
    // replaces by the start word. With two remembered words, the context "a" becomes the start
    // word and "a".
    for (int i = 0; i < n; ++i) {
        const String& word = words[words.size() - n + i];
        if (!word.isNull()) state.words[kWordCount - n + i] = lm_->vocab->getIndex(word);
    }
    return state;
}

template <class State>
void FsmHybridTemplate<State>::setGrammarToLmTransition(String token, const Array<String>& context,
                                                        String word) {
    info() << "FsmHybridTemplate:: Defining OG-->LM transition " << token << " lmContext:";
    for (const String& text : context) info() << text << " ";
    info() << " | " << word << "\n";

    const unsigned int key = lm_->vocab->put(token);
    Transition transition{contextOf(context),
                          word.isNull() ? VOCABINDEXNULL : lm_->vocab->getIndex(word)};
    for (int i = 0; i < kWordCount; ++i) {
        unsigned int& text = transition.context.words[i];
        if (text == VOCABINDEXNULL) text = baseInitialState_.words[i];
    }
    // A context that doesn't fit into a state throws here, before the transition is stored.
    pack(transition.context);
    grammarToLmTransitions_.put(key, transition);
    // Cached entry points were divided by the former transitions.
    outerEntryPoints_.removeAllElements();
}

template <class State>
bool FsmHybridTemplate<State>::isGrammarToLmTransition(String token) const {
    const unsigned int key = lm_->vocab->getIndex(token);
    return key != VOCABINDEXNULL && grammarToLmTransitions_.contains(key);
}

template <class State>
Ref<OuterGrammarEntryPoint<State>> FsmHybridTemplate<State>::getOuterGrammarEntryPoint(
    unsigned long long outerState) const {
    // Splits the arcs of an outer state once, into those for words and the one that stands for
    // dictated text, and keeps the result for later calls.
    const unsigned int known = outerEntryPoints_.getIndex(outerState);
    if (known != outerEntryPoints_.none) return outerEntryPoints_.valueAt(known);

    const Ref<EntryPoint> entry(new EntryPoint);
    if (!outerGrammarFsm_) {
        // The state was made before the outer grammars were removed.
        entry->outerArcs = new FsmArrayArcIterator;
        return entry;
    }
    const Ref<FsmArcIterator> arcs = outerGrammarFsm_->arcs(outerState);
    const Ref<FsmArrayArcIterator> all(checkedCast<FsmArrayArcIterator>(arcs.get()));
    const Ref<FsmArrayArcIterator> others(new FsmArrayArcIterator);
    if (all) {
        for (const FsmCfgArc& arc : all->arcs) {
            const unsigned int i = grammarToLmTransitions_.getIndex(arc.inpLabel);
            if (i == grammarToLmTransitions_.none) {
                // The order of the arcs is kept, since the iterator searches them by label.
                others->arcs.pushBack(arc);
            } else if (arc.cost >= WORSTSCORE) {
                // The weight 0 forbids dictated text here, as it would forbid a word.
                continue;
            } else if (entry->leadsToLm) {
                info() << "FsmHybridTemplate WARNING: more than one LM entry point per outer "
                          "grammar state. Ignoring all but one.\n";
            } else {
                const Transition& transition = grammarToLmTransitions_.valueAt(i);
                entry->leadsToLm = true;
                entry->lmEntryState = transition.context;
                // All through the dictated text, the state keeps the outer state from which the
                // text began. `cost` and the iterator find this entry point again by it.
                entry->lmEntryState.outerGrammarState = outerState;
                entry->grammarTarget = arc.next;
                entry->entryWord = transition.word;
                entry->entryLabel = arc.inpLabel;
            }
        }
    }
    entry->outerArcs = others;
    outerEntryPoints_.put(outerState, entry);
    return entry;
}

template <class State>
void FsmHybridTemplate<State>::setGrammarRuleTransitionCost(String ruleToken, ModelScore cost) {
    if (ruleToken.isNull()) {
        defaultGrammarTransitionCost_ = cost;
    } else {
        // Adds the token to the vocabulary if it is new, so a cost can be set before the grammar
        // is.
        grammarRuleCosts_.put(lm_->vocab->put(ruleToken), cost);
    }
}

template <class State>
ModelScore FsmHybridTemplate<State>::getGrammarRuleTransitionCost(unsigned int ruleToken) const {
    const unsigned int i = grammarRuleCosts_.getIndex(ruleToken);
    // `WORSTSCORE` tells the callers that the rule has no cost of its own, which sends them to the
    // model or to the recorded costs.
    if (i == grammarRuleCosts_.none) return WORSTSCORE;
    const ModelScore cost = grammarRuleCosts_.valueAt(i);
    return cost == kDefaultCostMark ? defaultGrammarTransitionCost_ : cost;
}

template <class State>
void FsmHybridTemplate<State>::updateGrammarTransitionCostMatrix(const State& state,
                                                                 ModelScore cost) const {
    NgramState words;
    words.words = state.words;
    // Different histories can lead to the same remembered words, and the lowest cost is kept. With
    // two words, "a b" and "c b" both become "b <rule>" on entry. If entering costs 5 from one and
    // 3 from the other, 3 is stored.
    const unsigned int i = transitionCostMatrix_.getIndex(words.id());
    if (i == transitionCostMatrix_.none) {
        transitionCostMatrix_.put(words.id(), cost);
    } else {
        ModelScore& lowest = transitionCostMatrix_.valueAt(i);
        lowest = min(lowest, cost);
    }
}

template <class State>
ModelScore FsmHybridTemplate<State>::getWithinGrammarWordTransitionCost(const State& state) const {
    if (!carryForwardCost_) return wordTransitionCost_;
    // Inside a grammar the newest remembered word is still the token through which it was entered.
    const unsigned int ruleToken = state.newestWord();
    if (grammarRuleTokens_.contains(ruleToken)) {
        const ModelScore own = getGrammarRuleTransitionCost(ruleToken);
        if (own != WORSTSCORE) return own;
        NgramState words;
        words.words = state.words;
        // Filled by the iterator when it made the entering arc. A state whose words were never
        // recorded this way ends at the throw below.
        const unsigned int i = transitionCostMatrix_.getIndex(words.id());
        if (i != transitionCostMatrix_.none) return transitionCostMatrix_.valueAt(i);
    }
    QEL_THROW(IllegalArgumentException,
              "HybridStateType does not contain grammar token as expected");
}

template <class State>
void FsmHybridTemplate<State>::setLmWordActivation(String word, bool active) {
    const unsigned int index = lm_->vocab->getIndex(word);
    if (index == VOCABINDEXNULL) return;
    // The array must reach the word's index before it is written. New places count as active.
    updateVocabSize();
    lmWordActive_[index] = active;
    wordTable_.isValid = false;
}

template <class State>
void FsmHybridTemplate<State>::updateVocabSize() {
    lmWordActive_.resize_(static_cast<int>(lm_->vocab->getSize()), true);
}

template <class State>
const typename FsmHybridTemplate<State>::WordTable& FsmHybridTemplate<State>::getWordTable() const {
    const int n = static_cast<int>(lm_->vocab->getSize());
    WordTable& table = wordTable_;
    // A grown vocabulary makes the table stale even though nobody has marked it so.
    if (table.isValid && table.flags.size() == n) return table;

    // Emptied first, so that no old flag survives into the `|=` below.
    table.flags.resize(0);
    table.flags.resize(n);
    if (grammarSet_) {
        // Must run before the loop over the rule tokens, because `getEntryArcs` is what collects
        // them.
        for (const HybridEntryArc& arc : getEntryArcs()->arcs) {
            const bool isWord = arc.inpLabel < static_cast<unsigned int>(n);
            if (isWord) table.flags[arc.inpLabel] |= WordTable::BeginsRule;
        }
    }
    for (unsigned int token : grammarRuleTokens_.getKeys()) {
        table.flags[token] |= WordTable::IsRuleToken;
    }
    table.producibleCount = 0;
    for (int word = 0; word < n; ++word) {
        // Words that joined the vocabulary after the last resizing have no place here yet and
        // count as active.
        const bool isActive = word >= lmWordActive_.size() || lmWordActive_[word];
        // A rule token is never dictated, even when it is active as a word of the model.
        if (!isActive || (table.flags[word] & WordTable::IsRuleToken)) continue;
        table.flags[word] |= WordTable::IsProducible;
        ++table.producibleCount;
    }
    table.isValid = true;
    return table;
}

template <class State>
unsigned int FsmHybridTemplate<State>::getLmIteratorBegin() const {
    const Array<unsigned char>& flags = getWordTable().flags;
    const auto* first = std::find_if(flags.begin(), flags.end(), [](unsigned char flag) {
        return (flag & WordTable::IsProducible) != 0;
    });
    // Gives the size of the vocabulary when no word can be dictated.
    return static_cast<unsigned int>(first - flags.begin());
}

template <class State>
Ref<FsmArrayArcIterator> FsmHybridTemplate<State>::getGrammarArcs(
    unsigned long long grammarState) const {
    if (!grammarFsm_) return nullptr;
    return checkedCast<FsmArrayArcIterator>(grammarFsm_->arcs(grammarState).get());
}

template <class State>
const Ref<HybridEntryArcs>& FsmHybridTemplate<State>::getEntryArcs() const {
    // Gathers the first arcs of all top-level rules in one list, so that the first word of a rule
    // leads straight into it. Built on first use and again after `forgetGrammarArcs`.
    if (entryArcs_) return entryArcs_;
    const Ref<HybridEntryArcs> entry(new HybridEntryArcs);
    // The trial packing below uses a mapper of its own, so it leaves no numbers in the real one.
    const Ref<HybridStateMapper> scratch(new HybridStateMapper);
    const Array<String> names = grammarFsm_->getTopLevelRuleNames();
    const Array<unsigned long long> starts = grammarFsm_->getTopLevelRuleStates();
    for (int rule = 0; rule < names.size(); ++rule) {
        const String token = ruleTokenOf(names[rule]);
        const unsigned int ruleToken = lm_->vocab->getIndex(token);
        if (ruleToken == VOCABINDEXNULL) {
            info() << "POTENTIAL ERROR: active public rule " << token
                   << " does not appear in LM vocab (don't activate that rule as it can't be "
                      "applied anyway)";
            continue;
        }
        grammarRuleTokens_.put(ruleToken);
        const auto arcs = getGrammarArcs(starts[rule]);
        if (!arcs) continue;
        for (const FsmCfgArc& arc : arcs->arcs) {
            // Throws now, and not in the middle of an utterance, when something doesn't fit into a
            // state.
            State state;
            state.words.fill(ruleToken);
            state.grammarState = arc.next;
            state.pack(*scratch);
            entry->arcs.pushBack({arc.inpLabel, arc.cost, ruleToken, arc.next});
        }
    }
    // The iterator searches by label. The two other keys give arcs of the same label a fixed
    // order.
    std::sort(entry->arcs.begin(), entry->arcs.end(),
              [](const HybridEntryArc& a, const HybridEntryArc& b) {
                  return std::tie(a.inpLabel, a.grammarState, a.ruleToken) <
                         std::tie(b.inpLabel, b.grammarState, b.ruleToken);
              });
    // Assigned last: if a state above didn't fit, nothing is cached and the next call tries again.
    entryArcs_ = entry;
    return entryArcs_;
}

template <class State>
HybridPath FsmHybridTemplate<State>::pathOf(const Array<unsigned long long>& states,
                                            const Array<String>& words) const {
    // A path needs the state before the first word as well, so two words take three states.
    // Further states are ignored.
    if (states.size() <= words.size()) {
        QEL_THROW(IllegalArgumentException, "len(states) should equal len(tokens)+1");
    }
    HybridPath path;
    path.words = words;
    if (!isHybrid()) {
        path.steps.resize(words.size());
        return path;
    }
    State before = unpack(states[0]);
    for (int i = 0; i < words.size(); ++i) {
        const State state = unpack(states[i + 1]);
        // Unchanged words are the sign of a step inside an embedded grammar, where the iterator
        // keeps them. They can also be equal in dictated text, as when "a" follows "a a", so the
        // grammar states are handed over too.
        path.steps.pushBack({state.newestWord(), state.words == before.words, state.grammarState,
                             state.outerGrammarState});
        before = state;
    }
    return path;
}

template <class State>
HybridParse::OuterPiece FsmHybridTemplate<State>::getOuterPiece(
    unsigned long long outerState) const {
    // Tells the parser which token of the outer grammar the dictated text stands for, and where
    // the grammar goes on behind it.
    const Ref<EntryPoint> entry = getOuterGrammarEntryPoint(outerState);
    if (!entry->leadsToLm) {
        QEL_THROW(IllegalArgumentException, "FsmHybrid: no dictated text can begin at this state");
    }
    return {entry->grammarTarget, lm_->vocab->getWord(entry->entryLabel)};
}

template <class State>
Ref<IRuleParse> FsmHybridTemplate<State>::getRuleParse(const Array<unsigned long long>& states,
                                                       const Array<String>& words) const {
    // Fewer than two states hold no word, so there is nothing to parse.
    if (states.size() < 2) return nullptr;
    const HybridPath path = pathOf(states, words);
    const HybridParse parser(lm_->vocab.get(), grammarFsm_.get(), &grammarRuleTokens_);
    if (!outerGrammarSet_) return parser.parseText(path);
    return parser.parseOuter(path, unpack(states[0]).outerGrammarState, *outerGrammarFsm_,
                             [this](unsigned long long state) { return getOuterPiece(state); });
}

template <class State>
Ref<IRuleParse> FsmHybridTemplate<State>::getPartialRuleParse(
    const Array<unsigned long long>& states, const Array<String>& words) const {
    if (!outerGrammarSet_ || words.empty()) return nullptr;
    const unsigned long long last = HybridParse::findOuterState(
        pathOf(states, words), [this](unsigned long long state) { return getOuterPiece(state); });
    if (outerGrammarFsm_->cost(last) >= WORSTSCORE) return nullptr;
    const Ref<FsmArcIterator> arcs = outerGrammarFsm_->arcs(last);
    // Being complete is not enough: the result is also null while the outer grammar could go on.
    // If "now" may follow "call home", the path "call home" gives null.
    if (arcs && arcs->begin()) return nullptr;
    return getRuleParse(states, words);
}

template <class State>
String FsmHybridTemplate<State>::printStateSequence(const Hypo* hypo) const {
    StringBuffer text;
    for (unsigned short i = 0; i < hypo->getSize(); ++i) {
        text->append(hypo->getWord(i));
        text->append(" : ");
        text->append(toString(hypo->items[i].toState));
        text->append("\n");
    }
    return text;
}

// embedded grammars, exit word, word cost, kind of machine, carry-forward, costs of rules, outer
// grammars, transitions, default cost
template <class State>
void FsmHybridTemplate<State>::writePartial(ObjectOutputStream* out) const {
    // `readPartial` takes the values in exactly this order, so a change here needs the same change
    // there and a new version.
    const Vocab& vocab = *lm_->vocab;
    const auto writeWord = [&](unsigned int word) {
        // A null text stands for "no word" and is turned back into `VOCABINDEXNULL` on reading.
        out->write(word == VOCABINDEXNULL ? String() : vocab.getWord(word));
    };
    out->writeReference(grammarSet_);
    writeWord(getDefaultExitSymbol());
    out->write(wordTransitionCost_);
    out->write(determinized_);
    out->write(carryForwardCost_);
    out->write(grammarRuleCosts_.getSize());
    grammarRuleCosts_.forEach([&](unsigned int i) {
        writeWord(grammarRuleCosts_.keyAt(i));
        out->write(grammarRuleCosts_.valueAt(i));
    });
    out->writeReference(outerGrammarSet_);
    out->write(grammarToLmTransitions_.getSize());
    grammarToLmTransitions_.forEach([&](unsigned int i) {
        const Transition& transition = grammarToLmTransitions_.valueAt(i);
        writeWord(grammarToLmTransitions_.keyAt(i));
        // Pads in front. With two remembered words, a null text, "a" and "b" are written, and
        // `contextOf` takes the last ones that its state can hold.
        for (int k = kWordCount; k < kStoredContextSize; ++k) out->write(String());
        for (unsigned int word : transition.context.words) writeWord(word);
        writeWord(transition.word);
    });
    out->write(defaultGrammarTransitionCost_);
}

template <class State>
void FsmHybridTemplate<State>::readPartial(ObjectInputStream* in, int version) {
    const auto readToken = [in] {
        const String token = in->readString();
        if (token.isNull()) QEL_THROW(IOException, "FsmHybrid: a stored token has no text");
        return token;
    };
    const auto readCost = [in] {
        const float cost = in->readFloat();
        // Refused early, since comparisons with such a value are all false and the tests against
        // `WORSTSCORE` would not work.
        if (std::isnan(cost)) QEL_THROW(IOException, "FsmHybrid: a stored cost is not a number");
        return ModelScore(cost);
    };
    Ref<GrammarSet> grammarSet;
    // Read first but set last, because the later values must be in place before the set is
    // compiled.
    read(in, grammarSet);
    const String exitWord = in->readString();
    setDefaultExitSymbol(exitWord.isNull() ? VOCABINDEXNULL : lm_->vocab->getIndex(exitWord));
    resetExitSymbol();
    // Each version adds fields. The word cost came with 2, the kind of machine with 3, rule costs
    // and outer grammars with 4, and the default cost with 5. Older data gets 0 for the word cost
    // and the regular or compact machine.
    setWordTransitionCost(version > 1 ? readCost() : ModelScore(0));
    const bool determinized = version > 2 && in->readBoolean();
    if (version > 3) {
        useCarryForwardCost(in->readBoolean());
        for (int n = in->readCount(); n > 0; --n) {
            // Read in a statement of its own, since C++ doesn't fix the order in which the
            // arguments of a call are evaluated.
            const String token = readToken();
            setGrammarRuleTransitionCost(token, readCost());
        }
        Ref<GrammarSet> outerGrammarSet;
        read(in, outerGrammarSet);
        setOuterGrammarSet(outerGrammarSet.get());
        for (int n = in->readCount(); n > 0; --n) {
            const String token = readToken();
            Array<String> context;
            for (int k = 0; k < kStoredContextSize; ++k) context.pushBack(in->readString());
            setGrammarToLmTransition(token, context, in->readString());
        }
    }
    if (version > 4) defaultGrammarTransitionCost_ = readCost();
    // Comes last because `addRuleTokens` looks at the default cost and at the vocabulary. Tokens
    // with stored costs have joined the vocabulary by now, so they keep those costs and don't get
    // the default mark.
    setGrammarSet(grammarSet.get(), determinized);
}

// The member functions are defined in this source file, so a new state type needs a line here to
// be linked.
template class FsmHybridTemplate<FsmHybridState>;
template class FsmHybridTemplate<FsmHybridState3o>;
template class FsmHybridTemplate<FsmHybridState4>;
template class FsmHybridTemplate<FsmHybridState4o>;

}  // namespace QEL
