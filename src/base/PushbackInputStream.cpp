#include "base/PushbackInputStream.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "base/Exception.h"

namespace QEL {

PushbackInputStream::PushbackInputStream(IInputStream* source, int capacity)
    : source(source),
      storage(static_cast<unsigned>(std::max(capacity, 0))),
      position(storage.size()) {}

Ref<PushbackInputStream> PushbackInputStream::construct(IInputStream* source) {
    return construct(source, 1);
}

Ref<PushbackInputStream> PushbackInputStream::construct(IInputStream* source, int capacity) {
    return new PushbackInputStream(source, capacity);
}

int PushbackInputStream::read(char* buffer, int n) {
    if (n < 1) return 0;
    const int k = std::min(n, storage.size() - position);
    if (k) std::memcpy(buffer, storage.data() + position, static_cast<std::size_t>(k));
    position += k;
    return k == n ? k : k + source->read(buffer + k, n - k);
}

int PushbackInputStream::skip(int n) {
    if (n < 1) return 0;
    const int k = std::min(n, storage.size() - position);
    position += k;
    return k == n ? k : k + source->skip(n - k);
}

int PushbackInputStream::available() const {
    const long long n = static_cast<long long>(source->available()) + storage.size() - position;
    return static_cast<int>(std::min<long long>(n, INT_MAX));
}

void PushbackInputStream::unread(const char* bytes, int n) {
    if (position < n) QEL_THROW(IOException, "Pushback buffer is full");
    if (n < 1) return;
    position -= n;
    std::memcpy(storage.data() + position, bytes, static_cast<std::size_t>(n));
}

}  // namespace QEL
