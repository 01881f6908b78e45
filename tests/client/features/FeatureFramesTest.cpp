#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <thread>

#include "base/Exception.h"
#include "client/features/DsrStreamBuffer.h"
#include "client/features/FeatureFrameCompressor.h"
#include "client/features/FixedPointFft.h"
#include "client/runtime/OrvTools.h"

namespace ORV {
namespace {

using testing::ElementsAre;

std::vector<int> bytesOf(const char* p, int n) {
    const auto* b = reinterpret_cast<const unsigned char*>(p);
    return {b, b + n};
}

/// A frame in which only some values change. These show how the format stores them.
std::vector<float> frameOf(float x0, float x1, float x3) {
    std::vector<float> frame(12, 0.0f);
    frame[0] = x0;
    frame[1] = x1;
    frame[3] = x3;
    return frame;
}

TEST(FixedPointFft, reportsHowFarItScaled) {
    short data[512] = {};
    Complex out[257];
    std::int8_t exponent = 1;
    FIXP_FFT_NEW(data, out, &exponent, 512);
    EXPECT_EQ(exponent, 9);
    EXPECT_EQ(out[256].re, 0);
    FIXP_FFT_NEW(data, out, &exponent, 128);
    EXPECT_EQ(exponent, 9);

    exponent = 0;
    for (int i = 0; i < 512; ++i) data[i] = static_cast<short>(i % 2 ? -16383 : 16383);
    FIXP_FFT_NEW(data, out, &exponent, 512);
    EXPECT_EQ(exponent, 8);
    EXPECT_NEAR(out[256].re, 512 * 16383 / 256, 4);
    EXPECT_EQ(logInt12(0), -22713);
    EXPECT_EQ(logInt12(2), 2840);
}

TEST(FeatureFrameCompressor, writesStepsInAFewBits) {
    FeatureFrameCompressor encoder(16000, 12), decoder(16000, 12);
    encoder.initialize(true, 2);
    decoder.initialize(true, 2);
    char record[64];
    char features[48];
    char pitch[4];
    EXPECT_EQ(encoder.getCompressedDataByteCountPerFrame(), 48);
    ASSERT_EQ(encoder.compress(frameOf(1, 2, 3).data(), 100, record), 48);
    EXPECT_THAT(bytesOf(record, 9), ElementsAre(0x3F, 0x80, 0, 0, 0x40, 0, 0, 0, 0));
    EXPECT_EQ(decoder.decompress(record, features, pitch), 48);
    EXPECT_EQ(decoder.getDecodedPitchByteCount(), 0);
    EXPECT_EQ(encoder.getCompressedDataByteCountPerFrame(), 9);

    // In dimension 0, level 16 is 1. In dimension 1, the highest step is 60.95. In dimension 3, the
    // third step is 1.38.
    ASSERT_EQ(encoder.compress(frameOf(2, -100, 4.5).data(), 0x123, record), 9);
    EXPECT_THAT(bytesOf(record, 9), ElementsAre(16, 0xFF, 0, 0x20, 0, 0, 0, 0x01, 0x23));
    EXPECT_EQ(decoder.decompress(record, features, pitch), 9);
    EXPECT_THAT(bytesOf(features, 4), ElementsAre(0x40, 0, 0, 0));
    EXPECT_THAT(bytesOf(pitch, 4), ElementsAre(0x43, 0x91, 0x80, 0));

    // Only dimension 1 still has something to store, and there is no pitch.
    ASSERT_EQ(encoder.compress(frameOf(2, 2 - 60.9539762f, 4.37841415f).data(), -1, record), 9);
    EXPECT_EQ(record[0], 0);
    EXPECT_THAT(bytesOf(record + 7, 2), ElementsAre(0x0F, 0xFF));
    EXPECT_EQ(decoder.decompress(record, features, pitch), 9);
    EXPECT_EQ(decoder.getDecodedPitchByteCount(), 0);
    encoder.compress(frameOf(2, 0, 0).data(), 32767, record);
    EXPECT_THAT(bytesOf(record + 7, 2), ElementsAre(0x0F, 0xFF)) << "masked pitch";

    const float nan = std::numeric_limits<float>::quiet_NaN();
    const float infinity = std::numeric_limits<float>::infinity();
    EXPECT_EQ(encoder.compress(frameOf(nan, infinity, -infinity).data(), -1, record), 9);
    EXPECT_THAT(bytesOf(record, 4), ElementsAre(0x7F, 0x7F, testing::_, 0xF0));

    encoder.initialize(false, 2);
    EXPECT_EQ(encoder.compress(frameOf(1, 2, 3).data(), 100, record), 48);
    EXPECT_EQ(encoder.compress(frameOf(1, 2, 3).data(), 100, record), 8);
    FeatureFrameCompressor large(16000, 13);
    large.initialize(false, 2);
    EXPECT_EQ(large.compress(std::vector<float>(13).data(), 0, record), 0);
}

TEST(FeatureFrameCompressor, writesRanges) {
    FeatureFrameCompressor compressor(16000, 12);
    compressor.initialize(true, 1);
    char record[64];
    char features[48];
    char pitch[4];
    // Here the range is from 0 to 8.
    std::vector<float> frame = frameOf(8, 4, 2);
    ASSERT_EQ(compressor.compress(frame.data(), 5, record), 21);
    EXPECT_THAT(bytesOf(record + 8, 13), ElementsAre(128, 0, 64, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5));
    EXPECT_EQ(compressor.decompress(record, features, pitch), 21);
    EXPECT_THAT(bytesOf(features + 12, 4), ElementsAre(0x40, 0, 0, 0));
    EXPECT_THAT(bytesOf(pitch, 4), ElementsAre(0x40, 0xA0, 0, 0));

    frame = frameOf(-1, 4, 2);
    ASSERT_EQ(compressor.compress(frame.data(), -1, record), 21);
    EXPECT_THAT(bytesOf(record + 8, 13), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 255));
    // Here the range is empty: 0 / 0 counts as 0, values below it become 0, and values above it the
    // highest code.
    frame = frameOf(1, 1, 2);
    ASSERT_EQ(compressor.compress(frame.data(), -1, record), 21);
    EXPECT_THAT(bytesOf(record + 8, 4), ElementsAre(0, 0, 255, 0));

    compressor.initialize(false, 3);
    EXPECT_EQ(compressor.compress(frame.data(), 0, record), 0);
    EXPECT_EQ(compressor.decompress(record, features, pitch), 0);
}

/// Frames whose values change slowly, as big-endian bytes like those that callers write.
std::vector<float> plainFrames(int count) {
    std::vector<float> values;
    for (int i = 0; i < count * 12; ++i) values.push_back(std::sin(static_cast<float>(i)) * 3);
    return values;
}

TEST(DsrStreamBuffer, givesFramesInBothForms) {
    // Whatever a reader asks for in each frame, it must get the same frames as one who only reads
    // floats.
    constexpr int kCount = 700;
    std::vector<float> values = plainFrames(kCount);
    FeatureFrameCompressor compressor(16000, 12);
    compressor.initialize(false, 2);
    std::string records;
    for (int i = 0; i < kCount; ++i) {
        char record[48];
        records.append(record, static_cast<std::size_t>(
                                   compressor.compress(values.data() + 12 * i, 0, record)));
    }

    const auto compressed = [&] {
        QEL::Ref<QEL::DsrStreamBuffer> buffer = new QEL::DsrStreamBuffer(16000, 100, 0, true);
        EXPECT_EQ(buffer->available(), 0u);
        buffer->writeResizing(records.data(), 30);
        EXPECT_EQ(buffer->available(), 0u);
        buffer->writeResizing(records.data() + 30, 18);
        // The records follow each other as the front end makes them.
        for (std::size_t i = 48; i < records.size(); i += 8) {
            buffer->writeResizing(records.data() + i, 8);
        }
        buffer->deactivate();
        return buffer;
    };
    const auto whole = compressed();
    const auto mixed = compressed();
    EXPECT_EQ(whole->available(), unsigned{kCount});
    for (int i = 0; i < kCount; ++i) {
        float expected[12], frame[12];
        char record[48];
        ASSERT_TRUE(whole->read(expected));
        if (i % 3 == 0) {
            ASSERT_EQ(mixed->skipFrames(1), 1u);
        } else if (i % 3 == 1) {
            ASSERT_EQ(mixed->read(record), 8);
        } else {
            ASSERT_TRUE(mixed->read(frame));
            ASSERT_TRUE(std::equal(frame, frame + 12, expected)) << i;
            ASSERT_NEAR(frame[0], values[static_cast<std::size_t>(12 * i)], 4);
        }
    }
    float frame[12];
    EXPECT_FALSE(mixed->read(frame));
    EXPECT_EQ(mixed->getCurrentEndTime(), 7000u);
}

TEST(DsrStreamBuffer, compressesPlainFrames) {
    std::vector<float> values = plainFrames(3);
    OrvTools::changeEndian(reinterpret_cast<char*>(values.data()), 144, 4);
    const QEL::Ref<QEL::DsrStreamBuffer> buffer = new QEL::DsrStreamBuffer(16000, 100, 0, false);
    buffer->writeBlocking(values.data(), 36);
    float frame[12];
    char record[48];
    ASSERT_TRUE(buffer->read(frame));
    EXPECT_EQ(frame[1], std::sin(1.0f) * 3);
    EXPECT_EQ(buffer->read(record), 48);
    EXPECT_EQ(buffer->read(record), 8);
}

TEST(DsrStreamBuffer, keepsItsSizeInWholeFrames) {
    const QEL::Ref<QEL::DsrStreamBuffer> buffer = new QEL::DsrStreamBuffer(16000, 100, 0, false);
    buffer->setBufferSize(100);
    EXPECT_EQ(buffer->getBufferSize(), 96u);
    buffer->setBufferSize(10);
    EXPECT_EQ(buffer->getBufferSize(), 48u);
    EXPECT_EQ(buffer->writeNonBlocking(std::string(50, 'x').data(), 50), 48u);
    buffer->deactivate();
    EXPECT_THROW(buffer->writeBlocking("x", 1), QEL::Exception);
    buffer->close();
    EXPECT_THROW(buffer->writeNonBlocking("x", 1), QEL::Exception);
    EXPECT_THROW(buffer->writeResizing("x", 1), QEL::Exception);
    float frame[12];
    EXPECT_FALSE(buffer->read(frame));
}

TEST(DsrStreamBuffer, handsFramesToAnotherThread) {
    const QEL::Ref<QEL::DsrStreamBuffer> buffer = new QEL::DsrStreamBuffer(16000, 100, 0, false);
    buffer->setBufferSize(96);
    std::vector<float> values = plainFrames(500);
    std::thread writer([&] {
        buffer->writeBlocking(values.data(), 500 * 12);
        buffer->deactivate();
    });
    float frame[12];
    int count = 0;
    while (buffer->read(frame)) {
        OrvTools::changeEndian(reinterpret_cast<char*>(frame), 48, 4);
        ASSERT_EQ(frame[3], values[static_cast<std::size_t>(12 * count + 3)]);
        ++count;
    }
    writer.join();
    EXPECT_EQ(count, 500);
}

}  // namespace
}  // namespace ORV
