/*
 * Serves memory by moving `top_` towards `end_`, while `free` only lowers a count. Space comes
 * back through `resize`, which needs that count to be 0. The simulated form adds up the same sizes
 * and gaps beforehand.
 */
#include "base/HeapManagerSingleStack.h"

#include <cstdint>
#include <exception>

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

HeapManagerSingleStack::~HeapManagerSingleStack() noexcept(false) {
    if (usedCount_ == 0) {
        parent_.free(region_);
        return;
    }
    // An exception that leaves a destructor during unwinding would end the process, so the leak is
    // only logged then.
    if (std::uncaught_exceptions() > 0) {
        *getUpoLog(LogCategory::Error) << "~HeapManagerSingleStack detected leaks\n";
        return;
    }
    QEL_THROW(Exception, "~HeapManagerSingleStack detected leaks");
}

void* HeapManagerSingleStack::malloc(std::size_t size, std::size_t alignment) {
    if (size == 0) return nullptr;
    // The alignment must be a power of two. An address ending in 6 with alignment 4 gives a gap of
    // 2.
    const std::size_t gap = -reinterpret_cast<std::uintptr_t>(top_) & (alignment - 1);
    const auto left = static_cast<std::size_t>(end_ - top_);
    if (gap > left || size > left - gap) QEL_THROW(OutOfMemoryError, "HeapManagerSingleStack");
    char* const start = top_ + gap;
    top_ = start + size;
    ++usedCount_;
    return start;
}

void HeapManagerSingleStack::free(void* block) {
    if (block) --usedCount_;
}

void HeapManagerSingleStack::resize(std::size_t size) {
    if (usedCount_ != 0) {
        QEL_THROW(Exception, "HeapManagerSingleStack.resize detected blocks that are still in use");
    }
    parent_.free(region_);
    // Cleared first, so that a failed allocation leaves an empty manager.
    region_ = top_ = end_ = nullptr;
    if (size == 0) return;
    region_ = static_cast<char*>(parent_.malloc(size));
    if (!region_) throwOutOfMemoryError();
    top_ = region_;
    end_ = region_ + size;
}

void SimulatedHeapManagerSingleStack::simulatedMalloc(std::size_t size, std::size_t alignment) {
    // Counts from address 0: 5 bytes, then 8 at alignment 8, give 5 + 3 + 8 = 16.
    const std::size_t gap = -size_ & (alignment - 1);
    if (size > SIZE_MAX - size_ || gap > SIZE_MAX - size_ - size) {
        QEL_THROW(OutOfMemoryError, "SimulatedHeapManagerSingleStack");
    }
    size_ += gap + size;
}

}  // namespace QEL
