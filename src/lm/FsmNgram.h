#pragma once

#include "fsm/Fsm.h"
#include "lm/LanguageModel.h"
#include "lm/NgramState.h"

namespace QEL {

/// Gives machines over language models a default start state. An interface of its own: as part of
/// `FsmNgram`, it would move the virtual operations of hybrid machines, which hosts call by their
/// places.
class DefaultInitialFsm : public FixedCostFsm {
public:
    virtual unsigned long long defaultInitial() const = 0;

protected:
    ~DefaultInitialFsm() = default;
};

/// A language model as a machine for decoders. A state is the last words, an arc the next one.
class FsmNgram : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/FsmNgram", Fsm)

public:
    /// The exit symbol is "</s>" where the vocabulary has it.
    explicit FsmNgram(const Vocab* vocab);

    using Fsm::toString;

    /// Sets the start state to that after the last words of the history. Where the history is too
    /// short, the default words stay.
    virtual void setInitialState(const Array<unsigned int>& history) = 0;
    virtual void resetInitialState() = 0;
    virtual void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                               bool stopAtMatch) = 0;
    virtual Ref<LanguageModel> getLm() const = 0;
    virtual int getOrderN() const = 0;
    /// Sets the word whose cost is that of ending in a state. With `VOCABINDEXNULL`, ending costs
    /// nothing.
    virtual void setExitSymbol(unsigned int word) { exitSymbol_ = word; }
    virtual void resetExitSymbol() { exitSymbol_ = defaultExitSymbol_; }
    virtual void setDefaultExitSymbol(unsigned int word) { defaultExitSymbol_ = word; }
    virtual unsigned int getExitSymbol() const { return exitSymbol_; }
    /// The state to which `resetInitialState` returns. Don't keep it: its number means something
    /// else once a grammar set comes or goes.
    unsigned long long defaultInitial() const;

    // These take words as texts. Null and empty ones stand for no word.
    void setExitSymbol(const String& word);
    void setDefaultExitSymbol(const String& word);
    void setInitialState(const Array<String>& history);

protected:
    unsigned int getDefaultExitSymbol() const { return defaultExitSymbol_; }

private:
    unsigned int exitSymbol_;
    unsigned int defaultExitSymbol_;
};

/// The arcs of a state that remembers this number of words. There is an arc for each word of the
/// vocabulary.
template <class State>
class FsmNgramArcIterator : public FsmArcIterator {
public:
    FsmNgramArcIterator(LanguageModel* lm, unsigned long long state);

    Ref<FsmArcIterator> copy() const override { return new FsmNgramArcIterator(*this); }
    int size() const override { return static_cast<int>(lm_->vocab->getSize()); }
    /// Computes the costs of all words at once.
    void compile() override;
    bool begin() override { return seekLabel(0); }
    bool seekLabel(unsigned int label) override;
    bool nextArc(bool sameLabel) override;
    void minCost(const ArrayRange<unsigned int>& labels, Array<ModelScore>& costs) override;
    Ref<ScoreLine> getAllScores(ScoreLine* line) override;

private:
    static constexpr int kWordCount = State::kWordCount;

    ModelScore costOf(unsigned int label);

    Ref<ScoreLine> scoreLine_;
    // The words of the state, followed by the one to score.
    std::array<unsigned int, kWordCount + 1> words_;
    Ref<LanguageModel> lm_;
};

extern template class FsmNgramArcIterator<UnigramState>;
extern template class FsmNgramArcIterator<BigramState>;
extern template class FsmNgramArcIterator<TrigramState>;
extern template class FsmNgramArcIterator<FourGramState>;

using FsmUnigramArcIterator = FsmNgramArcIterator<UnigramState>;
using FsmBigramArcIterator = FsmNgramArcIterator<BigramState>;
using Fsm4gramArcIterator = FsmNgramArcIterator<FourGramState>;

class FsmTrigramArcIterator : public FsmNgramArcIterator<TrigramState> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/FsmTrigramArcIterator", FsmArcIterator)

public:
    using FsmNgramArcIterator::FsmNgramArcIterator;
    Ref<FsmArcIterator> copy() const override { return new FsmTrigramArcIterator(*this); }
};

/// The arcs of a state of a plain N-gram machine. They don't stand on an arc yet.
Ref<FsmArcIterator> arcsAfter(LanguageModel* lm, const UnigramState& state);
Ref<FsmArcIterator> arcsAfter(LanguageModel* lm, const BigramState& state);
Ref<FsmArcIterator> arcsAfter(LanguageModel* lm, const TrigramState& state);
Ref<FsmArcIterator> arcsAfter(LanguageModel* lm, const FourGramState& state);

/// The common part of machines that are nothing but N-grams.
template <class State>
class FsmNgramTemplate : public FsmNgram, public DefaultInitialFsm {
public:
    unsigned long long initial() const override { return initialState_.id(); }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override {
        return arcsAfter(lm_.get(), State(state));
    }
    ModelScore cost(unsigned long long state) const override;
    bool hasFixedCosts() const override { return true; }
    Ref<Vocab> getInputVocab() const override { return lm_->vocab; }
    using FsmNgram::setInitialState;
    void setInitialState(const Array<unsigned int>& history) override;
    void resetInitialState() override { initialState_ = defaultInitialState_; }
    void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                       bool stopAtMatch) override {
        lm_->findLmObjects(cls, found, stopAtMatch);
    }
    Ref<LanguageModel> getLm() const override { return lm_; }
    int getOrderN() const override { return State::kWordCount + 1; }
    unsigned long long defaultInitial() const override { return defaultInitialState_.id(); }

protected:
    /// Throws with this message when states need "<s>" and the vocabulary lacks it.
    FsmNgramTemplate(LanguageModel* lm, const char* missingStartMessage);

    /// Replaces words that are missing in a state by the default ones.
    State withDefaults(State state) const;
    void setInitialWords(const State& state) { initialState_ = withDefaults(state); }
    /// version, model, default exit word
    void writeWithExitWord(ObjectOutputStream* out) const;

private:
    const Ref<LanguageModel> lm_;
    State initialState_;
    State defaultInitialState_;
};

extern template class FsmNgramTemplate<UnigramState>;
extern template class FsmNgramTemplate<BigramState>;
extern template class FsmNgramTemplate<TrigramState>;
extern template class FsmNgramTemplate<FourGramState>;

class FsmUnigram : public FsmNgramTemplate<UnigramState> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/FsmUnigram", FsmNgram)

public:
    explicit FsmUnigram(LanguageModel* lm) : FsmNgramTemplate(lm, nullptr) {}
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization() { registerReader<FsmUnigram>(); }

    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    void write(ObjectOutputStream* out) const override { writeWithExitWord(out); }
};

class FsmBigram : public FsmNgramTemplate<BigramState> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/FsmBigram", FsmNgram)

public:
    explicit FsmBigram(LanguageModel* lm)
        : FsmNgramTemplate(lm, "FsmBigram: Vocab items <s>  missing.") {}
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization() { registerReader<FsmBigram>(); }

    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    void write(ObjectOutputStream* out) const override { writeWithExitWord(out); }
};

class FsmTrigram : public FsmNgramTemplate<TrigramState> {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/FsmTrigram", FsmNgram)

public:
    explicit FsmTrigram(LanguageModel* lm)
        : FsmNgramTemplate(lm, "FsmTrigram: Vocab items <s> missing.") {}
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization() { registerReader<FsmTrigram>(); }

    using FsmNgramTemplate::setInitialState;
    void setInitialState(unsigned int older, unsigned int newer) {
        setInitialWords(TrigramState(older, newer));
    }
    unsigned long long getState(unsigned int older, unsigned int newer) const {
        return withDefaults(TrigramState(older, newer)).id();
    }
    unsigned long long getState(const String& older, const String& newer) const;
    using FsmNgram::toString;
    String toString(unsigned long long state) const override {
        return TrigramState(state).toString(getInputVocab().get());
    }
    void write(ObjectOutputStream* out) const override { writeWithExitWord(out); }
};

}  // namespace QEL
