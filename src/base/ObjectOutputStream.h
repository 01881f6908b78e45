#pragma once

#include <tuple>
#include <type_traits>

#include "base/Array.h"
#include "base/FixedPointNumber.h"
#include "base/IOutputStream.h"
#include "base/IndexSet.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

class ObjectOutputStream;

/// Writes the body of one object.
class ReferenceWriter {
public:
    virtual ~ReferenceWriter() = default;
    virtual void write(ObjectOutputStream* out) const = 0;
};

namespace detail {

/// An object as a key. It is compared by its address, even if its class compares objects by
/// content.
struct ObjectKey {
    Ref<const RefObject> object;

    bool operator==(const ObjectKey&) const = default;
    std::uint32_t hashCode() const { return hashCodeOf(object.get()); }
    static std::uint32_t hashCodeOf(const RefObject* object) {
        return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(object) >> 4);
    }
};

/// Writes the body of an object by its `write(out, arguments...)`. Keeps copies of the arguments.
template <class T, class... P>
class ReferenceWriterParams : public ReferenceWriter {
public:
    explicit ReferenceWriterParams(const T* object, P... p)
        : object_(object), p_(std::move(p)...) {}
    explicit ReferenceWriterParams(const Ref<T>& object, P... p)
        : ReferenceWriterParams(object.get(), std::move(p)...) {}

    void write(ObjectOutputStream* out) const override {
        std::apply([&](const P&... p) { object_->write(out, p...); }, p_);
    }

private:
    const T* object_;
    std::tuple<P...> p_;
};

/// Keeps a writer of the caller from being taken for an argument.
template <class... P>
using IfArguments = std::enable_if_t<!(std::is_base_of_v<ReferenceWriter, P> || ...)>;

template <class T>
using ReferenceWriter0Params = ReferenceWriterParams<T>;
template <class T, class P1>
using ReferenceWriter1Params = ReferenceWriterParams<T, P1>;
template <class T, class P1, class P2>
using ReferenceWriter2Params = ReferenceWriterParams<T, P1, P2>;

}  // namespace detail

/// Stores objects: numbers big-endian, and every string and object in full only once.
///
///     out->write(kVersion);
///     write(out, costs_);            // a count and the elements
///     out->writeReference(vocab_);   // calls vocab_->write(out) the first time
class ObjectOutputStream : public IOutputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/ObjectOutputStream", IOutputStream)

public:
    explicit ObjectOutputStream(IOutputStream* destination) : destination_(destination) {}
    static Ref<ObjectOutputStream> construct(IOutputStream* destination);

    using IOutputStream::write;
    void write(const char* bytes, unsigned int n) override { destination_->write(bytes, n); }
    void flush() override { destination_->flush(); }
    void close() override { destination_->close(); }

    // These write a single item each. Other types don't compile: cast them to the type that is
    // stored.
    void write(bool x) { write(x ? 'T' : 'F'); }
    void write(char x) { write(&x, 1u); }
    void write(signed char x) { write(static_cast<char>(x)); }
    void write(unsigned char x) { write(static_cast<char>(x)); }
    void write(short x) { writeBigEndian(static_cast<std::uint16_t>(x)); }
    void write(unsigned short x) { writeBigEndian(std::uint16_t{x}); }
    void write(int x) { writeBigEndian(static_cast<std::uint32_t>(x)); }
    void write(unsigned int x) { writeBigEndian(std::uint32_t{x}); }
    void write(long long x) { writeBigEndian(static_cast<std::uint64_t>(x)); }
    void write(unsigned long long x) { writeBigEndian(std::uint64_t{x}); }
    void write(float x) { writeBigEndian(std::bit_cast<std::uint32_t>(x)); }
    void write(double x) { writeBigEndian(std::bit_cast<std::uint64_t>(x)); }
    /// Writes the number as a float.
    template <class I, class F>
    void write(FixedPointNumber<I, F> x) {
        write(x.toFloat());
    }
    void write(const String& text);
    void write(const char* text) { write(String(text)); }
    template <class T>
    void write(const T*) = delete;

    /// Writes the beginning of a reference. Returns false when the caller has to write the object's
    /// body next.
    bool writeReferenceHeader(const RefObject* object);
    void writeReference(const RefObject* object, const ReferenceWriter& writer);
    /// Writes a reference to an object, whose body comes from its own `write(out, p...)`.
    template <class T, class... P, class = detail::IfArguments<P...>>
    void writeReference(const T* object, P... p) {
        const detail::ReferenceWriterParams<T, P...> writer(object, std::move(p)...);
        writeReference(static_cast<const RefObject*>(object),
                       static_cast<const ReferenceWriter&>(writer));
    }
    template <class T, class... P, class = detail::IfArguments<P...>>
    void writeReference(const Ref<T>& object, P... p) {
        writeReference(static_cast<const T*>(object.get()), std::move(p)...);
    }
    template <class T>
    void writeReference(const Ref<T>& object, const ReferenceWriter& writer) {
        writeReference(static_cast<const RefObject*>(object.get()), writer);
    }

    /// Whether the object is in the stream already. One that is written without a reference mustn't
    /// be.
    bool holds(const RefObject* object) const;

private:
    template <class U>
    void writeBigEndian(U x) {
        char bytes[sizeof(U)];
        for (std::size_t i = 0; i < sizeof(U); ++i) {
            bytes[i] = static_cast<char>(x >> 8 * (sizeof(U) - 1 - i));
        }
        write(bytes, static_cast<unsigned int>(sizeof bytes));
    }

    Ref<IOutputStream> destination_;
    IndexSet<int, detail::ObjectKey> objects_;
    IndexSet<int, String> strings_;
    int depth_ = 0;
};

template <class T>
void writeItem(ObjectOutputStream* out, const T& item) {
    out->write(item);
}
template <class T>
void writeItem(ObjectOutputStream* out, const Ref<T>& item) {
    out->writeReference(item);
}
template <class T>
void write(ObjectOutputStream* out, const Array<T>& array);
template <class T>
void writeItem(ObjectOutputStream* out, const Array<T>& item) {
    write(out, item);
}

/// Writes a count and the elements.
template <class T>
void write(ObjectOutputStream* out, const Array<T>& array) {
    out->write(array.size());
    for (const T& item : array) writeItem(out, item);
}

}  // namespace QEL
