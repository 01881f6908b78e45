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
    /// False when the object has been reported. A size of -1 only announces it.
    bool addInstance(const RefObject* object, int size);
    // False when there is nothing to add. `from` must have been added.
    bool addReference(const RefObject* from, const RefObject* to);
    bool addReference(const RefObject* from, const String& s);
    /// Adds further blocks that the object owns. Returns its memory before.
    int increment(const RefObject* object, int bytes, int blocks);

    /// A table with one line for each object, in which it also carries the memory of all that can
    /// be reached from it.
    String toString() const override;

private:
    unsigned int indexOf(const RefObject* object) const;

    IndexMap<unsigned int, long long, int> instances_;  // Bytes by address.
    Array<int> blockCounts_;
    Array<String> classNames_;
    IndexSet<unsigned int, LongPair> objectReferences_;
    IndexMap<unsigned int, long long, int> strings_;  // Lengths by address of the text.
    IndexSet<unsigned int, LongPair> stringReferences_;
};

/// For objects that report their members.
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
