#include "base/String.h"

#include <cstring>
#include <new>
#include <utility>

#include "base/Exception.h"
#include "base/HeapManager.h"

namespace QEL {

StringObj* StringObj::create(std::size_t byteCount) {
    auto* obj = new (upo_throwing_malloc(sizeof(StringObj) + byteCount + 1)) StringObj;
    obj->data()[byteCount] = 0;
    return obj;
}

StringObj* StringObj::nullStringObj() {
    static StringObj* const obj = [] {
        StringObj* text = create(0);
        text->incrRefCount();
        return text;
    }();
    return obj;
}

std::uint32_t StringObj::hashCode() const {
    std::uint32_t h = 0;
    const auto* p = reinterpret_cast<const unsigned char*>(data());
    while (*p) {
        std::uint32_t c = *p++;
        if (c >= 0xE0) {
            if (!p[0] || !p[1]) break;
            c = (c & 0x0F) << 12 | (p[0] & 0x3Fu) << 6 | (p[1] & 0x3Fu);
            p += 2;
        } else if (c >= 0xC0) {
            if (!p[0]) break;
            c = (c & 0x1F) << 6 | (p[0] & 0x3Fu);
            ++p;
        }
        h = h * 33 + c;
    }
    return h;
}

void StringObj::release() { getUpoHeapManager().free(this); }

String::String() : String(StringObj::nullStringObj()) {}

String::String(const char* bytes) : String(bytes, bytes ? std::strlen(bytes) : 0) {}

String::String(const char* bytes, std::size_t byteCount)
    : obj_(bytes ? StringObj::create(byteCount) : StringObj::nullStringObj()) {
    obj_->incrRefCount();
    if (bytes) std::memcpy(obj_->data(), bytes, byteCount);
}

String::String(String&& other) noexcept : String() { std::swap(obj_, other.obj_); }

String& String::operator=(const String& other) {
    other.obj_->incrRefCount();
    std::exchange(obj_, other.obj_)->decrRefCount();
    return *this;
}

String& String::operator=(String&& other) noexcept {
    std::swap(obj_, other.obj_);
    return *this;
}

bool String::operator==(const String& other) const {
    if (obj_ == other.obj_) return true;
    return isNull() == other.isNull() && std::strcmp(utf8(), other.utf8()) == 0;
}

bool String::operator==(const char* bytes) const {
    if (!bytes || isNull()) return !bytes && isNull();
    return std::strcmp(utf8(), bytes) == 0;
}

String operator+(const String& a, const String& b) {
    const std::size_t n = std::strlen(a.utf8());
    const std::size_t m = std::strlen(b.utf8());
    StringObj* text = StringObj::create(n + m);
    std::memcpy(text->data(), a.utf8(), n);
    std::memcpy(text->data() + n, b.utf8(), m);
    return String(text);
}

void throwException(const String& message) { throwException(message.utf8()); }

const char* detail::messageText(const String& text) { return text.utf8(); }

}  // namespace QEL
