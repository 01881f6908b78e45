#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
#include <tuple>
#include <type_traits>

#include "base/Array.h"
#include "base/Exception.h"
#include "base/FixedPointNumber.h"
#include "base/IInputStream.h"
#include "base/NamedResource.h"
#include "base/Ref.h"
#include "base/String.h"
#include "base/String2VoidFunc.h"
#include "base/TextKeeper.h"

namespace QEL {

class ObjectInputStream;

/// Reads the body of one object of the named class.
class ReferenceReader {
public:
    virtual Ref<RefObject> readAndConstruct(const String& className,
                                            ObjectInputStream* in) const = 0;

protected:
    ~ReferenceReader() = default;
};

namespace detail {

/// Turns a number from the byte order of streams into that of the processor, or back.
template <class U>
constexpr U bigEndian(U x) {
    if constexpr (std::endian::native == std::endian::big || sizeof(U) == 1) return x;
    if constexpr (sizeof(U) == 2) return __builtin_bswap16(x);
    if constexpr (sizeof(U) == 4) return __builtin_bswap32(x);
    if constexpr (sizeof(U) == 8) return __builtin_bswap64(x);
}

/// The same for many numbers in place.
template <class T>
void swapToNative(T* items, int n) {
    using U = std::conditional_t<
        sizeof(T) == 1, std::uint8_t,
        std::conditional_t<sizeof(T) == 2, std::uint16_t,
                           std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>>>;
    if constexpr (sizeof(T) > 1) {
        for (int i = 0; i < n; ++i) {
            items[i] = std::bit_cast<T>(bigEndian(std::bit_cast<U>(items[i])));
        }
    }
}

}  // namespace detail

/// Reads what an `ObjectOutputStream` wrote. Every number in it is only a claim: check it before it
/// becomes an index, a size or a loop's end.
///
///     const int version = in->readInt();
///     if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
///     read(in, costs);                                      // an array
///     read(in, vocab);                                      // a Ref, may be null
///     read<Fsm, Vocab*, Vocab*>(in, fsm, input, output);    // whose reader takes two arguments
class ObjectInputStream : public IInputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/ObjectInputStream", IInputStream)

public:
    explicit ObjectInputStream(IInputStream* source);
    static Ref<ObjectInputStream> construct(IInputStream* source);

    Ref<ResourceCache> getResourceCache() const { return resourceCache_; }
    /// Sets a cache for named resources. Streams with the same cache share those that they read.
    void setResourceCache(ResourceCache* cache) { resourceCache_ = cache; }

    using IInputStream::read;
    int read(char* buffer, int n) override;
    int skip(int n) override;
    int available() const override;
    bool isActive() const override { return source_->isActive(); }
    void close() override;
    /// Reads exactly n bytes or throws.
    void readFully(char* buffer, std::size_t n);

    bool readBoolean() { return readByte() == 'T'; }
    signed char readByte() { return static_cast<signed char>(readBigEndian<std::uint8_t>()); }
    short readShort() { return static_cast<short>(readBigEndian<std::uint16_t>()); }
    int readInt() { return static_cast<int>(readBigEndian<std::uint32_t>()); }
    long long readLong() { return static_cast<long long>(readBigEndian<std::uint64_t>()); }
    float readFloat() { return std::bit_cast<float>(readBigEndian<std::uint32_t>()); }
    double readDouble() { return std::bit_cast<double>(readBigEndian<std::uint64_t>()); }
    String readString();
    /// Reads a text into the keeper, which is part of the owner, and returns its number there.
    unsigned int readText(TextKeeper* keeper, RefObject* owner);
    /// Reads a text of so many bytes. Takes memory only as the bytes really arrive.
    String readText(int byteCount);

    /// Reads the number of elements that follow. Throws when it is negative.
    int readCount();
    /// Reads a size for which memory is reserved, though no data of that size follows. Throws when
    /// it is negative or above the limit.
    int readSize(int limit);

    void readReferenceHeader(String& className, int& id, Ref<RefObject>& object);
    Ref<RefObject> readReference(const ReferenceReader& reader);
    /// Notes that later references with this id mean the object.
    void mapIdToObject(int id, RefObject* object);
    /// Reads the header of an object that stands in the stream itself, and not behind a reference.
    /// Throws for another class.
    void skipReferenceHeader(const Class* expected);

    void refillReadBuffer(unsigned int n);

    /// The function that reads objects of a class. It must have been registered with this type.
    detail::String2VoidFunc::Function findReader(const String& className,
                                                 const std::type_info& type);

private:
    /// A function that was found before. Mostly, names of classes are the same text, so comparing
    /// addresses is enough.
    struct KnownReader {
        String className;
        const std::type_info* type = nullptr;
        detail::String2VoidFunc::Function function = nullptr;
    };

    /// Texts that were read one after the other and have consecutive numbers.
    struct TextRun {
        unsigned int numberOf(int text) const {
            return first + static_cast<unsigned int>(text - begin);
        }

        int begin;  // The number of its first text in the stream.
        // The number of its first text in the keeper. Without one, the index in `texts_`.
        unsigned int first;
        TextKeeper* keeper;    // May be null.
        Ref<RefObject> owner;  // The object to which the keeper belongs.
    };

    /// Reads the text behind a tag. Short ones go into `room`, others into `longText`. Returns null
    /// for the null String.
    const char* readNewText(char tag, char (&room)[256], String& longText);
    void addText(TextKeeper* keeper, RefObject* owner, unsigned int number);
    const TextRun& runOf(int text) const;
    String textOf(const TextRun& run, int text) const;

    template <class U>
    U readBigEndian() {
        if (static_cast<std::size_t>(end_ - position_) < sizeof(U)) refillReadBuffer(sizeof(U));
        U x;
        std::memcpy(&x, position_, sizeof(U));
        position_ += sizeof(U);
        return detail::bigEndian(x);
    }

    Ref<IInputStream> source_;
    Array<Ref<RefObject>> objects_;
    Array<TextRun> textRuns_;
    Array<String> texts_;  // Texts that no keeper has.
    int textN_ = 0;
    Ref<ResourceCache> resourceCache_;
    KnownReader readers_[8];
    int depth_ = 0;
    char* position_;
    char* end_;
    char buffer_[4096];
};

namespace detail {

/// Calls the reader that the class of an object has registered. Its further arguments aren't in the
/// stream.
template <class... P>
class ReferenceReaderParams : public ReferenceReader {
public:
    explicit ReferenceReaderParams(P... p) : p_(p...) {}

    Ref<RefObject> readAndConstruct(const String& className, ObjectInputStream* in) const override {
        const auto read =
            reinterpret_cast<Reader<P...>>(in->findReader(className, typeid(Reader<P...>)));
        return std::apply([&](P... p) { return read(in, p...); }, p_);
    }

private:
    std::tuple<P...> p_;
};

template <class F>
struct ReaderArguments;
template <class... P>
struct ReaderArguments<Reader<P...>> {
    using Params = ReferenceReaderParams<P...>;
};

// The same for callers that name the type of the registered function.
using ReferenceReader0Params = ReferenceReaderParams<>;
template <class F, class P1>
using ReferenceReader1Params = typename ReaderArguments<F>::Params;
template <class F, class P1, class P2>
using ReferenceReader2Params = typename ReaderArguments<F>::Params;
template <class F, class P1, class P2, class P3>
using ReferenceReader3Params = typename ReaderArguments<F>::Params;

}  // namespace detail

[[noreturn]] void throwUnexpectedSerializedVersion(const String& className, int version);

/// Reads a reference to a T, which may be null. The types of further arguments have to be written
/// out, since they decide which of the registered readers is called.
template <class T, class... P>
void read(ObjectInputStream* in, Ref<T>& target, const std::type_identity_t<P>&... p) {
    const Ref<RefObject> object = in->readReference(detail::ReferenceReaderParams<P...>(p...));
    target = checkedCast<T>(object.get());
}

/// The same, but throws for null.
template <class T, class... P>
void readNonNull(ObjectInputStream* in, Ref<T>& target, const std::type_identity_t<P>&... p) {
    read<T, P...>(in, target, p...);
    if (!target) {
        QEL_THROW(IOException, String("missing object of class ") + T::classInfo()->name);
    }
}

inline void readItem(ObjectInputStream* in, bool& x) { x = in->readBoolean(); }
inline void readItem(ObjectInputStream* in, char& x) { x = static_cast<char>(in->readByte()); }
inline void readItem(ObjectInputStream* in, signed char& x) { x = in->readByte(); }
inline void readItem(ObjectInputStream* in, unsigned char& x) {
    x = static_cast<unsigned char>(in->readByte());
}
inline void readItem(ObjectInputStream* in, short& x) { x = in->readShort(); }
inline void readItem(ObjectInputStream* in, unsigned short& x) {
    x = static_cast<unsigned short>(in->readShort());
}
inline void readItem(ObjectInputStream* in, int& x) { x = in->readInt(); }
inline void readItem(ObjectInputStream* in, unsigned int& x) {
    x = static_cast<unsigned int>(in->readInt());
}
inline void readItem(ObjectInputStream* in, long long& x) { x = in->readLong(); }
inline void readItem(ObjectInputStream* in, unsigned long long& x) {
    x = static_cast<unsigned long long>(in->readLong());
}
inline void readItem(ObjectInputStream* in, float& x) { x = in->readFloat(); }
inline void readItem(ObjectInputStream* in, double& x) { x = in->readDouble(); }
inline void readItem(ObjectInputStream* in, String& x) { x = in->readString(); }
template <class I, class F>
void readItem(ObjectInputStream* in, FixedPointNumber<I, F>& x) {
    x = FixedPointNumber<I, F>(in->readFloat());
}
template <class T>
void readItem(ObjectInputStream* in, Ref<T>& x) {
    read(in, x);
}
template <class T>
void read(ObjectInputStream* in, Array<T>& array);
template <class T>
void readItem(ObjectInputStream* in, Array<T>& x) {
    read(in, x);
}

namespace detail {

/// Reads n elements: calls `appendUntil(size)` until the array has so many more. Takes memory only
/// as data arrives: room for 1 MiB at first, then four times as much each time, but never for more
/// than n.
template <class T, class F>
void appendInSteps(Array<T>& array, long long n, F appendUntil) {
    if (n < 0 || n > 0x7FFFFFFF - array.size()) {
        QEL_THROW(IOException, "ObjectInputStream: corrupt archive (impossible element count)");
    }
    const long long end = array.size() + n;
    long long room = std::max<long long>((1 << 20) / sizeof(T), 1);
    while (array.size() < end) {
        const int until = static_cast<int>(std::min(end, array.size() + room));
        array.ensureCapacity(static_cast<std::size_t>(until));
        appendUntil(until);
        room = 3LL * array.size();
    }
}

}  // namespace detail

/// Reads n elements that are stored as S and appends them. `convert` turns each into a T.
template <class S, class T, class Convert>
void readElements(ObjectInputStream* in, Array<T>& array, long long n, Convert convert) {
    detail::appendInSteps(array, n, [&](int until) {
        while (array.size() < until) {
            S item;
            readItem(in, item);
            array.pushBack(convert(std::move(item)));
        }
    });
}

/// Reads n elements and appends them.
template <class T>
void readElements(ObjectInputStream* in, Array<T>& array, long long n) {
    if constexpr (std::is_arithmetic_v<T> && !std::is_same_v<T, bool>) {
        detail::appendInSteps(array, n, [&](int until) {
            // Reads in pieces, so that bytes are still in the cache when their order is changed.
            constexpr int kPiece = (1 << 18) / sizeof(T);
            while (array.size() < until) {
                const int count = std::min(kPiece, until - array.size());
                T* items = array.extend_(count);
                in->readFully(reinterpret_cast<char*>(items),
                              static_cast<std::size_t>(count) * sizeof(T));
                detail::swapToNative(items, count);
            }
        });
    } else {
        readElements<T>(in, array, n, [](T&& item) -> T&& { return std::move(item); });
    }
}

/// Reads a count and so many elements. A negative count gives an empty array.
template <class T>
void read(ObjectInputStream* in, Array<T>& array) {
    array.removeAllElements();
    readElements(in, array, std::max(in->readInt(), 0));
}

/// Reads an array and throws unless it has n elements.
template <class T>
void read(ObjectInputStream* in, Array<T>& array, int n) {
    if (in->readInt() != n) {
        QEL_THROW(IOException, "ObjectInputStream: corrupt archive (unexpected element count)");
    }
    array.removeAllElements();
    readElements(in, array, n);
}

}  // namespace QEL
