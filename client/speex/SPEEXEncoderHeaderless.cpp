/*
 * Writes Speex as a head of 16 bytes and frames whose size follows from band, channels and
 * quality. `open` sends the head to the listener, and the encoder's callback passes on what
 * `encode` and `close` produce. One subclass is its own listener and collects the bytes in a
 * growing buffer, which the C functions with a handle use; the other fills a buffer of the caller
 * for encoding in one call.
 */
#include "client/speex/SPEEXEncoderHeaderless.h"

#include <algorithm>
#include <utility>

#include "client/speex/SpeexEncoder.h"

namespace ORV {

namespace {

/// The size of a frame by band, channels and quality.
constexpr unsigned char kBytesPerFrame[3][2][11] = {
    {{6, 10, 15, 20, 20, 28, 28, 38, 38, 46, 62}, {8, 12, 17, 23, 23, 30, 30, 40, 40, 48, 64}},
    {{10, 15, 20, 25, 32, 42, 52, 60, 70, 86, 106}, {12, 17, 22, 27, 35, 45, 54, 62, 72, 88, 108}},
    {{11, 19, 24, 29, 37, 47, 56, 64, 74, 90, 110}, {13, 21, 26, 32, 39, 49, 59, 67, 77, 93, 113}},
};

// Besides refusing audio that the encoder can't take, this keeps the quality within the 11 columns
// of the size table.
bool isSupported(int samplesPerSec, int bitsPerSample, int channels, int quality) {
    return SpeexEncoder::isSupported(samplesPerSec, bitsPerSample, channels) && quality >= 0 &&
           quality <= 10;
}

// Only for values that `isSupported` has accepted, as they are used as indexes unchecked. Band 1
// with one channel and quality 8 gives 70.
int bytesPerFrame(int samplesPerSec, int channels, int quality) {
    return kBytesPerFrame[SpeexEncoder::bandOf(samplesPerSec)][channels - 1][quality];
}

}  // namespace

SPEEXEncoderHeaderless::SPEEXEncoderHeaderless() = default;
SPEEXEncoderHeaderless::~SPEEXEncoderHeaderless() = default;

int SPEEXEncoderHeaderless::open(int samplesPerSec, int bitsPerSample, int channels, int quality,
                                 int complexity) {
    if (encoder_ || !isSupported(samplesPerSec, bitsPerSample, channels, quality)) return 0;
    // The callback keeps `this`, which stays valid because the class can't be copied or moved. It
    // looks up the listener at each call, so one that is set later gets the bytes that follow.
    auto encoder = std::make_unique<SpeexEncoder>(
        SpeexEncoder::Format{samplesPerSec, channels, quality, complexity},
        [this](const char* data, int byteCount) {
            if (listener_) listener_->speexDataProvided(data, byteCount);
            return true;
        });
    if (!encoder->isUsable()) return 0;
    // Stored only once it is usable, so a failed `open` leaves the object closed and can be
    // repeated.
    encoder_ = std::move(encoder);
    samplesPerSec_ = samplesPerSec;
    bitsPerSample_ = bitsPerSample;
    channels_ = channels;

    const int frameSize = encoder_->getFrameSize();
    // Ten bytes that fill the head after its mark of six, in the order in which
    // `SPEEXDecoderHeaderless::open` reads them. The last one, 0, means that a frame isn't divided
    // into parts.
    const int fields[] = {samplesPerSec & 0xFF,
                          samplesPerSec >> 8,
                          channels,
                          quality,
                          complexity,
                          encoder_->getLookahead(),
                          bytesPerFrame(samplesPerSec, channels, quality),
                          frameSize & 0xFF,
                          frameSize >> 8,
                          0};
    char head[kHeadSize] = {'#', '!', 'S', 'P', 'X', '\n'};
    std::transform(std::begin(fields), std::end(fields), head + 6,
                   [](int x) { return static_cast<char>(x & 0xFF); });
    // Sent before `encode` can produce a frame, since a reader needs the head first.
    if (listener_) listener_->speexDataProvided(head, kHeadSize);
    return 1;
}

int SPEEXEncoderHeaderless::encode(const char* pcm, int byteCount) {
    return encoder_ && pcm && byteCount > 0 ? encoder_->encode(pcm, byteCount) : 0;
}

int SPEEXEncoderHeaderless::close() {
    if (!encoder_) return 0;
    // This may still call the listener, so the listener has to be alive, and the encoder is
    // destroyed only afterwards.
    encoder_->finish(SpeexEncoder::Tail::Uncounted);
    encoder_ = nullptr;
    samplesPerSec_ = bitsPerSample_ = channels_ = 0;
    return 1;
}

int SPEEXEncoderHeaderless::getStreamSize(int samplesPerSec, int bitsPerSample, int channels,
                                          int quality, int byteCount) {
    if (!isSupported(samplesPerSec, bitsPerSample, channels, quality)) return 0;
    if (byteCount <= 0) return kHeadSize;
    // In band 1 a frame has 320 samples, in mono 640 bytes. So 32000 bytes make 50 + 1 frames, and
    // at quality 8 the stream has 16 + 51 * 70 = 3586 bytes.
    const int frameSize = 160 << SpeexEncoder::bandOf(samplesPerSec);
    // `close` always adds a frame, for the rest of the samples or for the codec's delay.
    const int frameCount = byteCount / (frameSize * channels * 2) + 1;
    return kHeadSize + frameCount * bytesPerFrame(samplesPerSec, channels, quality);
}

void SPEEXEncoderHeaderlessC::speexDataProvided(const char* data, int byteCount) {
    encoded_.insert(encoded_.end(), data, data + byteCount);
}

void SPEEXEncoderHeaderlessC::clearHandedOut() {
    // Bytes that nobody has fetched stay, so the output of several calls adds up until `handOut`
    // is called.
    if (std::exchange(isHandedOut_, false)) encoded_.clear();
}

const char* SPEEXEncoderHeaderlessC::handOut() {
    if (encoded_.empty()) return nullptr;
    isHandedOut_ = true;
    // Points into the vector, so adding or clearing bytes ends its validity.
    return encoded_.data();
}

void SPEEXEncoderHeaderlessC_old::speexDataProvided(const char* data, int byteCount) {
    // With room for 100 bytes, the head leaves 84 and a frame of 70 leaves 14; the next frame is
    // dropped whole rather than cut.
    if (byteCount > room_) return;
    out_ = std::copy_n(data, byteCount, out_);
    room_ -= byteCount;
    writtenCount_ += byteCount;
}

}  // namespace ORV

namespace {

// The handle has to hold exactly this type, as `create` returns it. With two base classes, a
// pointer to one of them may have another address.
ORV::SPEEXEncoderHeaderlessC* encoderOf(void* handle) {
    return static_cast<ORV::SPEEXEncoderHeaderlessC*>(handle);
}

/// No exception reaches the host, which may be written in C.
template <class Result, class F>
Result guarded(Result failed, F f) noexcept {
    try {
        return f();
    } catch (...) {
        return failed;
    }
}

}  // namespace

extern "C" {

void* ORV_SPEEXENCODERHEADERLESS_create() {
    // The type is given explicitly, since from `nullptr` alone it would be deduced as `nullptr_t`.
    return guarded<void*>(nullptr, [] { return new ORV::SPEEXEncoderHeaderlessC; });
}

int ORV_SPEEXENCODERHEADERLESS_open(void* handle, int samplesPerSec, int bitsPerSample,
                                    int channels, int quality, int complexity) {
    if (!handle) return 0;
    return guarded(0, [&] {
        // Resets the mark for handed out bytes too. If it stayed set, the next `encode` would
        // throw away the new head before it was fetched.
        encoderOf(handle)->clearHandedOut();
        encoderOf(handle)->clear();
        return encoderOf(handle)->open(samplesPerSec, bitsPerSample, channels, quality, complexity);
    });
}

int ORV_SPEEXENCODERHEADERLESS_encode(void* handle, const char* data, int byteCount) {
    // -1 is for bad arguments or an exception; an encoder that isn't open gives 0.
    if (!handle || !data || byteCount <= 0) return -1;
    return guarded(-1, [&] {
        encoderOf(handle)->clearHandedOut();
        return encoderOf(handle)->encode(data, byteCount);
    });
}

const char* ORV_SPEEXENCODERHEADERLESS_getEncodedData(void* handle) {
    return handle ? encoderOf(handle)->handOut() : nullptr;
}

int ORV_SPEEXENCODERHEADERLESS_getEncodedDataByteCount(void* handle) {
    // Fetching the bytes doesn't change the count, so the two calls may come in either order.
    return handle ? encoderOf(handle)->getSize() : -1;
}

int ORV_SPEEXENCODERHEADERLESS_close(void* handle) {
    if (!handle) return 0;
    return guarded(0, [&] {
        // Comes before closing, so that the last bytes are added after the old ones are dropped
        // and can still be fetched afterwards.
        encoderOf(handle)->clearHandedOut();
        return encoderOf(handle)->close();
    });
}

void ORV_SPEEXENCODERHEADERLESS_release(void* handle) { delete encoderOf(handle); }

int ORV_speexEncodeHeaderless(int samplesPerSec, int bitsPerSample, int channels, int quality,
                              int complexity, const char* data, int byteCount, char* out,
                              int* outByteCount) {
    if (!outByteCount) return -1;
    // Takes the room out and sets the count to 0 at once, so that it is 0 on each failure.
    const int room = std::exchange(*outByteCount, 0);
    return guarded(-1, [&] {
        if (!data || !out) {
            const int size = ORV::SPEEXEncoderHeaderless::getStreamSize(
                samplesPerSec, bitsPerSample, channels, quality, byteCount);
            *outByteCount = size;
            // 0 bytes were taken, which here means success; a size of 0 means that the format
            // isn't supported.
            return size > 0 ? 0 : -1;
        }
        ORV::SPEEXEncoderHeaderlessC_old encoder(out, room);
        if (!encoder.open(samplesPerSec, bitsPerSample, channels, quality, complexity)) return -1;
        const int taken = encoder.encode(data, byteCount);
        // Has to come before the count is read, as closing still writes the last of the stream.
        encoder.close();
        *outByteCount = encoder.getWrittenCount();
        return taken;
    });
}

}  // extern "C"
