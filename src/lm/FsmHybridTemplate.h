#pragma once

#include "grammar/FsmGrammarSetBase.h"
#include "lm/FsmHybridBase.h"
#include "lm/HybridParse.h"
#include "lm/HybridState.h"

namespace QEL {

class Hypo;

template <class State>
class FsmHybridArcIterator;

/// An arc that enters an embedded grammar with its first word.
struct HybridEntryArc {
    unsigned int inpLabel;
    ModelScore cost;
    unsigned int ruleToken;
    unsigned long long grammarState;
};

/// All arcs that enter embedded grammars, sorted by label, grammar state and rule token. An object
/// of its own, since iterators may need it after the grammars have changed.
class HybridEntryArcs : public RefObject {
public:
    Array<HybridEntryArc> arcs;
};

/// Tells how a path can go on from a state of the outer grammars.
template <class State>
class OuterGrammarEntryPoint : public RefObject {
public:
    /// Whether dictated text can begin here. If not, only `outerArcs` is set.
    bool leadsToLm = false;
    State lmEntryState;  ///< The state in which the text begins.
    /// The state of the outer grammar after the text.
    unsigned long long grammarTarget = FSMSTATENULL;
    unsigned int entryWord = VOCABINDEXNULL;  ///< The text ends as if this word came next.
    /// The outer grammar's token that stands for the text.
    unsigned int entryLabel = VOCABINDEXNULL;
    Ref<FsmArrayArcIterator> outerArcs;  ///< All other arcs of the state.
};

/// The machine behind each `FsmHybridBase`. Without grammar sets its states are those of a plain
/// N-gram machine, with them they are hybrid ones.
template <class State>
class FsmHybridTemplate : public FsmHybridBase {
public:
    explicit FsmHybridTemplate(LanguageModel* lm);

    unsigned long long initial() const override;
    unsigned long long defaultInitial() const override;
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override;
    /// Grammars in the text cost what the best way into them cost so far.
    bool hasFixedCosts() const override { return !isHybrid(); }
    Ref<Vocab> getInputVocab() const override { return lm_->vocab; }
    using FsmHybridBase::toString;
    String toString(unsigned long long state) const override;
    void write(ObjectOutputStream*) const override {}
    using FsmHybridBase::setInitialState;
    void setInitialState(const Array<unsigned int>& words) override;
    void resetInitialState() override;
    void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                       bool stopAtMatch) override {
        lm_->findLmObjects(cls, found, stopAtMatch);
    }
    Ref<LanguageModel> getLm() const override { return lm_; }
    int getOrderN() const override { return State::kWordCount + 1; }
    using FsmHybridBase::setExitSymbol;
    void setExitSymbol(unsigned int word) override { FsmNgram::setExitSymbol(word); }
    void resetExitSymbol() override { FsmNgram::resetExitSymbol(); }
    using FsmHybridBase::setDefaultExitSymbol;
    void setDefaultExitSymbol(unsigned int word) override { FsmNgram::setDefaultExitSymbol(word); }
    unsigned int getExitSymbol() const override { return FsmNgram::getExitSymbol(); }

    Ref<GrammarSet> getGrammarSet() const override { return grammarSet_; }
    void setGrammarSet(IGrammarSet* set, bool determinized) override;
    void setOuterGrammarSet(IGrammarSet* set) override;
    Ref<GrammarSet> getOuterGrammarSet() const override { return outerGrammarSet_; }
    void setGrammarToLmTransition(String token, const Array<String>& context, String word) override;
    bool isGrammarToLmTransition(String token) const override;
    void flushTransientCaches() override;
    Ref<HybridStateMapper> getHybridStateMapper() const override { return stateMapper_; }
    void setWordTransitionCost(ModelScore cost) override { wordTransitionCost_ = cost; }
    ModelScore getWordTransitionCost() const { return wordTransitionCost_; }
    void useCarryForwardCost(bool on) override { carryForwardCost_ = on; }
    bool getCarryForwardFlag() const { return carryForwardCost_; }
    void setLmWordActivation(String word, bool active) override;
    /// Marks words that have joined the vocabulary as active.
    void updateVocabSize();
    void setGrammarRuleTransitionCost(String ruleToken, ModelScore cost) override;
    /// The cost of entering a rule. `WORSTSCORE` when it has none of its own.
    ModelScore getGrammarRuleTransitionCost(unsigned int ruleToken) const;
    bool isDeterminized() const override { return determinized_; }
    /// How many embedded rules can be entered.
    unsigned int getGrammarRulesN() const { return grammarRuleTokens_.getSize(); }
    /// How many arcs lead into embedded rules.
    unsigned int getEmbeddedGrammarEntryArcN() const {
        return grammarSet_ ? static_cast<unsigned int>(getEntryArcs()->arcs.size()) : 0;
    }
    /// How many words can be dictated.
    unsigned int getLmArcN() const { return getWordTable().producibleCount; }
    /// The first word that can be dictated. The size of the vocabulary when there is none.
    unsigned int getLmIteratorBegin() const;
    /// What a state of the outer grammars offers.
    Ref<OuterGrammarEntryPoint<State>> getOuterGrammarEntryPoint(
        unsigned long long outerState) const;
    /// Notes a cost of entering a grammar. Remembers the lowest for each state's last words.
    void updateGrammarTransitionCostMatrix(const State& state, ModelScore cost) const;
    /// The cost of a word inside an embedded grammar, without that of its arc.
    ModelScore getWithinGrammarWordTransitionCost(const State& state) const;
    Ref<IRuleParse> getRuleParse(const Array<unsigned long long>& states,
                                 const Array<String>& words) const override;
    Ref<IRuleParse> getPartialRuleParse(const Array<unsigned long long>& states,
                                        const Array<String>& words) const override;
    void readPartial(ObjectInputStream* in, int version) override;
    void writePartial(ObjectOutputStream* out) const override;

    /// Writes a line for each word, with the state after it.
    String printStateSequence(const Hypo* hypo) const;

    unsigned long long pack(const State& state) const { return state.pack(*stateMapper_); }
    State unpack(unsigned long long state) const { return State::unpack(state, *stateMapper_); }

private:
    friend FsmHybridArcIterator<State>;

    using NgramState = typename State::NgramState;
    using EntryPoint = OuterGrammarEntryPoint<State>;
    static constexpr int kWordCount = State::kWordCount;
    static constexpr bool kHasOuterGrammars = State::kBits.outer != 0;

    /// What each word of the vocabulary can be used for.
    struct WordTable {
        enum Flag : unsigned char {
            IsProducible = 1,  ///< The language model can dictate it.
            BeginsRule = 2,    ///< An embedded rule can begin with it.
            IsRuleToken = 4,
        };
        bool isValid = false;
        Array<unsigned char> flags;
        unsigned int producibleCount = 0;
    };
    /// How an outer grammar changes over to dictated text.
    struct Transition {
        State context;  ///< Only the words of this state are used.
        unsigned int word;
    };
    bool isHybrid() const { return grammarSet_ || outerGrammarSet_; }
    ModelScore lmCost(const State& history, unsigned int word) const;
    ModelScore grammarCost(unsigned long long grammarState) const;

    void addTokens(const GrammarSet& set);
    void addRuleTokens(const GrammarSet& set);
    Ref<FsmGrammarSetBase> makeGrammarFsm(GrammarSet* set, bool determinized);
    Ref<FsmGrammarSetBase> makeCompactFsm(GrammarSet* set) const;
    void forgetGrammarArcs();
    /// A state with the last of these words. Null texts and unknown words count as missing.
    State contextOf(const Array<String>& words) const;

    const WordTable& getWordTable() const;
    const Ref<HybridEntryArcs>& getEntryArcs() const;
    /// The arcs of a state of the embedded grammars. Null when it has none.
    Ref<FsmArrayArcIterator> getGrammarArcs(unsigned long long grammarState) const;

    HybridPath pathOf(const Array<unsigned long long>& states, const Array<String>& words) const;
    HybridParse::OuterPiece getOuterPiece(unsigned long long outerState) const;

    const Ref<LanguageModel> lm_;
    Array<bool> lmWordActive_;  // Words behind the end of the array are active.
    mutable WordTable wordTable_;

    Ref<GrammarSet> grammarSet_;
    Ref<FsmGrammarSetBase> grammarFsm_;
    ModelScore wordTransitionCost_{0};
    bool determinized_ = false;
    bool carryForwardCost_ = false;
    mutable Ref<HybridEntryArcs> entryArcs_;
    // The tokens of rules that can be entered. Filled together with `entryArcs_`.
    mutable IndexSet<unsigned int, unsigned int> grammarRuleTokens_;
    ModelScore defaultGrammarTransitionCost_ = WORSTSCORE;
    IndexMap<unsigned int, unsigned int, ModelScore> grammarRuleCosts_;
    mutable IndexMap<unsigned int, unsigned long long, ModelScore> transitionCostMatrix_;

    Ref<GrammarSet> outerGrammarSet_;
    Ref<FsmGrammarSetBase> outerGrammarFsm_;
    IndexMap<unsigned int, unsigned int, Transition> grammarToLmTransitions_;
    mutable IndexMap<unsigned int, unsigned long long, Ref<EntryPoint>> outerEntryPoints_;

    Ref<HybridStateMapper> stateMapper_{new HybridStateMapper};
    NgramState initialHistory_;
    NgramState defaultInitialHistory_;
    State initialState_;
    State defaultInitialState_;
    State baseInitialState_;
};

extern template class FsmHybridTemplate<FsmHybridState>;
extern template class FsmHybridTemplate<FsmHybridState3o>;
extern template class FsmHybridTemplate<FsmHybridState4>;
extern template class FsmHybridTemplate<FsmHybridState4o>;

}  // namespace QEL
