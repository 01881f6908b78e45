#pragma once

#include <cstdint>

#include "base/HeapManager.h"

namespace QEL {

/// Allocates tables whose rows are read faster when they don't straddle two cache lines. The C
/// library's own aligned blocks leave gaps that no other one of their size fits into, and the heap
/// grows.
template <class T>
struct CacheLineAllocator {
    using value_type = T;
    static constexpr std::uintptr_t kCacheLine = 64;

    CacheLineAllocator() = default;
    template <class U>
    CacheLineAllocator(const CacheLineAllocator<U>&) {}

    T* allocate(std::size_t n) {
        // The address of the whole block is kept right before the table.
        void* const block = upo_throwing_malloc(n * sizeof(T) + sizeof(void*) + kCacheLine - 1);
        const auto first = reinterpret_cast<std::uintptr_t>(block) + sizeof(void*);
        auto** const table =
            reinterpret_cast<void**>((first + kCacheLine - 1) / kCacheLine * kCacheLine);
        table[-1] = block;
        return reinterpret_cast<T*>(table);
    }
    void deallocate(T* table, std::size_t) {
        getUpoHeapManager().free(reinterpret_cast<void**>(table)[-1]);
    }
    bool operator==(const CacheLineAllocator&) const { return true; }
};

}  // namespace QEL
