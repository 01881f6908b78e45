#include <gtest/gtest.h>

#include <vector>

#include "client/features/FeatureFrameProducerG3.h"
#include "client/features/FeatureFrameProducerG4.h"
#include "client/segmenter/Utterances.h"

namespace ORV {
namespace {

TEST(FeatureFrameProducerG3, fillsARing) {
    const std::vector<short> speech = recordedSpeech(20);
    FeatureFrameProducerG3 producer(8000);
    producer.resetFrames(true, 0);
    std::vector<FeatureFrame> ring(10, producer.makeFrame());
    EXPECT_EQ(producer.nextFramesG3(speech.data(), 3, ring.data(), 10, 9), 0);
    EXPECT_EQ(producer.nextFramesG3(speech.data() + 3, 237, ring.data(), 10, 9), 2);
    EXPECT_TRUE(std::equal(speech.begin(), speech.begin() + 160, ring[9].samples.begin()));
    EXPECT_TRUE(std::equal(speech.begin() + 80, speech.begin() + 240, ring[0].samples.begin()));
    EXPECT_EQ(ring[0].pitchQuality, -128);
    EXPECT_EQ(producer.nextFramesG3(speech.data(), 0, ring.data(), 10, 0), 0);
}

/// Notes for each event the frame that it belongs to.
struct G4Frames : FeatureFrameProducerG4Listener {
    explicit G4Frames(int mode) : producer(8000, 80, 160, 256, 30, 4000, 125, 3750, 12, 32, mode) {
        producer.setFeatureFrameProducerListener(this);
    }
    void featureCreated() override {
        std::vector<int> spectrum(static_cast<std::size_t>(producer.getFFTOutN()) + 1);
        producer.getCurrentFFT(spectrum.data());
        spectra.push_back(spectrum);
        cepstra.emplace_back(12);
        producer.getCurrentCep(cepstra.back().data());
        deltas.emplace_back(32);
        producer.getCurrentDelta(deltas.back().data());
    }
    FeatureFrameProducerG4 producer;
    std::vector<std::vector<int>> spectra;
    std::vector<std::vector<float>> cepstra, deltas;
};

TEST(FeatureFrameProducerG4, keepsSpectraAndDifferencesInStep) {
    const std::vector<short> speech = recordedSpeech(20);
    const int count = 12000;
    G4Frames spectra(0), cepstra(2), deltas(3), silent(1);
    EXPECT_EQ(spectra.producer.nextFramesG4(speech.data(), count), 149 * 129);
    EXPECT_EQ(cepstra.producer.nextFramesG4(speech.data(), count), 149 * 12);
    EXPECT_EQ(deltas.producer.nextFramesG4(speech.data(), count), 145 * 32);
    EXPECT_EQ(silent.producer.nextFramesG4(speech.data(), count), 0);
    ASSERT_EQ(spectra.spectra.size(), 149u);
    ASSERT_EQ(deltas.deltas.size(), 145u);
    EXPECT_TRUE(silent.spectra.empty());

    for (std::size_t i = 0; i < 145; ++i) {
        ASSERT_EQ(deltas.spectra[i], spectra.spectra[i]) << i;
        const std::vector<float>& d = deltas.deltas[i];
        const auto cepstrum = [&](std::size_t n, std::size_t k) { return cepstra.cepstra[n][k]; };
        const std::size_t before = i < 2 ? i : i - 2;
        const std::size_t farBefore = i < 4 ? before : i - 4;
        ASSERT_EQ(d[0], cepstrum(i, 0));
        ASSERT_EQ(d[17], cepstrum(i, 11));
        ASSERT_EQ(d[4], cepstrum(before, 0) - cepstrum(i + 2, 0));
        ASSERT_EQ(d[28], cepstrum(before, 11) - cepstrum(i + 2, 11));
        ASSERT_EQ(d[31], cepstrum(farBefore, 7) - 2 * cepstrum(i, 7) + cepstrum(i + 4, 7));
    }
}

TEST(FeatureFrameProducerG4, canChangeItsModeBetweenFrames) {
    const std::vector<short> speech = recordedSpeech(20);
    G4Frames whole(3), changed(0);
    EXPECT_EQ(changed.producer.nextFramesG4(speech.data(), 10 * 80), 9 * 129);
    changed.producer.setFeatureMode(3);
    EXPECT_EQ(changed.producer.nextFramesG4(speech.data() + 10 * 80, 5 * 80), 32);
    whole.producer.nextFramesG4(speech.data() + 9 * 80, 6 * 80);
    EXPECT_EQ(changed.deltas.back(), whole.deltas.back());
    EXPECT_EQ(changed.spectra.back(), whole.spectra.back());
}

}  // namespace
}  // namespace ORV
