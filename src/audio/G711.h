#pragma once

#include <algorithm>
#include <bit>

namespace QEL {

// ITU-T G.711: 16-bit samples in one byte each.

constexpr unsigned char linear2ulaw(short sample) {
    const int sign = sample < 0 ? 0x80 : 0;
    const int x = std::min(sample < 0 ? -sample : +sample, 32635) + 132;
    const int exponent = std::bit_width(static_cast<unsigned>(x >> 8));
    const int mantissa = x >> (exponent + 3) & 15;
    return static_cast<unsigned char>(~(sign | exponent << 4 | mantissa));
}

constexpr short ulaw2linear(unsigned char code) {
    const int c = ~code & 0xFF;
    const int magnitude = ((((c & 15) << 3) + 132) << (c >> 4 & 7)) - 132;
    return static_cast<short>(code & 0x80 ? magnitude : -magnitude);
}

constexpr unsigned char linear2alaw(short sample) {
    const int x = std::min(sample < 0 ? -sample : +sample, 32635);
    const int exponent = std::bit_width(static_cast<unsigned>(x >> 8));
    const int code = exponent == 0 ? x >> 4 : exponent << 4 | (x >> (exponent + 3) & 15);
    return static_cast<unsigned char>(code ^ (sample < 0 ? 0x55 : 0xD5));
}

constexpr short alaw2linear(unsigned char code) {
    const int c = code ^ 0x55;
    const int segment = c >> 4 & 7;
    const int step = (c & 15) << 4;
    const int magnitude = segment == 0 ? step + 8 : (step + 0x108) << (segment - 1);
    return static_cast<short>(code & 0x80 ? magnitude : -magnitude);
}

}  // namespace QEL
