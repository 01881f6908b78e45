#pragma once

#include "base/FixedPointNumber.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// A growing text in modified UTF-8.
class StringBufferObj : public RefObject {
public:
    explicit StringBufferObj(int capacity);
    explicit StringBufferObj(const char* text);
    ~StringBufferObj() override;
    StringBufferObj(const StringBufferObj&) = delete;
    StringBufferObj& operator=(const StringBufferObj&) = delete;

    void ensureCapacity(int minimum);
    /// Appends a text, which may be part of this buffer. Null appends nothing.
    void append(const char* text);
    void append(const char* text, int byteCount);
    void append(const String& text) { append(text.utf8()); }
    void append(ModelScore cost);
    /// Formats like printf, with a decimal point whatever the host's locale says.
    void append_(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void utfAppend_(unsigned short c);
    /// Cuts the text to n characters, or fills it up with U+0000.
    void setLength(int n);

    bool equals(const char* text) const;
    bool startsWith(const char* prefix) const;
    int hashCode() const override;

    const char* utf8() const { return data_; }
    int getByteLength() const { return length_; }
    int getCapacity() const { return capacity_; }

private:
    char* data_;
    int length_ = 0;
    int capacity_;
};

/// A reference to a buffer. Copies share it.
class StringBuffer : public Ref<StringBufferObj> {
public:
    explicit StringBuffer(int capacity = 16) : Ref(new StringBufferObj(capacity)) {}
    explicit StringBuffer(const char* text) : Ref(new StringBufferObj(text)) {}
    explicit StringBuffer(const String& text) : StringBuffer(text.utf8()) {}

    operator String() const { return String(get()->utf8(), std::size_t(get()->getByteLength())); }
};

}  // namespace QEL
