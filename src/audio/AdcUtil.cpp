#include "audio/AdcUtil.h"

#include <cmath>
#include <cstdint>

#include "audio/G711.h"
#include "base/Exception.h"
#include "base/FixedPointNumber.h"

namespace QEL {

namespace {

short swapped(short x) {
    const auto u = static_cast<std::uint16_t>(x);
    return static_cast<short>(static_cast<std::uint16_t>(u << 8 | u >> 8));
}

/// How far neighbours lie apart; sound in the right byte order is smoother.
template <class F>
std::int64_t roughness(const short* samples, int n, F f) {
    std::int64_t sum = 0;
    for (int i = 1; i < n; ++i) sum += std::abs(f(samples[i]) - f(samples[i - 1]));
    return sum;
}

}  // namespace

void AdcUtil::convert(const char* data, int n, AudioFormat::Encoding encoding, int channels,
                      int channel, double gain, short* out) {
    const int width = encoding == AudioFormat::ALAW || encoding == AudioFormat::ULAW ||
                              encoding == AudioFormat::LIN
                          ? 1
                          : 2;
    const auto* bytes = reinterpret_cast<const unsigned char*>(data) + channel * width;
    for (int i = 0; i < n; ++i, bytes += channels * width) {
        int value;
        switch (encoding) {
            case AudioFormat::ALAW:
                value = alaw2linear(*bytes);
                break;
            case AudioFormat::ULAW:
                value = ulaw2linear(*bytes);
                break;
            case AudioFormat::LIN:
                value = (*bytes - 128) * 256;
                break;
            case AudioFormat::LSB:
            case AudioFormat::ATM:
                value = static_cast<short>(bytes[0] | bytes[1] << 8);
                break;
            case AudioFormat::MSB:
                value = static_cast<short>(bytes[0] << 8 | bytes[1]);
                break;
            default:
                QEL_THROW(NotImplementedException, "Unknown ADC Format");
        }
        out[i] = static_cast<short>(saturate<int>(value * gain));
    }
    if (encoding == AudioFormat::ATM &&
        roughness(out, n, swapped) < roughness(out, n, [](short x) { return x; })) {
        for (int i = 0; i < n; ++i) out[i] = swapped(out[i]);
    }
}

float AdcUtil::getPower(const short* samples, unsigned int n) {
    if (n == 0) return 0;
    std::int64_t sum = 0;
    for (unsigned i = 0; i < n; ++i) sum += samples[i];
    const int mean = static_cast<int>(sum / static_cast<std::int64_t>(n));
    std::int64_t squares = 0;
    for (unsigned i = 0; i < n; ++i) {
        const std::int64_t difference = samples[i] - mean;
        squares += difference * difference;
    }
    return static_cast<float>(std::sqrt(static_cast<double>(squares) / n) / 32768);
}

int AdcUtil::countClippings(const short* samples, int n) {
    int count = 0;
    for (int i = 0; i < n; ++i) count += std::abs(static_cast<int>(samples[i])) > 32700;
    return count;
}

}  // namespace QEL
