#include "client/speex/SpeexEncoder.h"

#include <speex/speex_stereo.h>

#include <algorithm>
#include <utility>

namespace ORV {

namespace {

constexpr int kMaxFrameBytes = 2000;

}  // namespace

SpeexEncoder::SpeexEncoder(const Format& format, Sink sink)
    : sink_(std::move(sink)),
      state_(speex_encoder_init(speex_lib_get_mode(bandOf(format.samplesPerSec)))),
      channels_(format.channels) {
    speex_bits_init(&bits_);
    if (!state_) return;
    Format set = format;
    speex_encoder_ctl(state_, SPEEX_SET_SAMPLING_RATE, &set.samplesPerSec);
    speex_encoder_ctl(state_, SPEEX_SET_QUALITY, &set.quality);
    speex_encoder_ctl(state_, SPEEX_SET_COMPLEXITY, &set.complexity);
    speex_encoder_ctl(state_, SPEEX_GET_LOOKAHEAD, &lookahead_);
    speex_encoder_ctl(state_, SPEEX_GET_FRAME_SIZE, &frameSize_);
    frame_.resize(static_cast<std::size_t>(frameSize_ * channels_));
    encodedCount_ = -lookahead_;
}

SpeexEncoder::~SpeexEncoder() {
    if (state_) speex_encoder_destroy(state_);
    speex_bits_destroy(&bits_);
}

bool SpeexEncoder::isSupported(int samplesPerSec, int bitsPerSample, int channels) {
    static constexpr int kRates[] = {8000, 11025, 16000, 22050, 32000, 44100, 48000};
    return std::find(std::begin(kRates), std::end(kRates), samplesPerSec) != std::end(kRates) &&
           bitsPerSample == 16 && (channels == 1 || channels == 2);
}

int SpeexEncoder::bandOf(int samplesPerSec) {
    return samplesPerSec <= 12500 ? 0 : samplesPerSec <= 25000 ? 1 : 2;
}

int SpeexEncoder::encode(const char* pcm, int byteCount) {
    const std::size_t size = 2 * frame_.size();
    int taken = 0;
    while (taken < byteCount) {
        // An odd byte count may cut a sample in two, so bytes are what is collected.
        const int n = std::min(byteCount - taken, static_cast<int>(size - filledByteCount_));
        std::copy_n(pcm + taken, n, reinterpret_cast<char*>(frame_.data()) + filledByteCount_);
        taken += n;
        filledByteCount_ += static_cast<std::size_t>(n);
        if (filledByteCount_ < size) break;
        inputCount_ += frameSize_;
        if (!encodeFrame()) break;
    }
    return taken;
}

bool SpeexEncoder::finish(Tail tail) {
    if (filledByteCount_ > 0) {
        if (tail == Tail::Counted) {
            inputCount_ += static_cast<int>(filledByteCount_) / (2 * channels_);
        }
        if (!encodeFrame()) return false;
    }
    while (encodedCount_ < inputCount_) {
        if (!encodeFrame()) return false;
    }
    return true;
}

/// What the frame lacks is silence.
bool SpeexEncoder::encodeFrame() {
    char* const bytes = reinterpret_cast<char*>(frame_.data());
    std::fill(bytes + std::exchange(filledByteCount_, 0), bytes + 2 * frame_.size(), '\0');
    speex_bits_reset(&bits_);
    if (channels_ == 2) speex_encode_stereo_int(frame_.data(), frameSize_, &bits_);
    speex_encode_int(state_, frame_.data(), &bits_);
    encodedCount_ += frameSize_;
    char out[kMaxFrameBytes];
    const int count = speex_bits_write(&bits_, out, kMaxFrameBytes);
    return sink_(out, count);
}

}  // namespace ORV
