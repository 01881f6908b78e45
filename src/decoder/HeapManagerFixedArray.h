#pragma once

#include "base/Array.h"
#include "base/HeapManagerFixed.h"
#include "base/HeapManagerPooled.h"

namespace QEL {

/// A heap of limited size. The address range is reserved at once, but memory is only used when it
/// is needed.
class HeapManagerFixedArray : public HeapManager {
public:
    /// `size` is meant for 32-bit pointers. Where pointers are wider, the heap gets as much larger.
    explicit HeapManagerFixedArray(int size);

    using HeapManager::malloc;
    void* malloc(std::size_t size) override { return pooled_.malloc(size); }
    void free(void* block) override { pooled_.free(block); }
    /// The size that the constructor was given.
    int getSize() const { return size_; }

private:
    int size_;
    Array<char> buffer_;
    HeapManagerFixed fixed_;
    HeapManagerPooled pooled_;
};

}  // namespace QEL
