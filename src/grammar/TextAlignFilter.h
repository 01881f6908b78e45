#pragma once

#include "grammar/GrammarSet.h"

namespace QEL {

/// Turns a text into a grammar that accepts it, for hosts that align texts in their own way.
class TextAlignFilter : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/TextAlignFilter", RefObject)

public:
    /// Makes a new grammar in the set; never null.
    virtual Ref<IRuleGrammar> buildAlignmentGrammar(const String& name, const String& text,
                                                    GrammarSet* set) = 0;
    /// Stores the filter together with the recognizer.
    virtual void write(ObjectOutputStream* out) const = 0;
};

}  // namespace QEL
