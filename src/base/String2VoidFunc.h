#pragma once

#include <typeinfo>
#include <utility>

#include "base/IndexMap.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

class ObjectInputStream;

/// How deep stored objects may contain each other.
inline constexpr int kMaxReferenceDepth = 500;

namespace detail {

/// The functions that read objects, by the registry names of their classes. A function comes back
/// only to those who ask for its own type: a damaged file can't have it called with other
/// arguments. Filled at start-up, then only read.
class String2VoidFunc {
public:
    using Function = void (*)();

    /// Registers a function. `readClass` is the class that it reads: the host and the library each
    /// have a copy of a class's reader, and the class tells that both do the same.
    void put(const String& name, Function function, const std::type_info& type,
             const Class* readClass = nullptr);
    /// Maps names of older files to the present ones.
    Function get(const String& name, const std::type_info& type) const;
    /// A function of any type: whoever calls it has to know which.
    Function get(const String& name) const;

    /// Null unless this very name has a function of the type. One that came as a bare `Function`
    /// passes for a reader that takes only the stream.
    Function find(const String& name, const std::type_info& type) const;

    template <class F>
    void put(const String& name, F* function, const Class* readClass = nullptr) {
        put(name, reinterpret_cast<Function>(function), typeid(F*), readClass);
    }
    template <class F>
    F get(const String& name) const {
        return reinterpret_cast<F>(get(name, typeid(F)));
    }

private:
    struct Entry {
        Function function = nullptr;
        const std::type_info* type = nullptr;
        const Class* readClass = nullptr;
    };

    IndexMap<unsigned short, String, Entry> functions_;
};

String2VoidFunc& getTypeRegistryForDeserialization();

/// The type under which all readers with these arguments stand in the registry.
template <class... P>
using Reader = Ref<RefObject> (*)(ObjectInputStream*, P...);

/// Turns a class's reader, which answers a reference to its own class, into one of the common type.
template <auto readAndConstruct>
struct ReaderAdaptor;

template <class T, class... P, Ref<T> (*readAndConstruct)(ObjectInputStream*, P...)>
struct ReaderAdaptor<readAndConstruct> {
    static Ref<RefObject> read(ObjectInputStream* in, P... p) {
        return readAndConstruct(in, std::forward<P>(p)...);
    }
};

}  // namespace detail

/// Enters `T::readAndConstruct(ObjectInputStream*, ...)` under the registry name of T.
template <class T>
void registerReader() {
    detail::getTypeRegistryForDeserialization().put(
        String(T::classInfo()->name), &detail::ReaderAdaptor<&T::readAndConstruct>::read,
        T::classInfo());
}

}  // namespace QEL
