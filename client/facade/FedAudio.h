#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/facade/Utterance.h"
#include "client/speex/ISPEEXDecoder.h"
#include "client/vevezuroz.h"

namespace ORV {

/// Turns the bytes that a host feeds, of any data type and in pieces of any size, into samples or
/// feature frames.
class FedAudio {
public:
    /// A piece of sound: samples, or else feature frames. Valid until the next call of `convert`.
    struct Piece {
        const short* samples = nullptr;
        int sampleCount = 0;
        const char* frames = nullptr;
        int frameBytes = 0;
    };

    /// An unknown data type is taken for `ORV_DATA_PCM_LSB`.
    void begin(int dataType, int channels);
    void end() { speexDecoder_ = nullptr; }
    bool hasFrames() const {
        return dataType_ == ORV_DATA_FRAMES || dataType_ == ORV_DATA_COMPRESSED_FRAMES;
    }
    Utterance::Kind getKind() const;

    /// The rate that the Speex stream tells itself; 0 before it has given samples.
    int getSpeexSamplesPerSec() const { return speexSamplesPerSec_; }
    /// Whether a Speex stream has begun, but given no samples yet.
    bool lacksSound() const { return speexDecoder_ && speexSamplesPerSec_ == 0; }

    /// Returns null, or why the data can't be used.
    const char* convert(const char* data, int byteCount, Piece& piece);

private:
    void keepFirstChannel();
    const char* decodeSpeex(const char* data, int byteCount, Piece& piece);

    int dataType_ = ORV_DATA_PCM_LSB;
    int channelCount_ = 1;
    std::string rest_;  ///< The beginning of a frame whose end was not fed yet.
    std::string joined_;
    std::vector<short> samples_;
    std::unique_ptr<ISPEEXDecoder> speexDecoder_;
    int speexSamplesPerSec_ = 0;
};

}  // namespace ORV
