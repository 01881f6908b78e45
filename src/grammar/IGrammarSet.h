#pragma once

#include "base/Array.h"
#include "base/Ref.h"
#include "base/String.h"
#include "grammar/IRuleGrammar.h"

namespace QEL {

/// Grammars that are recognised together. The public rules of the top-level ones can be said, the
/// others are there because these refer to them.
class IGrammarSet : public RefObject {
    QEL_OBJECT("com/trevix/api/IGrammarSet", RefObject)

public:
    virtual bool isLocked() const = 0;
    virtual Ref<IRuleGrammar> getGrammar(const String& name) const = 0;
    virtual Array<String> listGrammars() const = 0;
    virtual Array<String> listTopLevelGrammars() const = 0;
    virtual void removeGrammar(const String& name) = 0;
    virtual bool contains(const String& name) const = 0;
    virtual Ref<IGrammarSet> copy() const = 0;
    /// Adds copies of another set's grammars.
    virtual void merge(const IGrammarSet* other) = 0;
    virtual bool isTopLevel(const String& name) const = 0;
    /// Says what is wrong with the grammars. Empty when all is well.
    virtual String checkDefinition() = 0;
    /// Where grammars are looked for. Null when the set has no path of its own.
    virtual String getGrammarPath() = 0;
    virtual void setGrammarPath(const String& /*path*/) {}
    /// Keeps grammars and rules as they are until the matching `unlock`.
    virtual void lock() = 0;
    /// Whether the set is free now.
    virtual bool unlock() = 0;
    /// Adds a grammar. One of the same name is replaced.
    virtual void putGrammar(IRuleGrammar* grammar, bool topLevel) = 0;
};

}  // namespace QEL
