#pragma once

namespace ORV {

/// Decodes a Speex stream that comes in pieces of any size.
class ISPEEXDecoder {
public:
    virtual void release() = 0;
    /// Returns 0 when it is open already or the data don't begin such a stream.
    virtual int open(const char* data, int byteCount) = 0;
    virtual bool isOpened() const = 0;
    virtual int close() = 0;
    /// Returns how many bytes were used up. Others wait for the next call.
    virtual int decode(const char* data, int byteCount) = 0;
    virtual int getSamplesPerSec() const = 0;
    virtual int getBitsPerSample() const = 0;
    virtual int getChannels() const = 0;
    virtual int getQuality() const = 0;
    virtual int getComplexity() const = 0;
    /// What the latest call decoded: samples of all channels by turns.
    virtual const short* getDecodedData() const = 0;
    virtual int getDecodedDataSampleCount() const = 0;
    /// "ORV" for streams without a container, or "OGG".
    virtual const char* getDecoderType() const = 0;
    virtual ~ISPEEXDecoder() = default;
};

}  // namespace ORV
