#pragma once

#include <speex/speex.h>

#include <functional>
#include <vector>

namespace ORV {

/// The encoder of the Speex library for one stream. Takes samples in pieces of any size and gives
/// each frame as soon as it is full.
class SpeexEncoder {
public:
    struct Format {
        int samplesPerSec;
        int channels;
        int quality;
        int complexity;
    };
    /// Takes the bytes of a frame. Returns false when it can't store them, which ends the encoding.
    using Sink = std::function<bool(const char* data, int byteCount)>;

    SpeexEncoder(const Format& format, Sink sink);
    ~SpeexEncoder();
    SpeexEncoder(const SpeexEncoder&) = delete;
    SpeexEncoder& operator=(const SpeexEncoder&) = delete;

    /// Whether the system records and sends audio of this kind.
    static bool isSupported(int samplesPerSec, int bitsPerSample, int channels);
    /// The band for a rate. 0: narrow, 1: wide, 2: ultra-wide.
    static int bandOf(int samplesPerSec);

    bool isUsable() const { return state_ && !frame_.empty(); }
    /// How many samples of one channel a frame has. All counts here are of one channel.
    int getFrameSize() const { return frameSize_; }
    int getLookahead() const { return lookahead_; }
    long long getInputCount() const { return inputCount_; }
    /// How many samples of the input can be decoded from the frames so far.
    long long getEncodedCount() const { return encodedCount_; }

    /// Takes 16-bit samples with the low byte first. Returns how many bytes were taken.
    int encode(const char* pcm, int byteCount);

    /// Whether the samples that begin a last frame count as input.
    enum class Tail { Counted, Uncounted };
    /// Fills up the last frame with silence. Adds more silence until the decoder, which is late by
    /// the codec's delay, gives all input that counts.
    bool finish(Tail tail);

private:
    bool encodeFrame();

    Sink sink_;
    void* state_;
    SpeexBits bits_;
    int channels_;
    int frameSize_ = 0;
    int lookahead_ = 0;
    std::vector<short> frame_;
    std::size_t filledByteCount_ = 0;
    long long inputCount_ = 0;
    long long encodedCount_ = 0;
};

}  // namespace ORV
