#pragma once

#include "grammar/GrammarSet.h"

namespace QEL {

/// Turns a text into a grammar that accepts it, for hosts that align texts in their own way.
class TextAlignFilter : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/TextAlignFilter", RefObject)

public:
    /// A new grammar of the set; never null.
    virtual Ref<IRuleGrammar> buildAlignmentGrammar(const String& name, const String& text,
                                                    GrammarSet* set) = 0;
    /// The recognizer stores its filter.
    virtual void write(ObjectOutputStream* out) const = 0;
};

}  // namespace QEL
