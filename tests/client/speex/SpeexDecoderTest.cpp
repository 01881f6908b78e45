/*
 * Checks the two Speex decoders, one for streams with a head of 16 bytes and frames of a fixed
 * size, the other for Ogg files, and how the facade uses them. headless() and inOgg() build
 * streams in memory from an encoded tone. decode() feeds them to a decoder in pieces and gathers
 * the samples after each piece. The number of samples must be exact and must not depend on the
 * size of the pieces, while the sound is only compared roughly, as the codec is lossy. Further
 * tests damage heads, pages and single bytes.
 */
#include <gtest/gtest.h>
#include <ogg/ogg.h>
#include <speex/speex.h>
#include <speex/speex_header.h>

#include <cmath>
#include <cstdlib>
#include <string>
#include <vector>

#include "client/facade/Host.h"
#include "client/speex/SPEEXDecoder.h"
#include "client/speex/SPEEXDecoderHeaderless.h"
#include "client/speex/SPEEXEncoderHeaderless.h"

namespace {

using namespace ORV;

// Samples per frame in wide band: 20 ms at 16 kHz.
constexpr int kFrame = 320;
// By so many samples the output is shorter than the frames, unless an Ogg file sets an earlier
// end: 10 frames give 3200 - 143 = 3057 samples.
constexpr int kDelay = 143;

// A sine with 0.1 radians per sample, so it repeats about every 63 samples, which is about 255 Hz
// at 16 kHz.
std::vector<short> tone(int count) {
    std::vector<short> samples(static_cast<std::size_t>(count));
    for (std::size_t i = 0; i < samples.size(); ++i) {
        samples[i] = static_cast<short>(8000 * std::sin(0.1 * static_cast<double>(i)));
    }
    return samples;
}

/// Encodes samples in wide band with quality 8, which gives 70 bytes per frame.
std::vector<std::string> encode(std::vector<short> samples) {
    void* const encoder = speex_encoder_init(speex_lib_get_mode(1));
    int quality = 8;
    speex_encoder_ctl(encoder, SPEEX_SET_QUALITY, &quality);
    SpeexBits bits;
    speex_bits_init(&bits);
    std::vector<std::string> frames;
    // Only whole frames are encoded; samples left over at the end are dropped.
    for (std::size_t i = 0; i + kFrame <= samples.size(); i += kFrame) {
        // Without this, each packet would also contain the frames before it.
        speex_bits_reset(&bits);
        speex_encode_int(encoder, samples.data() + i, &bits);
        char bytes[200];
        frames.emplace_back(bytes, static_cast<std::size_t>(speex_bits_write(&bits, bytes, 200)));
    }
    speex_bits_destroy(&bits);
    speex_encoder_destroy(encoder);
    return frames;
}

// Makes a head and `frameN` frames behind it. With 0, only the head remains, which the tests of
// bad heads and lost data use.
std::string headless(int frameN) {
    // The length is given because the head ends with a zero byte, which would otherwise be taken
    // for the end of the string. Numbers of two bytes have the low one first: 80 3E is 0x3E80,
    // 16000 Hz, and 40 01 is 0x0140, 320 samples per frame. 0x46 is the 70 bytes per frame.
    std::string stream("#!SPX\n\x80\x3E\x01\x08\x03\x8F\x46\x40\x01\x00", 16);
    for (const std::string& frame : encode(tone(frameN * kFrame))) stream += frame;
    return stream;
}

// Tells whether the comment packet gets a page of its own or shares one with the first two frames.
enum class CommentPage { OwnOne, OfSound };

/// Makes an Ogg file of Speex frames, two on each page. `count` is the number of samples to be
/// played.
std::string inOgg(int frameN, int count, CommentPage commentPage = CommentPage::OwnOne) {
    // `frameN` must be even, as a page is written after each second frame. `count` must be above
    // (frameN - 1) * 320 - 143 and at most frameN * 320 - 143, so that exactly the last packet is
    // marked as the end. For 10 frames, this means 2738 to 3057.
    ogg_stream_state stream;
    ogg_stream_init(&stream, 7);
    std::string file;
    // libogg copies the packet, so `data` needs to live only during the call. Without `flush`, the
    // packet waits in the stream and goes to the same page as the next ones.
    const auto add = [&](std::string data, long long position, bool flush) {
        ogg_packet packet{};
        packet.packet = reinterpret_cast<unsigned char*>(data.data());
        packet.bytes = static_cast<long>(data.size());
        packet.granulepos = position;
        packet.e_o_s = position == count;
        ogg_stream_packetin(&stream, &packet);
        ogg_page page;
        while (flush && ogg_stream_flush(&stream, &page)) {
            file.append(reinterpret_cast<char*>(page.header),
                        static_cast<std::size_t>(page.header_len));
            file.append(reinterpret_cast<char*>(page.body),
                        static_cast<std::size_t>(page.body_len));
        }
    };
    SpeexHeader header;
    speex_init_header(&header, 16000, 1, speex_lib_get_mode(1));
    header.frames_per_packet = 1;
    int size = 0;
    char* const bytes = speex_header_to_packet(&header, &size);
    add({bytes, static_cast<std::size_t>(size)}, 0, true);
    speex_header_free(bytes);
    // If this isn't flushed, the comment waits for the first two frames and is written on their
    // page.
    add("comment", 0, commentPage == CommentPage::OwnOne);
    int n = 0;
    for (const std::string& frame : encode(tone(frameN * kFrame))) {
        ++n;
        // The position is the number of samples that can be played up to the end of this frame:
        // 177 after the first one, 497 after the second. Limiting the last one to `count` tells
        // the decoder to drop the rest.
        add(frame, std::min(n * kFrame - kDelay, count), n % 2 == 0);
    }
    ogg_stream_clear(&stream);
    return file;
}

std::vector<short> decode(ISPEEXDecoder& decoder, const std::string& data, std::size_t pieceSize) {
    std::vector<short> all;
    for (std::size_t i = 0; i < data.size(); i += pieceSize) {
        const std::string piece = data.substr(i, pieceSize);
        decoder.decode(piece.data(), static_cast<int>(piece.size()));
        // The decoder hands out only the samples of the latest call, so they must be gathered
        // after each piece.
        const short* samples = decoder.getDecodedData();
        all.insert(all.end(), samples, samples + decoder.getDecodedDataSampleCount());
    }
    return all;
}

/// Checks a tone. The codec delays the samples and changes them a little.
void expectTone(const std::vector<short>& samples) {
    const std::vector<short> expected = tone(static_cast<int>(samples.size()));
    double smallest = 1e9;
    // The exact delay is not known here, so some are tried and the best match counts. Delays below
    // 100 are enough, since the tone repeats after about 63 samples.
    for (std::size_t delay = 0; delay < 100; ++delay) {
        double difference = 0;
        // Skips two frames, in which the codec settles. This also keeps i - delay from becoming
        // negative.
        for (std::size_t i = 640; i < samples.size(); ++i) {
            difference += std::abs(samples[i] - expected[i - delay]);
        }
        smallest = std::min(smallest, difference / static_cast<double>(samples.size()));
    }
    // The mean size of the tone's samples is about 5100 (8000 * 2 / pi), so silence would miss
    // this limit by far.
    EXPECT_LT(smallest, 500);
}

TEST(SpeexDecoder, readsStreamsWithoutContainer) {
    const std::string stream = headless(10);
    std::vector<short> whole;
    // All at once, one byte less than a frame, and a tenth of a frame, so that frames are split at
    // changing places. The result of the first size is the measure for the others.
    for (const std::size_t pieceSize : {std::size_t{1 << 20}, std::size_t{69}, std::size_t{7}}) {
        SPEEXDecoderHeaderless decoder;
        ASSERT_EQ(decoder.open(stream.data(), 16), 1);
        // An open decoder refuses to be opened again, but goes on working. After close(), it takes
        // no more data.
        EXPECT_EQ(decoder.open(stream.data(), 16), 0);
        EXPECT_EQ(decoder.getBytesPerFrame(), 70);
        const std::vector<short> samples = decode(decoder, stream.substr(16), pieceSize);
        EXPECT_EQ(samples.size(), 10u * kFrame - kDelay);
        if (whole.empty()) whole = samples;
        EXPECT_EQ(samples, whole);
        EXPECT_EQ(decoder.close(), 1);
        EXPECT_EQ(decoder.decode(stream.data(), 70), 0);
    }
    expectTone(whole);
}

TEST(SpeexDecoder, refusesBadHeads) {
    const std::string good = headless(0);
    // Each case changes one byte of a good head. Rate 0x3E80 becomes 0x0080, which is 128 Hz, and
    // 320 samples per frame (0x0140) become 288 (0x0120).
    const struct {
        const char* what;
        std::size_t at;
        char value;
    } cases[] = {{"tag", 0, '!'},
                 {"rate", 7, 0},
                 {"channels", 8, 3},
                 {"bytes per frame", 12, 0},
                 {"samples per frame", 13, 0x20},
                 {"parts of a frame", 15, 2}};
    for (const auto& c : cases) {
        std::string head = good;
        head[c.at] = c.value;
        EXPECT_EQ(SPEEXDecoderHeaderless().open(head.data(), 16), 0) << c.what;
    }
    // A good head that lacks its last byte.
    EXPECT_EQ(SPEEXDecoderHeaderless().open(good.data(), 15), 0);
}

// Each of these packets would otherwise count as many frames without sound.
TEST(SpeexDecoder, givesLostDataTheirLength) {
    const std::string head = headless(0);
    SPEEXDecoderHeaderless decoder;
    ASSERT_EQ(decoder.open(head.data(), 16), 1);
    // 700 zero bytes have the size of ten frames, so they must give as many samples as ten good
    // frames.
    EXPECT_EQ(decode(decoder, std::string(10 * 70, '\0'), 700).size(), 10u * kFrame - kDelay);
}

TEST(SpeexDecoder, readsOggFiles) {
    // The frames would give 3057 samples, but the last position ends the sound at 2880. The
    // decoder must drop the other 177.
    const int count = 9 * kFrame;
    const std::string file = inOgg(10, count);
    std::vector<short> whole;
    for (const std::size_t pieceSize : {std::size_t{1 << 20}, std::size_t{13}}) {
        SPEEXDecoder decoder;
        // This decoder gets no head here. It learns the rate from the header in the data.
        ASSERT_EQ(decoder.open(nullptr, 0), 1);
        const std::vector<short> samples = decode(decoder, file, pieceSize);
        EXPECT_EQ(samples.size(), static_cast<std::size_t>(count));
        EXPECT_EQ(decoder.getSamplesPerSec(), 16000);
        if (whole.empty()) whole = samples;
        EXPECT_EQ(samples, whole);
        // The file is fed again without opening the decoder anew. Its end and the next header must
        // reset everything, or the second sound would differ.
        EXPECT_EQ(decode(decoder, file, pieceSize), whole) << "the next stream";
    }
    expectTone(whole);
}

TEST(SpeexDecoder, tellsCommentsFromSoundOnOnePage) {
    // With 2 frames, the page that the comment shares with the sound is also the last one, so the
    // end must be found on it as well. With 10 frames, four more pages follow.
    for (const int frameN : {2, 10}) {
        const int count = (frameN - 1) * kFrame;
        SPEEXDecoder decoder;
        decoder.open(nullptr, 0);
        EXPECT_EQ(decode(decoder, inOgg(frameN, count, CommentPage::OfSound), 100),
                  decode(decoder, inOgg(frameN, count), 100));
    }
}

TEST(SpeexDecoder, losesOnlyTheDamagedPage) {
    const int count = 9 * kFrame;
    std::string file = inOgg(10, count);
    // Picks a page behind the first quarter of the file, which is one with sound. Its header takes
    // 29 bytes (27 and a length for each of two packets), so byte 100 lies in the second frame.
    // The checksum no longer fits, and the whole page is lost: two frames, 640 samples.
    file[file.find("OggS", file.size() / 4) + 100] ^= 1;
    for (const std::size_t pieceSize : {std::size_t{1 << 20}, std::size_t{13}}) {
        SPEEXDecoder decoder;
        decoder.open(nullptr, 0);
        EXPECT_EQ(decode(decoder, file, pieceSize).size(), static_cast<std::size_t>(count) - 640);
    }
}

TEST(SpeexDecoder, readsTheStreamBehindADamagedOne) {
    const std::string file = inOgg(10, 9 * kFrame);
    std::string withoutHeader = file;
    // Byte 40 lies in the header packet on the first page, so that page is lost, and the rest of
    // this stream can't be decoded.
    withoutHeader[40] ^= 1;
    // The search starts at 1 to find the second page instead of the first. The stream breaks off
    // right before it.
    const std::string onlyHeader = file.substr(0, file.find("OggS", 1));
    for (const std::string& damaged : {withoutHeader, onlyHeader}) {
        SPEEXDecoder decoder;
        decoder.open(nullptr, 0);
        // Only the intact file may give samples. Both streams have the same serial number, so the
        // decoder can't tell them apart by that.
        EXPECT_EQ(decode(decoder, damaged + file, 100).size(), std::size_t{9 * kFrame});
    }
}

TEST(SpeexDecoder, feedsTheFacade) {
    Host host(false);
    orvSetMode(host.handle, 0);
    OrvDsrsRecognizer& facade = host.facade();
    const std::string stream = headless(10);
    ASSERT_EQ(facade.feedDataResume(false, 7, 1), 1);
    // Neither of these two pieces is enough to begin with. They are refused, but the stream can
    // still begin with the next call.
    EXPECT_EQ(facade.feedData("#!SP", 4), 0);
    EXPECT_EQ(facade.feedData(stream.data(), 15), 0);
    // 100 bytes are the head, one frame and 14 bytes of the next frame, which the following call
    // completes.
    EXPECT_EQ(facade.feedData(stream.data(), 100), 1);
    EXPECT_EQ(facade.feedData(stream.data() + 100, static_cast<int>(stream.size()) - 100), 1);
    facade.feedDataPause(false, false);
    // 3057 samples at 16 kHz are 191 ms, reported as 190. The Ogg file below has 2880 samples,
    // exactly 180 ms.
    EXPECT_EQ(host.events().back(), (Seen{ORV_UTTERANCE_ENDED, "190"}));
    const std::string log = host.log();
    EXPECT_NE(log.find("ERROR: can't feed audio data [unknown speex format]\n"), log.npos);
    EXPECT_NE(log.find("ERROR: can't feed audio data [first data must be 16 bytes or more]\n"),
              log.npos);

    // The same arguments serve for both kinds of stream; the facade finds out from the data which
    // one it is.
    const std::string file = inOgg(10, 3200 - 320);
    ASSERT_EQ(facade.feedDataResume(false, 7, 1), 1);
    EXPECT_EQ(facade.feedData(file.data(), static_cast<int>(file.size())), 1);
    facade.feedDataPause(false, false);
    EXPECT_EQ(host.events().back(), (Seen{ORV_UTTERANCE_ENDED, "180"}));
}

// If there are two channels, the first one is used, as with other data types.
TEST(SpeexDecoder, feedsOneOfTwoChannels) {
    std::vector<short> samples(2 * 16000);
    int size = 0;
    const char* const bytes = reinterpret_cast<const char*>(samples.data());
    // Without a buffer, this only tells the size. The second call does the work.
    ORV_speexEncodeHeaderless(16000, 16, 2, 8, 1, bytes, 64000, nullptr, &size);
    std::string stream(static_cast<std::size_t>(size), '\0');
    ORV_speexEncodeHeaderless(16000, 16, 2, 8, 1, bytes, 64000, stream.data(), &size);
    Host host(false);
    orvSetMode(host.handle, 0);
    ASSERT_EQ(host.facade().feedDataResume(false, 7, 1), 1);
    EXPECT_EQ(host.facade().feedData(stream.data(), size), 1);
    host.facade().feedDataPause(false, false);
    const int ms = std::stoi(host.events().back().body);
    // One second in two channels. It becomes 51 frames, 51 * 320 - 143 = 16177 samples or 1011 ms.
    // If both channels were played one after the other, it would be about twice as long.
    EXPECT_GE(ms, 990);
    EXPECT_LE(ms, 1020);
}

// Damages one byte at a time. This may change the sound, but nothing else.
TEST(SpeexDecoder, survivesDamage) {
    // Keeps messages about damaged data out of the output of the tests. They are dropped at the
    // end.
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    for (const bool isOgg : {false, true}) {
        const std::string good = isOgg ? inOgg(4, 1000) : headless(4);
        for (std::size_t i = 0; i < good.size(); ++i) {
            std::string bad = good;
            // Flips all eight bits of the byte. The results are not compared: the test passes if
            // decoding comes to an end each time.
            bad[i] = static_cast<char>(~static_cast<unsigned char>(bad[i]));
            if (isOgg) {
                SPEEXDecoder decoder;
                decoder.open(nullptr, 0);
                decode(decoder, bad, 100);
            } else {
                SPEEXDecoderHeaderless decoder;
                // A damaged head may be refused, and then there is nothing to decode.
                if (decoder.open(bad.data(), 16)) decode(decoder, bad.substr(16), 100);
            }
        }
    }
    testing::internal::GetCapturedStdout();
    testing::internal::GetCapturedStderr();
}

}  // namespace
