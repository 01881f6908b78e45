/*
 * Keeps bytes in a ring: write moves one index, read the other, and both wrap at the capacity.
 * Equal indices mean empty, so one byte of the ring has to stay free. One mutex guards this state,
 * and the methods call each other while they hold it, so it must be recursive. Writing and closing
 * raise the signal that wakes readBlocking.
 */
#include "base/MemoryOutputStream.h"

#include <algorithm>
#include <cstring>

#include "base/Exception.h"

namespace QEL {

MemoryOutputStream::MemoryOutputStream(unsigned int initialCapacity)
    : storage_(std::max(initialCapacity, 1u), '\0') {}

void MemoryOutputStream::write(const char* bytes, unsigned int n) {
    const MutexLock lock(mutex_);
    if (closed_) throwException(IllegalStateException(nullptr));
    const auto room = static_cast<unsigned>(storage_.size() - available());
    // Filling the last free byte would make the indices equal and the ring look empty. With 5 of 8
    // bytes stored, room is 3; writing 3 asks for 4 more, and the capacity becomes 16.
    if (n >= room) resize(n + 1);
    const int count = static_cast<int>(n);
    const int first = std::min(count, storage_.size() - writeIndex_);
    if (first) std::memcpy(storage_.data() + writeIndex_, bytes, static_cast<std::size_t>(first));
    if (count > first) {
        std::memcpy(storage_.data(), bytes + first, static_cast<std::size_t>(count - first));
    }
    writeIndex_ = (writeIndex_ + count) % storage_.size();
    signal_.signal();
}

void MemoryOutputStream::close() {
    const MutexLock lock(mutex_);
    closed_ = true;
    signal_.signal();
}

int MemoryOutputStream::available() const {
    const MutexLock lock(mutex_);
    // Negative when the stored bytes wrap: write index 2 and read index 6 of 8 give -4, so 4
    // bytes.
    const int n = writeIndex_ - readIndex_;
    return n < 0 ? n + storage_.size() : n;
}

bool MemoryOutputStream::isActive() const {
    const MutexLock lock(mutex_);
    return !closed_;
}

int MemoryOutputStream::read(char* buffer, int n) {
    if (n < 1) return 0;
    const MutexLock lock(mutex_);
    const int stored = available();
    if (stored < n) {
        if (!closed_) QEL_THROW(IndexOutOfBoundsException, "No blocking read semantics!");
        n = stored;
    }
    const int first = std::min(n, storage_.size() - readIndex_);
    if (first) std::memcpy(buffer, storage_.data() + readIndex_, static_cast<std::size_t>(first));
    if (n > first)
        std::memcpy(buffer + first, storage_.data(), static_cast<std::size_t>(n - first));
    readIndex_ = (readIndex_ + n) % storage_.size();
    return n;
}

int MemoryOutputStream::readBlocking(char* buffer, int n) {
    while (isActive() && available() < n) {
        signal_.wait(1000);
        // Clearing comes before the next check, so a write up to here shows in the count and a
        // later one raises the signal again.
        signal_.clear();
    }
    return read(buffer, n);
}

void MemoryOutputStream::resize(unsigned int extra) {
    const MutexLock lock(mutex_);
    const auto needed = static_cast<unsigned long long>(available()) + extra;
    const int oldCapacity = storage_.size();
    auto capacity = static_cast<unsigned long long>(oldCapacity);
    if (needed < capacity) return;
    while (capacity <= needed) capacity *= 2;
    if (capacity > 0x7FFFFFFF) throwException(OutOfMemoryError("out of memory"));
    storage_.resize_(static_cast<int>(capacity), '\0');
    // Wrapped bytes must continue across the new end. With read index 6, write index 2 and a
    // capacity grown from 8 to 16, the two bytes from 6 on move to 14.
    if (readIndex_ > writeIndex_) {
        const int tail = oldCapacity - readIndex_;
        std::memmove(storage_.end() - tail, storage_.data() + readIndex_,
                     static_cast<std::size_t>(tail));
        readIndex_ = storage_.size() - tail;
    }
}

int MemoryOutputStreamReader::read(char* buffer, int n) {
    if (closed_) QEL_THROW(Exception, "invalid MemoryOutputStreamReader::read after close");
    return source_->readBlocking(buffer, n);
}

}  // namespace QEL
