#include "training/Version.h"

#include <algorithm>
#include <cmath>

#include "base/FixedPointNumber.h"
#include "client/speex/SPEEXDecoderHeaderless.h"
#include "client/speex/SPEEXEncoderHeaderless.h"
#include "training/Disguise.h"
#include "training/Surroundings.h"

namespace training {

namespace {

constexpr std::size_t kFrame = 160;
constexpr std::size_t kRingOn = 8000;

void changeVoice(int seed, Chance& chance, HeardVersion& heard) {
    constexpr float kDisguised = 0.2f;
    if (chance.isOneOf(kDisguised)) {
        heard.speed = speedOfDisguise(seed);
        heard.samples = disguise(heard.samples, seed);
    } else {
        heard.speed = std::exp(std::clamp(0.09f * chance.normal(), -0.2f, 0.2f));
        heard.samples = atSpeed(heard.samples, heard.speed);
    }
}

/// Changes a recording as if it had been sent over a network, by Speex with a quality from 0 to 10.
std::vector<short> overNetwork(const std::vector<short>& samples, int quality) {
    ORV::SPEEXEncoderHeaderlessC encoder;
    encoder.open(16000, 16, 1, quality, 1);
    encoder.encode(reinterpret_cast<const char*>(samples.data()),
                   static_cast<int>(samples.size() * sizeof(short)));
    encoder.close();
    const char* const sent = encoder.handOut();
    constexpr int kHeadSize = ORV::SPEEXDecoderHeaderless::kHeadSize;
    ORV::SPEEXDecoderHeaderless decoder;
    decoder.open(sent, kHeadSize);
    decoder.decode(sent + kHeadSize, encoder.getSize() - kHeadSize);
    const short* const heard = decoder.getDecodedData();
    std::vector<short> samplesHeard(heard, heard + decoder.getDecodedDataSampleCount());
    samplesHeard.resize(samples.size());
    return samplesHeard;
}

/// Makes a recording without speech. Its sound may begin late.
std::vector<short> makeSound(const Backgrounds& backgrounds, Chance& chance) {
    using enum Backgrounds::Kind;
    constexpr std::size_t kLength = std::size_t(12) * 16000;
    Signal sound(kLength - (chance.isOneOf(0.5f) ? chance.below(32000) : 0));
    backgrounds.addTo(sound, std::exp(chance.between(4, 8.5f)), chance,
                      {kReal, kMadeUp, kMusic, kMusic});
    std::vector<short> samples;
    const float hiss = std::exp(chance.between(0, 3));
    for (std::size_t t = sound.size(); t < kLength; ++t) {
        samples.push_back(QEL::saturate<short>(hiss * chance.normal()));
    }
    for (float x : sound) samples.push_back(QEL::saturate<short>(x + hiss * chance.normal()));
    return samples;
}

}  // namespace

HeardVersion hear(const Voice& person, const Version& version, const Backgrounds& backgrounds) {
    if (version.version >= kFirstWithoutSpeech) {
        Chance chance(static_cast<unsigned>(version.person * 100 + version.version));
        return {makeSound(backgrounds, chance)};
    }
    const Utterance& said = person.utterances[std::size_t(version.number)];
    return hear(readWav(person.wavs + "/" + said.id + ".wav"), version, backgrounds);
}

HeardVersion hear(std::vector<short> samples, const Version& version,
                  const Backgrounds& backgrounds) {
    const auto seed = static_cast<unsigned>(version.person * 100 + version.version);
    HeardVersion heard{std::move(samples)};
    Chance place(seed);
    const bool isNoisy = version.version >= 2 && version.version < kFirstReader;
    if (version.version != 0 && version.version % 4 != 2) {
        changeVoice(static_cast<int>(seed) + 1, place, heard);
    }
    Chance chance(seed * 1000 + static_cast<unsigned>(version.number));
    if (version.version > 0 && chance.isOneOf(0.5f)) {
        // Make room for the echoes behind the last word.
        heard.samples.resize(heard.samples.size() + kRingOn);
        heard.samples = acrossRoom(heard.samples, static_cast<int>(chance.below(1000000)));
    }
    if (version.version > 0 && chance.isOneOf(0.07f)) {
        heard.samples = overTelephone(heard.samples);
    } else if (version.version > 0 && chance.isOneOf(0.1f)) {
        heard.samples = overNetwork(heard.samples, static_cast<int>(2 + chance.below(7)));
    }

    // Let the noise begin long before the speech.
    const std::size_t lead = chance.below(version.version == 0 ? 40 : 150);
    const std::size_t tail = chance.below(40);
    Signal signal(heard.samples.size() + (lead + tail) * kFrame);
    if (isNoisy) {
        const float decibels = chance.between(0, version.version % 4 == 2 ? 30 : 20);
        const auto loudness = static_cast<float>(std::sqrt(powerOfSpeech(heard.samples)) *
                                                 std::pow(10, -decibels / 20));
        using enum Backgrounds::Kind;
        if (version.version == kInMusic) {
            backgrounds.addTo(signal, loudness, chance, {kMusic});
        } else {
            backgrounds.addTo(signal, loudness, chance);
        }
        if (chance.isOneOf(0.5f)) {
            backgrounds.addTo(signal, loudness * chance.between(0.2f, 1), chance);
        }
    }
    const float hiss = std::exp(chance.between(0, 3));
    const float loudness =
        version.version == 0 ? 1 : std::exp(std::clamp(0.4f * chance.normal(), -1.2f, 0.8f));
    for (float& x : signal) x += hiss * chance.normal();
    for (std::size_t t = 0; t < heard.samples.size(); ++t) {
        signal[t + lead * kFrame] += static_cast<float>(heard.samples[t]);
    }
    if (version.version > 0 && chance.isOneOf(0.6f)) {
        colour(signal, static_cast<int>(chance.below(1000000)));
    }
    heard.samples.clear();
    for (float x : signal) heard.samples.push_back(QEL::saturate<short>(loudness * x));
    heard.lead = static_cast<int>(lead);
    return heard;
}

}  // namespace training
