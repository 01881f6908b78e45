/*
 * Static entry points that build the stream converters and fill in their settings. Most wrap the
 * given stream in a new one and return it. `warp` differs: it drives a `SampleStreamWarped`
 * through the whole source before it returns, while `rescale` gives back a stream that processes
 * as it is read.
 */
#include "audio/SampleStreamTools.h"

#include <algorithm>
#include <cstdint>

#include "audio/InputStream2SampleStream.h"
#include "audio/OffsetCorrector.h"
#include "audio/SampleStream2InputStream.h"
#include "audio/SampleStream2WavStream.h"
#include "audio/SampleStreamCutter.h"
#include "audio/SampleStreamResampler.h"
#include "audio/SampleStreamScaled.h"
#include "base/Exception.h"
#include "base/FileOutputStream.h"

namespace QEL {

Ref<ISampleStream> SampleStreamTools::fromHeaderlessFormat(IInputStream* in, const String& encoding,
                                                           unsigned int frameRate,
                                                           long long startTime) {
    return InputStream2SampleStream::construct(in, encoding, frameRate, startTime);
}

Ref<ISampleStream> SampleStreamTools::fromHeaderlessFormat(IInputStream* in, const String& encoding,
                                                           unsigned int channels,
                                                           unsigned int channel,
                                                           unsigned int frameRate,
                                                           long long startTime) {
    return InputStream2SampleStream::construct(in, encoding, channels, channel, frameRate,
                                               startTime);
}

Ref<IInputStream> SampleStreamTools::toHeaderlessFormat(ISampleStream* stream) {
    return new SampleStream2InputStream(stream);
}

Ref<IInputStream> SampleStreamTools::toWavFormat(ISampleStream* stream) {
    return SampleStream2WavStream::construct(stream);
}

void SampleStreamTools::toWavFormat(ISampleStream* stream, FileOutputStream* out) {
    writeWavIntoOutputStream(stream, out);
}

Ref<ISampleStream> SampleStreamTools::resample(ISampleStream* stream, int frameRate) {
    // The filter cuts off at 95% of half the lower rate: 3800 Hz when going from 16000 to 8000 Hz.
    // If the rate already fits, the result is `stream` itself.
    return SampleStreamResampler::resample(stream, frameRate, 0.95, 5.658);
}

Ref<ISampleStream> SampleStreamTools::cut(ISampleStream* stream, long long startMs,
                                          long long endMs) {
    // Negative times must be refused first, as `sampleAt` casts to unsigned. An equal start and
    // end passes.
    if (startMs < 0 || endMs < startMs) {
        QEL_THROW(IllegalArgumentException, "Bad offsets for sample stream cutter");
    }
    static constexpr std::uint64_t kMax = 0xFFFFFFFF;
    const auto sampleAt = [rate = stream->getFrameRate()](long long ms) {
        // Both factors are below 2^32, so the product fits into 64 bits. 1500 ms at 16000 Hz is
        // sample 24000. A huge end, meant as no end, is capped at `kMax` instead of wrapping
        // around.
        const std::uint64_t sample = std::min(static_cast<std::uint64_t>(ms), kMax) * rate / 1000;
        return static_cast<unsigned>(std::min(sample, kMax));
    };
    return new SampleStreamCutter(stream, sampleAt(startMs), sampleAt(endMs));
}

Ref<ISampleStream> SampleStreamTools::offsetCorrection(ISampleStream* stream, int windowMs) {
    return new OffsetCorrector(stream, windowMs);
}

Ref<ISampleStream> SampleStreamTools::rescale(ISampleStream* stream, const Array<long long>& times,
                                              const Array<float>& speeds) {
    return SampleStreamScaled::construct(stream, times, speeds, 1);
}

Ref<ISampleStream> SampleStreamTools::warp(ISampleStream* stream, const Array<long long>& times,
                                           const Array<float>& factors) {
    if (times.size() != factors.size()) {
        QEL_THROW(IllegalArgumentException, "array size mismatch");
    }
    if (times.empty()) {
        QEL_THROW(IllegalArgumentException, "need at least one pair of time/warp settings");
    }
    const Ref<SampleStreamWarped> warped = new SampleStreamWarped(1024);
    const Ref<ISampleStream> result = warped->reset(stream);
    int current = 0;
    // A factor outside 0.3 to 3 throws only when its turn comes. At the end of the source,
    // `process` returns false and deactivates `result`, so its reader sees the end too.
    while (warped->process(factors[current])) {
        const long long now = warped->getCurrentInputTime();
        // One frame can pass several entries: with times 0, 1000 and 1500, a frame that ends at
        // 1600 ms moves on to the third. The first factor also holds before its own time.
        while (current + 1 < times.size() && times[current] <= now && times[current + 1] <= now) {
            ++current;
        }
    }
    return result;
}

Ref<ISampleStream> SampleStreamTools::warp(ISampleStream* stream, float factor) {
    // With a single entry, the factor holds for the whole stream.
    return warp(stream, Array<long long>{0}, Array<float>{factor});
}

}  // namespace QEL
