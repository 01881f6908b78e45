/*
 * Decodes one channel of interleaved raw audio from a byte stream into 16-bit samples. Callers
 * count in frames, a frame being one sample of each channel, and frameSize_ converts between
 * frames and bytes. read() fetches whole blocks through readBytes(), then either leaves them in
 * the caller's buffer as they are or lets AdcUtil::convert pick out the channel. A result below
 * the requested count tells the caller that the byte stream gave no more.
 */
#include "audio/InputStream2SampleStream.h"

#include <algorithm>
#include <vector>

#include "audio/AdcUtil.h"
#include "base/Exception.h"

namespace QEL {

namespace {

// With 2 bytes per sample, this allows frames of up to 131070 bytes, far below what an unsigned
// int can hold.
constexpr unsigned int kMaxChannels = 0xFFFF;
constexpr unsigned int kBlockSize = 1 << 16;

}  // namespace

InputStream2SampleStream::InputStream2SampleStream(IInputStream* in, const String& encoding,
                                                   unsigned int channels, unsigned int channel,
                                                   unsigned int frameRate, long long startTime)
    : in_(in),
      encoding_(AudioFormat::getFormatId(encoding)),
      channels_(channels),
      channel_(channel),
      startTime_(startTime),
      frameRate_(frameRate) {
    // Relies on the order of the enum: FEATUREFRAME and the values after it are refused.
    if (encoding_ >= AudioFormat::FEATUREFRAME) {
        QEL_THROW(IllegalArgumentException, "ADC Format must be from {lin,ulaw,alaw,lsb,msb,atm}");
    }
    if (channels < 1 || channels > kMaxChannels || channel >= channels) {
        QEL_THROW(IllegalArgumentException, "Illegal channel of raw audio");
    }
    // Comes after the channel check, because the other methods divide by this size and 0 channels
    // would make it 0.
    frameSize_ = channels * static_cast<unsigned>(AudioFormat::getBytesPerSample(encoding_));
}

Ref<InputStream2SampleStream> InputStream2SampleStream::construct(IInputStream* in,
                                                                  const String& encoding,
                                                                  unsigned int frameRate,
                                                                  long long startTime) {
    return construct(in, encoding, 1, 0, frameRate, startTime);
}

Ref<InputStream2SampleStream> InputStream2SampleStream::construct(
    IInputStream* in, const String& encoding, unsigned int channels, unsigned int channel,
    unsigned int frameRate, long long startTime) {
    return new InputStream2SampleStream(in, encoding, channels, channel, frameRate, startTime);
}

unsigned int InputStream2SampleStream::available() const {
    // A negative answer counts as 0, and an incomplete frame is left out: 7 bytes with 4-byte
    // frames give 1.
    return static_cast<unsigned>(std::max(in_->available(), 0)) / frameSize_;
}

unsigned int InputStream2SampleStream::skipFrames(unsigned int n) {
    unsigned int done = 0;
    while (done < n) {
        // Keeps the byte count of one call at 0x40000000 or less, so it fits into an int.
        const unsigned int frames = std::min(n - done, 0x40000000 / frameSize_);
        const int skipped = in_->skip(static_cast<int>(frames * frameSize_));
        const unsigned int got = static_cast<unsigned>(std::max(skipped, 0)) / frameSize_;
        done += got;
        if (got < frames) break;
    }
    return done;
}

/// A byte stream may hand out less than it has, but nothing only at its end.
unsigned int InputStream2SampleStream::readBytes(char* buffer, unsigned int n) {
    unsigned int done = 0;
    while (done < n) {
        const int got = in_->read(buffer + done, static_cast<int>(n - done));
        if (got <= 0) break;
        done += static_cast<unsigned>(got);
    }
    return done;
}

unsigned int InputStream2SampleStream::read(short* buffer, unsigned int n) {
    // In this case the bytes already are the samples the caller wants, so they go straight into
    // its buffer without a copy.
    const bool isNative = encoding_ == AudioFormat::getNativeEncoding() && channels_ == 1;
    // A frame can be larger than a block: 40000 channels of 2 bytes take 80000 bytes, and the
    // division gives 0. Without the minimum of 1, the loop below would ask for 0 frames and never
    // advance.
    const unsigned int framesPerBlock = std::max(kBlockSize / frameSize_, 1u);
    std::vector<char> bytes(isNative ? 0 : std::min(n, framesPerBlock) * frameSize_);
    unsigned int done = 0;
    while (done < n) {
        const unsigned int frames = std::min(n - done, framesPerBlock);
        char* const block = isNative ? reinterpret_cast<char*>(buffer + done) : bytes.data();
        // The division drops an incomplete frame at the end of the stream.
        const unsigned int got = readBytes(block, frames * frameSize_) / frameSize_;
        if (!isNative) {
            AdcUtil::convert(block, static_cast<int>(got), encoding_, static_cast<int>(channels_),
                             static_cast<int>(channel_), 1.0, buffer + done);
        }
        done += got;
        if (got < frames) break;
    }
    return done;
}

}  // namespace QEL
