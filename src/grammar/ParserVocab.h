#pragma once

#include "base/IndexSet.h"
#include "base/ObjectInputStream.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// Numbers for texts. Compact rules hold a number in place of each text.
template <class I>
class ParserVocab : public RefObject {
public:
    static constexpr I none = IndexSet<I, String>::none;

    String getWord(I index) const { return texts.getKey(index); }
    /// The text's number. A new text is added, or gives `none` when nothing new is accepted.
    I enter(const String& text) { return acceptNew ? texts.put(text) : texts.getIndex(text); }

    bool acceptNew = true;
    IndexSet<I, String> texts;
};

/// The words of all grammars of a set.
class CFGTokenVocab : public ParserVocab<unsigned int> {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/CFGTokenVocab", RefObject)

public:
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<CFGTokenVocab>(); }

    /// A copy in which every text has the same number.
    Ref<CFGTokenVocab> copy() const { return new CFGTokenVocab(*this); }
    void write(ObjectOutputStream* out) const;
};

/// The tags of one grammar and the names of the rules that it refers to.
class CFGTagVocab : public ParserVocab<unsigned int> {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/CFGTagVocab", RefObject)

public:
    Ref<CFGTagVocab> copy() const { return new CFGTagVocab(*this); }
};

}  // namespace QEL
