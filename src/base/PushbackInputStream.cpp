#include "base/PushbackInputStream.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "base/Exception.h"

namespace QEL {

PushbackInputStream::PushbackInputStream(IInputStream* source, int capacity)
    : source_(source),
      storage_(static_cast<unsigned>(std::max(capacity, 0))),
      position_(storage_.size()) {}

Ref<PushbackInputStream> PushbackInputStream::construct(IInputStream* source) {
    return construct(source, 1);
}

Ref<PushbackInputStream> PushbackInputStream::construct(IInputStream* source, int capacity) {
    return new PushbackInputStream(source, capacity);
}

int PushbackInputStream::read(char* buffer, int n) {
    if (n < 1) return 0;
    const int k = std::min(n, storage_.size() - position_);
    if (k) std::memcpy(buffer, storage_.data() + position_, static_cast<std::size_t>(k));
    position_ += k;
    return k == n ? k : k + source_->read(buffer + k, n - k);
}

int PushbackInputStream::skip(int n) {
    if (n < 1) return 0;
    const int k = std::min(n, storage_.size() - position_);
    position_ += k;
    return k == n ? k : k + source_->skip(n - k);
}

int PushbackInputStream::available() const {
    const long long n = static_cast<long long>(source_->available()) + storage_.size() - position_;
    return static_cast<int>(std::min<long long>(n, INT_MAX));
}

void PushbackInputStream::unread(const char* bytes, int n) {
    if (position_ < n) QEL_THROW(IOException, "Pushback buffer is full");
    if (n < 1) return;
    position_ -= n;
    std::memcpy(storage_.data() + position_, bytes, static_cast<std::size_t>(n));
}

}  // namespace QEL
