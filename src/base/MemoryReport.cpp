/*
 * Collects objects, texts and the references between them, then prints one line per object. An
 * object's index in instances_ also selects its block count and class name, so the three must grow
 * together. References are stored as pairs of addresses and become indices only in toString, which
 * takes for granted that both ends were added by then, if only with size -1.
 */
#include "base/MemoryReport.h"

#include <cstdint>
#include <cstring>

#include "base/Exception.h"
#include "base/Stack.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

long long addressOf(const void* p) {
    return static_cast<long long>(reinterpret_cast<std::intptr_t>(p));
}

}  // namespace

bool MemoryReport::addInstance(const RefObject* object, int size) {
    const long long address = addressOf(object);
    const unsigned int i = instances_.getIndex(address);
    const String className(object->getClass()->name);
    if (i == instances_.none) {
        blockCounts_.pushBack(1);
        classNames_.pushBack(className);
        instances_.put(address, size);
        return true;
    }
    // A size of -1 marks an object that was only announced; its slot is filled now. Adding p with
    // -1 and then with 48 gives true twice, a third time false.
    if (instances_.valueAt(i) != -1) return false;
    instances_.valueAt(i) = size;
    blockCounts_[i] = 1;
    classNames_[i] = className;
    return true;
}

unsigned int MemoryReport::indexOf(const RefObject* object) const {
    const unsigned int i = instances_.getIndex(addressOf(object));
    if (i == instances_.none) QEL_THROW(IllegalArgumentException, "Object not yet registered");
    return i;
}

bool MemoryReport::addReference(const RefObject* from, const RefObject* to) {
    // Called for its check alone: an unknown owner throws even when the target is null.
    indexOf(from);
    if (!to) return false;
    const unsigned int before = objectReferences_.getSize();
    objectReferences_.put({addressOf(from), addressOf(to)});
    return objectReferences_.getSize() > before;
}

bool MemoryReport::addReference(const RefObject* from, const String& s) {
    indexOf(from);
    if (s.isNull()) return false;
    // A text is known by its address, so Strings that share one count once, and equal texts at
    // different addresses count separately.
    const long long text = addressOf(s.utf8());
    strings_.put(text, static_cast<int>(std::strlen(s.utf8())));
    const unsigned int before = stringReferences_.getSize();
    stringReferences_.put({addressOf(from), text});
    return stringReferences_.getSize() > before;
}

int MemoryReport::increment(const RefObject* object, int bytes, int blocks) {
    const unsigned int i = indexOf(object);
    blockCounts_[i] += blocks;
    const int before = instances_.valueAt(i);
    instances_.valueAt(i) = before + bytes;
    return before;
}

String MemoryReport::toString() const {
    const unsigned int n = instances_.getSize();
    Array<Array<unsigned int>> objects(n), strings(n);
    objectReferences_.forEach([&](unsigned int i) {
        const LongPair& pair = objectReferences_.keyAt(i);
        objects[instances_.getIndex(pair.first)].pushBack(instances_.getIndex(pair.second));
    });
    stringReferences_.forEach([&](unsigned int i) {
        const LongPair& pair = stringReferences_.keyAt(i);
        strings[instances_.getIndex(pair.first)].pushBack(strings_.getIndex(pair.second));
    });

    StringBuffer text(
        "ObjectIndex,address,class,directMem,directBlockN,stringMem,stringN,referencedMem,"
        "referencedBlockN,referencedObjects,comment\n");
    // Each object gets a walk of its own, so memory that several objects reach is in the total of
    // each, and the totals must not be summed. The object's own memory is in its total only when a
    // cycle leads back to it.
    for (unsigned int i = 0; i < n; ++i) {
        StringBuffer comment;
        long long referencedMemory = 0;
        long long referencedBlocks = 0;
        IndexSet<unsigned int, unsigned int> visited, counted;
        Stack<unsigned int> open;
        for (unsigned int object : objects[i]) open.push(object);
        while (!open.empty()) {
            const unsigned int object = instances_.castIndex(open.pop());
            // An object can wait on the stack twice, since it is marked when popped, not when
            // pushed. The note thus depends on the order: if i refers to C and then A, and A to C,
            // C is popped twice; with A before C there is no note.
            if (visited.contains(object)) {
                comment->append_(" multi-ref:%u", object);
                continue;
            }
            visited.put(object);
            // An object that was only announced has no known size, so it adds none and isn't
            // followed further; its texts still count.
            if (instances_.valueAt(object) >= 0) {
                referencedMemory += instances_.valueAt(object);
                referencedBlocks += blockCounts_[object];
                for (unsigned int next : objects[object]) {
                    if (!visited.contains(next)) open.push(next);
                }
            }
            for (unsigned int string : strings[object]) {
                // Texts shared by several reached objects count once.
                if (counted.contains(string)) continue;
                counted.put(string);
                referencedMemory += strings_.valueAt(string);
                ++referencedBlocks;
            }
        }

        long long stringMemory = 0;
        for (unsigned int string : strings[i]) stringMemory += strings_.valueAt(string);
        StringBuffer referenced;
        for (unsigned int object : objects[i]) {
            referenced->append_("%u ", object);
            if (instances_.valueAt(object) < 0) comment->append_(" UNREPORTED_REF:%u", object);
        }
        text->append_("%u,%lld,", i, instances_.keyAt(i));
        text->append(classNames_[i]);
        text->append_(",%d,%d,%lld,%d,%lld,%lld,", instances_.valueAt(i), blockCounts_[i],
                      stringMemory, strings[i].size(), referencedMemory, referencedBlocks);
        text->append(referenced);
        text->append(",");
        text->append(comment);
        text->append("\n");
    }
    return text;
}

Ref<MemoryReport> RefObject::memoryDump() const { return new MemoryReport; }

void ReportMemory::reportString(const RefObject* owner, MemoryReport* report, const String& s) {
    report->addReference(owner, s);
}

void ReportMemory::reportStringArray(const RefObject* owner, MemoryReport* report,
                                     const Array<String>& array) {
    if (array.capacity() == 0) return;
    // Counts the capacity, since unused slots take memory too.
    report->increment(owner, static_cast<int>(array.capacity() * sizeof(String)), 1);
    for (const String& s : array) report->addReference(owner, s);
}

void ReportMemory::reportRefObject(const RefObject*, MemoryReport*, const RefObject*) {}

}  // namespace QEL
