#pragma once

#include <speex/speex.h>
#include <speex/speex_callbacks.h>
#include <speex/speex_stereo.h>

namespace ORV {

/// The decoder of the Speex library for one stream, with what it needs for stereo.
class SpeexCodec {
public:
    SpeexCodec(const SpeexMode* mode, int channels)
        : state_(speex_decoder_init(mode)),
          stereo_(speex_stereo_state_init()),
          channels_(channels) {
        speex_bits_init(&bits_);
        if (!state_) return;
        SpeexCallback callback{};
        callback.callback_id = SPEEX_INBAND_STEREO;
        callback.func = speex_std_stereo_request_handler;
        callback.data = stereo_;
        speex_decoder_ctl(state_, SPEEX_SET_HANDLER, &callback);
        speex_decoder_ctl(state_, SPEEX_GET_FRAME_SIZE, &frameSize_);
    }
    ~SpeexCodec() {
        if (state_) speex_decoder_destroy(state_);
        speex_stereo_state_destroy(stereo_);
        speex_bits_destroy(&bits_);
    }
    SpeexCodec(const SpeexCodec&) = delete;
    SpeexCodec& operator=(const SpeexCodec&) = delete;

    bool isUsable() const { return state_ && frameSize_ > 0; }
    /// How many samples of one channel a frame has.
    int frameSize() const { return frameSize_; }

    void read(const char* data, int byteCount) { speex_bits_read_from(&bits_, data, byteCount); }
    int remainingBits() { return speex_bits_remaining(&bits_); }
    /// Writes one frame of all channels. Returns 0, -1 at the end of the bits, or -2 when they are
    /// damaged.
    int decode(short* out) {
        const int result = check(speex_decode_int(state_, &bits_, out));
        if (result == 0 && channels_ == 2) speex_decode_stereo_int(out, frameSize_, stereo_);
        return result;
    }
    int decode(float* out) {
        const int result = check(speex_decode(state_, &bits_, out));
        if (result == 0 && channels_ == 2) speex_decode_stereo(out, frameSize_, stereo_);
        return result;
    }

private:
    int check(int result) { return result == 0 && remainingBits() < 0 ? -2 : result; }

    void* state_;
    SpeexStereoState* stereo_;
    SpeexBits bits_;
    const int channels_;
    int frameSize_ = 0;
};

}  // namespace ORV
