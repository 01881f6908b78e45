#pragma once

#include "fsm/FsmGraph.h"
#include "grammar/IGrammarSet.h"
#include "recognition/DictionaryBase.h"
#include "recognition/IGraph.h"

namespace QEL {

/// A network of words from a dictionary. When an arc with an unknown word is added, the word is
/// added to the dictionary.
class Graph : public IGraph {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/Graph", IGraph)

public:
    /// Changes go into `fsm` itself, not into a copy.
    Graph(IDictionary* dictionary, FsmGraph* fsm);

    void addArc(unsigned long long from, unsigned long long to, const String& word,
                ModelScore cost) override;
    bool removeArc(unsigned long long from, unsigned long long to, const String& word) override;
    void setExitCost(unsigned long long state, ModelScore cost) override;
    void setInitialState(unsigned long long state) override { fsm_->setInitial(state); }
    Ref<IGraphIterator> getGraphIterator() const override;
    void load(ObjectInputStream* in) override;
    void save(ObjectOutputStream* out) const override;

    Ref<DictionaryBase> getDictionary() const { return dictionary_; }
    Ref<FsmGraph> getFsm() const { return fsm_; }

private:
    static constexpr int kVersion = 0;

    Ref<DictionaryBase> dictionary_;
    Ref<FsmGraph> fsm_;
};

/// Copies all states of a network that can be edited. Of other machines it copies those that can be
/// reached.
Ref<FsmGraph> copyWhole(const Fsm* fsm);

class GraphFactory {
public:
    static Ref<IGraph> construct(IDictionary* dictionary);
    /// Makes a network of what the grammars allow. Words that the dictionary lacks are added to it.
    static Ref<IGraph> convertGrammarSet(IGrammarSet* grammars, IDictionary* dictionary);
};

}  // namespace QEL
