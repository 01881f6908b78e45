#pragma once

#include "base/Array.h"
#include "base/FixedPointNumber.h"
#include "base/Ref.h"
#include "base/String.h"
#include "grammar/IGrammarSet.h"
#include "grammar/IRule.h"

namespace QEL {

class IGraphIterator;

/// Finds out what recognised words mean in a grammar set. Words may be missing, superfluous or
/// wrong if a penalty allows it; the penalty `WORSTSCORE` forbids it. While the parser is active,
/// its set is locked and its settings can't be changed, apart from the annotation.
class IParser : public RefObject {
    QEL_OBJECT("com/trevix/api/IParser", RefObject)

public:
    virtual Ref<IGrammarSet> getGrammarSet() const = 0;
    virtual void setGrammarSet(IGrammarSet* set) = 0;
    virtual void setActive(bool value) = 0;
    virtual bool isActive() const = 0;
    /// Forbids all edits again.
    virtual void reset() = 0;
    // These set what an edit costs, for one word or for all. Setting it for all words forgets the
    // costs of single ones.
    virtual void setInsertionPenalty(const String& word, ModelScore penalty) = 0;
    virtual void setInsertionPenalty(ModelScore penalty) = 0;
    virtual void setDeletionPenalty(const String& word, ModelScore penalty) = 0;
    virtual void setDeletionPenalty(ModelScore penalty) = 0;
    virtual void setSubstitutionPenalty(const String& word, const String& other,
                                        ModelScore penalty) = 0;
    virtual void setSubstitutionPenalty(ModelScore penalty) = 0;
    /// Whether parses show the edits.
    virtual void setAnnotateParse(bool value) = 0;
    virtual bool isParseAnnotated() const = 0;

    // These activate the parser if it isn't active. They return null when nothing fits.
    virtual Ref<IRuleParse> parse(const IGraphIterator* graph) = 0;
    /// Up to n parses, the best first.
    virtual Array<Ref<IRuleParse>> parse(const IGraphIterator* graph, int n) = 0;
    virtual Ref<IRuleParse> parse(const Array<String>& words) = 0;
    virtual Ref<IRuleParse> parse(const String& text) = 0;
};

}  // namespace QEL
