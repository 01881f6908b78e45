/*
 * Treats one region as a row of adjoining blocks with 8-byte headers and keeps the free ones in a
 * ring ordered by size class. The constructor lays out the markers, the sentinel and one free
 * block between two headers that stay in use for good. `malloc` searches the ring from the marker
 * of its class and splits what it finds, while `free` joins neighbours, so two free blocks never
 * adjoin. One mutex guards both.
 */
#include "base/HeapManagerFixed.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/FixedPointNumber.h"
#include "base/Log.h"

namespace QEL {

namespace {

constexpr std::uint32_t kBlockAlignment = alignof(void*);
constexpr std::uint32_t kHeaderSize = 8;
constexpr std::uint32_t kSmallestBlock = 16;
constexpr std::uint32_t kUsed = 0x80000000;
constexpr std::uint32_t kLargestSize = 0x7FFFFFFF;

constexpr int classOf(std::uint32_t size) { return floorLog2(size / 16); }

}  // namespace

HeapManagerFixed::HeapManagerFixed(void* begin, void* end) {
    const std::size_t given =
        end > begin ? static_cast<std::size_t>(static_cast<char*>(end) - static_cast<char*>(begin))
                    : 0;
    const std::size_t skipped = -reinterpret_cast<std::uintptr_t>(begin) % kBlockAlignment;
    base_ = static_cast<char*>(begin) + skipped;
    // The cap keeps offsets and sizes within 31 bits, which leaves bit 31 of a size for `kUsed`.
    const auto total = static_cast<std::uint32_t>(std::min<std::size_t>(given, kLargestSize - 15));
    const std::uint32_t size = total > skipped ? total - static_cast<std::uint32_t>(skipped) : 0;

    // An aligned region of 1024 bytes gets floorLog2(64) + 1 = 7 markers. The sentinel is then at
    // 112, the first block at 128, the end marker at 1016, and the free block at 136 has 880
    // bytes.
    binCount_ = floorLog2(total / 16) + 1;
    sentinel_ = static_cast<Offset>(binCount_) * sizeof(Block);
    firstBlock_ = sentinel_ + sizeof(Block);
    endMarker_ = size < kHeaderSize ? 0 : (size - kHeaderSize) & -kBlockAlignment;
    if (endMarker_ < firstBlock_ + 24) {
        throwException(
            "HeapManagerFixed::HeapManagerFixed: the heap that I got assigned from "
            "getTessaronHeapLocation() is too small.");
    }

    const Offset free = firstBlock_ + kHeaderSize;
    // This block and the end marker are never released, so `free` meets a used neighbour at both
    // ends and doesn't join beyond them.
    at(firstBlock_).previous = firstBlock_;
    at(firstBlock_).size = kHeaderSize | kUsed;
    at(free).previous = firstBlock_;
    at(free).size = endMarker_ - free;
    at(endMarker_).previous = free;
    at(endMarker_).size = kUsed;

    at(sentinel_) = {sentinel_, kLargestSize, sentinel_, sentinel_};
    // Each marker goes directly behind the sentinel, so starting with the largest class leaves the
    // ring in ascending order.
    for (int i = binCount_ - 1; i >= 0; --i) {
        const Offset bin = static_cast<Offset>(i) * sizeof(Block);
        at(bin).previous = bin;
        at(bin).size = 0;
        linkAfter(sentinel_, bin);
    }
    linkAfter(marker(at(free).size), free);
}

HeapManagerFixed::~HeapManagerFixed() { reportLeaks(); }

void* HeapManagerFixed::malloc(std::size_t size) {
    if (size == 0 || size > kLargestSize - kHeaderSize - kBlockAlignment) return nullptr;
    const MutexLock lock(mutex_);
    // With 8-byte pointers, 20 bytes become (20 + 8 + 7) & -8 = 32. The minimum is 16 because a
    // block must hold both ring links once it is free.
    const std::uint32_t need = std::max(
        kSmallestBlock,
        (static_cast<std::uint32_t>(size) + kHeaderSize + kBlockAlignment - 1) & -kBlockAlignment);
    // There is no marker for such a class; its offset would be that of the sentinel or beyond.
    if (classOf(need) >= binCount_) return nullptr;

    // Goes on to the first block that is large enough. Markers have size 0, and the sentinel is
    // larger than any block, so the search ends.
    Offset found = marker(need);
    while (at(found).size < need) found = at(found).nextFree;
    if (found == sentinel_) return nullptr;

    Block& block = at(found);
    const std::uint32_t oldSize = block.size;
    const std::uint32_t rest = oldSize - need;
    // A small rest stays with the block: a need of 32 met by a block of 48 hands out all 48.
    if (rest <= kSmallestBlock) {
        unlink(found);
    } else {
        const Offset remainder = found + need;
        // A remainder of the same class takes over the old place in the ring. Otherwise it goes
        // behind its own marker: 880 less 480 leaves 400, which is class 4 and not 5.
        const Offset place = classOf(rest) == classOf(oldSize) ? block.previousFree : marker(rest);
        unlink(found);
        block.size = need;
        at(remainder).previous = found;
        at(remainder).size = rest;
        at(remainder + rest).previous = remainder;
        linkAfter(place, remainder);
    }
    block.size |= kUsed;
    return base_ + found + kHeaderSize;
}

void HeapManagerFixed::free(void* memory) {
    if (!memory) return;
    const MutexLock lock(mutex_);
    const auto offset = static_cast<Offset>(static_cast<char*>(memory) - base_) - kHeaderSize;
    Block& block = at(offset);
    block.size &= ~kUsed;

    const Offset next = offset + block.size;
    if (!(at(next).size & kUsed)) {
        unlink(next);
        block.size += at(next).size;
        at(offset + block.size).previous = offset;
    }

    const Offset previous = block.previous;
    Block& before = at(previous);
    if (before.size & kUsed) {
        linkAfter(marker(block.size), offset);
        return;
    }
    const int oldClass = classOf(before.size);
    before.size += block.size;
    at(previous + before.size).previous = previous;
    // The block before is in the ring already and moves only when its class changes: 48 + 32 = 80
    // goes from class 1 to class 2.
    if (classOf(before.size) != oldClass) {
        unlink(previous);
        linkAfter(marker(before.size), previous);
    }
}

HeapManagerFixed::Offset HeapManagerFixed::marker(std::uint32_t size) const {
    return static_cast<Offset>(classOf(size)) * sizeof(Block);
}

void HeapManagerFixed::linkAfter(Offset place, Offset block) {
    at(block).previousFree = place;
    at(block).nextFree = at(place).nextFree;
    at(at(place).nextFree).previousFree = block;
    at(place).nextFree = block;
}

void HeapManagerFixed::unlink(Offset block) {
    at(at(block).previousFree).nextFree = at(block).nextFree;
    at(at(block).nextFree).previousFree = at(block).previousFree;
}

void HeapManagerFixed::reportLeaks() {
    int leaks = 0;
    Ref<IWriter> err;
    for (Offset offset = firstBlock_ + kHeaderSize; offset < endMarker_;) {
        const std::uint32_t size = at(offset).size & ~kUsed;
        if (at(offset).size & kUsed) {
            if (!err) {
                err = getUpoLog(LogCategory::Error);
                *err << "HeapManagerFixed::~HeapManagerFixed used blocks:\n";
            }
            if (++leaks <= 10) {
                const auto address = reinterpret_cast<std::intptr_t>(base_ + offset + kHeaderSize);
                *err << " @" << String::valueOf(static_cast<long long>(address))
                     << " size=" << static_cast<int>(size - kHeaderSize) << "\n";
                err->flush();
            } else if (leaks == 11) {
                *err << " ... (there are more leaks)\n";
            }
        }
        // A size of 0 would keep the walk on the same block forever, and one past the end marker
        // would lead out of the region.
        if (size < kHeaderSize || size > endMarker_ - offset) {
            *getUpoLog(LogCategory::Error) << "ERROR: heap corrupt, error in linkage.\n";
            break;
        }
        offset += size;
    }
    if (leaks > 0) *err << leaks << " heap leaks detected\n";
}

}  // namespace QEL
