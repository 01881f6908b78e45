#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "audio/DsrStreamLogger.h"
#include "audio/SampleStreamBuffer.h"
#include "audio/SampleStreamLogger.h"
#include "audio/Samples.h"
#include "base/Exception.h"
#include "base/MessageOf.h"
#include "training/SampleVector.h"

namespace QEL {
namespace {

TEST(SampleStreamLogger, replaysWhatWasRead) {
    const std::vector<short> samples = count(40000);
    const Ref<SampleStreamLogger> logger =
        SampleStreamLogger::construct(new training::SampleVector(samples, 16000));
    EXPECT_EQ(logger->getCurrentEndTime(), 0u);
    EXPECT_EQ(logger->skipFrames(8000), 8000u);
    EXPECT_EQ(logger->getCurrentEndTime(), 500u);
    const Ref<SampleStreamFromLogger> ahead = logger->extractSamples(8000, 9000);
    EXPECT_EQ(ahead->available(), 1000u);
    EXPECT_TRUE(ahead->isActive());
    EXPECT_EQ(ahead->getStartTime(), 500);

    EXPECT_EQ(readAll(*logger, 999).size(), 32000u);
    EXPECT_FALSE(logger->isActive());
    EXPECT_EQ(logger->getFrameRate(), 16000u);
    EXPECT_EQ(logger->getCurrentEndTimeInSamples(), 40000u);
    EXPECT_FALSE(ahead->isActive());
    EXPECT_EQ(readAll(*ahead, 300),
              std::vector<short>(samples.begin() + 8000, samples.begin() + 9000));
    for (const unsigned blockSize : {7u, 16384u, 50000u}) {
        EXPECT_EQ(readAll(*logger->extractSamplesAfter(0), blockSize), samples);
        EXPECT_EQ(readAll(*logger->extract(1000, 2000), blockSize),
                  std::vector<short>(samples.begin() + 16000, samples.begin() + 32000));
    }
    EXPECT_TRUE(readAll(*logger->extractSamples(0, 0), 5).empty());

    const Ref<SampleStreamFromLogger> reverse = logger->reverseExtract(2000, 0);
    EXPECT_EQ(reverse->available(), 32000u);
    EXPECT_EQ(readAll(*reverse, 1000),
              std::vector<short>(samples.rend() - 32001, samples.rend() - 1));
    EXPECT_EQ(logger->reverseExtract(2500, 2499)->read(100)[0], samples.back());

    EXPECT_EQ(messageOf([&] { logger->extractSamples(10, 5); }),
              "SampleStreamLogger::extractSamples end<start time");
    EXPECT_EQ(messageOf([&] { logger->reverseExtract(10, 20); }),
              "SampleStreamLogger::extractReverseSignal end>start time");
    EXPECT_EQ(messageOf([&] { logger->extractSamplesAfter(40001); }),
              "audio segment not available yet");
    EXPECT_EQ(messageOf([&] { logger->extractSamplesAfter(-1); }),
              "assertion failed: startInSamples >= 0");
}

TEST(SampleStreamLogger, letsReadersFollowTheRecording) {
    const std::vector<short> samples = count(100000);
    const Ref<SampleStreamBuffer> buffer = new SampleStreamBuffer(16000, 0);
    const Ref<SampleStreamLogger> logger = SampleStreamLogger::construct(buffer.get());
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i) {
        readers.emplace_back([&, reader = logger->extractSamplesAfter(0)] {
            std::vector<short> read(90000);
            EXPECT_EQ(reader->read(read.data(), 90000), 90000u);
            EXPECT_TRUE(std::equal(read.begin(), read.end(), samples.begin()));
        });
    }
    std::thread writer([&] {
        for (unsigned i = 0; i < 100000; i += 1000) buffer->writeBlocking(&samples[i], 1000);
    });
    std::vector<short> block(160);
    for (int i = 0; i < 625; ++i) logger->read(block.data(), 160);
    writer.join();
    for (std::thread& reader : readers) reader.join();

    const Ref<SampleStreamFromLogger> waiting = logger->extractSamplesAfter(99999);
    std::thread reader([&] {
        short two[2];
        EXPECT_EQ(messageOf([&] { waiting->read(two, 2); }),
                  "SampleStreamFromLogger::read: stream was closed");
    });
    waiting->close();
    reader.join();
    logger->close();
    EXPECT_EQ(logger->read(block.data(), 160), 0u);
}

/// Frames with two values, which count up.
class Frames : public IDsrStream {
public:
    explicit Frames(int n) : n_(n) {}

    unsigned int available() const override { return static_cast<unsigned>(n_ - next_); }
    bool isActive() const override { return next_ < n_; }
    long long getStartTime() const override { return 70; }
    unsigned int getFrameRate() const override { return 100; }
    unsigned int skipFrames(unsigned int) override { return 0; }
    using IDsrStream::read;
    bool read(float* frame) override {
        if (next_ == n_) return false;
        frame[0] = static_cast<float>(next_++);
        frame[1] = -frame[0];
        return true;
    }
    unsigned int getDimension() const override { return 2; }

private:
    std::atomic<int> next_ = 0;
    int n_;
};

TEST(DsrStreamLogger, replaysFrames) {
    const Ref<DsrStreamLogger> logger = DsrStreamLogger::construct(new Frames(250));
    std::thread reader([all = logger->extractAll()] {
        for (int i = 0; i < 249; ++i) EXPECT_EQ(all->read()[1], static_cast<float>(-i));
    });
    EXPECT_EQ(logger->skipFrames(250), 250u);
    EXPECT_EQ(logger->skipFrames(5), 0u);
    reader.join();
    EXPECT_EQ(logger->getCurrentEndTimeInSamples(), 250u);

    const Ref<DsrStreamFromLogger> part = logger->extract(95, 105);
    EXPECT_EQ(part->getStartTime(), 70 + 950);
    EXPECT_EQ(part->available(), 10u);
    EXPECT_EQ(part->skipFrames(8), 8u);
    EXPECT_EQ(part->read()[0], 103);
    EXPECT_EQ(part->read()[0], 104);
    EXPECT_TRUE(part->read().empty());
    EXPECT_EQ(logger->extractAll()->skipFrames(1000), 250u);
    logger->setStartTime(5000);
    EXPECT_EQ(logger->extract(1, 2)->getStartTime(), 5010);
    EXPECT_THROW(logger->extract(251, 252), Exception);
}

}  // namespace
}  // namespace QEL
