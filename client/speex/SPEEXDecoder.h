/*
 * Declares the decoder for Ogg, whose Ogg and Speex state is hidden in a nested class, so that
 * users of the header don't need those libraries.
 */
#pragma once

#include <memory>
#include <vector>

#include "client/speex/ISPEEXDecoder.h"

namespace ORV {

/// Reads Speex in Ogg pages.
class SPEEXDecoder : public ISPEEXDecoder {
public:
    // Defined where `Stream` is complete, as `unique_ptr` needs the whole type to destroy it.
    SPEEXDecoder();
    ~SPEEXDecoder() override;

    // The object must come from `new` and can't be used afterwards.
    void release() override { delete this; }
    /// The data isn't looked at: the stream tells all in its first packet.
    int open(const char* data, int byteCount) override;
    bool isOpened() const override { return stream_ != nullptr; }
    int close() override;
    int decode(const char* data, int byteCount) override;
    int getSamplesPerSec() const override;
    int getBitsPerSample() const override { return 16; }
    int getChannels() const override;
    int getQuality() const override { return 0; }
    int getComplexity() const override { return 0; }
    // The next `decode` or `close` changes the buffer, so the samples have to be used or copied
    // before.
    const short* getDecodedData() const override { return output_.data(); }
    int getDecodedDataSampleCount() const override { return static_cast<int>(output_.size()); }
    const char* getDecoderType() const override { return "OGG"; }

private:
    class Stream;

    std::unique_ptr<Stream> stream_;
    std::vector<short> output_;
};

}  // namespace ORV
