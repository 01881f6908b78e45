/*
 * Turns Speex in Ogg pages into 16-bit samples. Each piece of input goes to the Ogg sync layer,
 * which hands out whole pages; a page goes to the packet layer, whose packets are first headers
 * and then sound for the codec. As a page is taken in, its position is compared with the samples
 * that its packets should yield, and the surplus is cut while they are decoded. So the packets of
 * a page have to be drained before the next page comes in.
 */
#include "client/speex/SPEEXDecoder.h"

#include <ogg/ogg.h>
#include <speex/speex_header.h>

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <optional>
#include <string_view>

#include "client/speex/SpeexCodec.h"

namespace ORV {

namespace {

// As the codec has it. A damaged count would turn a packet of zeros into minutes of sound.
constexpr int kMaxFramesPerPacket = 10;

// Needs both the flag for the first page of a logical stream and the mark at the start of the
// body, so the same text inside later data doesn't restart the decoder.
bool beginsSpeex(const ogg_page& page) {
    constexpr std::string_view kMark = "Speex   ";
    const std::string_view body(reinterpret_cast<const char*>(page.body),
                                static_cast<std::size_t>(page.body_len));
    return ogg_page_bos(&page) && body.starts_with(kMark);
}

}  // namespace

class SPEEXDecoder::Stream {
public:
    Stream() { ogg_sync_init(&sync_); }
    ~Stream() {
        // The first page sets up `packets_`; before that there is nothing valid to clear.
        if (hasPages_) ogg_stream_clear(&packets_);
        ogg_sync_clear(&sync_);
    }
    // The Ogg states own memory through plain pointers, so a copy would free it twice.
    Stream(const Stream&) = delete;
    Stream& operator=(const Stream&) = delete;

    void decode(const char* data, int byteCount, std::vector<short>& out) {
        char* const buffer = ogg_sync_buffer(&sync_, byteCount);
        if (!buffer) return;
        std::memcpy(buffer, data, static_cast<std::size_t>(byteCount));
        ogg_sync_wrote(&sync_, byteCount);
        ogg_page page;
        // A piece may complete several pages or none. The loop ends at 0, when only an incomplete
        // page is left, which stays in `sync_` for the next call.
        while (const int found = ogg_sync_pageout(&sync_, &page)) {
            if (found < 0) continue;  // Some data before the next page is missing or damaged.
            // Has to come before the check of `isAtEnd_`, which keeps out further pages after the
            // end of a stream until this resets it.
            if (hasPages_ && beginsSpeex(page)) beginAnew();
            if (!isAtEnd_ && addPage(page)) decodePackets(out);
        }
    }

    // Both values are defaults until `readHeader` has accepted a header.
    int samplesPerSec = 16000;
    int channels = 1;

private:
    /// For the next stream of a file that has several, one after the other.
    void beginAnew() {
        // The next `addPage` sets up `packets_` again with the serial number of its page, so the
        // old memory has to be freed first.
        ogg_stream_clear(&packets_);
        hasPages_ = false;
        isAtEnd_ = false;
        codec_.reset();
        headerN_ = 0;
        previousPosition_ = 0;
    }

    /// Takes in a page. False for a page of another stream.
    bool addPage(ogg_page& page) {
        if (!hasPages_) {
            ogg_stream_init(&packets_, ogg_page_serialno(&page));
            hasPages_ = true;
        }
        if (ogg_stream_pagein(&packets_, &page) != 0) return false;
        // Comments may share a page with sound.
        packetN_ = std::max(ogg_page_packets(&page) - headersLeft(), 0);
        packetIndex_ = 0;
        // The position counts what is to be heard, so the rest is the codec's delay or, on the last
        // page, what filled up its last frame.
        const auto position = static_cast<std::int32_t>(ogg_page_granulepos(&page));
        surplus_ = 0;
        isLastPage_ = ogg_page_eos(&page) != 0;
        // A page on which no packet ends has the position -1. It tells nothing about the samples,
        // so the surplus stays 0 and the earlier position is kept.
        if (position > 0) {
            // Ten packets with one frame of 320 samples make 3200. If the first page with sound
            // has the position 3057, 143 are surplus. If the next one has 6257, it is 3200 + 3057
            // - 6257 = 0.
            if (codec_) {
                surplus_ = std::int64_t{framesPerPacket_} * packetN_ * codec_->frameSize() +
                           previousPosition_ - position;
            }
            previousPosition_ = position;
        }
        return true;
    }

    void decodePackets(std::vector<short>& out) {
        ogg_packet packet;
        while (const int found = ogg_stream_packetout(&packets_, &packet)) {
            if (found < 0) continue;  // Some data before the next packet is missing.
            addPacket(packet, out);
            isAtEnd_ = packet.e_o_s != 0;
            if (isAtEnd_) return;
        }
    }

    /// How many packets are still to come before the first one that holds sound.
    int headersLeft() const { return std::max(2 + extraHeaderN_ - headerN_, 0); }

    void addPacket(ogg_packet& packet, std::vector<short>& out) {
        // A first packet that can't be read as a header isn't counted, so the next one is tried in
        // its place. Comments and extra headers are counted but not read.
        if (headerN_ == 0) {
            if (!readHeader(packet)) return;
        } else if (headersLeft() == 0) {
            ++packetIndex_;
            decodePacket(packet, out);
            return;
        }
        ++headerN_;
    }

    bool readHeader(ogg_packet& packet) {
        // The library allocates the header, so it has to be freed on each way out.
        const std::unique_ptr<SpeexHeader, void (*)(void*)> header(
            speex_packet_to_header(reinterpret_cast<char*>(packet.packet),
                                   static_cast<int>(packet.bytes)),
            speex_header_free);
        if (!header) {
            std::puts("ERROR: can't read speex header");
            return false;
        }
        const auto refuse = [](const char* what, int value) {
            std::printf("ERROR: can't recognize speex header (illegal header %s: %d)\n", what,
                        value);
            return false;
        };
        if (header->speex_version_id > 1) return refuse("version", header->speex_version_id);
        const SpeexMode* const mode = speex_lib_get_mode(header->mode);
        if (!mode) return refuse("mode", header->mode);
        if (mode->bitstream_version != header->mode_bitstream_version) {
            return refuse("bitstream version", header->mode_bitstream_version);
        }
        channels = std::clamp(header->nb_channels, 1, 2);
        codec_.emplace(mode, channels);
        if (!codec_->isUsable()) {
            codec_.reset();
            std::puts("ERROR: can't initialize speex decoder");
            return false;
        }
        framesPerPacket_ = std::clamp(header->frames_per_packet, 1, kMaxFramesPerPacket);
        // The upper limit keeps the sum in `headersLeft` from overflowing.
        extraHeaderN_ = std::clamp(header->extra_headers, 0, INT_MAX - 2);
        samplesPerSec = header->rate;
        // Room for two channels even in mono: the codec writes one channel and the stereo step
        // spreads it out in place.
        frame_.resize(static_cast<std::size_t>(2 * codec_->frameSize()));
        return true;
    }

    void decodePacket(ogg_packet& packet, std::vector<short>& out) {
        codec_->read(reinterpret_cast<const char*>(packet.packet), static_cast<int>(packet.bytes));
        const std::int64_t size = codec_->frameSize();
        for (int i = 0; i < framesPerPacket_; ++i) {
            const int result = codec_->decode(frame_.data());
            if (result == -2) {
                std::puts("ERROR: can't decode speex audio data (currupted speex audio data)");
            }
            // -1 means that the packet holds fewer frames than the header told, which ends it
            // without a message.
            if (result != 0) return;
            std::int64_t begin = 0;
            std::int64_t end = size;
            // Before the last page, the surplus is cut from the front: with 143, the first frame
            // of the page's first packet with sound begins at sample 143.
            if (!isLastPage_ && packetIndex_ == 1 && i == 0) {
                begin = std::clamp<std::int64_t>(surplus_, 0, size);
            } else if (isLastPage_ && packetIndex_ == packetN_ && surplus_ > 0) {
                // On the last page it is cut from the end of the last packet. With two frames of
                // 320 and a surplus of 400, the first frame keeps 640 - 400 = 240 samples, and the
                // second gets -80, which becomes 0.
                end = std::clamp<std::int64_t>(framesPerPacket_ * size - surplus_ - i * size, 0,
                                               size);
            }
            std::transform(
                frame_.begin() + begin * channels, frame_.begin() + end * channels,
                std::back_inserter(out), [](float x) {
                    // Limited before the cast, as converting a float that doesn't fit into a short
                    // is undefined.
                    return static_cast<short>(std::clamp(std::round(x), -32768.0f, 32767.0f));
                });
        }
    }

    ogg_sync_state sync_;
    ogg_stream_state packets_;
    bool hasPages_ = false;
    bool isAtEnd_ = false;
    std::optional<SpeexCodec> codec_;
    std::vector<float> frame_;
    int framesPerPacket_ = 2;
    int extraHeaderN_ = 0;
    int headerN_ = 0;  ///< How many packets came before the first that holds sound.

    // About the current page. Only packets with sound count.
    int packetN_ = 0;
    int packetIndex_ = 0;
    bool isLastPage_ = false;
    std::int64_t surplus_ = 0;  ///< Decoded samples that are not to be heard.
    std::int32_t previousPosition_ = 0;
};

SPEEXDecoder::SPEEXDecoder() = default;
SPEEXDecoder::~SPEEXDecoder() = default;

int SPEEXDecoder::open(const char*, int) {
    if (isOpened()) return 0;
    stream_ = std::make_unique<Stream>();
    return 1;
}

int SPEEXDecoder::close() {
    if (!isOpened()) return 0;
    stream_ = nullptr;
    output_.clear();
    return 1;
}

int SPEEXDecoder::decode(const char* data, int byteCount) {
    // Cleared before the checks, so a call that decodes nothing doesn't leave the samples of an
    // earlier one.
    output_.clear();
    if (!isOpened() || !data || byteCount <= 0) return 0;
    stream_->decode(data, byteCount, output_);
    // All bytes count as used, since the sync layer itself keeps a page that isn't complete yet.
    return byteCount;
}

int SPEEXDecoder::getSamplesPerSec() const { return stream_ ? stream_->samplesPerSec : 0; }
int SPEEXDecoder::getChannels() const { return stream_ ? stream_->channels : 0; }

}  // namespace ORV
