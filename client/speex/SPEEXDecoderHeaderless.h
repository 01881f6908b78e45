#pragma once

#include <memory>
#include <vector>

#include "client/speex/ISPEEXDecoder.h"

namespace ORV {

class SpeexCodec;

/// Reads Speex without a container: a head of 16 bytes, then frames of the size that it tells.
class SPEEXDecoderHeaderless : public ISPEEXDecoder {
public:
    static constexpr int kHeadSize = 16;

    SPEEXDecoderHeaderless();
    ~SPEEXDecoderHeaderless() override;

    void release() override { delete this; }
    int open(const char* data, int byteCount) override;
    bool isOpened() const override { return codec_ != nullptr; }
    int close() override;
    int decode(const char* data, int byteCount) override;
    int getSamplesPerSec() const override { return head_.samplesPerSec; }
    int getBitsPerSample() const override { return 16; }
    int getChannels() const override { return head_.channels; }
    int getQuality() const override { return head_.quality; }
    int getComplexity() const override { return head_.complexity; }
    int getLookahead() const { return head_.lookahead; }
    int getBytesPerFrame() const { return head_.bytesPerFrame; }
    int getSamplesPerFrame() const { return head_.samplesPerFrame; }
    const short* getDecodedData() const override { return output_.data(); }
    int getDecodedDataSampleCount() const override { return static_cast<int>(output_.size()); }
    const char* getDecoderType() const override { return "ORV"; }

private:
    struct Head {
        int samplesPerSec = 0;
        int channels = 0;
        int quality = 0;
        int complexity = 0;
        int lookahead = 0;
        int bytesPerFrame = 0;
        int samplesPerFrame = 0;
        int partN = 0;  ///< Into how many parts the codec divides a frame; 0 for one.
    };

    void decodeFrame(const char* data);

    Head head_;
    std::unique_ptr<SpeexCodec> codec_;
    std::vector<char> input_;
    std::vector<short> frame_;
    std::vector<short> output_;
    /// How many samples are still to be left out, since the codec begins with a delay.
    int skippedN_ = 0;
};

}  // namespace ORV
