#pragma once

#include "grammar/IGrammarSet.h"
#include "recognition/IDictionary.h"
#include "recognition/IGraph.h"

namespace QEL {

class IRuleName;
class IRuleParse;

/// One thing that a recognizer listens for, such as a grammar or free text. It has its own
/// dictionary, settings and results. Times are milliseconds.
class IRecognizerContext : public IInstallable {
    QEL_OBJECT("com/trevix/recognition/IRecognizerContext", IInstallable)

public:
    /// Makes edits effective when the context becomes active.
    virtual void setActive(bool value) = 0;
    virtual bool isActive() const = 0;
    virtual Ref<IDictionary> getDictionary() const = 0;

    // The latest result. Without one, all functions but the first throw.
    virtual bool isResultAvailable() const = 0;
    virtual Array<Ref<ResultToken>> getResult(bool withConfidence) const = 0;
    virtual int getResultId() const = 0;
    virtual bool isResultFinal() const = 0;
    virtual int getTokenN() const = 0;
    /// How many tokens at the beginning can't change any more.
    virtual int getFinalizedTokenN() const = 0;
    virtual String getInternalForm(unsigned int i) const = 0;
    virtual String getWrittenForm(unsigned int i) const = 0;
    virtual String getSpokenForm(unsigned int i) const = 0;
    virtual int getStartTime() const = 0;
    virtual int getStartTime(unsigned int i) const = 0;
    virtual long long getEndTime() const = 0;
    virtual int getEndTime(unsigned int i) const = 0;
    virtual bool isGrammarToken(unsigned int i) const = 0;
    virtual bool isAutoPunctToken(unsigned int i) const = 0;
    virtual float getConfidence() const = 0;
    virtual float getConfidence(unsigned int i) const = 0;
    /// Returns null when there are no alternatives.
    virtual Ref<IResultGraphIterator> getResultGraph() const = 0;
    virtual Ref<IConfidenceGraphIterator> getConfidenceGraph() const = 0;
    /// Tells that tokens were right or wrong, so that the recognizer can learn from them. Returns
    /// how many milliseconds of speech it has learnt from.
    virtual int tokenCorrection(bool correct, unsigned int from, unsigned int to,
                                const String& text) = 0;

    virtual const String& getName() const = 0;
    virtual void setDictWeight(float weight) = 0;
    virtual float getDictWeight() const = 0;
    virtual void setLmWeight(float weight) = 0;
    virtual float getLmWeight() const = 0;
    virtual void setLmPenalty(float penalty) = 0;
    virtual float getLmPenalty() const = 0;
    virtual void setFillerCost(float cost) = 0;
    virtual float getFillerCost() const = 0;
    virtual void write(ObjectOutputStream* out, bool flag) const = 0;
};

// In the following interfaces QEL_OBJECT stands last. With a virtual base, the functions that it
// declares take places in the table of functions, and hosts call the operations by their places
// there, from 0 on.

/// Listens for the phrases of rule grammars.
class IRecognizerContextGrammar : public virtual IRecognizerContext {
public:
    virtual Ref<IGrammarSet> getGrammarSet() const = 0;
    virtual void setGrammarSet(IGrammarSet* set) = 0;
    /// Words of the grammars that have no pronunciation.
    virtual Array<String> getProblemWords() const = 0;
    // How the grammar's rules produce the final result. Null when they don't.
    virtual Ref<IRuleName> getRuleName() const = 0;
    virtual Ref<IRuleParse> getRuleParse() const = 0;
    virtual Array<String> getTags() const = 0;
    virtual Ref<IRuleGrammar> createAlignmentGrammar(const String& grammarName,
                                                     const String& text) = 0;

private:
    QEL_OBJECT("com/trevix/recognition/IRecognizerContextGrammar", IRecognizerContext)
};

/// Listens for free text.
class IRecognizerContextDictation : public virtual IRecognizerContext {
public:
    virtual void addWord(const String& word) = 0;
    virtual bool addWord(const String& word, const String& wordClass, float logProb) = 0;
    virtual String getWordClass(const String& word) const = 0;
    virtual float getWordClassProb(const String& word) const = 0;
    virtual void removeWord(const String& word) = 0;
    virtual void resetWordlistChanges() = 0;
    virtual Array<String> listAddedWords() const = 0;
    virtual Array<String> listRemovedWords() const = 0;
    /// Sets the text before and behind the place where the result will be inserted.
    virtual void setTextualContext(const Array<String>& left, const Array<String>& right,
                                   bool sentenceStart) = 0;
    virtual void resetTextualContext() = 0;
    virtual Array<Ref<ResultToken>> getSymbolConfidences() const = 0;
    virtual void setEmbeddedGrammars(IGrammarSet* grammars, float cost, bool determinized) = 0;
    virtual Ref<IGrammarSet> getEmbeddedGrammars() const = 0;
    virtual void setDefaultGrammarTransitionCost(float cost) = 0;
    virtual void setGrammarRuleTransitionCost(String ruleName, float cost) = 0;
    virtual void useCarryForwardCost(bool value) = 0;
    virtual void setOuterGrammars(IGrammarSet* grammars) = 0;
    virtual Ref<IGrammarSet> getOuterGrammars() const = 0;
    virtual void setGrammarToLmTransition(String token, const Array<String>& lmContext,
                                          String word) = 0;
    virtual const Array<String>& getProblemWords() const = 0;
    virtual Ref<IRuleParse> getRuleParse() const = 0;
    virtual Ref<IRuleParse> getPartialRuleParse(int i) const = 0;

private:
    QEL_OBJECT("com/trevix/recognition/IRecognizerContextDictation", IRecognizerContext)
};

/// Listens for the word sequences of a network.
class IRecognizerContextFsm : public virtual IRecognizerContext {
public:
    virtual void addArc(unsigned long long from, unsigned long long to, const String& word,
                        ModelScore cost) = 0;
    virtual bool removeArc(unsigned long long from, unsigned long long to, const String& word) = 0;
    virtual void setExitCost(unsigned long long state, ModelScore cost) = 0;
    virtual void setInitialState(unsigned long long state) = 0;
    virtual void defineStartingPoints(const Array<unsigned long long>& states) = 0;
    void defineStartingPoints(const Array<long long>& states) {
        Array<unsigned long long> unsignedStates;
        for (long long state : states) {
            unsignedStates.pushBack(static_cast<unsigned long long>(state));
        }
        defineStartingPoints(unsignedStates);
    }
    virtual const Array<unsigned long long>& getStartingPoints() const = 0;
    virtual Ref<IGraphIterator> getFsmIterator() const = 0;
    virtual void setFsm(IGraph* graph) = 0;
    virtual Ref<IGraph> getFsm() const = 0;
    /// The states of the network that the result went through.
    virtual Array<unsigned long long> getResultPath() const = 0;

private:
    QEL_OBJECT("com/trevix/recognition/IRecognizerContextFsm", IRecognizerContext)
};

/// Listens for the word sequences of a graph or a grammar set. Unlike `IRecognizerContextFsm`, it
/// uses a search that is made for large networks.
class IRecognizerContextFsm2 : public virtual IRecognizerContext {
public:
    virtual void setLanguageModel(IGraph* graph) = 0;
    virtual void setLanguageModel(IGrammarSet* grammars) = 0;
    virtual void defineStartingPoints(const Array<unsigned long long>& states) = 0;
    void defineStartingPoints(const Array<long long>& states) {
        Array<unsigned long long> unsignedStates;
        for (long long state : states) {
            unsignedStates.pushBack(static_cast<unsigned long long>(state));
        }
        defineStartingPoints(unsignedStates);
    }
    virtual const Array<unsigned long long>& getStartingPoints() const = 0;
    virtual Array<unsigned long long> getResultPath() const = 0;

private:
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/IRecognizerContextFsm2", IRecognizerContext)
};

}  // namespace QEL
