#include "base/MemoryOutputStream.h"

#include <algorithm>
#include <cstring>

#include "base/Exception.h"

namespace QEL {

MemoryOutputStream::MemoryOutputStream(unsigned int initialCapacity)
    : storage(std::max(initialCapacity, 1u), '\0') {}

void MemoryOutputStream::write(const char* bytes, unsigned int n) {
    const MutexLock lock(mutex);
    if (closed) throwException(IllegalStateException(nullptr));
    const auto room = static_cast<unsigned>(storage.size() - available());
    if (n >= room) resize(n + 1);
    const int count = static_cast<int>(n);
    const int first = std::min(count, storage.size() - writeIndex);
    if (first) std::memcpy(storage.data() + writeIndex, bytes, static_cast<std::size_t>(first));
    if (count > first) {
        std::memcpy(storage.data(), bytes + first, static_cast<std::size_t>(count - first));
    }
    writeIndex = (writeIndex + count) % storage.size();
    signal.signal();
}

void MemoryOutputStream::close() {
    const MutexLock lock(mutex);
    closed = true;
    signal.signal();
}

int MemoryOutputStream::available() const {
    const MutexLock lock(mutex);
    const int n = writeIndex - readIndex;
    return n < 0 ? n + storage.size() : n;
}

bool MemoryOutputStream::isActive() const {
    const MutexLock lock(mutex);
    return !closed;
}

int MemoryOutputStream::read(char* buffer, int n) {
    if (n < 1) return 0;
    const MutexLock lock(mutex);
    const int stored = available();
    if (stored < n) {
        if (!closed) QEL_THROW(IndexOutOfBoundsException, "No blocking read semantics!");
        n = stored;
    }
    const int first = std::min(n, storage.size() - readIndex);
    if (first) std::memcpy(buffer, storage.data() + readIndex, static_cast<std::size_t>(first));
    if (n > first) std::memcpy(buffer + first, storage.data(), static_cast<std::size_t>(n - first));
    readIndex = (readIndex + n) % storage.size();
    return n;
}

int MemoryOutputStream::readBlocking(char* buffer, int n) {
    while (isActive() && available() < n) {
        signal.wait(1000);
        signal.clear();
    }
    return read(buffer, n);
}

void MemoryOutputStream::resize(unsigned int extra) {
    const MutexLock lock(mutex);
    const auto needed = static_cast<unsigned long long>(available()) + extra;
    const int oldCapacity = storage.size();
    auto capacity = static_cast<unsigned long long>(oldCapacity);
    if (needed < capacity) return;
    while (capacity <= needed) capacity *= 2;
    if (capacity > 0x7FFFFFFF) throwException(OutOfMemoryError("out of memory"));
    storage.resize_(static_cast<int>(capacity), '\0');
    if (readIndex > writeIndex) {
        const int tail = oldCapacity - readIndex;
        std::memmove(storage.end() - tail, storage.data() + readIndex,
                     static_cast<std::size_t>(tail));
        readIndex = storage.size() - tail;
    }
}

int MemoryOutputStreamReader::read(char* buffer, int n) {
    if (closed) QEL_THROW(Exception, "invalid MemoryOutputStreamReader::read after close");
    return source->readBlocking(buffer, n);
}

}  // namespace QEL
