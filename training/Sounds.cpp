/*
 * Draws a random sound of one and a half seconds from a seed. One draw picks the kind of sound,
 * whose own function makes it as floats of arbitrary loudness. The result is then scaled to a
 * random loudness, mixed with faint noise and converted to 16 bits. A single random generator is
 * passed through all steps, so adding, removing or reordering a draw changes what every later step
 * makes from the same seed.
 */
#include "training/Sounds.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

#include "base/FixedPointNumber.h"

namespace training {

namespace {

constexpr int kRate = 16000;
// One and a half seconds, 24000 samples. This has to stay a multiple of kBlock, here 300 blocks,
// because drawCry fills whole blocks without checking for the end.
constexpr int kSampleN = kRate * 3 / 2;
/// Pitch, loudness and resonances change every so many samples.
constexpr int kBlock = 80;
// Stays below 8000 Hz, half the sample rate, above which a tone would fold back to a lower
// frequency.
constexpr double kHighest = 7500;  // In Hz.
constexpr double kTurn = 2 * std::numbers::pi;

using Samples = std::vector<float>;

class Chance {
public:
    explicit Chance(int seed) : random_(static_cast<unsigned>(seed)) {}

    double between(double low, double high) {
        return std::uniform_real_distribution<double>(low, high)(random_);
    }
    /// Returns a random number whose logarithm is evenly distributed: it lies between 100 and 200
    /// as often as between 1000 and 2000.
    double betweenRatios(double low, double high) {
        return std::exp(between(std::log(low), std::log(high)));
    }
    int among(int low, int high) { return std::uniform_int_distribution<int>(low, high)(random_); }
    // A new distribution for each call holds no spare value back, so the generator is the whole
    // state.
    double normal() { return std::normal_distribution<double>()(random_); }
    bool isOneOf(double share) { return between(0, 1) < share; }

private:
    std::mt19937 random_;
};

/// A curve through points at random times.
class Curve {
public:
    // Needs at least one point, since at() reads one even when the time lies outside them all.
    template <class F>
    Curve(Chance& chance, int n, F value) {
        for (int i = 0; i < n; ++i) points_.push_back({chance.between(0, 1), value()});
        std::sort(points_.begin(), points_.end());
    }
    /// The value at a time from 0 to 1.
    double at(double time) const {
        // The large second value makes a point at exactly this time count as passed. So `next` is
        // strictly later than `last`, and the division below can't be by zero, even if two points
        // share a time. Before the first point and after the last one, the curve is flat.
        const auto next = std::upper_bound(points_.begin(), points_.end(), std::pair(time, 1e9));
        if (next == points_.begin()) return next->second;
        const auto last = next - 1;
        if (next == points_.end()) return last->second;
        const double way = (time - last->first) / (next->first - last->first);
        return last->second + way * (next->second - last->second);
    }

private:
    std::vector<std::pair<double, double>> points_;
};

/// The resonances of a throat or another body.
class Resonances {
public:
    Resonances(Chance& chance, int n) {
        for (int i = 0; i < n; ++i) {
            // Braces draw the three values from left to right; as arguments of an ordinary call
            // their order would be unspecified.
            peaks_.push_back({chance.betweenRatios(150, 7000), chance.betweenRatios(50, 1000),
                              chance.between(0.2, 1)});
        }
    }
    double at(double frequency) const {
        // The small floor keeps harmonics far from every peak from vanishing.
        double sum = 0.02;
        for (const Peak& peak : peaks_) {
            // At a distance of one width, a peak has fallen to half its height.
            const double distance = (frequency - peak.frequency) / peak.width;
            sum += peak.height / (1 + distance * distance);
        }
        return sum;
    }

private:
    struct Peak {
        double frequency;
        double width;
        double height;
    };
    std::vector<Peak> peaks_;
};

/// Makes a tone with harmonics that changes its pitch and trembles, like that of an animal or an
/// instrument.
Samples drawCry(Chance& chance) {
    const double pitch = chance.betweenRatios(50, 3500);
    const double glide = chance.between(0, 0.3);
    const Curve way(chance, 9, [&] { return glide * chance.normal(); });
    const double trembling = chance.between(0, 0.06);
    const double trembleRate = chance.between(3, 12);
    const double roughness = chance.between(0, 1);
    const double roughRate = chance.between(15, 120);
    const double fall = chance.between(0, 2);
    const Resonances resonances(chance, chance.among(1, 3));
    const Curve loudness(chance, chance.among(2, 11),
                         [&] { return std::exp(chance.between(-4, 0)); });

    Samples sound(kSampleN);
    // Room for the harmonics up to kHighest, at most 100: a pitch of 1000 Hz gives 8, a pitch of
    // 50 Hz gives 100 rather than 151. If the pitch glides up, the loop below leaves out those
    // that get too high.
    std::vector<double> phases(std::size_t(std::min(kHighest / pitch + 1, 100.0)));
    for (double& phase : phases) phase = chance.between(0, kTurn);
    for (int from = 0; from < kSampleN; from += kBlock) {
        const double time = double(from) / kRate;
        const double now = double(from) / kSampleN;
        // Glide and trembling are added in the exponent, so they change the pitch by ratios: a
        // trembling of 0.06 is about 6 percent up and down, whatever the pitch.
        const double frequency =
            pitch * std::exp(way.at(now) + trembling * std::sin(kTurn * trembleRate * time));
        const double volume =
            loudness.at(now) * (1 + roughness * std::sin(kTurn * roughRate * time));
        for (std::size_t k = 0; k < phases.size(); ++k) {
            const double harmonic = frequency * double(k + 1);
            if (harmonic > kHighest) break;
            const double height = volume * resonances.at(harmonic) * std::pow(double(k + 1), -fall);
            for (int i = 0; i < kBlock; ++i) {
                sound[std::size_t(from + i)] += static_cast<float>(height * std::sin(phases[k]));
                // The phase runs on from block to block, so a new frequency bends the wave without
                // a jump that would click.
                phases[k] += kTurn * harmonic / kRate;
            }
            phases[k] = std::fmod(phases[k], kTurn);
        }
    }
    return sound;
}

/// Adds the resonance of a body that the sound `source` excites. Frequency and width are in Hz.
void ring(const Samples& source, double frequency, double width, double height, Samples& sound) {
    // A filter with two poles. A single pulse of 1 comes out as height * decay^n * sin((n + 1) *
    // turn), a tone that fades. With a width of 100 Hz, decay is about 0.98 and the tone falls to
    // 1/e after some 51 samples, or 3 ms. `source` must be at least as long as `sound`.
    const double turn = kTurn * frequency / kRate;
    const double decay = std::exp(-std::numbers::pi * width / kRate);
    double last = 0;
    double before = 0;
    for (std::size_t i = 0; i < sound.size(); ++i) {
        const double x = height * std::sin(turn) * double(source[i]) +
                         2 * decay * std::cos(turn) * last - decay * decay * before;
        before = last;
        last = x;
        sound[i] += static_cast<float>(x);
    }
}

/// Makes the sound of something that is struck several times and rings at some frequencies.
Samples drawKnocks(Chance& chance) {
    Samples strokes(kSampleN);
    const double gap = chance.betweenRatios(0.03, 1.2);
    // The first stroke falls within 0.3 seconds, so there is at least one. The limit of 1.5
    // seconds matches kSampleN and keeps `from` inside the vector.
    for (double time = chance.between(0, 0.3); time < 1.5; time += gap * chance.between(0.6, 1.4)) {
        const double height = chance.between(0.3, 1);
        // The stroke is either a click or a scratch that fades away.
        const double length = chance.isOneOf(0.5) ? 0 : chance.between(0.003, 0.05) * kRate;
        const int from = static_cast<int>(time * kRate);
        strokes[std::size_t(from)] += static_cast<float>(height);
        // For a click the length is 0, so the loop doesn't run and nothing is divided by it. A
        // scratch stops after five lengths, when less than 1 percent is left.
        for (int i = 1; i < 5 * length && from + i < kSampleN; ++i) {
            strokes[std::size_t(from + i)] +=
                static_cast<float>(0.3 * height * chance.normal() * std::exp(-i / length));
        }
    }
    Samples sound(kSampleN);
    const double dull = chance.between(0, 0.3);
    for (std::size_t i = 0; i < sound.size(); ++i) sound[i] = static_cast<float>(dull) * strokes[i];
    for (int n = chance.among(3, 15); n > 0; --n) {
        const double frequency = chance.betweenRatios(100, kHighest);
        // Turns a fading time into a width: ring() then falls to 1/e after just that time, from 4
        // ms, a dull knock, to half a second, a bell.
        const double width = 1 / (std::numbers::pi * chance.betweenRatios(0.004, 0.5));
        ring(strokes, frequency, width, chance.between(0, 1), sound);
    }
    return sound;
}

/// Makes noise with resonances, like breath, wind or water.
Samples drawHiss(Chance& chance) {
    const Curve loudness(chance, chance.among(2, 11),
                         [&] { return std::exp(chance.between(-4, 0)); });
    Samples source;
    double last = 0;
    // The share of the last value that is kept: 0 gives white noise, values near 1 give a darker
    // sound.
    const double colour = chance.between(0, 0.95);
    for (int i = 0; i < kSampleN; ++i) {
        last = colour * last + chance.normal();
        source.push_back(static_cast<float>(last * loudness.at(double(i) / kSampleN)));
    }
    Samples sound(kSampleN);
    for (int n = chance.among(1, 4); n > 0; --n) {
        const double height = chance.between(0.2, 1);
        const double width = chance.betweenRatios(50, 1000);
        ring(source, chance.betweenRatios(150, 7000), width, height, sound);
    }
    for (std::size_t i = 0; i < sound.size(); ++i) sound[i] += 0.02f * source[i];
    return sound;
}

/// Makes the sound of machines: steady tones, which may go on and off.
Samples drawHum(Chance& chance) {
    Samples sound(kSampleN);
    for (int n = chance.among(1, 4); n > 0; --n) {
        const double height = chance.between(0.1, 1);
        const double step = kTurn * chance.betweenRatios(50, 6000) / kRate;
        const bool isHarsh = chance.isOneOf(0.5);
        // Zero means a steady tone. Otherwise the tone is left out while this slow sine is
        // negative: at 2 Hz it sounds for 250 ms and then pauses for 250 ms. It starts with the
        // sounding half.
        const double beeps = chance.isOneOf(0.5) ? 0 : kTurn * chance.between(0.5, 8) / kRate;
        for (std::size_t i = 0; i < sound.size(); ++i) {
            if (beeps > 0 && std::sin(beeps * double(i)) < 0) continue;
            const double x = std::sin(step * double(i));
            sound[i] += static_cast<float>(height * (isHarsh ? std::copysign(1.0, x) : x));
        }
    }
    return sound;
}

// Brings the root mean square to `loudness`. The tiny starting energy avoids a division by zero if
// all samples are zero.
void scale(Samples& sound, double loudness) {
    double energy = 1e-9;
    for (float x : sound) energy += double(x) * x;
    const auto factor = static_cast<float>(loudness / std::sqrt(energy / double(sound.size())));
    for (float& x : sound) x *= factor;
}

}  // namespace

std::vector<short> drawSound(int seed) {
    Chance chance(seed);
    const double kind = chance.between(0, 1);
    // The limits add up, so 35 percent are cries, 30 percent hisses, 25 percent knocks and 10
    // percent hums.
    Samples sound = kind < 0.35   ? drawCry(chance)
                    : kind < 0.65 ? drawHiss(chance)
                    : kind < 0.9  ? drawKnocks(chance)
                                  : drawHum(chance);
    // The root mean square lies between about 63 and 4000, evenly spread in decibels. The noise of
    // the room gets 1 to about 316, so a faint sound can be drowned by it.
    scale(sound, std::pow(10, chance.between(1.8, 3.6)));
    // Add a little noise, since no room is silent.
    const double colour = chance.between(0, 0.98);
    Samples room;
    double last = 0;
    for (int i = 0; i < kSampleN; ++i) {
        last = colour * last + chance.normal();
        room.push_back(static_cast<float>(last));
    }
    scale(room, std::pow(10, chance.between(0, 2.5)));
    std::vector<short> samples;
    for (std::size_t i = 0; i < sound.size(); ++i) {
        // A short click in a mostly silent sound can peak far above its root mean square, beyond
        // what 16 bits hold.
        samples.push_back(QEL::saturate<short>(sound[i] + room[i]));
    }
    return samples;
}

}  // namespace training
