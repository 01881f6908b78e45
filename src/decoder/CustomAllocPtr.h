#pragma once

#include <exception>
#include <utility>

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

/// Owns an element of a private heap but can't free it: whoever owns the heap takes the element
/// with `release` and frees it. Destroying or overwriting a pointer that is still set is a leak,
/// and throws.
template <class T>
class CustomAllocPtr {
public:
    CustomAllocPtr() = default;
    explicit CustomAllocPtr(T* p) : p_(p) {}
    CustomAllocPtr(CustomAllocPtr&& other) noexcept : p_(other.release()) {}
    CustomAllocPtr& operator=(CustomAllocPtr&& other) noexcept(false) {
        if (this == &other) return *this;
        if (p_) reportLeak();
        p_ = other.release();
        return *this;
    }
    ~CustomAllocPtr() noexcept(false) {
        if (p_) reportLeak();
    }

    T* get() const { return p_; }
    T* operator->() const { return p_; }
    T& operator*() const { return *p_; }
    explicit operator bool() const { return p_ != nullptr; }
    T* release() { return std::exchange(p_, nullptr); }

private:
    static void reportLeak() {
        if (std::uncaught_exceptions() > 0) {
            *Log::getErr() << "CustomAllocPtr detected heap leak\n";
            return;
        }
        QEL_THROW(Exception, "CustomAllocPtr detected heap leak");
    }

    T* p_ = nullptr;
};

}  // namespace QEL
