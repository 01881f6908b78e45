#include "base/StreamTools.h"

#include <algorithm>

namespace QEL {

int IInputStream::skip(int n) {
    char scratch[512];
    int left = std::max(n, 0);
    while (left > 0) {
        const int wanted = std::min(left, static_cast<int>(sizeof scratch));
        const int got = read(scratch, wanted);
        left -= got;
        if (got < wanted) break;
    }
    return std::max(n, 0) - left;
}

Array<char> IInputStream::read(int n) {
    Array<char> bytes(static_cast<unsigned>(std::max(n, 0)));
    bytes.resize(read(bytes.data(), bytes.size()));
    return bytes;
}

void IOutputStream::write(const Array<unsigned char>& bytes) {
    write(reinterpret_cast<const char*>(bytes.data()), static_cast<unsigned>(bytes.size()));
}

void StreamTools::feed(IInputStream* in, IOutputStream* out) {
    char buffer[512];
    int n;
    do {
        n = in->read(buffer, sizeof buffer);
        out->write(buffer, static_cast<unsigned>(n));
    } while (n == static_cast<int>(sizeof buffer));
}

Array<char> StreamTools::readData(IInputStream* in, int sizeHint) {
    constexpr int kStep = 2048;
    Array<char> data;
    data.ensureCapacity(static_cast<std::size_t>(std::max({sizeHint, in->available(), 0})));
    int size = 0;
    int n;
    do {
        data.resize(size + kStep);
        n = in->read(data.data() + size, kStep);
        size += n;
    } while (n == kStep);
    data.resize(size);
    return data;
}

}  // namespace QEL
