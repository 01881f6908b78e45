/*
 * Declares the way from a hypothesis to text: tokens are made from a Hypo, filtered, rendered and
 * joined. The last two steps are combined in render for arrays of tokens and in renderPartial for
 * the sequences of a partial result. Rendering and joining are static and so have no access to
 * dictionary_, while getHypoTokens and the filter methods are const members that can reach it.
 */
#pragma once

#include "lattice/Hypo.h"
#include "recognition/IDictionary.h"
#include "recognition/PartialResult.h"

namespace QEL {

class DictionaryBase;

/// Turns hypotheses into tokens, leaves out tokens that are no words, and joins the others to a
/// text.
class ResultFilter : public SerializableRefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/ResultFilter", RefObject)

public:
    using Tokens = Array<Ref<ResultToken>>;

    ResultFilter();
    explicit ResultFilter(IDictionary* dictionary);
    ~ResultFilter() override;
    static Ref<ResultFilter> readAndConstruct(ObjectInputStream* in, IDictionary* dictionary);
    static void registerClassForDeserialization() { registerReader<ResultFilter>(); }

    void write(ObjectOutputStream* out) const override;
    virtual void filterPartial(PartialResultTokenSequence* sequence) const;

    Tokens getHypoTokens(const Hypo* hypo, long long startTimeMs, float framesPerSecond) const;
    void filter(Tokens& tokens) const;
    void filter(Tokens& tokens, const Hypo* hypo, long long startTimeMs, float framesPerSecond,
                bool isPartial) const;
    Tokens filter(const Hypo* hypo, long long startTimeMs, float framesPerSecond,
                  bool isPartial) const;

    // `caseRule` and `flags` tell how the text before the first token has ended.
    static Ref<PartialResultTokenSequence> renderTokensPartial(
        const PartialResultTokenSequence* sequence, int caseRule, int flags);
    static Tokens renderTokens(const Tokens& tokens, int caseRule, int flags);
    static String concatTokens(const Tokens& tokens);
    static String render(const Tokens& tokens, int caseRule, int flags) {
        return concatTokens(renderTokens(tokens, caseRule, flags));
    }
    static Ref<PartialResultConcatenation> concatTokensPartial(
        const PartialResultTokenSequence* sequence);
    static Ref<PartialResultConcatenation> renderPartial(const PartialResultTokenSequence* sequence,
                                                         int caseRule, int flags) {
        // The Ref that renderTokensPartial returns is a temporary, which lives until the whole
        // expression has ended. That keeps the pointer from get valid while concatTokensPartial
        // runs.
        return concatTokensPartial(renderTokensPartial(sequence, caseRule, flags).get());
    }

protected:
    static void checkVersion(ObjectInputStream* in);

private:
    // DictionaryBase is only declared in this header, so code that uses it through this Ref
    // belongs where its full definition is included.
    Ref<DictionaryBase> dictionary_;
};

/// A filter that leaves out no tokens.
class ResultFilterAll : public ResultFilter {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/ResultFilterAll", ResultFilter)

public:
    using ResultFilter::ResultFilter;
    static Ref<ResultFilterAll> readAndConstruct(ObjectInputStream* in, IDictionary* dictionary);
    static void registerClassForDeserialization() { registerReader<ResultFilterAll>(); }

    // Leaves the sequence as it is. The overloads of filter aren't virtual, so calls to them run
    // the base class's code here too.
    void filterPartial(PartialResultTokenSequence*) const override {}
};

}  // namespace QEL
