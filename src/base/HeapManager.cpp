#include "base/HeapManager.h"

#include <cstdlib>
#include <mutex>
#include <new>

#include "base/Exception.h"

namespace QEL {

void* HeapManager::malloc(std::size_t size, std::size_t) { return malloc(size); }

void HeapManager::shrinkingRealloc(void*, std::size_t) {}

void HeapManager::throwOutOfMemoryError() { throwException(OutOfMemoryError(nullptr)); }

void* HeapManagerCrt::malloc(std::size_t size) { return std::malloc(size); }

void HeapManagerCrt::free(void* block) { std::free(block); }

HeapManager& getUpoHeapManager() {
    // Never destroyed: static objects of other files may free memory after that.
    alignas(HeapManagerCrt) static unsigned char storage[sizeof(HeapManagerCrt)];
    static HeapManager& heap = *new (storage) HeapManagerCrt;
    return heap;
}

struct OutOfMemoryErrorHandler::List {
    std::recursive_mutex mutex;
    OutOfMemoryErrorHandler first;
    OutOfMemoryErrorHandler last;

    List() {
        first.next_ = &last;
        last.prev_ = &first;
    }
};

OutOfMemoryErrorHandler::List& OutOfMemoryErrorHandler::list() {
    // Static memory, since it is often needed for the first time when there is no other left.
    alignas(List) static unsigned char storage[sizeof(List)];
    static List& list = *new (storage) List;
    return list;
}

void OutOfMemoryErrorHandler::freeSomeMemory() {}

OutOfMemoryErrorHandler::~OutOfMemoryErrorHandler() {
    if (prev_) unregisterOutOfMemoryErrorHandler(this);
}

void OutOfMemoryErrorHandler::registerOutOfMemoryErrorHandler(OutOfMemoryErrorHandler* handler) {
    List& all = list();
    const std::lock_guard lock(all.mutex);
    if (handler->prev_) return;
    handler->prev_ = all.last.prev_;
    handler->next_ = &all.last;
    handler->prev_->next_ = handler;
    all.last.prev_ = handler;
}

void OutOfMemoryErrorHandler::unregisterOutOfMemoryErrorHandler(OutOfMemoryErrorHandler* handler) {
    const std::lock_guard lock(list().mutex);
    if (!handler->prev_) return;
    handler->prev_->next_ = handler->next_;
    handler->next_->prev_ = handler->prev_;
    handler->prev_ = nullptr;
}

void OutOfMemoryErrorHandler::invokeHandlers() {
    // Set while handlers run. Else a handler that needs memory itself would call all handlers
    // again, without end.
    thread_local bool running = false;
    if (running) return;
    List& all = list();
    const std::lock_guard lock(all.mutex);
    running = true;
    for (OutOfMemoryErrorHandler* h = all.last.prev_; h; h = h->prev_) {
        try {
            h->freeSomeMemory();
        } catch (...) {
            // One handler's failure must not keep the others from freeing memory.
        }
    }
    running = false;
}

void* upo_throwing_malloc(std::size_t size) {
    if (size == 0) return nullptr;
    HeapManager& heap = getUpoHeapManager();
    if (void* p = heap.malloc(size)) return p;
    OutOfMemoryErrorHandler::invokeHandlers();
    if (void* p = heap.malloc(size)) return p;
    throwException(OutOfMemoryError("out of memory"));
}

}  // namespace QEL
