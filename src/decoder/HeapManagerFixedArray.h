#pragma once

#include "base/Array.h"
#include "base/HeapManagerFixed.h"
#include "base/HeapManagerPooled.h"

namespace QEL {

/// A heap of limited size. Its memory is reserved at once, but only touched when it is used.
class HeapManagerFixedArray : public HeapManager {
public:
    /// Sizes are meant for 32-bit processors; with wider pointers the heap gets as much more.
    explicit HeapManagerFixedArray(int size);

    using HeapManager::malloc;
    void* malloc(std::size_t size) override { return pooled_.malloc(size); }
    void free(void* block) override { pooled_.free(block); }
    /// As given.
    int getSize() const { return size_; }

private:
    int size_;
    Array<char> buffer_;
    HeapManagerFixed fixed_;
    HeapManagerPooled pooled_;
};

}  // namespace QEL
