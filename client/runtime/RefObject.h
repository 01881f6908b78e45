#pragma once

#include <atomic>

#include "base/Ref.h"

namespace ORV {

class Object {
public:
    virtual ~Object() = default;
};

/// Base of the client's shared objects. An object is deleted with its last reference.
class RefObject : public Object {
public:
    RefObject() = default;
    RefObject(const RefObject&) = delete;
    RefObject& operator=(const RefObject&) = delete;

    void incrRefCount() const { refCount_.fetch_add(1); }
    void decrRefCount() const {
        if (refCount_.fetch_sub(1) == 1) delete this;
    }

private:
    mutable std::atomic<int> refCount_{0};
};

using QEL::Ref;

}  // namespace ORV
