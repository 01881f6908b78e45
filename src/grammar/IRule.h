#pragma once

#include "base/Array.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

class ObjectOutputStream;

/// A node of a rule's right-hand side or of a parse result. Trees may share nodes.
class IRule : public RefObject {
    QEL_OBJECT("com/trevix/api/IRule", RefObject)

public:
    /// A deep copy.
    virtual Ref<IRule> copy() const = 0;
    virtual void write(ObjectOutputStream* out) const = 0;
};

/// One word, or several that are spoken as one.
class IRuleToken : public IRule {
    QEL_OBJECT("com/trevix/api/IRuleToken", IRule)

public:
    virtual String getText() const = 0;
    virtual void setText(const String& text) = 0;
};

/// A reference to another rule. The unqualified names "NULL", "VOID" and "GARBAGE" are special:
/// nothing, what can't be said, and any word.
class IRuleName : public IRule {
    QEL_OBJECT("com/trevix/api/IRuleName", IRule)

public:
    virtual String getSimpleRuleName() const = 0;
    /// Null when the name is not qualified.
    virtual String getGrammarName() const = 0;
    virtual void setSimpleRuleName(const String& name) = 0;
    virtual void setGrammarName(const String& name) = 0;
    /// With the grammar name in front, when there is one.
    virtual String getRuleName() const = 0;
};

class IRuleSequence : public IRule {
    QEL_OBJECT("com/trevix/api/IRuleSequence", IRule)

public:
    virtual Array<Ref<IRule>> getRules() const = 0;
    virtual void setRules(const Array<Ref<IRule>>& rules) = 0;
};

class IRuleAlternatives : public IRule {
    QEL_OBJECT("com/trevix/api/IRuleAlternatives", IRule)

public:
    virtual Array<Ref<IRule>> getRules() const = 0;
    /// The weight of each alternative; empty when there are none.
    virtual Array<float> getWeights() const = 0;
    virtual void setRules(const Array<Ref<IRule>>& rules) = 0;
    virtual void setWeights(const Array<float>& weights) = 0;
};

/// A repeated or optional part.
class IRuleCount : public IRule {
    QEL_OBJECT("com/trevix/api/IRuleCount", IRule)

public:
    enum Kind : int {
        Optional = 2,
        OnceOrMore = 3,
        ZeroOrMore = 4,
        Times = 5,    ///< Exactly the minimum.
        AtLeast = 6,  ///< The minimum or more.
        Between = 7,  ///< From the minimum to the maximum.
    };

    /// Sets one of the kinds above. Ignores any other number.
    virtual void setCount(int count) = 0;
    virtual int getCount() const = 0;
    virtual unsigned short getMinIterations() const = 0;
    virtual void setMinIterations(unsigned short n) = 0;
    virtual unsigned short getMaxIterations() const = 0;
    virtual void setMaxIterations(unsigned short n) = 0;
    virtual Ref<IRule> getRule() const = 0;
    virtual void setRule(IRule* rule) = 0;
};

/// Gives a part a text that the host finds in the parse.
class IRuleTag : public IRule {
    QEL_OBJECT("com/trevix/api/IRuleTag", IRule)

public:
    virtual Ref<IRule> getRule() const = 0;
    virtual String getTag() const = 0;
    virtual void setRule(IRule* rule) = 0;
    virtual void setTag(const String& tag) = 0;
};

/// A rule with the part of it that matched.
class IRuleParse : public IRule {
    QEL_OBJECT("com/trevix/api/IRuleParse", IRule)

public:
    virtual Ref<IRule> getRule() const = 0;
    virtual Ref<IRuleName> getRuleName() const = 0;
    /// An inner tag comes before the one around it.
    virtual Array<String> getTags() const = 0;
    virtual Array<String> getTokens() const = 0;
    virtual void setRule(IRule* rule) = 0;
    virtual void setRuleName(IRuleName* name) = 0;
};

}  // namespace QEL
