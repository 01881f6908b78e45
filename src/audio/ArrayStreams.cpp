#include "audio/ArrayStreams.h"

#include <algorithm>
#include <climits>

#include "base/Exception.h"

namespace QEL {

int ArrayInputStream::available() const {
    return static_cast<int>(std::min<std::size_t>(bytes_.size(), INT_MAX)) - position_;
}

int ArrayInputStream::read(char* buffer, int n) {
    if (!isOpen_) throwException("ArrayInputStream::read fails: already closed");
    const int from = position_;
    n = skip(n);
    std::copy_n(bytes_.data() + from, n, buffer);
    return n;
}

int ArrayInputStream::skip(int n) {
    n = std::clamp(n, 0, available());
    position_ += n;
    return n;
}

void ArrayOutputStream::write(const char* data, unsigned int n) {
    if (!isOpen_) throwException("ArrayOutputStream::write fails: already closed");
    const std::size_t end = std::size_t{position_} + n;
    if (end < n) getUpoHeapManager().throwOutOfMemoryError();
    if (end > bytes_.size()) bytes_.resize(end);
    std::copy_n(data, n, bytes_.data() + position_);
    position_ += n;
}

}  // namespace QEL
