#include "feature/FixedFft.h"

#include <bit>
#include <cmath>
#include <memory>
#include <numbers>

#include "base/FixedPointNumber.h"

namespace QEL {

namespace {

/// What a transform of n points needs, in the order in which it is needed.
struct Tables {
    int stages;
    // Stage s begins at n / 2 - (n >> (s + 1)); its values belong to consecutive butterflies.
    std::unique_ptr<std::int16_t[]> cosines;
    std::unique_ptr<std::int16_t[]> sines;
    // For the split into the spectrum of real samples.
    std::unique_ptr<std::int16_t[]> splitCosines;
    std::unique_ptr<std::int16_t[]> splitSines;
    std::unique_ptr<std::uint16_t[]> reversed;

    explicit Tables(int n)
        : stages(floorLog2(static_cast<unsigned>(n / 2))),
          cosines(new std::int16_t[static_cast<std::size_t>(n / 2)]),
          sines(new std::int16_t[static_cast<std::size_t>(n / 2)]),
          splitCosines(new std::int16_t[static_cast<std::size_t>(n / 2)]),
          splitSines(new std::int16_t[static_cast<std::size_t>(n / 2)]),
          reversed(new std::uint16_t[static_cast<std::size_t>(n / 2)]) {
        const auto sine = [n](int t) {
            return static_cast<std::int16_t>(
                std::lround(32767.0 * std::sin(2.0 * std::numbers::pi * t / n)));
        };
        int at = 0;
        for (int s = 0; s < stages; ++s) {
            for (int j = 0; j < n >> (s + 2); ++j, ++at) {
                const int t = j * (2 << s);
                cosines[static_cast<std::size_t>(at)] = sine(t + n / 4);
                sines[static_cast<std::size_t>(at)] = sine(t);
            }
        }
        for (int k = 0; k < n / 2; ++k) {
            splitCosines[static_cast<std::size_t>(k)] = sine(k + n / 4);
            splitSines[static_cast<std::size_t>(k)] = sine(k);
            unsigned r = 0;
            for (int b = 0; b < stages; ++b)
                r |= (static_cast<unsigned>(k) >> b & 1) << (stages - 1 - b);
            reversed[static_cast<std::size_t>(k)] = static_cast<std::uint16_t>(r);
        }
    }

    static const Tables& get(int n) {
        switch (n) {
            case 64: {
                static const Tables& tables = *new Tables(64);
                return tables;
            }
            case 256: {
                static const Tables& tables = *new Tables(256);
                return tables;
            }
            case 512: {
                static const Tables& tables = *new Tables(512);
                return tables;
            }
            default: {
                static const Tables& tables = *new Tables(1024);
                return tables;
            }
        }
    }
};

/// The butterflies of one block: sums in the first half, turned differences in the second.
void butterflies(std::int16_t* __restrict re, std::int16_t* __restrict im,
                 const std::int16_t* __restrict cosines, const std::int16_t* __restrict sines,
                 int h) {
    for (int j = 0; j < h; ++j) {
        const int ar = re[j];
        const int ai = im[j];
        const int br = re[j + h];
        const int bi = im[j + h];
        re[j] = static_cast<std::int16_t>((ar + br) >> 1);
        im[j] = static_cast<std::int16_t>((ai + bi) >> 1);
        const int dr = (ar - br) >> 1;
        const int di = (ai - bi) >> 1;
        re[j + h] = FixedFft::narrow((cosines[j] * dr + sines[j] * di) >> 15);
        im[j + h] = FixedFft::narrow((cosines[j] * di - sines[j] * dr) >> 15);
    }
}

}  // namespace

std::int16_t FixedFft::transform(std::int16_t* samples, ComplexFreqPoint* points,
                                 std::int8_t& exponent, int n) {
    const Tables& tables = Tables::get(n);
    const int half = n / 2;

    int highest = 0;
    for (int i = 0; i < n; ++i) {
        const int x = samples[i];
        const int magnitude = x < 0 ? -x : x;
        highest = magnitude > highest ? magnitude : highest;
    }
    int shift = 0;
    while (highest > 0 && highest <= 16382 && shift < tables.stages) {
        highest *= 2;
        ++shift;
    }
    exponent = static_cast<std::int8_t>(exponent + tables.stages - shift);

    std::int16_t re[512];
    std::int16_t im[512];
    for (int i = 0; i < half; ++i) {
        re[i] = static_cast<std::int16_t>(samples[2 * i] * (1 << shift));
        im[i] = static_cast<std::int16_t>(samples[2 * i + 1] * (1 << shift));
    }
    const std::int16_t* cosines = tables.cosines.get();
    const std::int16_t* sines = tables.sines.get();
    for (int h = half / 2; h > 0; h /= 2) {
        for (int i = 0; i < half; i += 2 * h) butterflies(re + i, im + i, cosines, sines, h);
        cosines += h;
        sines += h;
    }

    const std::uint16_t* reversed = tables.reversed.get();
    points[0] = {narrow(re[0] + im[0]), 0};
    for (int k = 1; k < half; ++k) {
        const int a = reversed[k];
        const int b = reversed[half - k];
        const int c = tables.splitCosines[static_cast<std::size_t>(k)];
        const int s = tables.splitSines[static_cast<std::size_t>(k)];
        const int u = (re[a] - re[b]) >> 1;
        const int v = (im[a] + im[b]) >> 1;
        points[k].re = narrow(((re[a] + re[b]) >> 1) + ((v * c - u * s) >> 15));
        points[k].im = narrow(((im[a] - im[b]) >> 1) - ((c * u + s * v) >> 15));
    }
    return narrow(re[0] - im[0]);
}

namespace {

struct LogTables {
    int mantissa[257] = {};  // 4096 * ln i
    int exponent[63];        // 4096 * ln 2^(i - 31)

    LogTables() {
        for (int i = 1; i <= 256; ++i) mantissa[i] = static_cast<int>(4096.0 * std::log(i));
        for (int i = 0; i < 63; ++i) {
            exponent[i] = static_cast<int>(4096.0 * ((i - 31) * std::numbers::ln2));
        }
    }
};

}  // namespace

int FixedFft::logInt12(std::uint32_t x) {
    static const LogTables& tables = *new LogTables;
    if (x == 0) return tables.mantissa[0] - tables.exponent[39];
    const int b = std::bit_width(x - 1);
    const std::uint32_t m = b < 8 ? x << (8 - b) : x >> (b - 8);
    return tables.mantissa[m] - tables.exponent[39 - b];
}

Array<short> FixedFft::hamming(int n) {
    Array<short> window(static_cast<unsigned>(n));
    for (int i = 0; i < n; ++i) {
        const double phase = n > 1 ? 2.0 * std::numbers::pi * i / (n - 1) : 0.0;
        // Halves are rounded down.
        window[i] = static_cast<short>(std::ceil((0.54 - 0.46 * std::cos(phase)) * 32767 - 0.5));
    }
    return window;
}

}  // namespace QEL
