#include "client/runtime/PelString.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>

namespace ORV {

PelString::~PelString() { std::free(buffer_); }

bool PelString::Realloc(int size) {
    if (size > 0) {
        auto* p = static_cast<char*>(buffer_ ? std::realloc(buffer_, static_cast<std::size_t>(size))
                                             : std::calloc(static_cast<std::size_t>(size), 1));
        if (p) {
            p[size - 1] = 0;
            buffer_ = p;
            capacity_ = size;
            return true;
        }
    }
    std::free(buffer_);
    buffer_ = nullptr;
    capacity_ = 0;
    return false;
}

PelString& PelString::Format(const char* format, ...) {
    if (!buffer_ && !Realloc(64)) return *this;
    va_list arguments;
    va_start(arguments, format);
    for (;;) {
        va_list copy;
        va_copy(copy, arguments);
        const int length =
            std::vsnprintf(buffer_, static_cast<std::size_t>(capacity_), format, copy);
        va_end(copy);
        if (length < 0) buffer_[0] = 0;
        if (length < capacity_) break;
        const long long steps = (length - capacity_) / 128 + 1;
        const long long size = capacity_ + steps * 128;
        if (size > 0x7FFFFFFF || !Realloc(static_cast<int>(size))) break;
    }
    va_end(arguments);
    return *this;
}

}  // namespace ORV
