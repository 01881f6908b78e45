#pragma once

#include "base/HeapManager.h"

namespace QEL {

/// Hands out one region from its start to its end and reuses it only as a whole. For one thread.
class HeapManagerSingleStack : public HeapManager {
public:
    /// Has no memory until `resize` is called.
    explicit HeapManagerSingleStack(HeapManager& parent) : parent_(parent) {}
    /// Throws when some blocks are still in use.
    ~HeapManagerSingleStack() noexcept(false) override;
    HeapManagerSingleStack(const HeapManagerSingleStack&) = delete;
    HeapManagerSingleStack& operator=(const HeapManagerSingleStack&) = delete;

    /// Returns memory at a multiple of 4 on every processor. Use the other form for anything that
    /// needs more.
    void* malloc(std::size_t size) override { return malloc(size, 4); }
    /// Throws when the region is full.
    void* malloc(std::size_t size, std::size_t alignment) override;
    void free(void* block) override;
    /// Gets another region of memory. No block may be in use.
    void resize(std::size_t size);

private:
    HeapManager& parent_;
    int usedCount_ = 0;
    char* region_ = nullptr;
    char* top_ = nullptr;
    char* end_ = nullptr;
};

/// Finds out what size of heap a number of allocations needs.
class SimulatedHeapManager {
public:
    virtual void simulatedMalloc(std::size_t size, std::size_t alignment) = 0;
    virtual void simulatedMalloc(std::size_t size) = 0;

protected:
    ~SimulatedHeapManager() = default;
};

class SimulatedHeapManagerSingleStack : public SimulatedHeapManager {
public:
    void simulatedMalloc(std::size_t size, std::size_t alignment) override;
    void simulatedMalloc(std::size_t size) override { simulatedMalloc(size, 4); }
    /// What to pass to `HeapManagerSingleStack::resize`.
    std::size_t getSize() const { return size_; }

private:
    std::size_t size_ = 0;
};

}  // namespace QEL
