#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <initializer_list>
#include <string>

#include "base/TempDir.h"
#include "client/features/FeatureFrameProducerG4.h"
#include "client/features/MixtureModel.h"
#include "client/segmenter/Utterances.h"

namespace ORV {
namespace {

std::string little(std::uint32_t value, int byteCount) {
    std::string bytes;
    for (int i = 0; i < byteCount; ++i) bytes += static_cast<char>(value >> 8 * i);
    return bytes;
}

std::string floats(std::initializer_list<float> values) {
    std::string bytes;
    for (const float x : values) bytes += little(std::bit_cast<std::uint32_t>(x), 4);
    return bytes;
}

/// A file with two dimensions. The mixture "one" has a single Gaussian, "two" has two equal ones,
/// "none" has none.
std::string modelFile() {
    return little(1, 4) + little(8000, 2) + little(2, 2) + little(3, 2) + little(3, 2) + "one" +
           little(3, 2) + "two" + little(4, 2) + "none" + little(1, 2) + little(2, 2) +
           little(0, 2) + floats({5, 7, 7}) + floats({1, 2, 0, 0, 0, 0}) +
           floats({0.5f, 2, 1, 1, 1, 1});
}

TEST(MixtureModel, scoresByFileModels) {
    const QEL::TempDir dir;
    MixtureModel model;
    ASSERT_TRUE(model.load(dir.write("model", modelFile()).c_str()));
    EXPECT_TRUE(model.modelLoaded());
    EXPECT_EQ(model.getSamplesPerSec(), 8000);
    EXPECT_EQ(model.getIndex("two"), 1);
    EXPECT_EQ(model.getIndex("tw"), -1);
    const float x[] = {3, 1};
    // 5 + 0.5 * 2^2 + 2 * 1^2
    EXPECT_FLOAT_EQ(model.calcScoreTopOne(0, x), 9);
    EXPECT_FLOAT_EQ(model.calcScoreTopAll(0, x), 9);
    EXPECT_FLOAT_EQ(model.calcScoreTopOne(1, x), 17);
    EXPECT_FLOAT_EQ(model.calcScoreTopAll(1, x), 17 - std::log(2.0f));
    EXPECT_FLOAT_EQ(model.calcScoreTopAll(2, x), 1e20f);
    for (const int index : {-1, 3}) {
        EXPECT_EQ(model.calcScoreTopOne(index, x), -1);
        EXPECT_EQ(model.calcScoreTopAll(index, x), -1);
    }

    for (std::size_t n = 0; n < modelFile().size(); ++n) {
        EXPECT_FALSE(model.load(dir.write("cut", modelFile().substr(0, n)).c_str())) << n;
    }
    EXPECT_FALSE(model.load(dir.write("long", modelFile() + "x").c_str()));
    EXPECT_FALSE(model.load((dir / "missing").c_str()));
    EXPECT_FALSE(model.load("/")) << "a directory";
    EXPECT_FLOAT_EQ(model.calcScoreTopOne(0, x), 9) << "the old model stays";
}

/// Counts the frames that the built-in models recognise as speech.
struct Classifier : FeatureFrameProducerG4Listener {
    Classifier(const MixtureModel& m, FeatureFrameProducerG4& p) : model(m), producer(p) {
        producer.setFeatureFrameProducerListener(this);
    }
    void featureCreated() override {
        float x[32];
        producer.getCurrentDelta(x);
        isSpeech.push_back(model.calcScoreTopOne(1, x) < model.calcScoreTopOne(0, x));
    }
    const MixtureModel& model;
    FeatureFrameProducerG4& producer;
    std::vector<bool> isSpeech;
};

TEST(MixtureModel, knowsSpeechFromSilence) {
    MixtureModel model;
    ASSERT_TRUE(model.loadDefault11k());
    EXPECT_EQ(model.getSamplesPerSec(), 11025);
    ASSERT_TRUE(model.loadDefault16k());
    EXPECT_EQ(model.getSamplesPerSec(), 16000);
    ASSERT_TRUE(model.loadDefault8k());
    EXPECT_EQ(model.getSamplesPerSec(), 8000);
    EXPECT_FALSE(model.modelLoaded());
    EXPECT_EQ(model.getIndex("/melody/(@m)"), 2);

    for (const int noise : {0, 30, 100}) {
        const std::vector<short> speech = recordedSpeech(noise);
        FeatureFrameProducerG4 producer(8000, 80, 160, 256, 30, 4000, 125, 3750, 12, 32, 3);
        Classifier classifier(model, producer);
        producer.nextFramesG4(speech.data(), static_cast<int>(speech.size()));
        const auto count = [&](int fromMs, int toMs) {
            const auto begin = classifier.isSpeech.begin();
            return std::count(begin + fromMs / 10, begin + toMs / 10, true);
        };
        EXPECT_LE(count(0, 1000), 5) << noise;
        EXPECT_GE(count(1060, 2020), 80) << noise;
        EXPECT_LE(count(2150, 3600), 7) << noise;
        EXPECT_GE(count(3670, 5520), 150) << noise;
        EXPECT_LE(count(5650, 6800), 5) << noise;
    }
}

}  // namespace
}  // namespace ORV
