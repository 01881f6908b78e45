#pragma once

#include <cstddef>

#include "base/Class.h"

namespace QEL {

class String;

/// Root of the object classes. Objects live on the engine's heap.
class Object {
    [[gnu::visibility("default")]] static constexpr Class class_{
        "com/velmorantigrix/tessaron/base/Object", 0, nullptr};

public:
    static constexpr const Class* classInfo() { return &class_; }

    virtual ~Object() = default;
    virtual bool isA(const Class* c) const;
    /// The low 32 bits of the address. Classes whose objects are compared by content override it.
    virtual int hashCode() const;
    virtual String toString() const;
    virtual const Class* getClass() const;
    /// A pointer to the part of this object that is of the class c. Null when it is no such object.
    virtual void* dynamicCastVirtual_(const Class* c) const;

    void* dynamicCastNonVirtual_(const Class* c) const;

    static void* operator new(std::size_t size);
    static void* operator new(std::size_t, void* place) noexcept { return place; }
    static void operator delete(void* block) noexcept;
    static void operator delete(void*, void*) noexcept {}
};

}  // namespace QEL
