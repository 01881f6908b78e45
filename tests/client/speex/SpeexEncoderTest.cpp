/*
 * Checks the encoder that writes a head of 16 bytes and then frames of a fixed size. It is used in
 * three ways: as a class that reports to a listener, as one function that converts a whole buffer,
 * and through C functions from which the caller fetches the data. The tests compare heads and
 * sizes byte by byte. The last one also decodes the stream again and measures how loud the tone
 * is.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "client/speex/SPEEXDecoderHeaderless.h"
#include "client/speex/SPEEXEncoderHeaderless.h"

namespace {

using namespace ORV;
using namespace std::string_literals;

// Keeps each call as a string of its own, so that tests see how the output is divided, not only
// its bytes.
struct Pieces : SPEEXEncoderHeaderlessListener {
    void speexDataProvided(const char* data, int byteCount) override {
        all.emplace_back(data, static_cast<std::size_t>(byteCount));
    }
    std::vector<std::string> all;
};

// Makes 16-bit samples with the low byte first. The masks also suit negative values: -2 becomes FE
// FF.
std::string tone(int byteCount) {
    std::string pcm;
    for (int i = 0; i < byteCount / 2; ++i) {
        const int x = static_cast<int>(8000 * std::sin(0.1 * i));
        pcm += {static_cast<char>(x & 0xFF), static_cast<char>(x >> 8 & 0xFF)};
    }
    return pcm;
}

TEST(SpeexEncoder, beginsWithAHeadThatTellsTheFrames) {
    const struct {
        int rate, channels, quality, complexity;
        // The suffix s keeps the zero bytes in the heads, at which a plain literal would end. The
        // rate has its low byte first: 44 AC is 0xAC44, 44100. The bytes per frame are repeated in
        // the head: 0x46 is 70, 0x71 is 113.
        std::string head;
        std::size_t frameBytes;
    } cases[] = {
        {16000, 1, 8, 3, "#!SPX\n\x80\x3E\x01\x08\x03\x8F\x46\x40\x01\x00"s, 70},
        {44100, 2, 10, 1, "#!SPX\n\x44\xAC\x02\x0A\x01\x5D\x71\x80\x02\x00"s, 113},
        {8000, 1, 0, 1, "#!SPX\n\x40\x1F\x01\x00\x01\x28\x06\xA0\x00\x00"s, 6},
    };
    for (const auto& c : cases) {
        Pieces pieces;
        SPEEXEncoderHeaderless encoder;
        encoder.setListener(&pieces);
        ASSERT_EQ(encoder.open(c.rate, 16, c.channels, c.quality, c.complexity), 1);
        EXPECT_EQ(encoder.open(c.rate, 16, c.channels, c.quality, c.complexity), 0);
        encoder.close();
        // The head comes by itself, and close() adds one frame even though nothing was encoded.
        ASSERT_EQ(pieces.all.size(), 2u);
        EXPECT_EQ(pieces.all[0], c.head);
        EXPECT_EQ(pieces.all[1].size(), c.frameBytes);
    }
    SPEEXEncoderHeaderless encoder;
    // In turn, an unknown rate, 8 bits per sample, three channels, and qualities just outside of 0
    // to 10 are refused. The encoder is not open after that, so encode() and close() return 0.
    EXPECT_EQ(encoder.open(12000, 16, 1, 8, 3), 0);
    EXPECT_EQ(encoder.open(16000, 8, 1, 8, 3), 0);
    EXPECT_EQ(encoder.open(16000, 16, 3, 8, 3), 0);
    EXPECT_EQ(encoder.open(16000, 16, 1, 11, 3), 0);
    EXPECT_EQ(encoder.open(16000, 16, 1, -1, 3), 0);
    EXPECT_EQ(encoder.encode("", 2), 0);
    EXPECT_EQ(encoder.close(), 0);
}

// Each frame must have the size that the header tells, for all bands, numbers of channels and
// qualities.
TEST(SpeexEncoder, keepsTheFrameSizeAndTheSizeThatItForetells) {
    for (const int rate : {8000, 16000, 32000}) {
        for (int quality = 0; quality <= 10; ++quality) {
            for (const int channels : {1, 2}) {
                // The bytes of 20 ms of input: for 16000 Hz, 640 with one channel and 1280 with
                // two. The sizes below lie under, at and above whole frames.
                const int frame = rate / 50 * 2 * channels;
                for (const int size : {2, frame - 2, frame, frame + 60, 3 * frame}) {
                    const std::string pcm = tone(size);
                    int needed = 0;
                    // Without an output buffer, nothing is encoded, so 0 bytes are used up, but
                    // the size is foretold.
                    EXPECT_EQ(ORV_speexEncodeHeaderless(rate, 16, channels, quality, 1, nullptr,
                                                        size, nullptr, &needed),
                              0);
                    // The spare room lets a result that is longer than foretold show up instead of
                    // being limited by the buffer.
                    std::vector<char> out(static_cast<std::size_t>(needed) + 1000);
                    int written = static_cast<int>(out.size());
                    EXPECT_EQ(ORV_speexEncodeHeaderless(rate, 16, channels, quality, 1, pcm.data(),
                                                        size, out.data(), &written),
                              size);
                    EXPECT_EQ(written, needed) << rate << ' ' << channels << ' ' << quality;
                    // One more frame follows the whole ones, even if nothing is left over. For
                    // 16000 Hz, one channel and quality 8, 638 bytes give 16 + 70 = 86 bytes, and
                    // 640 give 16 + 2 * 70 = 156.
                    EXPECT_EQ(written, 16 + (size / frame + 1) * out[12]);
                }
            }
        }
    }
    // Starts with 5 to show that a failure sets the size to 0.
    int size = 5;
    EXPECT_EQ(ORV_speexEncodeHeaderless(12000, 16, 1, 8, 1, nullptr, 2, nullptr, &size), -1);
    EXPECT_EQ(size, 0);
}

TEST(SpeexEncoder, givesWhatCameSinceTheLastCall) {
    void* const encoder = ORV_SPEEXENCODERHEADERLESS_create();
    EXPECT_EQ(ORV_SPEEXENCODERHEADERLESS_getEncodedData(encoder), nullptr);
    ASSERT_EQ(ORV_SPEEXENCODERHEADERLESS_open(encoder, 16000, 16, 1, 8, 3), 1);
    std::string stream;
    const auto take = [&] {
        // This call fetches what is new; the count then belongs to it. So the data must be asked
        // for first. Asking for the count again changes nothing.
        const char* const data = ORV_SPEEXENCODERHEADERLESS_getEncodedData(encoder);
        const int size = ORV_SPEEXENCODERHEADERLESS_getEncodedDataByteCount(encoder);
        if (data) stream.append(data, static_cast<std::size_t>(size));
        return size;
    };
    EXPECT_EQ(take(), 16);
    EXPECT_EQ(ORV_SPEEXENCODERHEADERLESS_getEncodedDataByteCount(encoder), 16);
    // Ten frames of 640 bytes and 100 bytes more. Pieces of 1000 bytes don't fit the frames, so
    // the encoder has to keep the rest between calls.
    const std::string pcm = tone(6400 + 100);
    for (std::size_t i = 0; i < pcm.size(); i += 1000) {
        const std::string piece = pcm.substr(i, 1000);
        const int size = static_cast<int>(piece.size());
        EXPECT_EQ(ORV_SPEEXENCODERHEADERLESS_encode(encoder, piece.data(), size), size);
        take();
    }
    EXPECT_EQ(ORV_SPEEXENCODERHEADERLESS_close(encoder), 1);
    // close() fills up the last 100 bytes to a whole frame, which can still be fetched afterwards.
    EXPECT_EQ(take(), 70);
    ORV_SPEEXENCODERHEADERLESS_release(encoder);
    EXPECT_EQ(ORV_SPEEXENCODERHEADERLESS_encode(nullptr, "ab", 2), -1);
    EXPECT_EQ(ORV_SPEEXENCODERHEADERLESS_getEncodedDataByteCount(nullptr), -1);

    SPEEXDecoderHeaderless decoder;
    // open() gets the frames together with the head and keeps them. Decoding without new data then
    // handles all 11.
    ASSERT_EQ(decoder.open(stream.data(), static_cast<int>(stream.size())), 1);
    EXPECT_EQ(decoder.decode(nullptr, 0), 11 * 70);
    ASSERT_EQ(decoder.getDecodedDataSampleCount(), 11 * 320 - 143);
    const short* const samples = decoder.getDecodedData();
    double energy = 0;
    // Leaves out the beginning, where the codec settles, and stops before the tone ends at sample
    // 3250. The root mean square of a sine is its amplitude divided by the root of 2, here about
    // 5657.
    for (int i = 640; i < 3000; ++i) energy += samples[i] * samples[i];
    EXPECT_NEAR(std::sqrt(energy / 2360), 8000 / std::sqrt(2.0), 600);
}

}  // namespace
