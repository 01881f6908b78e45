/*
 * Declares a mono sample stream on top of a byte stream. Activity and closing are passed on to the
 * byte stream, while start time and frame rate are fixed values from the caller, since the raw
 * bytes carry neither. The channel layout is fixed at construction too, and reading relies on it
 * for the size of a frame.
 */
#pragma once

#include "audio/AudioFormat.h"
#include "audio/IAudioStream.h"
#include "base/IInputStream.h"

namespace QEL {

/// Reads one channel of raw audio that has no header.
class InputStream2SampleStream : public ISampleStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/InputStream2SampleStream", ISampleStream)

public:
    InputStream2SampleStream(IInputStream* in, const String& encoding, unsigned int channels,
                             unsigned int channel, unsigned int frameRate, long long startTime);
    // For audio with a single channel: the same as 1 channel and channel index 0 below.
    static Ref<InputStream2SampleStream> construct(IInputStream* in, const String& encoding,
                                                   unsigned int frameRate, long long startTime);
    static Ref<InputStream2SampleStream> construct(IInputStream* in, const String& encoding,
                                                   unsigned int channels, unsigned int channel,
                                                   unsigned int frameRate, long long startTime);

    unsigned int available() const override;
    bool isActive() const override { return in_->isActive(); }
    long long getStartTime() const override { return startTime_; }
    unsigned int getFrameRate() const override { return frameRate_; }
    unsigned int skipFrames(unsigned int n) override;
    void close() override { in_->close(); }
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;

private:
    // Repeats short reads until n bytes are there, so a smaller result means the end.
    unsigned int readBytes(char* buffer, unsigned int n);

    Ref<IInputStream> in_;
    AudioFormat::Encoding encoding_;
    unsigned int frameSize_ = 0;  ///< The bytes that all channels take together for a sample.
    unsigned int channels_;
    // Counted from 0 and below channels_, which the constructor checks.
    unsigned int channel_;
    long long startTime_;
    unsigned int frameRate_;
};

}  // namespace QEL
