/*
 * Checks the conversions of sample streams on inputs small enough to work out by hand: raw audio
 * to samples, samples to bytes and WAV files, cut streams and streams freed from their offset.
 * Small helpers wrap vectors as streams and turn the results back into vectors, so that a whole
 * conversion fits into one comparison. The last test is for NormPower, which follows the range of
 * recent power values.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "audio/NormPower.h"
#include "audio/SampleStreamBuffer.h"
#include "audio/SampleStreamTools.h"
#include "base/Exception.h"
#include "base/FileOutputStream.h"
#include "base/Log.h"
#include "base/MemoryInputStream.h"
#include "base/TempDir.h"
#include "training/SampleVector.h"

namespace QEL {
namespace {

using Samples = std::vector<short>;

Samples samplesOf(const Array<short>& a) { return Samples(a.begin(), a.end()); }

Ref<ISampleStream> streamOf(Samples samples, unsigned rate = 16000) {
    return new training::SampleVector(std::move(samples), rate);
}

Samples decoded(const std::string& bytes, const char* encoding, unsigned channels = 1,
                unsigned channel = 0) {
    const Ref<IInputStream> in =
        MemoryInputStream::construct(bytes.data(), bytes.data() + bytes.size());
    return samplesOf(
        SampleStreamTools::fromHeaderlessFormat(in.get(), encoding, channels, channel, 16000, 0)
            ->read(1000));
}

TEST(SampleStreamTools, decodesRawAudio) {
    const std::string bytes("\x34\x12\x78\x56\xFF", 5);
    // Two bytes make a sample, the lower one first, and the fifth byte is dropped as half a
    // sample.
    EXPECT_EQ(decoded(bytes, "lsb"), (Samples{0x1234, 0x5678}));
    EXPECT_EQ(decoded(bytes, "msb"), (Samples{0x3412, 0x7856}));
    // Channel 1 has the bytes 18 and 86. Less 128 and times 256 they give the values below. The
    // last byte starts a frame that never ends, so it is dropped.
    EXPECT_EQ(decoded(bytes, "lin", 2, 1), (Samples{-110 * 256, -42 * 256}));
    // The first two bytes differ only in their top bit, which is the sign.
    EXPECT_EQ(decoded("\x55\xD5\x80", "alaw"), (Samples{-8, 8, 5504}));
    // Both 0xFF and 0x7F mean zero in this code. The length is given because the text begins with
    // a null byte.
    EXPECT_EQ(decoded(std::string("\0\xFF\x7F", 3), "ulaw"), (Samples{-32124, 0, 0}));
    // A frame has four bytes here. Channel 1 takes "34" and "78", and the two bytes at the end are
    // no whole frame.
    EXPECT_EQ(decoded(std::string("12345678\0\0", 10), "lsb", 2, 1), (Samples{0x3433, 0x3837}));
    // The order of bytes is chosen in which neighbouring samples are more similar.
    EXPECT_EQ(decoded(std::string("\0\x10\0\x11\0\x12", 6), "atm"), (Samples{0x10, 0x11, 0x12}));
    // Read with the high byte first, these would be 0x1000, 0x1100 and 0x1200. They lie 256 apart
    // instead of 1, so the other order wins.
    EXPECT_EQ(decoded(std::string("\x10\0\x11\0\x12\0", 6), "atm"), (Samples{0x10, 0x11, 0x12}));

    EXPECT_THROW(decoded(bytes, "wav"), IllegalArgumentException);
    EXPECT_THROW(decoded(bytes, "LSB"), IllegalArgumentException);
    EXPECT_THROW(decoded(bytes, "lsb", 0, 0), IllegalArgumentException);
    // Channels count from 0, so the last of two is 1.
    EXPECT_THROW(decoded(bytes, "lsb", 2, 2), IllegalArgumentException);

    const Ref<IInputStream> in = MemoryInputStream::construct(bytes.data(), bytes.data() + 5);
    const Ref<ISampleStream> stereo =
        SampleStreamTools::fromHeaderlessFormat(in.get(), "lsb", 2, 0, 16000, 0);
    // Five bytes hold one whole stereo frame of four. Skipping also reports only what was there.
    EXPECT_EQ(stereo->available(), 1u);
    EXPECT_EQ(stereo->skipFrames(5), 1u);
}

TEST(SampleStreamTools, givesTheBytesOfSamples) {
    const auto bytes = [] {
        return SampleStreamTools::toHeaderlessFormat(streamOf({0x1234, 0x5678, -2}).get());
    };
    const auto read = [](const Ref<IInputStream>& in, int n) {
        const Array<char> a = in->read(n);
        return std::string(a.begin(), a.end());
    };
    Ref<IInputStream> in = bytes();
    // The six bytes are 34 12 78 56 FE FF. Reading three splits the second sample, whose other
    // byte is held. Skipping two then takes 56 and FE, which leaves FF.
    EXPECT_EQ(read(in, 3), "\x34\x12\x78");
    EXPECT_EQ(in->skip(2), 2) << "the held byte counts";
    EXPECT_EQ(read(in, 9), "\xFF");
    in = bytes();
    // At the start of a sample an odd count is refused. The failed call takes nothing, as the next
    // skip still ends right before FE.
    EXPECT_THROW(in->skip(3), IllegalArgumentException);
    EXPECT_EQ(in->skip(4), 4);
    EXPECT_EQ(read(in, 1), "\xFE");
    EXPECT_EQ(in->skip(4), 1);
}

TEST(SampleStreamTools, writesWavFiles) {
    const TempDir dir;
    for (const int n : {0, 512, 1000}) {
        Samples samples;
        for (int i = 0; i < n; ++i) samples.push_back(static_cast<short>(i * 77));
        // The header of 44 bytes for 16-bit mono sound: 16000 samples and 32000 bytes a second, 2
        // bytes a frame. The question marks hold the place of two sizes that depend on n.
        std::string expected = "RIFF????WAVEfmt " + std::string("\x10\0\0\0\1\0\1\0", 8) +
                               std::string("\x80\x3E\0\0\0\x7D\0\0\2\0\x10\0", 12) + "data????";
        const auto setSize = [&](std::size_t at, int size) {
            for (std::size_t i = 0; i < 4; ++i) expected[at + i] = static_cast<char>(size >> 8 * i);
        };
        // The first size counts all that follows it, so it is the whole file less 8 bytes. For
        // 1000 samples the sizes are 2036 and 2000.
        setSize(4, 36 + 2 * n);
        setSize(40, 2 * n);
        // Takes the samples as they lie in memory, which matches the file only on machines that
        // store the low byte first.
        expected.append(reinterpret_cast<const char*>(samples.data()), samples.size() * 2);

        const Ref<IInputStream> in = SampleStreamTools::toWavFormat(streamOf(samples).get());
        EXPECT_EQ(in->available(), 44 + 2 * n);
        const Array<char> bytes = in->read(5000);
        EXPECT_EQ(std::string(bytes.begin(), bytes.end()), expected);

        const Ref<FileOutputStream> out =
            FileOutputStream::construct((dir / "a.wav").c_str(), FileOutputStream::TRUNCATE);
        // Writing straight to a file must give the same bytes as reading the stream.
        SampleStreamTools::toWavFormat(streamOf(samples).get(), out.get());
        out->close();
        EXPECT_EQ(dir.read("a.wav"), expected);
    }
    // A packed file cannot be changed again.
    const Ref<FileOutputStream> packed =
        FileOutputStream::construct((dir / "a.wav.gz").c_str(), FileOutputStream::TRUNCATE);
    EXPECT_THROW(SampleStreamTools::toWavFormat(streamOf({1}).get(), packed.get()), IOException);
}

TEST(SampleStreamTools, cutsStreams) {
    Samples samples;
    for (int i = 0; i < 40000; ++i) samples.push_back(static_cast<short>(i));
    const Ref<SampleStreamBuffer> buffer = new SampleStreamBuffer(16000, 5000);
    // The samples are far more than the 2048 that fit at first, so the buffer has to grow.
    buffer->writeResizing(samples.data(), 40000);
    // The times are a start and an end in milliseconds. At 16000 samples a second they select
    // samples 16000 to 31999, and the start is added to the buffer's own 5000.
    const Ref<ISampleStream> part = SampleStreamTools::cut(buffer.get(), 1000, 2000);
    EXPECT_EQ(part->getStartTime(), 6000);
    EXPECT_EQ(part->available(), 16000u);
    EXPECT_EQ(part->skipFrames(1000), 1000u);
    EXPECT_EQ(samplesOf(part->read(20000)),
              Samples(samples.begin() + 17000, samples.begin() + 32000));
    // The part is over at its own end, although the buffer behind it is still active and holds
    // more.
    EXPECT_FALSE(part->isActive());

    // An end of 0 means no end, so all samples pass. An equal start and end other than 0 select
    // nothing.
    EXPECT_EQ(SampleStreamTools::cut(streamOf(samples).get(), 0, 0)->skipFrames(50000), 40000u);
    EXPECT_EQ(SampleStreamTools::cut(streamOf(samples).get(), 1000, 1000)->skipFrames(50000), 0u);
    const Ref<StringWriter> log = StringWriter::construct();
    Log::setErr(log.get());
    // The start at 3 seconds is sample 48000, beyond the 40000 there are. That gives an empty
    // stream and a message, not an exception.
    EXPECT_EQ(SampleStreamTools::cut(streamOf(samples).get(), 3000, 9000)->skipFrames(50000), 0u);
    Log::setErr(nullptr);
    EXPECT_STREQ(log->toString().utf8(),
                 "SampleStreamCutter: skipped only 40000 frames, requested 48000\n");
    EXPECT_THROW(SampleStreamTools::cut(buffer.get(), 1500, 500), IllegalArgumentException);
    EXPECT_THROW(SampleStreamTools::cut(buffer.get(), -1, 500), IllegalArgumentException);
}

TEST(SampleStreamTools, takesOffsetsOff) {
    const auto corrected = [](Samples samples, unsigned skipped) {
        const Ref<ISampleStream> stream =
            SampleStreamTools::offsetCorrection(streamOf(std::move(samples), 1000).get(), 4);
        EXPECT_EQ(stream->skipFrames(skipped), skipped);
        return samplesOf(stream->read(100));
    };
    // Each sample loses the mean of the last four, where zeros stand in before the start: 100 -
    // 100 / 4 is 75, then 100 - 200 / 4 is 50.
    EXPECT_EQ(corrected({100, 100, 100, 100, 100}, 0), (Samples{75, 50, 25, 0, 0}));
    // Skipped samples still count for the mean, so the result goes on with 25.
    EXPECT_EQ(corrected({100, 100, 100, 100, 100}, 2), (Samples{25, 0, 0}));
    // The mean of 100, 100, 100 and 200 is 125, which leaves 75. The nines have dropped out by
    // then.
    EXPECT_EQ(corrected({9, 9, 9, 100, 100, 100, 100, 200}, 7), (Samples{75}));
    // The mean is about -16384, so the difference would be 49151 and is clipped to the largest
    // sample.
    EXPECT_EQ(corrected({-32768, -32768, -32768, 32767}, 3), (Samples{32767}));
    EXPECT_THROW(SampleStreamTools::offsetCorrection(streamOf({}, 999).get(), 1),
                 IllegalArgumentException);
}

TEST(NormPower, followsTheQuantilesOfPower) {
    const Ref<NormPower> power = new NormPower(10, 4, 1, 0.5f, 0, 1);
    EXPECT_EQ(power->getMinPower(), 0.5f);
    EXPECT_EQ(power->getMaxPower(), 1.5f);
    // The value that is not a number must not spoil the maximum.
    for (const float x : {0.4f, 2.0f, 3.0f, NAN}) power->addPowerObservation(x);
    EXPECT_EQ(power->getMaxPower(), 3.0f);
    // Only the last ten values count. These are 12 to 21, so the older ones no longer affect the
    // minimum.
    for (int i = 0; i < 12; ++i) power->addPowerObservation(static_cast<float>(10 + i));
    EXPECT_EQ(power->getMinPower(), 12.0f);
    EXPECT_EQ(power->getMaxPower(), 21.0f);
    // The power is the mean of the squares, here 9, so the logarithm of 10 gives 1 as the new
    // minimum.
    power->addObservation(Array<float>{3, 3});  // log10(9 + 1)
    power->update();
    EXPECT_EQ(power->getMinPower(), 1.0f);

    EXPECT_THROW(Ref<NormPower>(new NormPower(1, 1, 1, 0, 0, 1))->update(),
                 IllegalArgumentException);
}

}  // namespace
}  // namespace QEL
