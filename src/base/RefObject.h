#pragma once

#include <atomic>

#include "base/Object.h"

namespace QEL {

class MemoryReport;
class ObjectOutputStream;
template <class T>
class Ref;

/// Base of all objects that are shared through `Ref`. The last reference deletes the object.
class RefObject : public Object {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/RefObject", Object)

public:
    RefObject() = default;
    /// Begins without references, whatever the original has.
    RefObject(const RefObject& other) : Object(other) {}
    RefObject& operator=(const RefObject&) { return *this; }

    void incrRefCount() const { refCount_.fetch_add(1); }
    void decrRefCount() const {
        if (refCount_.fetch_sub(1) == 1) delete this;
    }
    /// How many references there are. For owners that ask whether anybody else holds the object.
    int getRefCount() const { return refCount_.load(); }

    /// A new, empty report.
    Ref<MemoryReport> memoryDump() const;
    // Adds the object's members to a report. Most classes have none to add.
    void reportMemory(MemoryReport*) const {}
    void reportMemoryLocal(MemoryReport*) const {}

private:
    mutable std::atomic<int> refCount_{0};
};

/// A base for objects that containers hold by reference and can store.
class SerializableRefObject : public RefObject {
public:
    virtual void write(ObjectOutputStream* out) const = 0;
};

}  // namespace QEL
