#include "client/facade/DRKQ1InputStream.h"

#include <algorithm>
#include <cstring>

#include "client/runtime/ScrambleKey.h"

namespace ORV {

DRKQ1InputStream::DRKQ1InputStream(QEL::IInputStream* source) : source_(source) {
    int n = 0;
    for (int part; n < kHeaderSize && (part = source->read(header_ + n, kHeaderSize - n)) > 0;) {
        n += part;
    }
    isScrambled_ = n == kHeaderSize && std::memcmp(header_, "DRKQ1", 5) == 0;
    if (!isScrambled_) {
        held_ = n;
        return;
    }
    for (int i = 8; i >= 5; --i) key_ = key_ << 8 | static_cast<unsigned char>(header_[i]);
}

QEL::Ref<DRKQ1InputStream> DRKQ1InputStream::construct(QEL::IInputStream* source) {
    return new DRKQ1InputStream(source);
}

unsigned char DRKQ1InputStream::nextKey() {
    key_ = key_ * kScrambleFactor + kScrambleStep;
    return static_cast<unsigned char>(key_ >> 24);
}

int DRKQ1InputStream::read(char* buffer, int count) {
    if (isScrambled_) {
        const int n = source_->read(buffer, count);
        for (int i = 0; i < n; ++i) {
            buffer[i] = static_cast<char>(static_cast<unsigned char>(buffer[i]) ^ nextKey());
        }
        return n;
    }
    const int n = std::clamp(held_ - delivered_, 0, std::max(count, 0));
    std::copy_n(header_ + delivered_, n, buffer);
    delivered_ += n;
    if (n == count) return n;
    const int rest = source_->read(buffer + n, count - n);
    return n > 0 ? n + std::max(rest, 0) : rest;
}

int DRKQ1InputStream::skip(int count) {
    if (isScrambled_) {
        const int n = source_->skip(count);
        for (int i = 0; i < n; ++i) nextKey();
        return n;
    }
    const int n = std::clamp(held_ - delivered_, 0, std::max(count, 0));
    delivered_ += n;
    return n == count ? n : n + std::max(source_->skip(count - n), 0);
}

}  // namespace ORV
