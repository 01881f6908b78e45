#include <gmock/gmock.h>

#include "base/MessageOf.h"
#include "base/Random.h"
#include "connect/FeatNet.h"
#include "feature/FeatAdc.h"
#include "feature/Frames.h"

namespace QEL {
namespace {

using testing::ElementsAre;

/// Makes a layer of these weights. The last value of each row is the bias.
ShortLayer layerOf(int inputBits, std::initializer_list<std::initializer_list<float>> rows) {
    Matrix<float> m(static_cast<int>(rows.size()), static_cast<int>(rows.begin()->size()));
    int u = 0;
    for (const auto& row : rows) std::copy(row.begin(), row.end(), m[u++]);
    return {m, inputBits};
}

ShortLayer randomLayer(Random& random, int unitN, int inputN, int inputBits, double range) {
    Matrix<float> m(unitN, inputN + 1);
    for (float& x : m.block()) x = static_cast<float>(random.uniform(-range, range));
    return {m, inputBits};
}

std::vector<int> valuesOf(Feature* top, const std::vector<short>& samples) {
    std::vector<int> values;
    for (const auto& frame : framesOf(top, samples, 8000)) {
        values.insert(values.end(), frame.begin(), frame.end());
    }
    return values;
}

std::string bodyOf(const ShortLayer& layer) {
    return written([&](ObjectOutputStream* out) { layer.write(out); });
}

TEST(ShortLayer, givesTheSumsOfTheSlowProduct) {
    Random random(2.5);
    const auto draw = [&](int limit) {
        return static_cast<int>(random.uniform(-limit - 0.5, limit + 0.5));
    };
    for (const int unitN : {1, 3, 4, 9}) {
        for (const int inputN : {1, 2, 7, 300}) {
            Matrix<float> m(unitN, inputN + 1);
            // Multiples of 1/4 are stored exactly.
            for (float& x : m.block()) x = static_cast<float>(draw(20)) / 4;
            const ShortLayer layer(m, 10);
            for (const int share : {0, 1, 10}) {
                std::vector<short> in(static_cast<std::size_t>(ShortLayer::padded(inputN)), 0);
                for (int k = 0; k < inputN; ++k) {
                    // Many inputs are 0, as in hidden layers.
                    const bool isExtreme = draw(10) == 0;
                    const int value = isExtreme ? ShortLayer::kHighest : draw(ShortLayer::kHighest);
                    in[static_cast<std::size_t>(k)] =
                        static_cast<short>(draw(10) < share ? value : 0);
                }
                std::vector<int> sums(static_cast<std::size_t>(ShortLayer::padded(unitN)));
                layer.evaluate(in.data(), sums.data());
                for (int u = 0; u < unitN; ++u) {
                    double sum = static_cast<double>(m[u][inputN]) * 1024;
                    for (int k = 0; k < inputN; ++k) {
                        sum += static_cast<double>(m[u][k]) * in[static_cast<std::size_t>(k)];
                    }
                    EXPECT_EQ(sums[static_cast<std::size_t>(u)],
                              std::ldexp(sum, layer.getWeightBits()))
                        << unitN << " " << inputN << " " << share;
                }
            }
        }
    }
}

TEST(ShortLayer, keepsItsStoredForm) {
    const std::string body = streamBytes(2, 3, 12, 4096, -1, short{1}, short{-2}, short{32767},
                                         short{0}, short{-32768}, short{4});
    EXPECT_EQ(bodyOf(ShortLayer::read(streamOver(body).get())), body);
    // The weights are stored with as many digits as 16 bits allow.
    EXPECT_EQ(bodyOf(layerOf(FeatNet::kInputBits, {{0.5f, 0, 1}})),
              streamBytes(1, 2, 15, 1 << 25, short{1 << 14}, short{0}));

    const short h = 32767;
    const struct {
        const char* what;
        std::string bytes;
    } cases[] = {
        {"no unit", streamBytes(0, 1, 12)},
        {"no input", streamBytes(1, 0, 12, 0)},
        {"negative size", streamBytes(-1, -1, 12, 0, short{0})},
        {"gigabytes", streamBytes(0x7FFFFFFF, 65536, 12)},
        {"too many inputs", streamBytes(1, 65537, 12)},
        {"coarse weights", streamBytes(1, 1, 6, 0, short{0})},
        {"shift beyond the sum", streamBytes(1, 1, 32, 0, short{0})},
        {"bias without room for a product", streamBytes(1, 1, 12, 0x7FFFFFFF, short{1})},
        {"sum beyond 32 bits", streamBytes(1, 9, 12, 0, h, h, h, h, h, h, h, h, short{-32768})},
    };
    for (const auto& c : cases) {
        EXPECT_THROW(ShortLayer::read(streamOver(c.bytes).get()), IOException) << c.what;
    }
    EXPECT_THROW(layerOf(FeatNet::kInputBits, {{4096, 0}}), IllegalArgumentException);
    EXPECT_THROW(layerOf(FeatNet::kInputBits, {{NAN, 0}}), IllegalArgumentException);
}

/// Returns a feature in which each sample is a frame.
Ref<Feature> singleValues() { return new FeatAdc(8000, 1, 1); }

/// Makes a net whose output is a number of three digits: the frame before, the frame itself and the
/// one after. With `stepN` 2, frames with an odd number have the digits of the frame before them,
/// in reverse order.
Ref<FeatNet> hundredsTensAndOnes(int stepN = 1) {
    const float k = 1.0f / 64;
    FeatNet::Layers layers{
        {layerOf(FeatNet::kSourceBits, {{k, 0, 0, 0}, {0, k, 0, 0}, {0, 0, k, 0}})},
        {},
        layerOf(FeatNet::kInputBits, {{100, 10, 1, 0}})};
    if (stepN == 2) layers.last = layerOf(FeatNet::kInputBits, {{100, 10, 1, 0}, {1, 10, 100, 0}});
    return new FeatNet(singleValues().get(), 1, stepN, layers);
}

TEST(FeatNet, seesFramesOnBothSides) {
    const auto digitsOf = [](int stepN, const std::vector<short>& samples) {
        std::vector<int> values = valuesOf(hundredsTensAndOnes(stepN).get(), samples);
        for (int& value : values) value /= kOne / 64;
        return values;
    };
    EXPECT_THAT(digitsOf(1, {1, 2, 3, 4, 5}), ElementsAre(112, 123, 234, 345, 455));
    EXPECT_THAT(digitsOf(2, {1, 2, 3, 4, 5}), ElementsAre(112, 211, 234, 432, 455));
    EXPECT_THAT(digitsOf(2, {}), ElementsAre());
}

/// A stream that returns the samples which were added so far.
class GrowingStream : public ISampleStream {
public:
    std::vector<short> samples;

    unsigned int available() const override { return static_cast<unsigned>(samples.size()); }
    bool isActive() const override { return true; }
    long long getStartTime() const override { return 0; }
    unsigned int getFrameRate() const override { return 8000; }
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override {
        n = std::min(n, available());
        std::copy_n(samples.begin(), n, buffer);
        samples.erase(samples.begin(), samples.begin() + n);
        return n;
    }
};

TEST(FeatNet, takesFramesAsSoonAsTheyCome) {
    for (const int stepN : {1, 2}) {
        const Ref<FeatNet> net = hundredsTensAndOnes(stepN);
        const Ref<GrowingStream> stream(new GrowingStream);
        bool ended = false;
        // More than one utterance, as in a session.
        for (int i = 0; i < 2; ++i) {
            stream->samples = {1, 2, 3, 4};
            net->reset(stream.get(), true);
            EXPECT_EQ(net->getLastAvailableFrameX(ended), stepN == 1 ? 2 : 3);
            EXPECT_FALSE(ended);
            std::vector<int> values;
            for (const short next : {short{5}, short{6}, short{0}}) {
                while (net->nextFrame()) {
                    values.push_back((*net->getCurrentFrame())[0] / (kOne / 64));
                }
                stream->samples = {next};
            }
            EXPECT_EQ(values, stepN == 1 ? (std::vector<int>{112, 123, 234, 344, 455, 566})
                                         : (std::vector<int>{112, 211, 234, 432, 455, 554}));
        }
    }
}

TEST(FeatNet, limitsHiddenValues) {
    // The first layer returns 1/8 of the value, the second one twice this and its opposite, the
    // last one the difference of both, and 9.
    const FeatNet::Layers layers{{layerOf(FeatNet::kSourceBits, {{0.125f, 0}})},
                                 {layerOf(FeatNet::kInputBits, {{2, 0}, {-2, 0}})},
                                 layerOf(FeatNet::kInputBits, {{1, -1, 0}, {0, 0, 9}})};
    const Ref<FeatNet> net(new FeatNet(singleValues().get(), 0, 1, layers));
    const int highest = 8 * kOne - 64;
    EXPECT_THAT(
        valuesOf(net.get(), {4, -8, 40, -400}),
        ElementsAre(kOne, 9 * kOne, -2 * kOne, 9 * kOne, highest, 9 * kOne, -highest, 9 * kOne));
}

TEST(FeatNet, refusesLayersThatDontFit) {
    const ShortLayer one = layerOf(FeatNet::kInputBits, {{1, 0}});
    const ShortLayer two = layerOf(FeatNet::kInputBits, {{1, 1, 0}});
    const struct {
        const char* what;
        int aheadN;
        int stepN;
        FeatNet::Layers layers;
    } cases[] = {
        {"no filters", 0, 1, {{}, {}, one}},
        {"more filters than values", 0, 1, {{one, one}, {}, two}},
        {"filters don't reach so far ahead", 1, 1, {{one}, {}, one}},
        {"negative distance", -1, 1, {{one}, {}, one}},
        {"first layer", 0, 1, {{one}, {two}, one}},
        {"last layer", 0, 1, {{one}, {one}, two}},
        {"no step", 0, 0, {{one}, {}, one}},
        {"step beyond the filters",
         0,
         2,
         {{two}, {}, layerOf(FeatNet::kInputBits, {{1, 0}, {1, 0}})}},
        {"values for half a step", 1, 2, {{two}, {}, one}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(messageOf([&] { FeatNet(singleValues().get(), c.aheadN, c.stepN, c.layers); }),
                  "FeatNet: layers don't fit")
            << c.what;
    }
}

/// Makes a random network with four outputs and odd sizes.
Ref<Feature> randomNet() {
    Random random(0.5);
    const Ref<Feature> adc(new FeatAdc(16000, 160, 4));
    FeatNet::Layers layers;
    for (int d = 0; d < 4; ++d)
        layers.filters.pushBack(randomLayer(random, 3, 5, FeatNet::kSourceBits, 0.02));
    layers.hidden.pushBack(randomLayer(random, 13, 12, FeatNet::kInputBits, 1));
    layers.hidden.pushBack(randomLayer(random, 9, 13, FeatNet::kInputBits, 1));
    layers.last = randomLayer(random, 6, 9, FeatNet::kInputBits, 1);
    const Ref<Feature> net(new FeatNet(adc.get(), 2, 2, layers));
    net->setName("net");
    return net;
}

TEST(FeatNet, isTheSameOnEveryProcessorAndStored) {
    FeatAdc::registerClassForDeserialization();
    FeatNet::registerClassForDeserialization();
    EXPECT_EQ(checksum(framesOf(randomNet().get(), babble(32000), 16000)), 1524644823u);
    expectStoredAsItIs(randomNet);
}

}  // namespace
}  // namespace QEL
