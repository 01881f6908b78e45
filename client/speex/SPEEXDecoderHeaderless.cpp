/*
 * Decodes frames of a fixed size that follow a head of 16 bytes. `open` checks the head against
 * the codec and keeps the bytes behind it as the first input; `decode` then cuts the input into
 * frames, and `decodeFrame` appends their samples to the output.
 */
#include "client/speex/SPEEXDecoderHeaderless.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "client/speex/SpeexCodec.h"

namespace ORV {

SPEEXDecoderHeaderless::SPEEXDecoderHeaderless() = default;

SPEEXDecoderHeaderless::~SPEEXDecoderHeaderless() = default;

int SPEEXDecoderHeaderless::open(const char* data, int byteCount) {
    // The size is checked first, since the head is read up to byte 15.
    if (isOpened() || !data || byteCount < kHeadSize || std::memcmp(data, "#!SPX\n", 6) != 0) {
        return 0;
    }
    const auto byteAt = [data](int i) {
        // A plain char may be signed: without the inner cast, 0x80 would become -128 instead of
        // 128.
        return static_cast<int>(static_cast<unsigned char>(data[i]));
    };
    // Numbers of two bytes have the low one first: 0x80, 0x3E gives 0x3E80, or 16000.
    const Head head{
        byteAt(6) | byteAt(7) << 8,   byteAt(8), byteAt(9), byteAt(10), byteAt(11), byteAt(12),
        byteAt(13) | byteAt(14) << 8, byteAt(15)};
    if (head.samplesPerSec < 6000 || head.samplesPerSec > 48000) return 0;
    if (head.channels < 1 || head.channels > 2) return 0;
    if (head.bytesPerFrame == 0 || head.samplesPerFrame == 0) return 0;
    const int band = head.samplesPerSec <= 12500 ? 0 : head.samplesPerSec <= 25000 ? 1 : 2;
    // The frame size is only known from the codec, so it is made before the check. For 640 samples
    // in 2 parts, it has to be 320. On failure it is dropped again, as `isOpened` goes by it.
    codec_ = std::make_unique<SpeexCodec>(speex_lib_get_mode(band), head.channels);
    // Another count than the codec's would cut the sound to pieces.
    if (!codec_->isUsable() ||
        head.samplesPerFrame / std::max(head.partN, 1) != codec_->frameSize()) {
        codec_.reset();
        return 0;
    }
    head_ = head;
    skippedN_ = head.lookahead;
    frame_.resize(static_cast<std::size_t>(2 * codec_->frameSize()));
    input_.assign(data + kHeadSize, data + byteCount);
    return 1;
}

int SPEEXDecoderHeaderless::close() {
    if (!isOpened()) return 0;
    codec_.reset();
    input_.clear();
    output_.clear();
    head_ = {};
    return 1;
}

int SPEEXDecoderHeaderless::decode(const char* data, int byteCount) {
    output_.clear();
    if (!isOpened()) return 0;
    if (data && byteCount > 0) input_.insert(input_.end(), data, data + byteCount);
    const auto size = static_cast<std::size_t>(head_.bytesPerFrame);
    std::size_t taken = 0;
    // Ends only because `open` refuses a frame size of 0. The input is erased once after the loop,
    // so the rest isn't moved for each frame.
    for (; taken + size <= input_.size(); taken += size) decodeFrame(input_.data() + taken);
    input_.erase(input_.begin(), input_.begin() + static_cast<std::ptrdiff_t>(taken));
    return static_cast<int>(taken);
}

void SPEEXDecoderHeaderless::decodeFrame(const char* data) {
    codec_->read(data, head_.bytesPerFrame);
    const int count = codec_->frameSize();
    // Zeros, as they stand for lost data, would pass for many frames that are tiny.
    for (int i = 0; i < std::max(head_.partN, 1); ++i) {
        if (codec_->decode(frame_.data()) != 0) return;
        // Only the first decoded part after `open` is shortened, as the exchange sets the count to
        // 0. With a delay of 143 and 320 samples, 177 remain for each channel.
        const int first = std::min(std::exchange(skippedN_, 0), count);
        output_.insert(output_.end(), frame_.begin() + first * head_.channels,
                       frame_.begin() + count * head_.channels);
        if (codec_->remainingBits() <= 0) return;
    }
}

}  // namespace ORV
