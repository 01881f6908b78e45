/*
 * Packs numbers into elements of one width and rewrites the whole array whenever a number needs a
 * wider one.
 */
#include "base/NarrowArray.h"

#include <cstring>

namespace QEL {

NarrowArray::NarrowArray(int n, std::uint32_t greatest) {
    widenFor(greatest);
    resize(n);
}

void NarrowArray::setCapacity(int n) {
    // Keeps 4 * n + 3, the most bytes that n elements can need, within an int.
    constexpr int kLargest = (INT_MAX - 3) / 4;
    if (n > kLargest) getUpoHeapManager().throwOutOfMemoryError();
    Array<unsigned char> bytes(static_cast<unsigned>(at(n)) + 3);
    if (size_ > 0) std::memcpy(bytes.data(), bytes_.data(), at(size_));
    bytes_.swap(bytes);
    capacity_ = n;
}

void NarrowArray::growFor(int n) {
    // Grows by an eighth only: a large table that gets a few elements more doesn't need twice the
    // memory.
    setCapacity(std::max(n, capacity_ + capacity_ / 8 + 16));
}

void NarrowArray::resize(int n) {
    if (n > capacity_) growFor(n);
    // Clears what an earlier, longer content may have left here.
    if (n > size_) std::memset(bytes_.data() + at(size_), 0, at(n) - at(size_));
    size_ = n;
}

void NarrowArray::widenFor(std::uint32_t x) {
    NarrowArray wide;
    // 70000 exceeds the masks 0xFF and 0xFFFF, so it gets 0xFFFFFF and a width of 3.
    while (x > wide.mask_) {
        wide.mask_ = wide.mask_ << 8 | 0xFF;
        ++wide.width_;
    }
    if (capacity_ > 0) wide.setCapacity(capacity_);
    for (int i = 0; i < size_; ++i) wide.pushBack((*this)[i]);
    *this = std::move(wide);
}

}  // namespace QEL
