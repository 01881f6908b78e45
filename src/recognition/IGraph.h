#pragma once

#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "fsm/IGraphIterator.h"

namespace QEL {

/// A network of words that can be edited and stored.
class IGraph : public RefObject {
    QEL_OBJECT("com/trevix/recognition/IGraph", RefObject)

public:
    virtual void addArc(unsigned long long from, unsigned long long to, const String& word,
                        ModelScore cost) = 0;
    virtual bool removeArc(unsigned long long from, unsigned long long to, const String& word) = 0;
    virtual void setExitCost(unsigned long long state, ModelScore cost) = 0;
    virtual void setInitialState(unsigned long long state) = 0;
    virtual Ref<IGraphIterator> getGraphIterator() const = 0;
    virtual void load(ObjectInputStream* in) = 0;
    virtual void save(ObjectOutputStream* out) const = 0;
};

/// Walks through the words that may have been said, with times in milliseconds and scores.
class IResultGraphIterator : public IGraphIterator {
    QEL_OBJECT("com/trevix/recognition/IResultGraphIterator", IGraphIterator)

public:
    virtual unsigned int getStateTime() const = 0;
    virtual String getArcSpokenForm() const = 0;
    virtual ModelScore getArcAcousticScore() const = 0;
    virtual ModelScore getArcFsmScore() const = 0;
};

}  // namespace QEL
