/*
 * Imitates what a telephone, a room and a microphone do to speech recorded at 16 kHz. The
 * telephone and the room return new samples of the same length, while cut() and colour() change
 * floats in place, and colour() uses cut() for its band limits. Rooms and microphones are numbers
 * that seed a random generator, so the order of the draws is part of what a number means.
 */
#include "training/Surroundings.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <numbers>
#include <random>
#include <utility>

#include "base/FixedPointNumber.h"

namespace training {

namespace {

constexpr float kRate = 16000;

}  // namespace

std::vector<short> overTelephone(const std::vector<short>& samples) {
    // The filter is a windowed sinc. It is symmetric, so only its second half is stored, from the
    // middle on.
    constexpr double kHighest = 3600;
    constexpr std::size_t kHalf = 47;
    std::vector<float> filter;
    double sum = 0;
    for (std::size_t i = 0; i <= kHalf; ++i) {
        const double turn = std::numbers::pi * double(i);
        // Twice the cutoff over the sample rate, here 0.45, which is also the value of the sinc in
        // its middle, where the general formula would divide zero by zero.
        const double share = 2 * kHighest / double(kRate);
        const double sinc = i == 0 ? share : std::sin(share * turn) / turn;
        // A Hamming window, which falls from 1 in the middle to 0.08 at the end and so weakens the
        // ripples of a sinc that is cut off.
        const double value = sinc * (0.54 + 0.46 * std::cos(turn / kHalf));
        filter.push_back(static_cast<float>(value));
        // Every value but the middle one is used on both sides. Dividing by this sum leaves the
        // level of low frequencies unchanged.
        sum += i == 0 ? value : 2 * value;
    }
    for (float& value : filter) value /= static_cast<float>(sum);

    // Zeros on both sides let the filter reach past the ends. The output is thus as long as the
    // input and isn't delayed.
    std::vector<float> padded(samples.size() + 2 * kHalf);
    std::copy(samples.begin(), samples.end(), padded.begin() + kHalf);
    std::vector<short> heard;
    for (std::size_t t = kHalf; t < kHalf + samples.size(); ++t) {
        float value = filter[0] * padded[t];
        for (std::size_t i = 1; i <= kHalf; ++i) {
            value += filter[i] * (padded[t - i] + padded[t + i]);
        }
        heard.push_back(QEL::saturate<short>(value));
    }
    return heard;
}

std::vector<short> acrossRoom(const std::vector<short>& samples, int room) {
    std::mt19937 random(static_cast<unsigned>(room));
    const auto between = [&](float low, float high) {
        return std::uniform_real_distribution<float>(low, high)(random);
    };
    // The time in which echoes become 60 dB quieter.
    const float seconds = between(0.15f, 0.7f);
    // The loudness of all echoes together, compared to the voice.
    const float loudness = std::pow(10.0f, between(-8, 4) / 20);
    const float first = between(0.002f, 0.01f);
    // How much of high sounds is left, since furniture and walls absorb them.
    const float brightness = between(0.3f, 0.9f);

    constexpr float kGreatestGap = 28;
    std::vector<float> echoes(samples.size());
    float energy = 0;
    // Echoes follow each other after 1 to 29 samples. The first comes within 10 ms and the last no
    // sooner than 150 ms, so there is at least one and `energy` is above zero.
    for (float at = first * kRate; at < seconds * kRate; at += 1 + between(0, kGreatestGap)) {
        // Falls to a thousandth, which is 60 dB, when `at` reaches `seconds`.
        const float size = std::pow(10.0f, -3 * at / (seconds * kRate));
        // Random signs keep the many echoes from adding up at low frequencies.
        const float gain = (random() & 1) != 0 ? size : -size;
        // Counted even if the delay exceeds the recording, so a room is equally loud for short and
        // long recordings.
        energy += gain * gain;
        const auto delay = static_cast<std::size_t>(at);
        for (std::size_t t = delay; t < samples.size(); ++t) {
            echoes[t] += gain * static_cast<float>(samples[t - delay]);
        }
    }
    // The part of white noise that passes the filter below.
    const float left = std::sqrt(brightness / (2 - brightness));
    const float share = loudness / (std::sqrt(energy) * left);
    // Voice and echoes add up in power, so this keeps the whole about as loud as before. If both
    // are equally loud, it is 1.41.
    const float whole = std::sqrt(1 + loudness * loudness);
    std::vector<short> heard;
    float echo = 0;
    for (std::size_t t = 0; t < samples.size(); ++t) {
        echo += brightness * (echoes[t] - echo);
        heard.push_back(
            QEL::saturate<short>((static_cast<float>(samples[t]) + share * echo) / whole));
    }
    return heard;
}

// The frequency must lie between 0 and 8000 Hz. Each call starts from silence, so a long signal
// has to be passed in one piece.
void cut(std::vector<float>& signal, float frequency, Keep keep) {
    const double turn = 2 * std::numbers::pi * frequency / double(kRate);
    const double slope = std::sin(turn) / std::numbers::sqrt2;
    const double sign = keep == Keep::High ? 1 : -1;
    const double outer = (1 + sign * std::cos(turn)) / 2 / (1 + slope);
    const double back1 = -2 * std::cos(turn) / (1 + slope);
    const double back2 = (1 - slope) / (1 + slope);
    double x1 = 0, x2 = 0, y1 = 0, y2 = 0;
    for (float& sample : signal) {
        const double x = sample;
        // With High, a constant signal gives x - 2x + x = 0; with Low, the same happens to one
        // that alternates at 8000 Hz.
        const double y = outer * (x - sign * 2 * x1 + x2) - back1 * y1 - back2 * y2;
        x2 = std::exchange(x1, x);
        y2 = std::exchange(y1, y);
        sample = static_cast<float>(y);
    }
}

// The result isn't limited to 16 bits: the filters below can each add up to 10 dB around their
// frequency.
void colour(std::vector<float>& samples, int microphone) {
    std::mt19937 random(static_cast<unsigned>(microphone));
    const auto between = [&](float low, float high) {
        return std::uniform_real_distribution<float>(low, high)(random);
    };
    if (between(0, 1) < 0.4f) {
        cut(samples, between(50, 500), Keep::High);
        cut(samples, between(3000, 7500), Keep::Low);
    }
    for (float hertz : {150.0f, 500.0f, 1500.0f, 3500.0f, 6500.0f}) {
        const float decibels =
            std::clamp(std::normal_distribution<float>(0, 4)(random), -10.0f, 10.0f);
        // A filter with two poles, which makes sounds around one frequency louder or quieter.
        const float gain = std::pow(10.0f, decibels / 40);
        // At its centre the filter multiplies by the square of `gain`, hence the 40 above: 6 dB
        // give 1.41, squared about 2. With 0 dB the samples stay as they are.
        const float turn = 2 * std::numbers::pi_v<float> * hertz / kRate;
        const float width = std::sin(turn) * 0.7f;
        const float whole = 1 + width / gain;
        const float b0 = (1 + width * gain) / whole;
        // Also the factor for the last output, which is why the loop can use it once for x1 - y1.
        const float b1 = -2 * std::cos(turn) / whole;
        const float b2 = (1 - width * gain) / whole;
        const float a2 = (1 - width / gain) / whole;
        float x1 = 0, x2 = 0, y1 = 0, y2 = 0;
        for (float& sample : samples) {
            const float x = sample;
            sample = b0 * x + b1 * (x1 - y1) + b2 * x2 - a2 * y2;
            x2 = std::exchange(x1, x);
            y2 = std::exchange(y1, sample);
        }
    }
}

}  // namespace training
