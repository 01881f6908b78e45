#include "client/features/DsrStreamBuffer.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string>

#include "base/Exception.h"
#include "client/runtime/OrvTools.h"

namespace QEL {

namespace {

constexpr unsigned int kPlainBytes = 48;
constexpr unsigned int kCompressedBytes = 8;

void toNativeOrder(float* frame) {
    if constexpr (std::endian::native == std::endian::little) {
        ORV::OrvTools::changeEndian(reinterpret_cast<char*>(frame), kPlainBytes, 4);
    }
}

}  // namespace

DsrStreamBuffer::DsrStreamBuffer(unsigned int samplesPerSec, unsigned int frameRate,
                                 long long startTime, bool compressed)
    : bytes_(100 * kPlainBytes),
      samplesPerSec_(samplesPerSec),
      frameRate_(frameRate),
      startTime_(startTime),
      compressed_(compressed) {}

// Writing

void DsrStreamBuffer::setBufferSize(unsigned int bytes) {
    const MutexLock lock(mutex_);
    std::vector<char> storage(std::max(bytes / kPlainBytes, 1u) * std::size_t{kPlainBytes});
    used_ = std::min(used_, storage.size());
    std::copy_n(bytes_.data() + start_, used_, storage.data());
    start_ = 0;
    bytes_ = std::move(storage);
}

unsigned int DsrStreamBuffer::getBufferSize() const {
    const MutexLock lock(mutex_);
    return static_cast<unsigned>(bytes_.size());
}

unsigned int DsrStreamBuffer::getByteCount() const {
    const MutexLock lock(mutex_);
    return static_cast<unsigned>(used_);
}

void DsrStreamBuffer::checkOpen(const char* operation) const {
    if (!closed_) return;
    const std::string text = std::string("DsrStreamBuffer::") + operation + "() stream closed";
    throwException(text.c_str());
}

/// Stores as many bytes as fit. Returns how many.
unsigned int DsrStreamBuffer::append(const char* bytes, unsigned int count) {
    const std::size_t n = std::min<std::size_t>(count, bytes_.size() - used_);
    if (n == 0) return 0;
    if (start_ + used_ + n > bytes_.size()) {
        std::memmove(bytes_.data(), bytes_.data() + start_, used_);
        start_ = 0;
    }
    std::memcpy(bytes_.data() + start_ + used_, bytes, n);
    used_ += n;
    dataSignal_.signal();
    return static_cast<unsigned>(n);
}

unsigned int DsrStreamBuffer::writeNonBlocking(const char* bytes, unsigned int count) {
    const MutexLock lock(mutex_);
    checkOpen("writeNonBlocking");
    return append(bytes, count);
}

void DsrStreamBuffer::writeBlocking(const char* bytes, unsigned int count) {
    if (!isActive()) {
        throwException("DsrStreamBuffer::writeBlocking() can't append data to inactive stream");
    }
    while (count > 0) {
        {
            const MutexLock lock(mutex_);
            checkOpen("writeBlocking");
            const unsigned int n = append(bytes, count);
            bytes += n;
            count -= n;
            if (count == 0) return;
            spaceSignal_.clear();
        }
        spaceSignal_.wait();
    }
}

void DsrStreamBuffer::writeResizing(const char* bytes, unsigned int count) {
    const MutexLock lock(mutex_);
    checkOpen("writeResizing");
    if (bytes_.size() - used_ < count) {
        // Rounded up, so that there is room for all.
        const std::uint64_t wanted = used_ + std::uint64_t{2} * count + kPlainBytes - 1;
        setBufferSize(static_cast<unsigned>(std::min<std::uint64_t>(wanted, 0xFFFFFFFF)));
    }
    if (append(bytes, count) < count)
        QEL_THROW(OutOfMemoryError, "DsrStreamBuffer: too many frames");
}

unsigned int DsrStreamBuffer::writeNonBlocking(const float* values, unsigned int count) {
    return writeNonBlocking(reinterpret_cast<const char*>(values), 4 * count);
}
void DsrStreamBuffer::writeBlocking(const float* values, unsigned int count) {
    writeBlocking(reinterpret_cast<const char*>(values), 4 * count);
}
void DsrStreamBuffer::writeResizing(const float* values, unsigned int count) {
    writeResizing(reinterpret_cast<const char*>(values), 4 * count);
}

// Reading

unsigned int DsrStreamBuffer::available() const {
    const MutexLock lock(mutex_);
    const auto used = static_cast<unsigned>(used_);
    if (!compressed_) return used / kPlainBytes;
    constexpr unsigned int kFirstExtra = kPlainBytes - kCompressedBytes;
    if (framesRead_ > 0) return used / kCompressedBytes;
    return used < kPlainBytes ? 0 : (used - kFirstExtra) / kCompressedBytes;
}

/// The next record as it was written. Returns 0 at the end.
unsigned int DsrStreamBuffer::takeRecord(char* out) {
    for (;;) {
        {
            const MutexLock lock(mutex_);
            if (closed_) return 0;
            const unsigned int size =
                compressed_ && framesRead_ > 0 ? kCompressedBytes : kPlainBytes;
            if (used_ >= size) {
                std::memcpy(out, bytes_.data() + start_, size);
                start_ += size;
                used_ -= size;
                ++framesRead_;
                spaceSignal_.signal();
                return size;
            }
            if (!active_) return 0;
            dataSignal_.clear();
        }
        dataSignal_.wait();
    }
}

ORV::FeatureFrameCompressor& DsrStreamBuffer::compressor() {
    if (!compressor_) {
        compressor_ = std::make_unique<ORV::FeatureFrameCompressor>(samplesPerSec_, 12);
        compressor_->initialize(false, 2);
    }
    return *compressor_;
}

bool DsrStreamBuffer::read(float* frame) {
    if (!compressed_) {
        if (takeRecord(reinterpret_cast<char*>(frame)) == 0) return false;
    } else {
        char record[kPlainBytes];
        if (takeRecord(record) == 0) return false;
        compressor().decompress(record, reinterpret_cast<char*>(frame), nullptr);
    }
    toNativeOrder(frame);
    return true;
}

int DsrStreamBuffer::read(char* record) {
    float frame[12];
    if (!compressed_) return read(frame) ? compressor().compress(frame, 0, record) : 0;
    const unsigned int size = takeRecord(record);
    // Later frames build on this one, whoever reads them.
    if (size > 0) compressor().decompress(record, reinterpret_cast<char*>(frame), nullptr);
    return static_cast<int>(size);
}

unsigned int DsrStreamBuffer::skipFrames(unsigned int n) {
    float frame[12];
    unsigned int skipped = 0;
    while (skipped < n && read(frame)) ++skipped;
    return skipped;
}

bool DsrStreamBuffer::isActive() const {
    const MutexLock lock(mutex_);
    return active_;
}

void DsrStreamBuffer::close() {
    const MutexLock lock(mutex_);
    closed_ = true;
    dataSignal_.signal();
    spaceSignal_.signal();
}

void DsrStreamBuffer::deactivate() {
    const MutexLock lock(mutex_);
    active_ = false;
    dataSignal_.signal();
}

unsigned int DsrStreamBuffer::getCurrentEndTime() const {
    const MutexLock lock(mutex_);
    return static_cast<unsigned>(std::uint64_t{framesRead_} * 1000 / frameRate_);
}

unsigned int DsrStreamBuffer::getCurrentEndTimeInSamples() const {
    const MutexLock lock(mutex_);
    return framesRead_;
}

}  // namespace QEL
