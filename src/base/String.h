#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace QEL {

template <class T>
class Array;
class CharSet;
class ObjectInputStream;
class ObjectOutputStream;

/// The shared text of Strings: NUL-terminated modified UTF-8, in the same block as the object.
class StringObj {
public:
    /// Makes a text with room for `byteCount` bytes and the final NUL. Nobody holds it yet.
    static StringObj* create(std::size_t byteCount);
    /// The empty text to which all null Strings refer. Its references aren't counted, so threads
    /// don't get into each other's way.
    static StringObj* nullStringObj() {
        return const_cast<StringObj*>(reinterpret_cast<const StringObj*>(nullText_));
    }

    char* data() { return reinterpret_cast<char*>(this + 1); }
    const char* data() const { return reinterpret_cast<const char*>(this + 1); }
    /// h = h * 33 + c over the characters, in 32 bits.
    std::uint32_t hashCode() const { return hashCode(data()); }
    /// The same for any text. Ends where the text is malformed.
    static std::uint32_t hashCode(const char* text);

    void incrRefCount() {
        if (this != nullStringObj()) refCount_.fetch_add(1, std::memory_order_relaxed);
    }
    void decrRefCount() {
        if (this != nullStringObj() && refCount_.fetch_sub(1) == 1) release();
    }

private:
    StringObj() = default;
    void release();

    static const int nullText_[2];

    std::atomic<int> refCount_{0};
};

/// Immutable text with cheap copies. Indexes and lengths count 16-bit characters. The null String
/// reads as empty text but does not equal "".
class String {
public:
    String() : obj_(StringObj::nullStringObj()) {}
    /// Makes a String from modified UTF-8, which isn't checked. Null gives the null String.
    String(const char* bytes);
    String(const char* bytes, std::size_t byteCount);
    /// Makes a String from wide characters, of which the low 16 bits count. Ends at the first one
    /// whose low bits are 0.
    String(const wchar_t* text);
    String(const char* bytes, const CharSet* charSet);
    explicit String(int n);
    explicit String(StringObj* text) : obj_(text) { obj_->incrRefCount(); }
    String(const String& other) : obj_(other.obj_) { obj_->incrRefCount(); }
    String(String&& other) noexcept : obj_(std::exchange(other.obj_, StringObj::nullStringObj())) {}
    ~String() { obj_->decrRefCount(); }
    String& operator=(const String& other);
    String& operator=(String&& other) noexcept;

    static String valueOf(bool value);
    static String valueOf(char c);
    static String valueOf(short n);
    static String valueOf(int n);
    static String valueOf(unsigned int n);
    static String valueOf(float x);
    static String valueOf(double x);
    static String valueOf(long long n);
    static String valueOf(unsigned long long n);
    static String utfValueOf_(unsigned short c);

    Array<wchar_t> toUtf16() const;
    Array<char> toCharSet(const CharSet* charSet) const;

    bool isNull() const { return obj_ == StringObj::nullStringObj(); }
    int length() const;
    const char* utf8() const { return obj_->data(); }
    std::uint32_t hashCode() const { return obj_->hashCode(); }

    bool operator==(const String& other) const;
    bool operator==(const char* bytes) const;
    bool startsWith(const String& prefix) const;
    bool endsWith(const String& suffix) const;

    unsigned short charAt(int index) const;
    String substring(int from, int to) const;
    String substring(int from) const;

    int indexOf(unsigned short c, int from = 0) const;
    int indexOf(const String& text, int from = 0) const;
    int lastIndexOf(unsigned short c) const;
    int lastIndexOf(const String& text, int from) const;
    int lastIndexOf(const String& text) const;

    String trim() const;
    String toLowerCase() const;
    String toUpperCase() const;
    String toXml() const;
    bool isstr(bool (*test)(unsigned short)) const;

    // Reads a number from the text. Returns false when it is none, but sets the value in any case.
    bool getInteger(int& value) const;
    bool getLong(long long& value) const;
    bool getDouble(double& value) const;

private:
    StringObj* obj_;  // Never null.
};

String operator+(const String& a, const String& b);

void write(ObjectOutputStream* out, const String& text);
void read(ObjectInputStream* in, String& text);
void writeLongString(ObjectOutputStream* out, const String& text);
String readLongString(ObjectInputStream* in);

}  // namespace QEL
