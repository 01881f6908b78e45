/*
 * Answers which class an object is of by comparing the addresses of Class records, and takes the
 * memory of objects from the engine's heap. Class names serve only for texts and messages here.
 */
#include "base/Object.h"

#include <cstdint>
#include <string>

#include "base/Exception.h"
#include "base/HeapManager.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

bool Class::isA(const Class* c) const {
    if (this == c) return true;
    // Searches each superclass with all its ancestors before the next, since a class may have
    // several.
    for (int i = 0; i < superClassN; ++i) {
        if (superClasses[i]->isA(c)) return true;
    }
    return false;
}

bool Object::isA(const Class* c) const { return getClass()->isA(c); }

int Object::hashCode() const {
    return static_cast<int>(static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(this)));
}

String Object::toString() const { return String(getClass()->name) + "@"; }

const Class* Object::getClass() const { return classInfo(); }

void* Object::dynamicCastVirtual_(const Class* c) const { return dynamicCastNonVirtual_(c); }

// The root has no superclass part to look in, so only its own class gives a pointer.
void* Object::dynamicCastNonVirtual_(const Class* c) const {
    return c == classInfo() ? const_cast<Object*>(this) : nullptr;
}

// Blocks from here must go back through the operator below, to the same heap.
void* Object::operator new(std::size_t size) { return upo_throwing_malloc(size); }

void Object::operator delete(void* block) noexcept { getUpoHeapManager().free(block); }

void detail::throwDynamicCastException(const Class* target, const Class* actual) {
    const std::string message =
        std::string("could not cast class ") + actual->name + " to class " + target->name;
    throwException(Exception(message.c_str()));
}

}  // namespace QEL
