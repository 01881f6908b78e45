#pragma once

#include "base/Array.h"
#include "base/IndexMap.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// Collects how much memory objects own and which objects and strings they refer to.
class MemoryReport : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/MemoryReport", RefObject)

public:
    /// Adds an object. Returns false when it was added before. A size of -1 only announces it.
    bool addInstance(const RefObject* object, int size);
    // Adds a reference from one object to another. Returns false when it is there already. `from`
    // must have been added.
    bool addReference(const RefObject* from, const RefObject* to);
    bool addReference(const RefObject* from, const String& s);
    /// Adds further memory that the object owns. Returns how much it had before.
    int increment(const RefObject* object, int bytes, int blocks);

    /// A table with a line for each object. Each has its own memory, and also that of all objects
    /// that can be reached from it.
    String toString() const override;

private:
    unsigned int indexOf(const RefObject* object) const;

    IndexMap<unsigned int, long long, int> instances_;  // The bytes of each object, by its address.
    Array<int> blockCounts_;
    Array<String> classNames_;
    IndexSet<unsigned int, LongPair> objectReferences_;
    IndexMap<unsigned int, long long, int> strings_;  // The length of each text, by its address.
    IndexSet<unsigned int, LongPair> stringReferences_;
};

/// Reports members of an object, for use in its `reportMemory`.
class ReportMemory {
public:
    static void reportString(const RefObject* owner, MemoryReport* report, const String& s);
    static void reportStringArray(const RefObject* owner, MemoryReport* report,
                                  const Array<String>& array);
    /// Objects report themselves, so this does nothing.
    static void reportRefObject(const RefObject* owner, MemoryReport* report,
                                const RefObject* member);
};

}  // namespace QEL
