/*
 * Builds up a NUL-terminated text in a heap block that grows on demand. Texts, scores and
 * formatted output end up in `append(text, byteCount)`, while `utfAppend_` encodes single
 * characters straight into the block. Both call `ensureCapacity` before they write. The block has
 * one byte more than `capacity_`, for the NUL, and `length_` counts bytes, whereas `setLength`
 * counts characters.
 */
#include "base/StringBuffer.h"

#include <locale.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "base/Exception.h"
#include "base/HeapManager.h"
#include "base/UtfPackage.h"

namespace QEL {

namespace {

// Lies 15 below the greatest int, so `length_ + 3` in `utfAppend_` can't overflow.
constexpr int kMaxByteLength = 0x7FFFFFF0;

/// Sets the "C" locale for the calling thread until the end of a block.
class PlainLocale {
public:
    PlainLocale() {
        // Made once and kept for the life of the process. If that fails, `previous_` stays null
        // and the thread's locale is left alone at both ends.
        static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
        if (plain) previous_ = uselocale(plain);
    }
    ~PlainLocale() {
        if (previous_) uselocale(previous_);
    }
    PlainLocale(const PlainLocale&) = delete;
    PlainLocale& operator=(const PlainLocale&) = delete;

private:
    locale_t previous_ = nullptr;
};

}  // namespace

StringBufferObj::StringBufferObj(int capacity) : capacity_(std::max(capacity, 0)) {
    data_ = static_cast<char*>(upo_throwing_malloc(std::size_t(this->capacity_) + 1));
    data_[0] = 0;
}

// Leaves 16 bytes to spare: "abc" gets a capacity of 19, null an empty text with 16.
StringBufferObj::StringBufferObj(const char* text)
    : StringBufferObj((text ? static_cast<int>(std::strlen(text)) : 0) + 16) {
    append(text);
}

StringBufferObj::~StringBufferObj() { getUpoHeapManager().free(data_); }

void StringBufferObj::ensureCapacity(int minimum) {
    if (capacity_ >= minimum) return;
    if (minimum > kMaxByteLength) getUpoHeapManager().throwOutOfMemoryError();
    // At least doubles the room, so that many small appends don't copy each time: a capacity of 16
    // with a minimum of 20 becomes 34. Computed in 64 bits, as doubling could overflow an int.
    const long long wanted =
        std::max(2 * (static_cast<long long>(capacity_) + 1), static_cast<long long>(minimum));
    const int newCapacity = static_cast<int>(std::min<long long>(wanted, kMaxByteLength));
    auto* block = static_cast<char*>(upo_throwing_malloc(std::size_t(newCapacity) + 1));
    std::memcpy(block, data_, std::size_t(length_) + 1);
    getUpoHeapManager().free(data_);
    data_ = block;
    capacity_ = newCapacity;
}

void StringBufferObj::append(const char* text) {
    if (text) append(text, static_cast<int>(std::strlen(text)));
}

void StringBufferObj::append(const char* text, int byteCount) {
    if (byteCount <= 0) return;
    // Subtracts because `length_ + byteCount` might overflow.
    if (byteCount > kMaxByteLength - length_) getUpoHeapManager().throwOutOfMemoryError();
    // Growing frees the old block. A text inside it is therefore remembered by its offset and read
    // from the new block.
    const bool own = text >= data_ && text <= data_ + length_;
    const std::ptrdiff_t offset = own ? text - data_ : 0;
    ensureCapacity(length_ + byteCount);
    std::memcpy(data_ + length_, own ? data_ + offset : text, std::size_t(byteCount));
    length_ += byteCount;
    data_[length_] = 0;
}

void StringBufferObj::append(ModelScore cost) {
    append_("%f", static_cast<double>(cost.toFloat()));
}

void StringBufferObj::append_(const char* format, ...) {
    const PlainLocale locale;
    char scratch[256];
    va_list args;
    va_start(args, format);
    va_list again;
    // The first `vsnprintf` uses up `args`; a second pass needs its own copy.
    va_copy(again, args);
    const int n = std::vsnprintf(scratch, sizeof scratch, format, args);
    va_end(args);
    // n leaves out the NUL: 255 bytes still fit into `scratch`, 256 don't. An error gives a
    // negative n and appends nothing.
    if (n > 0 && n < static_cast<int>(sizeof scratch)) {
        append(scratch, n);
    } else if (n > 0) {
        // Writes into a new buffer: the arguments may point into this one, whose memory mustn't
        // move before they are read.
        StringBufferObj whole(n);
        std::vsnprintf(whole.data_, std::size_t(n) + 1, format, again);
        append(whole.data_, n);
    }
    va_end(again);
}

void StringBufferObj::utfAppend_(unsigned short c) {
    if (length_ + 3 > capacity_) ensureCapacity(length_ + 3);
    length_ += UtfPackage::unicode2utf(data_ + length_, c);
}

void StringBufferObj::setLength(int n) {
    if (n < 0) {
        throwException(
            StringIndexOutOfBoundsException(__LINE__, detail::SourcePath(__FILE__).text, nullptr));
    }
    int count = n == 0 ? 0 : UtfPackage::utfStringLength(data_);
    // In modified UTF-8, U+0000 takes two bytes, neither of them zero, so the padding doesn't end
    // the text.
    for (; count < n; ++count) utfAppend_(0);
    // Turns characters into bytes: for "éa" and n = 1 the length becomes 2.
    length_ = n == 0 ? 0 : UtfPackage::utfCharOffset(data_, n);
    data_[length_] = 0;
}

bool StringBufferObj::equals(const char* text) const { return std::strcmp(data_, text) == 0; }

bool StringBufferObj::startsWith(const char* prefix) const {
    return std::strncmp(data_, prefix, std::strlen(prefix)) == 0;
}

// Equals the hash of a String with the same text, apart from the sign.
int StringBufferObj::hashCode() const { return static_cast<int>(StringObj::hashCode(data_)); }

}  // namespace QEL
