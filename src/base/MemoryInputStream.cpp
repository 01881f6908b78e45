/*
 * Hands out the bytes of a fixed range by moving one pointer towards its end; both methods cut a
 * request to what is left, so a negative count or a used-up range gives 0.
 */
#include "base/MemoryInputStream.h"

#include <algorithm>
#include <cstring>

#include "base/Exception.h"

namespace QEL {

Ref<MemoryInputStream> MemoryInputStream::construct(const char* begin, const char* end) {
    return new MemoryInputStream(begin, end);
}

int MemoryInputStream::read(char* buffer, int n) {
    if (closed_) QEL_THROW(Exception, "invalid MemoryInputStream::read after close");
    n = std::clamp(n, 0, available());
    if (n) std::memcpy(buffer, position_, static_cast<std::size_t>(n));
    position_ += n;
    return n;
}

int MemoryInputStream::skip(int n) {
    n = std::clamp(n, 0, available());
    position_ += n;
    return n;
}

}  // namespace QEL
