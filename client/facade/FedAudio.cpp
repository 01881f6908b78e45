#include "client/facade/FedAudio.h"

#include <string_view>

#include "client/segmenter/SampleData.h"
#include "client/speex/SPEEXDecoder.h"
#include "client/speex/SPEEXDecoderHeaderless.h"

namespace ORV {

void FedAudio::begin(int dataType, int channels) {
    dataType_ =
        dataType >= ORV_DATA_PCM_LSB && dataType <= ORV_DATA_SPEEX ? dataType : ORV_DATA_PCM_LSB;
    channelCount_ = channels == 0 || channels == 1 ? 1 : 2;
    rest_.clear();
    speexDecoder_ = nullptr;
    speexSamplesPerSec_ = 0;
}

Utterance::Kind FedAudio::getKind() const {
    return dataType_ == ORV_DATA_FRAMES              ? Utterance::Kind::Frames
           : dataType_ == ORV_DATA_COMPRESSED_FRAMES ? Utterance::Kind::CompressedFrames
                                                     : Utterance::Kind::Samples;
}

const char* FedAudio::convert(const char* data, int byteCount, Piece& piece) {
    piece = {};
    if (dataType_ == ORV_DATA_SPEEX) return decodeSpeex(data, byteCount, piece);
    if (dataType_ == ORV_DATA_COMPRESSED_FRAMES) {
        piece.frames = data;
        piece.frameBytes = byteCount;
        return nullptr;
    }
    // Whole frames of all channels; what is left of one waits for the next call.
    const int unit =
        dataType_ == ORV_DATA_FRAMES ? kPlainFrameBytes : channelCount_ * bytesPerSample(dataType_);
    if (!rest_.empty()) {
        joined_ = rest_ + std::string(data, static_cast<std::size_t>(byteCount));
        data = joined_.data();
        byteCount = static_cast<int>(joined_.size());
    }
    const int unitCount = byteCount / unit;
    rest_.assign(data + unitCount * unit, static_cast<std::size_t>(byteCount - unitCount * unit));
    if (unitCount == 0) return nullptr;
    if (dataType_ == ORV_DATA_FRAMES) {
        piece.frames = data;
        piece.frameBytes = unitCount * unit;
        return nullptr;
    }
    samples_.resize(static_cast<std::size_t>(unitCount * channelCount_));
    decodeSamples(reinterpret_cast<const unsigned char*>(data), unitCount * channelCount_,
                  dataType_, samples_.data());
    if (channelCount_ == 2) keepFirstChannel();
    piece.samples = samples_.data();
    piece.sampleCount = unitCount;
    return nullptr;
}

/// Drops the second channel, which nobody hears.
void FedAudio::keepFirstChannel() {
    for (std::size_t i = 1; 2 * i < samples_.size(); ++i) samples_[i] = samples_[2 * i];
    samples_.resize(samples_.size() / 2);
}

const char* FedAudio::decodeSpeex(const char* data, int byteCount, Piece& piece) {
    if (!speexDecoder_) {
        const std::string_view head(data, static_cast<std::size_t>(byteCount));
        constexpr int kHeadSize = SPEEXDecoderHeaderless::kHeadSize;
        std::unique_ptr<ISPEEXDecoder> decoder;
        if (head.starts_with("#!SPX")) {
            if (byteCount < kHeadSize) return "first data must be 16 bytes or more";
            decoder = std::make_unique<SPEEXDecoderHeaderless>();
            if (!decoder->open(data, kHeadSize)) return "orv speex decoder initialize error";
            data += kHeadSize;
            byteCount -= kHeadSize;
        } else if (head.starts_with("OggS")) {
            decoder = std::make_unique<SPEEXDecoder>();
            if (!decoder->open(nullptr, 0)) return "ogg speex decoder initialize error";
        } else {
            return "unknown speex format";
        }
        speexDecoder_ = std::move(decoder);
    }
    speexDecoder_->decode(data, byteCount);
    const short* const decoded = speexDecoder_->getDecodedData();
    samples_.assign(decoded, decoded + speexDecoder_->getDecodedDataSampleCount());
    if (!samples_.empty()) speexSamplesPerSec_ = speexDecoder_->getSamplesPerSec();
    if (speexDecoder_->getChannels() == 2) keepFirstChannel();
    piece.samples = samples_.data();
    piece.sampleCount = static_cast<int>(samples_.size());
    return nullptr;
}

}  // namespace ORV
