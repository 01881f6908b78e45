#pragma once

#include <cstdint>
#include <mutex>

#include "base/HeapManager.h"

namespace QEL {

/// Serves sizes up to 496 bytes from pools of equal slots, one lock and one step each. Takes the
/// memory for them, and all larger blocks, from another heap manager, which must live longer.
class HeapManagerPooled : public HeapManager {
public:
    explicit HeapManagerPooled(HeapManager& parent);
    /// Frees all chunks in which no block is in use.
    ~HeapManagerPooled() override;
    HeapManagerPooled(const HeapManagerPooled&) = delete;
    HeapManagerPooled& operator=(const HeapManagerPooled&) = delete;

    using HeapManager::malloc;
    void* malloc(std::size_t size) override;
    void free(void* block) override;

private:
    struct Pool;

    /// The start of a run of slots. Each slot has a word before the caller's memory: in a free slot
    /// the offset of the next free one from the chunk, in a used slot its own.
    struct Chunk {
        Chunk* newer;  // The next newer chunk in the list. Only chunks with free slots are in it.
        Chunk* older;
        Pool* pool;
        std::uint16_t freeHead;  // The first free slot; 0 when all are in use.
        std::uint16_t usedCount;
    };

    struct Pool {
        std::uint32_t stride = 0;  // The distance between two slots.
        std::uint32_t slotCount = 0;
        Chunk* firstChunk = nullptr;
        int chunkCount = 0;
        std::mutex mutex;

        void list(Chunk* chunk);
        void unlist(Chunk* chunk);
    };

    Chunk* makeChunk(Pool& pool);

    Pool* pools_;
    HeapManager& parent_;
};

}  // namespace QEL
