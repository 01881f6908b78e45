/*
 * Presents a range of a source as a stream of its own. The constructor moves the source to the
 * start of the range, and after that left_ bounds each read and skip, with took() counting it
 * down. The source is shared, so reading it elsewhere shifts the range.
 */
#include "audio/SampleStreamCutter.h"

#include <algorithm>
#include <cstdint>
#include <string>

#include "base/Log.h"

namespace QEL {

// From 100 to 300 leaves 200 samples. An end at or before the start, other than 0, gives an empty
// stream.
SampleStreamCutter::SampleStreamCutter(ISampleStream* source, unsigned int startSample,
                                       unsigned int endSample)
    : source_(source),
      startTime_(source->getStartTime()),
      left_(endSample == 0            ? kUnlimited
            : endSample > startSample ? endSample - startSample
                                      : 0) {
    const unsigned int rate = source->getFrameRate();
    // 4000 samples at 8000 Hz move the start by 500 ms.
    if (rate > 0) startTime_ += static_cast<long long>(std::uint64_t{startSample} * 1000 / rate);
    const unsigned int skipped = source->skipFrames(startSample);
    if (skipped < startSample) {
        const std::string line = "SampleStreamCutter: skipped only " + std::to_string(skipped) +
                                 " frames, requested " + std::to_string(startSample) + "\n";
        getUpoLog(LogCategory::Error)->write(line.c_str());
    }
}

unsigned int SampleStreamCutter::took(unsigned int n) {
    // kUnlimited is a marker and must not be counted down.
    if (left_ != kUnlimited) left_ -= n;
    return n;
}

unsigned int SampleStreamCutter::available() const { return std::min(source_->available(), left_); }

unsigned int SampleStreamCutter::skipFrames(unsigned int n) {
    return took(source_->skipFrames(std::min(n, left_)));
}

unsigned int SampleStreamCutter::read(short* buffer, unsigned int n) {
    return took(source_->read(buffer, std::min(n, left_)));
}

}  // namespace QEL
