/*
 * Removes a slowly changing offset by subtracting a running mean from the samples of a source.
 * sum_ stays equal to the sum of history_, so the cost per sample doesn't depend on the window.
 * The history starts as zeros, so the mean builds up over the first window.
 */
#include "audio/OffsetCorrector.h"

#include <algorithm>

#include "base/Exception.h"

namespace QEL {

OffsetCorrector::OffsetCorrector(ISampleStream* source, int windowMs) : source_(source) {
    // 100 ms at 8000 Hz give 800 samples.
    const long long size = static_cast<long long>(windowMs) * source->getFrameRate() / 1000;
    if (size < 1) QEL_THROW(IllegalArgumentException, "Window without samples");
    history_.resize(static_cast<std::size_t>(size));
}

unsigned int OffsetCorrector::read(short* buffer, unsigned int n) {
    const unsigned int got = source_->read(buffer, n);
    const auto size = static_cast<long long>(history_.size());
    for (unsigned int i = 0; i < got; ++i) {
        sum_ += buffer[i] - history_[cursor_];
        // Stores the sample before its correction, so that the mean is that of the source.
        history_[cursor_] = buffer[i];
        if (++cursor_ == history_.size()) cursor_ = 0;
        // The difference can leave the 16-bit range: 32767 with a mean of -100 gives 32867, which
        // becomes 32767.
        buffer[i] = static_cast<short>(std::clamp(buffer[i] - sum_ / size, -32768LL, 32767LL));
    }
    return got;
}

unsigned int OffsetCorrector::skipFrames(unsigned int n) {
    // Only the last samples matter for later ones.
    const auto size = static_cast<unsigned>(history_.size());
    // With a window of 800, skipping 1000 leaves out 200 at the source.
    const unsigned int early = n > size ? n - size : 0;
    const unsigned int skipped = early > 0 ? source_->skipFrames(early) : 0;
    return skipped < early ? skipped : skipped + ISampleStream::skipFrames(n - early);
}

}  // namespace QEL
