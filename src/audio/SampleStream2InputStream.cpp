#include "audio/SampleStream2InputStream.h"

#include <algorithm>
#include <climits>

#include "base/Exception.h"

namespace QEL {

/// Reads a sample and returns its first byte. Keeps the second one.
bool SampleStream2InputStream::readHalf(char* first) {
    short sample;
    if (stream_->read(&sample, 1) == 0) return false;
    *first = static_cast<char>(sample & 0xFF);
    second_ = static_cast<char>(sample >> 8 & 0xFF);
    isSecondLeft_ = true;
    return true;
}

int SampleStream2InputStream::read(char* buffer, int n) {
    if (n <= 0) return 0;
    int done = 0;
    if (isSecondLeft_) {
        buffer[done++] = second_;
        isSecondLeft_ = false;
    }
    while (n - done >= 2) {
        short samples[512];
        const auto wanted = static_cast<unsigned>(std::min((n - done) / 2, 512));
        const unsigned int got = stream_->read(samples, wanted);
        for (unsigned int i = 0; i < got; ++i) {
            buffer[done++] = static_cast<char>(samples[i] & 0xFF);
            buffer[done++] = static_cast<char>(samples[i] >> 8 & 0xFF);
        }
        if (got < wanted) return done;
    }
    if (done < n && readHalf(buffer + done)) ++done;
    return done;
}

int SampleStream2InputStream::skip(int n) {
    if (n % 2 != 0) {
        QEL_THROW(IllegalArgumentException,
                  "Shortcut implementation: don't support odd # of bytes");
    }
    if (n <= 0) return 0;
    if (!isSecondLeft_)
        return 2 * static_cast<int>(stream_->skipFrames(static_cast<unsigned>(n / 2)));

    // When the second byte of a sample is left, it counts as skipped. So only half of the last
    // sample is skipped.
    isSecondLeft_ = false;
    const int samples = n / 2 - 1;
    const int done = 1 + 2 * static_cast<int>(stream_->skipFrames(static_cast<unsigned>(samples)));
    char first;
    return done == n - 1 && readHalf(&first) ? n : done;
}

int SampleStream2InputStream::available() const {
    return 2 * static_cast<int>(std::min(stream_->available(), INT_MAX / 2u));
}

}  // namespace QEL
