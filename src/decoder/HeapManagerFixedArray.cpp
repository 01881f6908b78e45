/*
 * Turns a size meant for 32-bit pointers into a byte count, allocates that buffer and stacks a
 * fixed and a pooled heap on it.
 */
#include "decoder/HeapManagerFixedArray.h"

#include <algorithm>
#include <climits>

namespace QEL {

namespace {

unsigned int bytesFor(int size) {
    // With 8-byte pointers a size of 1000 gives 2000 bytes. A negative size gives 0.
    const long long bytes = static_cast<long long>(size) * static_cast<int>(sizeof(void*)) / 4;
    return static_cast<unsigned int>(std::clamp<long long>(bytes, 0, INT_MAX));
}

}  // namespace

HeapManagerFixedArray::HeapManagerFixedArray(int size)
    : size_(size),
      buffer_(bytesFor(size)),
      fixed_(buffer_.begin(), buffer_.end()),
      pooled_(fixed_) {}

}  // namespace QEL
