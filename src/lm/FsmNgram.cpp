/*
 * Presents a language model of fixed order as a finite state machine: a state is the last few
 * words, and an arc leads to the next word. An arc iterator unpacks the state into a buffer, puts
 * a label behind the history, asks the model for the cost and shifts the words by one to find the
 * target state. Costs are asked for one by one until `compile()` has made a line with the costs of
 * the whole vocabulary. The machine itself keeps the start state and the exit word, whose cost
 * after a history is the cost of stopping there.
 */
#include "lm/FsmNgram.h"

#include <algorithm>

#include "base/ObjectOutputStream.h"

namespace QEL {

namespace {

// Written first by `writeWithExitWord()` and compared on reading, so a change to the stored layout
// needs a new number.
constexpr int kNgramVersion = 1;

/// The number of a word. When the vocabulary lacks it, throws with the message `undefined`.
unsigned int namedWord(const Fsm& fsm, const String& word, const char* undefined) {
    // No text is not an error: as an exit symbol it makes `cost()` return zero, and in a history
    // it marks a word to be filled in by `withDefaults()`.
    if (word.isNull() || word.length() == 0) return VOCABINDEXNULL;
    const unsigned int index = fsm.getInputVocab()->getIndex(word);
    if (index == VOCABINDEXNULL) QEL_THROW(IllegalArgumentException, undefined + word + "'");
    return index;
}

// Reads in the order in which `writeWithExitWord()` writes: version, language model, exit word.
template <class Machine>
Ref<RefObject> readWithExitWord(ObjectInputStream* in, Vocab* input) {
    const int version = in->readInt();
    if (version != kNgramVersion) {
        throwUnexpectedSerializedVersion(Machine::classInfo()->name, version);
    }
    Ref<LanguageModel> lm;
    readNonNull<LanguageModel, Vocab*, const Array<Ref<LanguageModel>>&>(in, lm, input, {});
    const String exitWord = in->readString();

    Ref<Machine> machine(new Machine(lm.get()));
    // Set even when no word was stored, because the constructor has already chosen `</s>`. Unlike
    // `namedWord()`, this accepts a word that the vocabulary lacks.
    machine->FsmNgram::setDefaultExitSymbol(exitWord.isNull() ? VOCABINDEXNULL
                                                              : lm->vocab->getIndex(exitWord));
    machine->resetExitSymbol();
    return machine;
}

[[noreturn]] void throwIllegalState(const char* where, unsigned long long state) {
    QEL_THROW(IllegalArgumentException, where + String::valueOf(static_cast<long long>(state)));
}

}  // namespace

// Two words a and b give "(a::b)", and n = 0 gives "()".
String detail::historyText(const unsigned int* words, int n, const Vocab* vocab) {
    String text("(");
    for (int i = 0; i < n; ++i) {
        if (i > 0) text = text + "::";
        text = text + vocab->toString(words[i]);
    }
    return text + ")";
}

// The second member is copied from the first, so `exitSymbol_` must stay declared before
// `defaultExitSymbol_`.
FsmNgram::FsmNgram(const Vocab* vocab)
    : exitSymbol_(vocab->getIndex("</s>")), defaultExitSymbol_(exitSymbol_) {}

unsigned long long FsmNgram::defaultInitial() const {
    // Throws `std::bad_cast` when the object is not a `DefaultInitialFsm` as well.
    return dynamic_cast<const DefaultInitialFsm&>(*this).defaultInitial();
}

void FsmNgram::setExitSymbol(const String& word) {
    setExitSymbol(namedWord(*this, word, "Undefined exit symbol '"));
}

void FsmNgram::setDefaultExitSymbol(const String& word) {
    setDefaultExitSymbol(namedWord(*this, word, "Undefined exit symbol '"));
}

// Looks up all words before it sets anything, so an unknown word throws and leaves the old start
// state in place.
void FsmNgram::setInitialState(const Array<String>& history) {
    Array<unsigned int> words;
    for (const String& word : history) {
        words.pushBack(namedWord(*this, word, "Undefined BOS symbol '"));
    }
    setInitialState(words);
}

template <class State>
FsmNgramArcIterator<State>::FsmNgramArcIterator(LanguageModel* lm, unsigned long long state)
    : lm_(lm) {
    const State history(state);
    std::copy(history.words.begin(), history.words.end(), words_.begin());
    // The slot behind the history is scratch space, which `costOf()` overwrites with each label it
    // scores.
    words_[kWordCount] = VOCABINDEXNULL;
}

template <class State>
void FsmNgramArcIterator<State>::compile() {
    // Makes a new line when words have joined the vocabulary. Others may hold the old one, so that
    // stays.
    if (scoreLine_ && scoreLine_->costs.size() >= size()) return;
    Ref<ScoreLine> line(new ScoreLine);
    const Array<unsigned int> history(
        ArrayRange<unsigned int>{words_.data(), words_.data() + kWordCount});
    lm_->negScoreLine(history, line->costs);
    scoreLine_ = line;
}

// The label must be below the size of the vocabulary, which the callers check.
template <class State>
ModelScore FsmNgramArcIterator<State>::costOf(unsigned int label) {
    if (scoreLine_) {
        // The vocabulary has grown since the line was made: with 1000 costs, label 1000 is the
        // first to need a new line.
        if (label >= static_cast<unsigned int>(scoreLine_->costs.size())) compile();
        return scoreLine_->costs[label];
    }
    words_[kWordCount] = label;
    return LanguageModel::toCost(lm_->score(words_.data(), kWordCount));
}

template <class State>
bool FsmNgramArcIterator<State>::seekLabel(unsigned int label) {
    valid = label < lm_->vocab->getSize();
    if (!valid) return false;
    cost = costOf(label);
    inpLabel = label;
    State target;
    if constexpr (kWordCount > 0) {
        // Drops the oldest word and appends the label: from (a, b) the label c leads to (b, c). A
        // unigram machine has no words to shift and stays in its one state.
        std::copy(words_.begin() + 1, words_.begin() + kWordCount, target.words.begin());
        target.words[kWordCount - 1] = label;
    }
    next = target.id();
    return true;
}

template <class State>
bool FsmNgramArcIterator<State>::nextArc(bool sameLabel) {
    // A label has just one arc here, so asking for another with the same label ends the iteration.
    if (sameLabel) valid = false;
    return valid && seekLabel(inpLabel + 1);
}

template <class State>
void FsmNgramArcIterator<State>::minCost(const ArrayRange<unsigned int>& labels,
                                         Array<ModelScore>& costs) {
    // The array grows but never shrinks, so entries behind the last label keep their old values.
    if (costs.size() < labels.size()) costs.resize(labels.size());
    const unsigned int n = lm_->vocab->getSize();
    if (!scoreLine_) {
        for (int i = 0; i < labels.size(); ++i) {
            costs[i] = labels[i] < n ? costOf(labels[i]) : WORSTSCORE;
        }
        return;
    }
    // Brings the line up to date first, since the loop below indexes it without the check in
    // `costOf()`.
    compile();
    const ModelScore* const line = scoreLine_->costs.data();
    ModelScore* to = costs.data();
    for (unsigned int label : labels) *to++ = label < n ? line[label] : WORSTSCORE;
}

// With two or more words of history the result is the iterator's own line and the argument is
// ignored. Callers then share that line, so it must not be changed in place.
template <class State>
Ref<ScoreLine> FsmNgramArcIterator<State>::getAllScores(ScoreLine* line) {
    if constexpr (kWordCount < 2) {
        return FsmArcIterator::getAllScores(line);
    } else {
        compile();
        return scoreLine_;
    }
}

// The members are defined in this file, so a further order needs an entry here and in the list for
// `FsmNgramTemplate`.
template class FsmNgramArcIterator<UnigramState>;
template class FsmNgramArcIterator<BigramState>;
template class FsmNgramArcIterator<TrigramState>;
template class FsmNgramArcIterator<FourGramState>;

// The type of the state picks the iterator at compile time, which lets templates over `State` call
// one name.
Ref<FsmArcIterator> arcsAfter(LanguageModel* lm, const UnigramState& state) {
    return new FsmUnigramArcIterator(lm, state.id());
}

Ref<FsmArcIterator> arcsAfter(LanguageModel* lm, const BigramState& state) {
    return new FsmBigramArcIterator(lm, state.id());
}

Ref<FsmArcIterator> arcsAfter(LanguageModel* lm, const TrigramState& state) {
    return new FsmTrigramArcIterator(lm, state.id());
}

Ref<FsmArcIterator> arcsAfter(LanguageModel* lm, const FourGramState& state) {
    return new Fsm4gramArcIterator(lm, state.id());
}

template <class State>
FsmNgramTemplate<State>::FsmNgramTemplate(LanguageModel* lm, const char* missingStartMessage)
    : FsmNgram(lm->vocab.get()), lm_(lm) {
    // A unigram machine has no history and so works without `<s>`. The others start with it in
    // each place, a trigram machine in (`<s>`, `<s>`).
    if constexpr (State::kWordCount > 0) {
        const unsigned int start = lm->vocab->getIndex("<s>");
        if (start == VOCABINDEXNULL) QEL_THROW(IllegalStateException, missingStartMessage);
        defaultInitialState_.words.fill(start);
    }
    initialState_ = defaultInitialState_;
}

template <class State>
ModelScore FsmNgramTemplate<State>::cost(unsigned long long state) const {
    const unsigned int exit = getExitSymbol();
    if (exit == VOCABINDEXNULL) return ModelScore(0);
    const State history(state);
    // `std::copy` returns the position behind the history, which is where the exit word goes.
    std::array<unsigned int, State::kWordCount + 1> words;
    *std::copy(history.words.begin(), history.words.end(), words.begin()) = exit;
    return LanguageModel::toCost(lm_->score(words.data(), State::kWordCount));
}

template <class State>
void FsmNgramTemplate<State>::setInitialState(const Array<unsigned int>& history) {
    if constexpr (State::kWordCount > 0) {
        State state;
        state.words.fill(VOCABINDEXNULL);
        // Keeps the newest words, aligned to the right. For three places, (a, b) becomes (null, a,
        // b), and (a, b, c, d) becomes (b, c, d).
        const int n = std::min(history.size(), State::kWordCount);
        std::copy(history.end() - n, history.end(), state.words.end() - n);
        setInitialWords(state);
    }
}

// Replaces missing words place by place and leaves the given ones alone.
template <class State>
State FsmNgramTemplate<State>::withDefaults(State state) const {
    for (std::size_t i = 0; i < state.words.size(); ++i) {
        if (state.words[i] == VOCABINDEXNULL) state.words[i] = defaultInitialState_.words[i];
    }
    return state;
}

template <class State>
void FsmNgramTemplate<State>::writeWithExitWord(ObjectOutputStream* out) const {
    // Stores the default exit word, not the current one, and as text, so that reading can look up
    // its number in the vocabulary then in use.
    const unsigned int exit = getDefaultExitSymbol();
    out->write(kNgramVersion);
    out->writeReference(lm_, false);
    out->write(exit == VOCABINDEXNULL ? String() : lm_->vocab->getWord(exit));
}

template class FsmNgramTemplate<UnigramState>;
template class FsmNgramTemplate<BigramState>;
template class FsmNgramTemplate<TrigramState>;
template class FsmNgramTemplate<FourGramState>;

Ref<RefObject> FsmUnigram::readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab*) {
    return readWithExitWord<FsmUnigram>(in, input);
}

Ref<FsmArcIterator> FsmUnigram::arcs(unsigned long long state) const {
    if (state != 0) throwIllegalState("FsmUnigram::arcs Illegal state index ", state);
    return FsmNgramTemplate::arcs(state);
}

Ref<RefObject> FsmBigram::readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab*) {
    return readWithExitWord<FsmBigram>(in, input);
}

Ref<FsmArcIterator> FsmBigram::arcs(unsigned long long state) const {
    // A bigram state is the number of its single word, so it has to be below the size of the
    // vocabulary.
    if (state >= getInputVocab()->getSize()) {
        throwIllegalState("FsmBigram::arcs Illegal state index ", state);
    }
    return FsmNgramTemplate::arcs(state);
}

Ref<RefObject> FsmTrigram::readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab*) {
    return readWithExitWord<FsmTrigram>(in, input);
}

unsigned long long FsmTrigram::getState(const String& older, const String& newer) const {
    const Ref<Vocab> vocab = getInputVocab();
    return getState(vocab->getIndex(older), vocab->getIndex(newer));
}

}  // namespace QEL
