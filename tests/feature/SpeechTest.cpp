/*
 * Sends one recording of speech through three chains of stages and compares a checksum of all
 * their frames with a stored one. A change of a single value in a frame is meant to show up, so a
 * deliberate change to a stage in these chains needs a new checksum.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>

#include "audio/G711.h"
#include "feature/FeatAdc.h"
#include "feature/FeatCep.h"
#include "feature/FeatDelta.h"
#include "feature/FeatFft.h"
#include "feature/FeatFixedCep.h"
#include "feature/FeatMel.h"
#include "feature/FeatNormMass.h"
#include "feature/FeatPitch.h"
#include "feature/Frames.h"

namespace QEL {
namespace {

std::vector<short> speech() {
    std::ifstream in(SPEECH, std::ios::binary);
    std::vector<short> samples;
    for (std::istreambuf_iterator<char> i(in), end; i != end; ++i) {
        // Each byte is one sample. Without the cast to unsigned char, bytes from 0x80 on could
        // turn negative before they are decoded.
        samples.push_back(static_cast<short>(ulaw2linear(static_cast<unsigned char>(*i))));
    }
    return samples;
}

TEST(Feature, hearsTheSameOnEveryProcessor) {
    const Ref<FeatAdc> adc(new FeatAdc(8000, 80, 200));
    adc->setPreEmphasis(-0.97f);
    adc->setRemoveMean(true);
    adc->setNoiseLevel(2);
    const Ref<Feature> cepstra(new FeatFixedCep(adc.get(), 256, 24, 4000, 13, true));
    const Ref<Feature> delta(new FeatDelta(cepstra.get(), 39, 2));

    const Ref<Feature> plain(new FeatAdc(8000, 80, 200));
    const Ref<Feature> spectrum(new FeatFft(plain.get(), 256));
    const Ref<Feature> mel(new FeatMel(spectrum.get(), 24, 4000));

    const struct {
        const char* what;
        Ref<Feature> top;
        std::uint32_t checksum;
    } cases[] = {
        {"fixed-point cepstra", new FeatNormMass(delta.get(), 0), 2844976462u},
        {"floating-point cepstra", new FeatCep(mel.get(), 13), 2107481659u},
        {"pitch", new FeatPitch(plain.get(), 500), 3595042816u},
    };
    for (const auto& c : cases) {
        const auto frames = framesOf(c.top.get(), speech(), 8000);
        // At 80 samples a frame, 680 frames are 6.8 seconds. A recording that can't be opened
        // gives no samples and is noticed here.
        EXPECT_GT(frames.size(), 680u) << c.what;
        EXPECT_EQ(checksum(frames), c.checksum) << c.what;
    }
}

}  // namespace
}  // namespace QEL
