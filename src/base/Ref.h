#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "base/RefObject.h"

namespace QEL {

/// Shares a reference-counted object; may be null.
template <class T>
class Ref {
public:
    using Target = T;

    constexpr Ref() = default;
    constexpr Ref(std::nullptr_t) {}
    Ref(T* p) : p_(p) { take(); }
    Ref(const Ref& other) : p_(other.p_) { take(); }
    Ref(Ref&& other) noexcept : p_(std::exchange(other.p_, nullptr)) {}
    template <class U, std::enable_if_t<std::is_convertible_v<U*, T*>, int> = 0>
    Ref(const Ref<U>& other) : p_(other.get()) {
        take();
    }
    ~Ref() { release(p_); }

    Ref& operator=(const Ref& other) { return set(other.p_); }
    Ref& operator=(Ref&& other) noexcept {
        if (this != &other) release(std::exchange(p_, std::exchange(other.p_, nullptr)));
        return *this;
    }
    template <class U, std::enable_if_t<std::is_convertible_v<U*, T*>, int> = 0>
    Ref& operator=(const Ref<U>& other) {
        return set(other.get());
    }
    Ref& operator=(T* p) { return set(p); }
    Ref& operator=(std::nullptr_t) { return set(nullptr); }

    T* get() const { return p_; }
    T& operator*() const { return *p_; }
    T* operator->() const { return p_; }
    explicit operator bool() const { return p_ != nullptr; }

    friend bool operator==(const Ref& a, const Ref& b) { return a.p_ == b.p_; }
    friend bool operator==(const Ref& a, const T* b) { return a.p_ == b; }
    friend bool operator==(const Ref& a, std::nullptr_t) { return a.p_ == nullptr; }

private:
    void take() const {
        if (p_) p_->incrRefCount();
    }
    static void release(T* p) {
        if (p) p->decrRefCount();
    }
    /// Takes the new object before the old one is given up, since that may have kept the new one
    /// alive.
    Ref& set(T* p) {
        if (p == p_) return *this;
        if (p) p->incrRefCount();
        release(std::exchange(p_, p));
        return *this;
    }

    T* p_ = nullptr;
};

/// The object as a T. Null when it isn't one. Never throws.
template <class T>
T* dynamicCast(RefObject* p) {
    return p ? static_cast<T*>(p->dynamicCastVirtual_(T::classInfo())) : nullptr;
}

template <class T>
const T* dynamicCast(const RefObject* p) {
    return p ? static_cast<const T*>(p->dynamicCastVirtual_(T::classInfo())) : nullptr;
}

template <class T, class U>
T* dynamicCast(const Ref<U>& p) {
    return dynamicCast<T>(static_cast<RefObject*>(p.get()));
}

namespace detail {
[[noreturn]] void throwDynamicCastException(const Class* target, const Class* actual);
}

/// The object as a T. Throws when it isn't one, but null stays null.
template <class T>
T* checkedCast(RefObject* p) {
    if (!p) return nullptr;
    auto* r = static_cast<T*>(p->dynamicCastVirtual_(T::classInfo()));
    if (!r) detail::throwDynamicCastException(T::classInfo(), p->getClass());
    return r;
}

}  // namespace QEL
