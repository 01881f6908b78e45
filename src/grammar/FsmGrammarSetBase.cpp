/*
 * Supplies what machines over a grammar set have in common: token mapping, rule names, state
 * counting and storing. Counting walks the machine through the virtual initial() and arcs(), so it
 * needs no knowledge of how a subclass makes its states. The constructor takes the compiled rules
 * from the set and works with them from then on, so the set has to be committed before a machine
 * is built on it.
 */
#include "grammar/FsmGrammarSetBase.h"

#include "base/Log.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

Ref<IRuleParse> FsmGrammarSetBase::getRuleParse(const Array<int>& states,
                                                const Array<String>& words) const {
    Array<unsigned long long> wide;
    wide.ensureCapacity(static_cast<std::size_t>(states.size()));
    // The sign is extended, so -1 becomes 2^64 - 1. FsmGrammarSetCompact cuts a state back to 32
    // bits and so gets the bits that the int had.
    for (int state : states) wide.pushBack(static_cast<unsigned long long>(std::int64_t{state}));
    return getRuleParse(wide, words);
}

Array<unsigned long long> FsmGrammarSetBase::getTopLevelRuleStates() const {
    Array<unsigned long long> states;
    for (const String& name : getTopLevelRuleNames()) states.pushBack(initialRuleStateX(name));
    return states;
}

String FsmGrammarSetBase::getStats() const {
    if (isRecursive()) QEL_THROW(GrammarException, "Grammar recursive.");
    IndexSet<unsigned int, unsigned long long> visited;
    int stateCount = 0;
    int maxFanOut = 0;
    int arcCount = 0;
    computeStats(initial(), visited, &stateCount, &maxFanOut, &arcCount);
    // The walk counts the initial state even when it has no arcs, so the divisor is at least 1.
    const float average = static_cast<float>(arcCount) / static_cast<float>(stateCount);
    return "nStates = " + String::valueOf(stateCount) + "\nnArcs   = " + String::valueOf(arcCount) +
           "\nmaxFan  = " + String::valueOf(maxFanOut) + "\navFan   = " + String::valueOf(average) +
           "\n";
}

void FsmGrammarSetBase::computeStats(unsigned long long state,
                                     IndexSet<unsigned int, unsigned long long>& visited,
                                     int* stateCount, int* maxFanOut, int* arcCount) const {
    Array<unsigned long long> open{state};
    while (!open.empty()) {
        const unsigned long long s = open.takeBack();
        // A state is put on the stack once for each arc that leads to it, so repeats are dropped
        // here. With arcs 0 to 1, 0 to 2 and 2 to 1, state 1 is taken twice but counted once.
        if (visited.contains(s)) continue;
        visited.put(s);
        const Ref<FsmArcIterator> arcs = this->arcs(s);
        int fanOut = 0;
        for (bool more = arcs->begin(); more; more = arcs->nextArc(false)) {
            ++fanOut;
            open.pushBack(arcs->next);
        }
        // The counts are added to what the caller passed in, so they must start at 0.
        ++*stateCount;
        if (s == initial() || fanOut > *maxFanOut) *maxFanOut = fanOut;
        *arcCount += fanOut;
    }
}

Array<unsigned int> FsmGrammarSetAbstract::mapTokens(const GrammarSet& set, const Vocab& vocab) {
    const Ref<CFGTokenVocab> tokens = set.getTokenVocab();
    // Numbers that forEach passes over keep VOCABINDEXNULL, so the array can be indexed by each
    // token below the high-water mark.
    Array<unsigned int> words(tokens->texts.getHighWater(), VOCABINDEXNULL);
    tokens->texts.forEach(
        [&](unsigned int token) { words[token] = vocab.getIndex(tokens->texts.keyAt(token)); });
    return words;
}

// stateN_ is read through rules_, so the class must go on declaring rules_ before it.
FsmGrammarSetAbstract::FsmGrammarSetAbstract(GrammarSet* grammarSet, Vocab* vocab,
                                             Array<unsigned int> vocXMap)
    : grammarSet_(grammarSet),
      vocab_(vocab),
      rules_(grammarSet->getCompiledRules()),
      vocXMap_(std::move(vocXMap)),
      stateN_(rules_->stateCount) {
    if (stateN_ == 0) {
        Log::getInfo()->write(
            "FsmGrammarSetAbstract::FsmGrammarSetAbstract grammarSet.getStateN()==0. (did you "
            "commit it?)\n");
    }
}

void FsmGrammarSetAbstract::setUsableBits(int bits) {
    constexpr const char* kNoMessage = nullptr;
    // Both ends are allowed: 8 and 64 pass, while 7 and 65 throw and leave the old value.
    if (bits < 8 || bits > 64) QEL_THROW(IllegalArgumentException, kNoMessage);
    usableBits_ = bits;
}

Array<String> FsmGrammarSetAbstract::getTopLevelRuleNames() const {
    Array<String> names;
    // Entry rules have the lowest rule numbers, so a name's position in the result is its rule
    // number.
    for (unsigned int rule = 0; rule < rules_->entryRuleCount; ++rule) {
        names.pushBack(rules_->getRuleName(rule));
    }
    return names;
}

// words, grammar set
void FsmGrammarSetAbstract::write(ObjectOutputStream* out) const {
    // FsmGrammarSetDet::readAndConstruct reads in this order, so the two must change together.
    out->writeReference(vocab_);
    out->writeReference(grammarSet_);
}

}  // namespace QEL
