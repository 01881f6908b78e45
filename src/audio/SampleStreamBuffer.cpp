/*
 * Passes samples between threads through a ring guarded by one mutex. first_ and count_ mark the
 * filled part, which may run past the end of samples_ and go on at its start. The three write
 * methods differ in what they do when room is short: store a part, wait, or enlarge the ring.
 * After deactivate() a reader still gets what is left, while close() stops both sides at once.
 */
#include "audio/SampleStreamBuffer.h"

#include <algorithm>
#include <cstdint>

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

unsigned int SampleStreamBuffer::available() const {
    const std::lock_guard lock(mutex_);
    return count_;
}

unsigned int SampleStreamBuffer::availableSpace() const {
    const std::lock_guard lock(mutex_);
    return space();
}

bool SampleStreamBuffer::isActive() const {
    const std::lock_guard lock(mutex_);
    return active_;
}

void SampleStreamBuffer::close() {
    const std::lock_guard lock(mutex_);
    closed_ = true;
    dataArrived_.notify_all();
    spaceArrived_.notify_all();
}

void SampleStreamBuffer::deactivate() {
    const std::lock_guard lock(mutex_);
    active_ = false;
    // Wakes readers only, since a writer waiting for space doesn't check active_.
    dataArrived_.notify_all();
}

unsigned int SampleStreamBuffer::read(short* buffer, unsigned int n) {
    unsigned int done = 0;
    std::unique_lock lock(mutex_);
    while (done < n) {
        dataArrived_.wait(lock, [this] { return count_ > 0 || !active_ || closed_; });
        // An inactive stream gets here with count_ at 0 only after its samples are used up. A
        // closed one stops even if some are left.
        if (closed_ || count_ == 0) break;
        // Asked again in each round, because the wait releases the mutex and a writer may have
        // resized the ring.
        const auto size = static_cast<unsigned>(samples_.size());
        // A piece stops at the end of the ring. With size 2048, first_ 2000 and 100 samples, 48
        // are copied now and 52 in the next round.
        const unsigned int piece = std::min({n - done, count_, size - first_});
        std::copy_n(samples_.data() + first_, piece, buffer + done);
        first_ = (first_ + piece) % size;
        count_ -= piece;
        done += piece;
        spaceArrived_.notify_one();
    }
    return done;
}

/// Stores as many samples as fit. Returns how many.
unsigned int SampleStreamBuffer::append(const short* samples, unsigned int n) {
    n = std::min(n, space());
    const auto size = static_cast<unsigned>(samples_.size());
    // Adds in 64 bits, as the sum could overflow for a huge ring. 2000 + 100 in a ring of 2048
    // gives 52.
    const auto end = static_cast<unsigned>((std::uint64_t{first_} + count_) % size);
    const unsigned int piece = std::min(n, size - end);
    std::copy_n(samples, piece, samples_.data() + end);
    // Copies what didn't fit before the end of the ring, which may be nothing.
    std::copy_n(samples + piece, n - piece, samples_.data());
    count_ += n;
    if (n > 0) dataArrived_.notify_one();
    return n;
}

unsigned int SampleStreamBuffer::writeNonBlocking(const short* samples, unsigned int n) {
    const std::lock_guard lock(mutex_);
    if (closed_) throwException("SampleStreamBuffer::writeNonBlocking: stream closed");
    return append(samples, n);
}

void SampleStreamBuffer::writeBlocking(const short* samples, unsigned int n) {
    std::unique_lock lock(mutex_);
    if (!active_) {
        throwException("SampleStreamBuffer::write cannot append data to inactive channel.");
    }
    // More samples than the whole ring holds would wait forever. The new size also covers those
    // already stored, so the write needn't wait for a reader.
    if (n > samples_.size())
        resize(
            static_cast<unsigned>(std::min<std::uint64_t>(std::uint64_t{n} + count_, 0xFFFFFFFF)));
    spaceArrived_.wait(lock, [&] { return space() >= n || closed_; });
    if (closed_) throwException("SampleStreamBuffer::writeBlocking: stream closed");
    append(samples, n);
}

void SampleStreamBuffer::writeResizing(const short* samples, unsigned int n) {
    constexpr char kClosed[] = "SampleStreamBuffer::writeResizing: stream closed";
    const std::lock_guard lock(mutex_);
    if (closed_) {
        *getUpoLog(LogCategory::Error) << kClosed << "\n";
        throwException(kClosed);
    }
    if (space() < n) {
        // Takes half as much again as needed, so that a run of writes doesn't resize each time:
        // 2000 stored and 1000 new samples give 4500.
        const std::uint64_t wanted = (std::uint64_t{count_} + n) * 3 / 2;
        resize(static_cast<unsigned>(std::min<std::uint64_t>(wanted, 0xFFFFFFFF)));
    }
    append(samples, n);
}

void SampleStreamBuffer::setBufferSize(unsigned int n) {
    const std::lock_guard lock(mutex_);
    resize(n);
}

void SampleStreamBuffer::resize(unsigned int n) {
    // A size of 0 would break the modulo in read() and append().
    n = std::max(n, 1u);
    if (n < count_) return;
    std::vector<short> samples(n);
    // Unrolls the ring: the oldest sample lands at index 0, which is why first_ is reset below.
    const unsigned int piece = std::min(count_, static_cast<unsigned>(samples_.size()) - first_);
    std::copy_n(samples_.data() + first_, piece, samples.data());
    std::copy_n(samples_.data(), count_ - piece, samples.data() + piece);
    samples_ = std::move(samples);
    first_ = 0;
}

}  // namespace QEL
