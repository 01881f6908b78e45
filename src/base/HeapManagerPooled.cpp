/*
 * Rounds small requests up to a multiple of 4 and serves them from the pool for that size, whose
 * chunks are cut into slots of equal stride. Larger requests go to the parent. The word before the
 * caller's memory tells `free` which way a block came: a negative distance leads to the start of a
 * parent block, a positive one to the chunk and through it to the pool. Each pool's mutex guards
 * its list and its chunks.
 */
#include "base/HeapManagerPooled.h"

#include <memory>

namespace QEL {

namespace {

constexpr std::uint32_t kAlignment = alignof(void*);
constexpr std::uint32_t kPoolCount = 125;
constexpr std::uint32_t kWord = sizeof(std::uint32_t);
constexpr std::size_t kLargeExtra = kWord + kAlignment - 1;

constexpr std::uint32_t alignUp(std::uint32_t n) { return (n + kAlignment - 1) & -kAlignment; }

std::uint32_t& wordBefore(void* memory) { return static_cast<std::uint32_t*>(memory)[-1]; }

/// The first aligned place that has room for a word before it.
char* firstPlace(char* p) {
    const std::uintptr_t address = reinterpret_cast<std::uintptr_t>(p) + kWord;
    return p + kWord + (-address & (kAlignment - 1));
}

}  // namespace

void HeapManagerPooled::Pool::list(Chunk* chunk) {
    chunk->newer = nullptr;
    chunk->older = firstChunk;
    if (firstChunk) firstChunk->newer = chunk;
    firstChunk = chunk;
    ++chunkCount;
}

void HeapManagerPooled::Pool::unlist(Chunk* chunk) {
    (chunk->newer ? chunk->newer->older : firstChunk) = chunk->older;
    if (chunk->older) chunk->older->newer = chunk->newer;
    chunk->newer = chunk->older = nullptr;
    --chunkCount;
}

HeapManagerPooled::HeapManagerPooled(HeapManager& parent) : parent_(parent) {
    void* memory = parent.malloc(kPoolCount * sizeof(Pool));
    if (!memory) parent.throwOutOfMemoryError();
    pools_ = static_cast<Pool*>(memory);
    for (std::uint32_t w = 0; w < kPoolCount; ++w) {
        Pool& pool = *new (&pools_[w]) Pool;
        // Chunks have about 5 KB where a word takes 4 bytes. With larger pointers, chunks are
        // larger, too, and have the same number of slots.
        const std::uint32_t slotSize = 4 * w + kWord;
        const std::uint32_t chunkSize = (4980 + slotSize - 1) / slotSize * slotSize + 3;
        // For w = 1, slots of 8 bytes give a chunkSize of 4987 and 620 slots; for w = 124, slots
        // of 500 bytes give 5003 and 9 slots. Chunks stay far below 64 KB, so 16 bits can hold any
        // slot's offset.
        pool.slotCount = (chunkSize - 20) / slotSize;
        pool.stride = alignUp(slotSize);
    }
}

HeapManagerPooled::~HeapManagerPooled() {
    for (std::uint32_t w = 0; w < kPoolCount; ++w) {
        // Full chunks aren't in the list, so this walk doesn't reach them, and they stay allocated
        // like those in partial use.
        for (Chunk* chunk = pools_[w].firstChunk; chunk;) {
            Chunk* const next = chunk->older;
            if (chunk->usedCount == 0) parent_.free(chunk);
            chunk = next;
        }
        std::destroy_at(&pools_[w]);
    }
    parent_.free(pools_);
}

void* HeapManagerPooled::malloc(std::size_t size) {
    if (size == 0) return nullptr;
    if (size > 4 * (kPoolCount - 1)) {
        if (size > SIZE_MAX - kLargeExtra) return nullptr;
        auto* const block = static_cast<char*>(parent_.malloc(size + kLargeExtra));
        if (!block) return nullptr;
        char* const memory = firstPlace(block);
        // Marks a block that isn't in a chunk: the difference is negative, as offsets in chunks
        // never are.
        wordBefore(memory) = static_cast<std::uint32_t>(block - memory);
        return memory;
    }

    // Sizes 1 to 4 use pool 1, and 496 uses pool 124.
    Pool& pool = pools_[(size + 3) / 4];
    const std::lock_guard lock(pool.mutex);
    Chunk* chunk = pool.firstChunk;
    if (!chunk) {
        chunk = makeChunk(pool);
        if (!chunk) return nullptr;
        pool.list(chunk);
    }
    const std::uint16_t offset = chunk->freeHead;
    char* const memory = reinterpret_cast<char*>(chunk) + offset;
    // The slot's word held the next free slot. It now gets the slot's own offset, from which
    // `free` finds the chunk.
    chunk->freeHead = static_cast<std::uint16_t>(wordBefore(memory));
    wordBefore(memory) = offset;
    ++chunk->usedCount;
    if (chunk->freeHead == 0) pool.unlist(chunk);
    return memory;
}

void HeapManagerPooled::free(void* block) {
    if (!block) return;
    const std::uint32_t word = wordBefore(block);
    // If the parent's block starts at a multiple of 8 and pointers have 8 bytes, the caller's
    // memory is 8 bytes in and the word is -8, which leads back to the start.
    if (word & 0x80000000) {
        parent_.free(static_cast<char*>(block) + static_cast<std::int32_t>(word));
        return;
    }
    auto* const chunk = reinterpret_cast<Chunk*>(static_cast<char*>(block) - word);
    Pool& pool = *chunk->pool;
    const std::lock_guard lock(pool.mutex);
    // A full chunk had left the list. It must return before the count is tested below, as
    // `chunkCount` covers listed chunks only.
    if (chunk->freeHead == 0) pool.list(chunk);
    wordBefore(block) = chunk->freeHead;
    chunk->freeHead = static_cast<std::uint16_t>(word);
    // The last listed chunk is kept even when empty, so that a lone block taken and freed in turn
    // doesn't go to the parent each time.
    if (--chunk->usedCount == 0 && pool.chunkCount > 1) {
        pool.unlist(chunk);
        parent_.free(chunk);
    }
}

HeapManagerPooled::Chunk* HeapManagerPooled::makeChunk(Pool& pool) {
    void* const block =
        parent_.malloc(sizeof(Chunk) + kLargeExtra + std::size_t{pool.slotCount} * pool.stride);
    if (!block) return nullptr;
    auto* const chunk = new (block) Chunk{nullptr, nullptr, &pool, 0, 0};
    char* const first = firstPlace(reinterpret_cast<char*>(chunk + 1));
    std::uint32_t next = 0;
    // Going from the last slot to the first makes the free list ascend. The last slot gets 0,
    // which can't be a slot's offset because the chunk's header is there.
    for (std::uint32_t i = pool.slotCount; i-- > 0;) {
        char* const memory = first + std::size_t{i} * pool.stride;
        wordBefore(memory) = next;
        next = static_cast<std::uint32_t>(memory - reinterpret_cast<char*>(chunk));
    }
    chunk->freeHead = static_cast<std::uint16_t>(next);
    return chunk;
}

}  // namespace QEL
