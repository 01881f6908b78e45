#pragma once

#include "base/IndexMap.h"
#include "fsm/Fsm.h"
#include "fsm/FsmPath.h"

namespace QEL {

/// Aligns an input with a grammar machine at the lowest cost. A word may be inserted, skipped or
/// substituted where that has a cost below `WORSTSCORE`. The input is a machine too, for instance
/// a word graph.
///
/// Results are pairs of paths of the same length: one through the grammar, one through the input.
class RobustFsmParser : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/parser/RobustFsmParser", RefObject)

public:
    explicit RobustFsmParser(Fsm* grammar) : baseFsm_(grammar) {}
    static Ref<RobustFsmParser> construct(Fsm* grammar) { return new RobustFsmParser(grammar); }

    // These set the costs of edits. The cost for a word goes before the general one.
    void setInsertable(ModelScore cost) { insertable_ = cost; }
    void setInsertable(unsigned int word, ModelScore cost);
    void setInsertable(const String& word, ModelScore cost) {
        setInsertable(wordIndex(word), cost);
    }
    void setSkippable(ModelScore cost) { skippable_ = cost; }
    void setSkippable(unsigned int word, ModelScore cost);
    void setSkippable(const String& word, ModelScore cost) { setSkippable(wordIndex(word), cost); }
    void setSubstitutable(ModelScore cost) { substitutable_ = cost; }
    /// Sets the cost of hearing `inputWord` where the grammar has `word`.
    void setSubstitutable(unsigned int word, unsigned int inputWord, ModelScore cost);
    void setSubstitutable(const String& word, const String& inputWord, ModelScore cost) {
        setSubstitutable(wordIndex(word), wordIndex(inputWord), cost);
    }
    /// Forbids all edits.
    void reset();

    void setUseBackpointerReferenceCounting(bool value) { countReferences_ = value; }
    /// Sets whether to drop hypotheses that lag far behind a long run of matches.
    void setUseAnchorPruning(bool value) { pruneAtAnchors_ = value; }
    /// Sets how many matches make such a run, and by how many input states a hypothesis may lag
    /// behind.
    void setAnchorPruningParameters(int length, int window) {
        anchorLength_ = length;
        anchorWindow_ = window;
    }

    /// Splits a text at its blanks. Each line end gives an empty word.
    static Array<String> tokenize(const String& text);

    /// Up to n pairs of paths, the cheapest first.
    Array<Ref<FsmPath>> goodPath(Fsm* input, int n) const;
    Array<Ref<FsmPath>> fsmParse(Fsm* input) const { return goodPath(input, 1); }
    /// Aligns a row of words. When no edit is allowed, "%wildcard%" in the grammar stands for any
    /// word.
    Array<Ref<FsmPath>> fsmParse(const Array<String>& words) const;
    Array<Ref<FsmPath>> fsmParse(const String& text) const { return fsmParse(tokenize(text)); }

    /// The number that the grammar has for the wildcard, or `VOCABINDEXNULL`.
    unsigned int getWildcard() const;

protected:
    const Ref<Fsm> baseFsm_;

private:
    class Search;

    /// Costs of single words or pairs.
    template <class Key>
    struct EditCosts {
        IndexMap<int, Key, ModelScore> costs;

        ModelScore get(const Key& key, ModelScore general) const {
            if (costs.getSize() == 0) return general;
            const int i = costs.getIndex(key);
            return i == costs.none ? general : costs.valueAt(i);
        }
        bool arePossible(ModelScore general) const {
            return costs.getSize() != 0 || general != WORSTSCORE;
        }
    };

    unsigned int wordIndex(const String& word) const;
    bool allowsEdits() const;
    Array<Ref<FsmPath>> matchExactly(const Array<String>& words) const;

    EditCosts<unsigned int> insertions_;
    EditCosts<unsigned int> skips_;
    EditCosts<LongPair> substitutions_;
    ModelScore insertable_ = WORSTSCORE;
    ModelScore skippable_ = WORSTSCORE;
    ModelScore substitutable_ = WORSTSCORE;
    bool countReferences_ = true;
    bool pruneAtAnchors_ = false;
    int anchorLength_ = 10;
    int anchorWindow_ = 5;
};

}  // namespace QEL
