#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <new>
#include <random>

#include "audio/G711.h"
#include "audio/VoiceActivityDetectorGsm.h"
#include "base/Exception.h"
#include "base/ShortMemory.h"
#include "base/StreamBytes.h"
#include "training/SampleVector.h"

namespace QEL {
namespace {

/// Noise with speech from 1055 to 2021 and from 3666 to 5523 ms. Before it, there are two seconds
/// of noise, from which the detector learns.
std::vector<short> noisySpeech(int rate) {
    const std::filesystem::path path = TEST_DATA "/../../client/data/speech.ulaw";
    std::ifstream in(path.lexically_normal(), std::ios::binary);
    std::vector<short> samples;
    std::minstd_rand random(1);
    const auto add = [&](int x) {
        for (int i = 0; i < rate / 8000; ++i) {
            samples.push_back(static_cast<short>(x + static_cast<int>(random() % 601) - 300));
        }
    };
    for (int i = 0; i < 16000; ++i) add(0);
    for (std::istreambuf_iterator<char> i(in), end; i != end; ++i) {
        add(ulaw2linear(static_cast<unsigned char>(*i)) / 2);
    }
    return samples;
}

TEST(VoiceActivityDetectorGsm, findsSpeech) {
    for (const int rate : {8000, 16000}) {
        for (const bool pitchEnabled : {false, true}) {
            const Ref<VoiceActivityDetectorGsm> detector =
                VoiceActivityDetectorGsmFactory::construct(200, 100, 300, pitchEnabled);
            detector->setAudioSource(
                new training::SampleVector(noisySpeech(rate), static_cast<unsigned>(rate)));
            std::string found(900, '.');  // A character for each 10 ms.
            while (const Ref<ISampleStream> segment = detector->getNextSegment()) {
                const auto start = static_cast<std::size_t>(segment->getStartTime() / 10);
                const std::size_t length =
                    segment->skipFrames(1000000) * 100 / static_cast<std::size_t>(rate);
                std::fill_n(found.begin() + static_cast<std::ptrdiff_t>(start), length, 'x');
            }
            const auto share = [&](int from, int to) {
                return std::count(found.begin() + from, found.begin() + to, 'x') * 100 /
                       (to - from);
            };
            EXPECT_EQ(share(0, 270), 0) << found;
            EXPECT_GT(share(310, 400), 90) << found;
            EXPECT_EQ(share(450, 530), 0) << found;
            EXPECT_GT(share(570, 750), 90) << found;
            EXPECT_EQ(share(800, 890), 0) << found;
        }
    }
}

TEST(VoiceActivityDetectorGsm, hearsAfterDigitalSilence) {
    std::vector<short> samples(8000);
    std::minstd_rand random(1);
    for (int i = 0; i < 16000; ++i) samples.push_back(static_cast<short>(random()));
    const Ref<VoiceActivityDetectorGsm> detector =
        VoiceActivityDetectorGsmFactory::construct(0, 0, 100, false);
    detector->setAudioSource(new training::SampleVector(samples, 8000));
    EXPECT_NE(detector->getNextSegment(), nullptr);
}

TEST(VoiceActivityDetectorGsm, survivesHumAndExtremes) {
    for (const int amplitude : {1, 5, 100, 32767}) {
        for (const double frequency : {50.0, 1000.0, 3999.0}) {
            std::vector<short> samples;
            for (int i = 0; i < 16000; ++i) {
                samples.push_back(static_cast<short>(
                    amplitude * std::sin(2 * 3.14159265 * frequency * i / 8000)));
            }
            const Ref<VoiceActivityDetectorGsm> detector =
                VoiceActivityDetectorGsmFactory::construct(100, 100, 100, true);
            detector->setAudioSource(new training::SampleVector(samples, 8000));
            while (const Ref<ISampleStream> segment = detector->getNextSegment()) {
                segment->skipFrames(100000);
            }
        }
    }
    const Ref<VoiceActivityDetectorGsm> detector =
        VoiceActivityDetectorGsmFactory::construct(100, 100, 100, true);
    EXPECT_THROW(detector->setAudioSource(new training::SampleVector({}, 49)),
                 IllegalArgumentException);
}

TEST(VoiceActivityDetectorGsm, knowsItsThresholdBeforeAnySound) {
    const Ref<VoiceActivityDetectorGsm> detector =
        VoiceActivityDetectorGsmFactory::construct(0, 0, 100, false);
    EXPECT_FLOAT_EQ(detector->getThresholdForSensitivity(0.5f), 0.069821626f);
}

TEST(VoiceActivityDetectorGsm, refusesWhatItHasNoMemoryForAgain) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) || defined(__arm__)
    GTEST_SKIP() << "The checkers and the emulator need the memory themselves.";
#endif
    const auto detect = [] {
        const auto detector = VoiceActivityDetectorGsmFactory::construct(100, 100, 100, false);
        const Ref<ISampleStream> source(new training::SampleVector({1}, INT_MAX));
        makeMemoryShort();
        int refusedN = 0;
        for (int i = 0; i < 2; ++i) {
            try {
                detector->setAudioSource(source.get());
                detector->getNextSegment();
            } catch (const std::bad_alloc&) {
                ++refusedN;
            }
        }
        std::_Exit(refusedN);
    };
    EXPECT_EXIT(detect(), testing::ExitedWithCode(2), "");
}

TEST(VoiceActivityDetectorGsm, isStored) {
    const Ref<AdcSegmenterGsmVad> plugin = new AdcSegmenterGsmVad(250, 390, 110, true);
    plugin->setSensitivity(0.25f);
    const char* const text =
        "<AdcSegmenterGsmVad sensitivity=\"0.250000\" attackT=\"240\" delayT=\"380\" "
        "timeoutT=\"100\" pitchEnabled=\"T\"/>";
    EXPECT_STREQ(plugin->toString().utf8(), text);
    const std::string bytes = written([&](ObjectOutputStream* out) { plugin->write(out); });
    EXPECT_EQ(bytes, streamBytes(1, 12, 5, 19, 'T', 0.25f));
    const auto read = [](const std::string& b) {
        return std::string(
            AdcSegmenterGsmVad::readAndConstruct(streamOver(b).get())->toString().utf8());
    };
    EXPECT_EQ(read(bytes), text);
    EXPECT_NE(
        read(streamBytes(0, 77, 12, 5, 19, 0.25f)).find("timeoutT=\"100\" pitchEnabled=\"F\""),
        std::string::npos);
    EXPECT_THROW(read(streamBytes(2, 12, 5, 19, 'T', 0.25f)), IOException);
    EXPECT_THROW(read(streamBytes(1, 0x7FFFFFFF, 5, 19, 'T', 0.25f)), IOException);
}

}  // namespace
}  // namespace QEL
