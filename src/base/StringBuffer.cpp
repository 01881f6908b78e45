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

constexpr int kMaxByteLength = 0x7FFFFFF0;

/// The "C" locale for the calling thread, for the time of a block.
class PlainLocale {
public:
    PlainLocale() {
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

StringBufferObj::StringBufferObj(int capacity) : capacity(std::max(capacity, 0)) {
    data = static_cast<char*>(upo_throwing_malloc(std::size_t(this->capacity) + 1));
    data[0] = 0;
}

StringBufferObj::StringBufferObj(const char* text)
    : StringBufferObj((text ? static_cast<int>(std::strlen(text)) : 0) + 16) {
    append(text);
}

StringBufferObj::~StringBufferObj() { getUpoHeapManager().free(data); }

void StringBufferObj::ensureCapacity(int minimum) {
    if (capacity >= minimum) return;
    if (minimum > kMaxByteLength) getUpoHeapManager().throwOutOfMemoryError();
    const long long wanted =
        std::max(2 * (static_cast<long long>(capacity) + 1), static_cast<long long>(minimum));
    const int newCapacity = static_cast<int>(std::min<long long>(wanted, kMaxByteLength));
    auto* block = static_cast<char*>(upo_throwing_malloc(std::size_t(newCapacity) + 1));
    std::memcpy(block, data, std::size_t(length) + 1);
    getUpoHeapManager().free(data);
    data = block;
    capacity = newCapacity;
}

void StringBufferObj::append(const char* text) {
    if (text) append(text, static_cast<int>(std::strlen(text)));
}

void StringBufferObj::append(const char* text, int byteCount) {
    if (byteCount <= 0) return;
    if (byteCount > kMaxByteLength - length) getUpoHeapManager().throwOutOfMemoryError();
    const bool own = text >= data && text <= data + length;
    const std::ptrdiff_t offset = own ? text - data : 0;
    ensureCapacity(length + byteCount);
    std::memcpy(data + length, own ? data + offset : text, std::size_t(byteCount));
    length += byteCount;
    data[length] = 0;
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
    va_copy(again, args);
    const int n = std::vsnprintf(scratch, sizeof scratch, format, args);
    va_end(args);
    if (n > 0 && n < static_cast<int>(sizeof scratch)) {
        append(scratch, n);
    } else if (n > 0) {
        // The arguments may point into this buffer, so its block must not move before they are
        // read.
        StringBufferObj whole(n);
        std::vsnprintf(whole.data, std::size_t(n) + 1, format, again);
        append(whole.data, n);
    }
    va_end(again);
}

void StringBufferObj::utfAppend_(unsigned short c) {
    ensureCapacity(length + 3);
    length += UtfPackage::unicode2utf(data + length, c);
}

void StringBufferObj::setLength(int n) {
    if (n < 0) {
        throwException(
            StringIndexOutOfBoundsException(__LINE__, detail::SourcePath(__FILE__).text, nullptr));
    }
    int count = n == 0 ? 0 : UtfPackage::utfStringLength(data);
    for (; count < n; ++count) utfAppend_(0);
    length = n == 0 ? 0 : UtfPackage::utfCharOffset(data, n);
    data[length] = 0;
}

bool StringBufferObj::equals(const char* text) const { return std::strcmp(data, text) == 0; }

bool StringBufferObj::startsWith(const char* prefix) const {
    return std::strncmp(data, prefix, std::strlen(prefix)) == 0;
}

int StringBufferObj::hashCode() const { return static_cast<int>(StringObj::hashCode(data)); }

}  // namespace QEL
