#include "audio/IAudioStream.h"

#include <algorithm>

namespace QEL {

unsigned int ISampleStream::skipFrames(unsigned int n) {
    short scratch[256];
    unsigned int left = n;
    while (left > 0) {
        const unsigned int wanted = std::min(left, 256u);
        const unsigned int got = read(scratch, wanted);
        left -= got;
        if (got < wanted) break;
    }
    return n - left;
}

Array<short> ISampleStream::read(unsigned int n) {
    Array<short> samples(n);
    samples.resize(static_cast<int>(read(samples.data(), n)));
    return samples;
}

Array<float> IDsrStream::read() {
    Array<float> frame(getDimension());
    if (!read(frame.data())) frame.resize(0);
    return frame;
}

}  // namespace QEL
