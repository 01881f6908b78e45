/*
 * Compares HeapManagerPooled with the pool of the standard library under the same load. Two thin
 * adapters give both heaps the same interface, and replaceBlocks() first fills the heap, then
 * frees and allocates blocks in a scattered order. The fixed seed gives both the same sizes and
 * order.
 */
#include <benchmark/benchmark.h>

#include <memory_resource>
#include <random>
#include <vector>

#include "base/HeapManagerPooled.h"

namespace QEL {
namespace {

struct OurHeap {
    void* allocate(std::size_t size) { return heap.malloc(size); }
    void deallocate(void* p, std::size_t) { heap.free(p); }

    HeapManagerPooled heap{getUpoHeapManager()};
};

struct StandardHeap {
    // The standard pool must get the same size and alignment back when a block is freed, which is
    // why deallocate() takes a size that OurHeap ignores.
    void* allocate(std::size_t size) { return heap.allocate(size, alignof(void*)); }
    void deallocate(void* p, std::size_t size) { heap.deallocate(p, size, alignof(void*)); }

    std::pmr::synchronized_pool_resource heap;
};

/// Allocates and frees elements of a tree, as a decoder does.
template <class Heap>
void replaceBlocks(benchmark::State& state) {
    Heap heap;
    std::mt19937 random(1);
    struct Block {
        std::size_t size;
        void* p;
    };
    std::vector<Block> blocks(20000);
    for (Block& block : blocks) {
        // Sizes run from 24 to 223 bytes.
        block.size = 24 + random() % 200;
        block.p = heap.allocate(block.size);
    }
    std::vector<std::size_t> order(blocks.size());
    // An index can occur several times or not at all. That is harmless, since each step puts a new
    // block in place of the freed one at once.
    for (std::size_t& i : order) i = random() % blocks.size();
    for (auto _ : state) {
        for (std::size_t i : order) {
            heap.deallocate(blocks[i].p, blocks[i].size);
            blocks[i].p = heap.allocate(blocks[i].size);
        }
    }
    for (const Block& block : blocks) heap.deallocate(block.p, block.size);
    state.SetItemsProcessed(state.iterations() * static_cast<long>(order.size()));
}
BENCHMARK(replaceBlocks<OurHeap>);
BENCHMARK(replaceBlocks<StandardHeap>);

}  // namespace
}  // namespace QEL
