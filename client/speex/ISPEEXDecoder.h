#pragma once

namespace ORV {

/// Decodes a Speex stream that comes in pieces of any size.
class ISPEEXDecoder {
public:
    virtual void release() = 0;
    /// Returns 0 when a stream is open already, or when the data isn't the beginning of one.
    virtual int open(const char* data, int byteCount) = 0;
    virtual bool isOpened() const = 0;
    virtual int close() = 0;
    /// Returns how many bytes were used. Give the others again with the next call.
    virtual int decode(const char* data, int byteCount) = 0;
    virtual int getSamplesPerSec() const = 0;
    virtual int getBitsPerSample() const = 0;
    virtual int getChannels() const = 0;
    virtual int getQuality() const = 0;
    virtual int getComplexity() const = 0;
    /// The samples that the latest call has decoded, of all channels by turns.
    virtual const short* getDecodedData() const = 0;
    virtual int getDecodedDataSampleCount() const = 0;
    /// "ORV" for streams without a container, or "OGG".
    virtual const char* getDecoderType() const = 0;
    virtual ~ISPEEXDecoder() = default;
};

}  // namespace ORV
