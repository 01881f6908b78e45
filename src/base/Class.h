#pragma once

#include <iterator>

namespace QEL {

/// The run-time record of an object class. Records are constants that are compared by address.
class Class {
public:
    constexpr Class(const char* name, int superClassN, const Class* const* superClasses)
        : name(name), superClasses(superClasses), superClassN(superClassN) {}

    /// Whether this class is c or derived from it.
    bool isA(const Class* c) const;

    const char* name;  ///< The registry name, which is also the type name in object streams.
    const Class* const* superClasses;  ///< In the order of the class head; null without any.
    int superClassN;
};

}  // namespace QEL

namespace QEL::detail {

template <class... Bases>
inline constexpr const Class* superClasses[] = {Bases::classInfo()...};

template <class... Bases, class T>
void* castStep(const T* object, const Class* target) {
    if (target == T::classInfo()) return const_cast<T*>(object);
    void* found = nullptr;
    (void)((found = static_cast<const Bases*>(object)->dynamicCastNonVirtual_(target)) || ...);
    return found;
}

}  // namespace QEL::detail

/// Gives a class its record, `classInfo`, `getClass` and the casts. Names the registry name and
/// then the object classes among the bases, in the order of the class head. Records stay visible:
/// a host compiled with hidden symbols would get records of its own otherwise, and casts would
/// fail.
#define QEL_OBJECT(registryName, ...)                                      \
    [[gnu::visibility("default")]] static constexpr ::QEL::Class class_{   \
        registryName, std::size(::QEL::detail::superClasses<__VA_ARGS__>), \
        ::QEL::detail::superClasses<__VA_ARGS__>};                         \
                                                                           \
public:                                                                    \
    static constexpr const ::QEL::Class* classInfo() { return &class_; }   \
    const ::QEL::Class* getClass() const override { return &class_; }      \
    void* dynamicCastNonVirtual_(const ::QEL::Class* c) const {            \
        return ::QEL::detail::castStep<__VA_ARGS__>(this, c);              \
    }                                                                      \
    void* dynamicCastVirtual_(const ::QEL::Class* c) const override {      \
        return dynamicCastNonVirtual_(c);                                  \
    }                                                                      \
                                                                           \
private:
