#pragma once

#include "base/FixedPointNumber.h"
#include "base/Ref.h"
#include "base/String.h"
#include "word/Vocab.h"

namespace QEL {

class ResultToken;

/// Walks a graph of words: stands on a state, and there on an arc. Go to a state, then to its first
/// arc; while there is one, read it and go to the next.
class IGraphIterator : public RefObject {
    QEL_OBJECT("com/trevix/recognition/IGraphIterator", RefObject)

public:
    /// One that moves independently.
    virtual Ref<IGraphIterator> copy() const = 0;
    virtual bool seekInitial() = 0;
    virtual void seekState(unsigned long long state) = 0;
    virtual unsigned long long getState() const = 0;
    virtual ModelScore getStateExitCost() const = 0;
    virtual bool isStateFinal() const = 0;
    virtual bool hasArc() const = 0;
    virtual bool seekFirstArc() = 0;
    virtual bool nextArc() = 0;
    virtual unsigned int getArcN() const = 0;
    virtual unsigned long long getArcTargetState() const = 0;
    /// The word of an arc, or null.
    virtual String getArcWord() const = 0;
    virtual ModelScore getArcCost() const = 0;
    /// Whether the arc has no word of its own, so that it should be followed and not shown.
    virtual bool isArcEmpty() const = 0;
    virtual Ref<Vocab> getVocab() const = 0;
};

/// A graph that also has the confidence of each word. Times are in milliseconds.
class IConfidenceGraphIterator : public IGraphIterator {
    QEL_OBJECT("com/trevix/recognition/IConfidenceGraphIterator", IGraphIterator)

public:
    virtual String getArcSpokenForm() const = 0;
    virtual String getArcWrittenForm() const = 0;
    virtual unsigned int getArcStartTime() const = 0;
    virtual unsigned int getArcEndTime() const = 0;
    virtual ModelScore getArcConfidence() const = 0;
    virtual Ref<ResultToken> getResultToken() const = 0;
};

}  // namespace QEL
