#pragma once

#include <cstdint>

#include "base/HeapManager.h"
#include "base/os/linux/Mutex.h"

namespace QEL {

/// Serves blocks of any size from a given region of memory, which stays the caller's. Finds a block
/// through lists by size and joins free neighbours.
///
/// All places in the region are offsets from its start, so a region holds as much on every
/// processor. All free blocks stand in one ring that begins at the sentinel: for each power of two
/// a marker, then the free blocks of that size, the newest first.
class HeapManagerFixed : public HeapManager {
public:
    HeapManagerFixed(void* begin, void* end);
    /// Reports the blocks in use to the error log.
    ~HeapManagerFixed() override;
    HeapManagerFixed(const HeapManagerFixed&) = delete;
    HeapManagerFixed& operator=(const HeapManagerFixed&) = delete;

    using HeapManager::malloc;
    void* malloc(std::size_t size) override;
    void free(void* block) override;

private:
    using Offset = std::uint32_t;

    /// The header of a block. The second half exists in free blocks and markers only.
    struct Block {
        // The offset of the block before this one. The first block has its own.
        Offset previous;
        std::uint32_t size;   // The size with the header. Bit 31 is set in a block that is in use.
        Offset previousFree;  // The blocks before and behind in the ring of free blocks.
        Offset nextFree;
    };

    Block& at(Offset offset) { return *reinterpret_cast<Block*>(base_ + offset); }
    Offset marker(std::uint32_t size) const;
    void linkAfter(Offset place, Offset block);
    void unlink(Offset block);
    void reportLeaks();

    char* base_;
    Offset firstBlock_;
    Offset endMarker_;
    int binCount_;
    Offset sentinel_;
    Mutex mutex_;
};

}  // namespace QEL
