#pragma once

#include "recognition/ContextFactory.h"
#include "recognition/ContextTree.h"
#include "recognition/Graph.h"
#include "recognition/RecognizerContext.h"

namespace QEL {

/// Recognises the word sequences of a network. It can begin in several states. What is built for an
/// activation is kept until the network or the dictionary changes.
class RecognizerContextFsm : public RecognizerContext,
                             public IRecognizerContextFsm,
                             public ContextFactory<RecognizerContextFsm, IRecognizerContextFsm> {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/RecognizerContextFsm", RecognizerContext,
               IRecognizerContextFsm)

public:
    RecognizerContextFsm(const String& name, Dictionary* dictionary, ResultFilter* resultFilter,
                         RejectionModel* rejectionModel, RecognizerContextConfig* config,
                         RecognizerSync* recognizer);
    RecognizerContextFsm(ObjectInputStream* in, RecognizerSync* recognizer);
    /// Makes a context with a network of the grammars. Words that the dictionary lacks are added to
    /// it.
    static Ref<IRecognizerContextFsm> convertGrammarSet(IGrammarSet* grammars,
                                                        IRecognizer* recognizer,
                                                        IDictionary* dictionary);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, RecognizerSync* recognizer);
    static void registerClassForDeserialization() { registerReader<RecognizerContextFsm>(); }
    void write(ObjectOutputStream* out, bool flag) const override;

    Ref<DecoderBase> getDecoder() override;
    void setSpeedVsAccuracy(float value) override;

    void addArc(unsigned long long from, unsigned long long to, const String& word,
                ModelScore cost) override;
    bool removeArc(unsigned long long from, unsigned long long to, const String& word) override;
    void setExitCost(unsigned long long state, ModelScore cost) override;
    void setInitialState(unsigned long long state) override;
    using IRecognizerContextFsm::defineStartingPoints;
    void defineStartingPoints(const Array<unsigned long long>& states) override;
    const Array<unsigned long long>& getStartingPoints() const override { return startingPoints_; }
    Ref<IGraphIterator> getFsmIterator() const override;
    void setFsm(IGraph* graph) override;
    Ref<IGraph> getFsm() const override;
    Array<unsigned long long> getResultPath() const override { return getPath(*getHypo()); }

    /// Sets any machine over the dictionary's words. Such a machine can't be edited through this
    /// class.
    virtual void setFsmInternal(Fsm* fsm);
    virtual Ref<Fsm> getFsmInternal() const { return fsm_; }
    const Ref<TrellisTree>& getTrellisTree() const { return tree_.get(); }

protected:
    void stateChangeActive() override;

private:
    static constexpr int kVersion = 6;

    /// The network for editing. Throws with the text `refusal` when the machine can't be edited.
    Ref<Graph> edit(const char* refusal) const;
    const Fsm& machine() const;
    void takeGraph(const Ref<FsmGraph>& graph);
    void configureTree();

    Ref<FsmGraph> graph_;  // The same object as the machine, if it can be edited; else null.
    Ref<Fsm> fsm_;
    ContextTree tree_;
    int dictionaryContentId_ = -1;
    bool fsmChanged_ = true;
    Array<unsigned long long> startingPoints_;
};

class RecognizerContextFsmFactory
    : public ContextFactory<RecognizerContextFsm, IRecognizerContextFsm> {
public:
    static Ref<IRecognizerContextFsm> convertGrammarSet(IGrammarSet* grammars,
                                                        IRecognizer* recognizer,
                                                        IDictionary* dictionary) {
        return RecognizerContextFsm::convertGrammarSet(grammars, recognizer, dictionary);
    }
};

}  // namespace QEL
