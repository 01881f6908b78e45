/*
 * Makes coloured noise once and then adds it to recordings or to feature frames. The constructor
 * fills two stores: waveforms, from which addTo takes a stretch at a random distance below the
 * speech, and their features, from which draw picks a row. mix joins a speech frame with such a
 * row by going from cepstra to logarithmic bands, adding the powers there and going back. The
 * noises themselves come from fixed seeds; later random choices depend on the seed or generator
 * that the caller gives.
 */
#include "training/Noise.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>

namespace training {

namespace {

constexpr int kSecondN = 20;
constexpr int kColourN = 6;
constexpr double kLoudness = 2000;  // The mean amplitude of the noises.
constexpr int kFarQuieter = 100;
// How much quieter than speech the noise of a place is, in dB.
constexpr float kLeastDistance = 5;
constexpr float kGreatestDistance = 35;

/// Makes noise whose power falls with the frequency to the power of a.
std::vector<short> makeNoise(double a, std::mt19937& random) {
    // Noise of this kind is white noise behind the filter (1 - z^-1)^(-a/2).
    std::vector<float> filter{1};
    while (filter.size() < 1024) {
        // Each coefficient follows from the one before: for a = 1 they begin with 1, 0.5, 0.375.
        // For a = 0 the second is 0 and so are the rest, which leaves white noise.
        const auto k = static_cast<double>(filter.size());
        filter.push_back(static_cast<float>(filter.back() * (k - 1 + a / 2) / k));
    }
    std::normal_distribution<float> normal;
    // The extra samples give the first output a full past, so the sum below never reads before the
    // start.
    std::vector<float> white(std::size_t(16000 * kSecondN) + filter.size());
    for (float& x : white) x = normal(random);
    std::vector<float> noise(white.size() - filter.size());
    double energy = 0;
    for (std::size_t t = 0; t < noise.size(); ++t) {
        float sum = 0;
        for (std::size_t k = 0; k < filter.size(); ++k) {
            sum += filter[k] * white[t + filter.size() - k];
        }
        noise[t] = sum;
        energy += double(sum) * sum;
    }
    const double scale = kLoudness / std::sqrt(energy / double(noise.size()));
    std::vector<short> samples;
    for (float x : noise) samples.push_back(QEL::saturate<short>(static_cast<float>(x * scale)));
    return samples;
}

/// The mean amplitude of the louder half of the samples, which is the speech.
double loudnessOf(const std::vector<short>& samples) {
    constexpr std::size_t kSize = 400;
    std::vector<double> energies;
    for (std::size_t t = 0; t + kSize <= samples.size(); t += kSize) {
        double sum = 0;
        for (std::size_t k = t; k < t + kSize; ++k) sum += double(samples[k]) * samples[k];
        energies.push_back(sum / kSize);
    }
    // A recording shorter than one block has loudness 0, and addTo then leaves it as it is.
    if (energies.empty()) return 0;
    std::sort(energies.begin(), energies.end());
    const auto middle = energies.begin() + std::ptrdiff_t(energies.size() / 2);
    return std::sqrt(std::accumulate(middle, energies.end(), 0.0) /
                     double(energies.end() - middle));
}

using Bands = std::array<float, kBandN>;

/// The cosines that convert bands to cepstra.
const std::array<Bands, kCepstrumN>& cosines() {
    static const auto table = [] {
        std::array<Bands, kCepstrumN> c{};
        for (std::size_t k = 0; k < kCepstrumN; ++k) {
            for (std::size_t j = 0; j < kBandN; ++j) {
                c[k][j] = static_cast<float>(
                    std::cos(std::numbers::pi * double(k) * (double(j) + 0.5) / kBandN));
            }
        }
        return c;
    }();
    return table;
}

Bands toBands(const float* cepstra) {
    Bands bands;
    // Inverts toCepstra: the first cepstrum is the sum of the bands, and the others count double,
    // since the squares of their cosines average one half.
    bands.fill(cepstra[0] / kBandN);
    for (std::size_t k = 1; k < kCepstrumN; ++k) {
        const float c = cepstra[k] * (2.0f / kBandN);
        for (std::size_t j = 0; j < kBandN; ++j) bands[j] += c * cosines()[k][j];
    }
    return bands;
}

void toCepstra(const Bands& bands, float* cepstra) {
    for (std::size_t k = 0; k < kCepstrumN; ++k) {
        float sum = 0;
        for (std::size_t j = 0; j < kBandN; ++j) sum += bands[j] * cosines()[k][j];
        cepstra[k] = sum;
    }
}

}  // namespace

Noise::Noise() : noises_(kColourN) {
    std::vector<std::vector<float>> features(kColourN);
    parallel(kColourN, [&](int i) {
        std::mt19937 random(static_cast<unsigned>(i));
        noises_[std::size_t(i)] = makeNoise(0.5 * i, random);
        // Make the noises quiet, since the front end removes loud noise.
        std::vector<short> quiet;
        for (short x : noises_[std::size_t(i)]) {
            quiet.push_back(static_cast<short>(x / kFarQuieter));
        }
        for (const std::vector<short>& noise : {noises_[std::size_t(i)], quiet}) {
            const std::vector<float> frames = featuresOf(noise, kCepstrumN);
            std::vector<float>& all = features[std::size_t(i)];
            all.insert(all.end(), frames.begin(), frames.end());
        }
    });
    for (const auto& frames : features) frames_.insert(frames_.end(), frames.begin(), frames.end());
}

void Noise::addTo(std::vector<short>& samples, unsigned seed, std::size_t number) const {
    std::mt19937 random(seed);
    const std::vector<short>& noise = noises_[random() % noises_.size()];
    const float distance =
        std::uniform_real_distribution<float>(kLeastDistance, kGreatestDistance)(random);
    // Speech at 4000 and a distance of 20 dB give 2 * 0.1 = 0.2, which brings the noise from 2000
    // down to 400.
    const double share = loudnessOf(samples) / kLoudness * std::pow(10, -distance / 20);
    constexpr std::size_t kStep = 7919;
    // The step has no factor in common with the 320000 samples of a noise, so that many successive
    // numbers start at different places.
    std::size_t at = number * kStep % noise.size();
    for (short& sample : samples) {
        sample = QEL::saturate<short>(static_cast<float>(sample + share * noise[at]));
        at = (at + 1) % noise.size();
    }
}

void Noise::draw(std::mt19937& random, float loudness, float* x) const {
    std::uniform_int_distribution<std::size_t> frame(0, frames_.size() / kWholeDimN - 1);
    std::copy_n(frames_.data() + frame(random) * kWholeDimN, kWholeDimN, x);
    // The first cepstrum is the sum of the bands, so this shifts all bands alike and keeps the
    // shape of the spectrum.
    x[0] = loudness;
}

void Noise::mix(float* x, const float* noise) {
    Bands speech = toBands(x);
    const Bands other = toBands(noise);
    Bands share;
    for (std::size_t j = 0; j < kBandN; ++j) {
        // The speech's part of the power, e^s / (e^s + e^o); equal bands give 0.5. The differences
        // need it below, and it must be taken before speech[j] is overwritten.
        share[j] = 1 / (1 + std::exp(other[j] - speech[j]));
        const float louder = std::max(speech[j], other[j]);
        const float quieter = std::min(speech[j], other[j]);
        // The logarithm of the summed powers. With the louder band taken out, the exponent is at
        // most 0 and can't overflow.
        speech[j] = louder + std::log1p(std::exp(quieter - louder));
    }
    toCepstra(speech, x);
    for (int d = kCepstrumN; d < kWholeDimN; d += kCepstrumN) {
        Bands difference = toBands(x + d);
        const Bands otherDifference = toBands(noise + d);
        for (std::size_t j = 0; j < kBandN; ++j) {
            // The slope of log(e^s + e^o) is the slopes of s and o, weighted by their parts of the
            // power.
            difference[j] = share[j] * difference[j] + (1 - share[j]) * otherDifference[j];
        }
        toCepstra(difference, x + d);
    }
}

}  // namespace training
