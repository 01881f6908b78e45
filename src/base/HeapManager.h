#pragma once

#include <cstddef>

namespace QEL {

/// A source of memory. Returns null when it has none.
class HeapManager {
public:
    virtual void* malloc(std::size_t size) = 0;
    virtual void* malloc(std::size_t size, std::size_t alignment);
    /// Tells the heap that the end of a block isn't needed any more.
    virtual void shrinkingRealloc(void* block, std::size_t newSize);
    virtual void free(void* block) = 0;
    virtual ~HeapManager() noexcept(false) = default;

    [[noreturn]] void throwOutOfMemoryError();
};

/// The system's own heap.
class HeapManagerCrt : public HeapManager {
public:
    using HeapManager::malloc;
    void* malloc(std::size_t size) override;
    void free(void* block) override;
};

/// Frees memory when there is none left. Must not register or unregister handlers meanwhile.
class OutOfMemoryErrorHandler {
public:
    OutOfMemoryErrorHandler() = default;
    OutOfMemoryErrorHandler(const OutOfMemoryErrorHandler&) = delete;
    OutOfMemoryErrorHandler& operator=(const OutOfMemoryErrorHandler&) = delete;

    virtual void freeSomeMemory();
    virtual ~OutOfMemoryErrorHandler();

    static void registerOutOfMemoryErrorHandler(OutOfMemoryErrorHandler* handler);
    static void unregisterOutOfMemoryErrorHandler(OutOfMemoryErrorHandler* handler);
    /// Calls all handlers, the newest first. A call from within a handler does nothing.
    static void invokeHandlers();

private:
    struct List;
    static List& list();

    OutOfMemoryErrorHandler* prev_ = nullptr;
    OutOfMemoryErrorHandler* next_ = nullptr;
};

/// The heap of the process, which lives as long as the process.
HeapManager& getUpoHeapManager();

/// Memory of the process heap; null for size 0. Asks the handlers to free some when there is none,
/// tries once more, then throws `OutOfMemoryError`.
void* upo_throwing_malloc(std::size_t size);

}  // namespace QEL
