#include "training/Backgrounds.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <functional>
#include <numbers>
#include <utility>

#include "training/Sounds.h"
#include "training/Surroundings.h"

namespace training {

namespace {

constexpr float kRate = 16000;
constexpr std::size_t kLength = 16000 * 30;
constexpr float kLoudness = 2000;

float sizeOf(float decibels) { return std::pow(10.0f, decibels / 20); }

float loudnessOf(const Signal& signal) {
    double energy = 1e-3;
    for (float x : signal) energy += double(x) * x;
    return static_cast<float>(std::sqrt(energy / double(signal.size())));
}

Signal makeBabble(const std::vector<Voice>& people, int voiceN, bool isFar, Chance& chance) {
    Signal sum(kLength);
    for (int v = 0; v < voiceN; ++v) {
        const Voice& voice = people[chance.below(people.size())];
        const float gain = sizeOf(chance.between(-20, 0));
        for (std::size_t t = chance.below(16000); t < sum.size(); t += chance.below(8000)) {
            const Utterance& said = voice.utterances[chance.below(voice.utterances.size())];
            std::vector<short> samples = readWav(voice.wavs + "/" + said.id + ".wav");
            if (isFar) samples = acrossRoom(samples, static_cast<int>(chance.below(1000000)));
            const auto share = gain / static_cast<float>(std::sqrt(powerOfSpeech(samples)) + 100);
            for (std::size_t i = 0; i < samples.size() && t < sum.size(); ++i, ++t) {
                sum[t] += share * static_cast<float>(samples[i]);
            }
        }
    }
    return sum;
}

/// Sounds that begin suddenly and fade away, like dishes, keys or an instrument.
struct Strokes {
    float perSecond;
    float lowest;  ///< In Hz.
    float highest;
    float seconds;  ///< How long a stroke is heard, in about.
    bool isHarmonic;
};

Signal makeStrokes(const Strokes& strokes, Chance& chance) {
    constexpr int kToneN = 6;
    constexpr float kHighestTone = 7500;
    Signal sum(kLength);
    const auto draw = [&] {
        return strokes.lowest * std::pow(strokes.highest / strokes.lowest, chance.between(0, 1));
    };
    const auto wait = [&] {
        return static_cast<std::size_t>(-std::log(chance.between(1e-6f, 1)) / strokes.perSecond *
                                        kRate);
    };
    for (std::size_t start = wait(); start < sum.size(); start += wait()) {
        const float loudness = sizeOf(chance.between(-24, 0));
        const float pitch = draw();
        for (int tone = 1; tone <= kToneN; ++tone) {
            const auto number = static_cast<float>(tone);
            const float frequency = strokes.isHarmonic ? pitch * number : draw();
            if (frequency > kHighestTone) break;
            const float length = strokes.seconds * chance.between(0.3f, 1.3f) * kRate;
            const float size = loudness * (strokes.isHarmonic ? 1 / number : chance.between(0, 1));
            const float turn = 2 * std::numbers::pi_v<float> * frequency / kRate;
            const std::size_t end =
                std::min(sum.size(), start + static_cast<std::size_t>(5 * length));
            for (std::size_t t = start; t < end; ++t) {
                const auto n = static_cast<float>(t - start);
                sum[t] += size * std::exp(-n / length) * std::sin(turn * n);
            }
        }
    }
    return sum;
}

/// Makes artificial sounds, one after the other.
Signal makeSounds(Chance& chance) {
    Signal sounds;
    while (sounds.size() < kLength) {
        const std::vector<short> sound = drawSound(static_cast<int>(chance.below(100000)));
        sounds.insert(sounds.end(), sound.begin(), sound.end());
    }
    return sounds;
}

/// Makes a noise like engines, taps or wind: several bands of noise, each of which swells and fades
/// by itself.
Signal makeRush(Chance& chance) {
    Signal sum(kLength);
    const auto bandN = static_cast<int>(2 + chance.below(6));
    for (int b = 0; b < bandN; ++b) {
        const float frequency = 60 * std::pow(120.0f, chance.between(0, 1));
        const float width = frequency * chance.between(0.1f, 1.5f);
        const float loudness = sizeOf(chance.between(-30, 0));
        // How much the band swells, and how fast.
        const float depth = chance.isOneOf(0.5f) ? 0 : chance.between(0.1f, 1.2f);
        const float pace = std::exp(chance.between(std::log(0.5f), std::log(30.0f))) / kRate;
        const float keep = std::exp(-std::numbers::pi_v<float> * width / kRate);
        const float turn = 2 * keep * std::cos(2 * std::numbers::pi_v<float> * frequency / kRate);
        const float gain = loudness * std::sqrt(1 - keep);
        float last = 0;
        float beforeLast = 0;
        float swell = 0;
        for (float& x : sum) {
            const float value = chance.normal() + turn * last - keep * keep * beforeLast;
            beforeLast = last;
            last = value;
            if (depth > 0) swell += -pace * swell + std::sqrt(2 * pace) * chance.normal();
            x += gain * value * (depth > 0 ? std::exp(depth * swell) : 1);
        }
    }
    return sum;
}

/// Makes the hum of a motor or of mains power: a wavering tone with many harmonics.
Signal makeHum(Chance& chance) {
    Signal sum(kLength);
    const float pitch = 45 * std::pow(8.0f, chance.between(0, 1));
    const float fall = chance.between(0.3f, 1.5f);
    const auto toneN = static_cast<int>(std::min(40.0f, 7000 / pitch));
    std::vector<float> sizes;
    for (int i = 1; i <= toneN; ++i) {
        sizes.push_back(std::pow(static_cast<float>(i), -fall) * sizeOf(chance.between(-15, 0)));
    }
    const float waver = chance.between(0, 0.03f);
    const float pace = 2 * std::numbers::pi_v<float> * chance.between(0.1f, 3) / kRate;
    double phase = 0;
    for (std::size_t t = 0; t < kLength; ++t) {
        const double change = 1 + waver * std::sin(static_cast<float>(t) * pace);
        phase += 2 * std::numbers::pi * pitch * change / kRate;
        // Computes each sine from the two before it.
        const auto twice = static_cast<float>(2 * std::cos(phase));
        auto value = static_cast<float>(std::sin(phase));
        float before = 0;
        for (float size : sizes) {
            sum[t] += size * value;
            before = std::exchange(value, twice * value - before);
        }
    }
    return sum;
}

void add(Signal& signal, Signal other, float decibels) {
    const float factor = sizeOf(decibels) * loudnessOf(signal) / loudnessOf(other);
    for (std::size_t t = 0; t < signal.size(); ++t) signal[t] += factor * other[t];
}

/// Makes the noise of a restaurant, from the voices of many people.
Signal makeRestaurant(const std::vector<Voice>& people, Chance& chance) {
    Signal signal =
        makeBabble(people, static_cast<int>(6 + chance.below(30)), chance.isOneOf(0.7f), chance);
    const Strokes dishes{chance.between(0.5f, 6), 700, 7000, chance.between(0.01f, 0.08f), false};
    add(signal, makeStrokes(dishes, chance), chance.between(-20, -3));
    add(signal, makeRush(chance), chance.between(-25, -5));
    return signal;
}

/// Makes noise whose power falls with the frequency to the power of `slope`. With `swells` it gets
/// louder and quieter.
Signal makeHiss(double slope, bool swells, Chance& chance) {
    Signal filter{1};
    while (filter.size() < 256) {
        const auto k = static_cast<double>(filter.size());
        filter.push_back(static_cast<float>(filter.back() * (k - 1 + slope / 2) / k));
    }
    Signal white(kLength + filter.size());
    for (float& x : white) x = chance.normal();
    const float turn = 2 * std::numbers::pi_v<float> * chance.between(0.5f, 4) / kRate;
    Signal noise(kLength);
    for (std::size_t t = 0; t < kLength; ++t) {
        float sum = 0;
        for (std::size_t k = 0; k < filter.size(); ++k) {
            sum += filter[k] * white[t + filter.size() - k];
        }
        noise[t] = swells ? sum * (1.2f + std::sin(static_cast<float>(t) * turn)) : sum;
    }
    return noise;
}

}  // namespace

double powerOfSpeech(const std::vector<short>& samples) {
    constexpr std::size_t kTenth = 1600;
    std::vector<double> powers;
    for (std::size_t start = 0; start + kTenth <= samples.size(); start += kTenth) {
        double sum = 0;
        for (std::size_t t = start; t < start + kTenth; ++t) {
            sum += double(samples[t]) * samples[t];
        }
        powers.push_back(sum / kTenth);
    }
    if (powers.empty()) return 1;
    std::sort(powers.begin(), powers.end());
    const std::size_t first = powers.size() * 7 / 10;
    double sum = 0;
    for (std::size_t i = first; i < powers.size(); ++i) sum += powers[i];
    return sum / double(powers.size() - first) + 1;
}

Backgrounds::Backgrounds(const std::vector<Voice>& people, const std::string& data) {
    std::vector<std::function<Signal(Chance&)>> makers;
    const auto addFiles = [&](const std::string& directory) {
        std::vector<std::string> files;
        for (const auto& file : std::filesystem::directory_iterator(directory)) {
            files.push_back(file.path());
        }
        std::sort(files.begin(), files.end());
        for (const std::string& file : files) {
            makers.emplace_back([file](Chance&) {
                const std::vector<short> samples = readWav(file);
                return Signal(samples.begin(), samples.end());
            });
        }
    };
    addFiles(data + "/noise");
    ends_.push_back(makers.size());
    for (int voiceN : {1, 2, 3, 4, 5, 6, 8, 12, 20}) {
        for (bool isFar : {false, true}) {
            makers.emplace_back([&people, voiceN, isFar](Chance& chance) {
                return makeBabble(people, voiceN, isFar, chance);
            });
        }
    }
    for (int i = 0; i < 18; ++i) {
        makers.emplace_back([&people](Chance& chance) { return makeRestaurant(people, chance); });
    }
    ends_.push_back(makers.size());
    for (int i = 0; i < 4; ++i) {
        makers.emplace_back([](Chance& chance) {
            const float perSecond = chance.between(2, 10);
            return makeStrokes({perSecond, 900, 7000, chance.between(0.01f, 0.08f), false}, chance);
        });
        makers.emplace_back([](Chance& chance) {
            return makeStrokes({chance.between(4, 10), 80, 900, 0.4f, true}, chance);
        });
        makers.emplace_back(makeSounds);
        makers.emplace_back(makeHum);
    }
    // Fans, rain and microphones hiss like this, so there is much of it.
    for (int i = 0; i < 24; ++i) {
        makers.emplace_back([i](Chance& chance) {
            return makeHiss(0.4 * (i % 6), chance.isOneOf(0.25f), chance);
        });
    }
    for (int i = 0; i < 24; ++i) makers.emplace_back(makeRush);
    ends_.push_back(makers.size());
    addFiles(data + "/music");
    ends_.push_back(makers.size());
    noises_.resize(makers.size());
    parallel(static_cast<int>(makers.size()), [&](int i) {
        Chance chance(static_cast<unsigned>(7000 + i));
        Signal& noise = noises_[std::size_t(i)];
        noise = makers[std::size_t(i)](chance);
        const float factor = kLoudness / loudnessOf(noise);
        for (float& x : noise) x *= factor;
    });
}

void Backgrounds::addTo(Signal& signal, float loudness, Chance& chance,
                        const std::vector<Kind>& kinds) const {
    const auto kind = std::size_t(kinds[chance.below(kinds.size())]);
    std::size_t begin = kind == 0 ? 0 : ends_[kind - 1];
    std::size_t end = ends_[kind];
    if (begin == end) {  // There are no recordings of this kind, so take artificial noises.
        begin = 0;
        end = noises_.size();
    }
    const Signal& noise = noises_[begin + chance.below(end - begin)];
    const float speed = std::exp(chance.between(-0.35f, 0.35f));
    const float corner = chance.between(0.05f, 0.9f);
    // How much of the sound below the corner frequency is removed or added.
    const float change = chance.isOneOf(0.5f) ? chance.between(-0.9f, 0) : chance.between(0, 3);
    Signal piece(signal.size());
    auto place = static_cast<double>(chance.below(noise.size()));
    float low = 0;
    for (float& x : piece) {
        const auto i = static_cast<std::size_t>(place);
        const auto part = static_cast<float>(place - double(i));
        const float value = noise[i] * (1 - part) + noise[(i + 1) % noise.size()] * part;
        low += corner * (value - low);
        x = value + change * low;
        place += speed;
        if (place >= double(noise.size())) place -= double(noise.size());
    }
    // The factor is limited, so that quiet parts of a noise stay quieter.
    const float factor = loudness / std::max(loudnessOf(piece), kLoudness / 100);
    for (std::size_t t = 0; t < signal.size(); ++t) signal[t] += factor * piece[t];
}

}  // namespace training
