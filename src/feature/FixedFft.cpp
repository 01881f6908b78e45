#include "feature/FixedFft.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <memory>
#include <numbers>

#include "base/FixedPointNumber.h"
#include "base/PairsOf16Bits.h"

namespace QEL {

namespace {

/// What a transform of n points needs.
struct Tables {
    std::unique_ptr<std::int16_t[]> cosines;  // Of 2 pi t / n, for t below n / 2.
    std::unique_ptr<std::int16_t[]> sines;
    // The same for each pair of each stage.
    std::unique_ptr<std::int16_t[]> stageCosines;
    std::unique_ptr<std::int16_t[]> stageSines;
    std::unique_ptr<std::uint32_t[]> angles;  // Cosine and sine as a pair.

    explicit Tables(int n)
        : cosines(new std::int16_t[static_cast<std::size_t>(n / 2)]),
          sines(new std::int16_t[static_cast<std::size_t>(n / 2)]),
          stageCosines(new std::int16_t[static_cast<std::size_t>(3 * n)]),
          stageSines(new std::int16_t[static_cast<std::size_t>(3 * n)]),
          angles(new std::uint32_t[static_cast<std::size_t>(n / 2)]) {
        const auto sine = [n](int t) {
            return static_cast<std::int16_t>(
                std::lround(32767.0 * std::sin(2.0 * std::numbers::pi * t / n)));
        };
        for (int t = 0; t < n / 2; ++t) {
            cosines[static_cast<std::size_t>(t)] = sine(t + n / 4);
            sines[static_cast<std::size_t>(t)] = sine(t);
            angles[static_cast<std::size_t>(t)] = pairOf(sine(t + n / 4), sine(t));
        }
        std::size_t at = 0;
        for (int run = 1; run < n / 2; run *= 2) {
            for (int i = 0; i < n / 4; ++i, ++at) {
                const int t = 2 * (i - i % run);
                stageCosines[at] = sine(t + n / 4);
                stageSines[at] = sine(t);
            }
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

/// Complex values, at most 512.
struct Points {
    std::int16_t re[512];
    std::int16_t im[512];
};

/// Halves of sums and differences. These forms stay within 16 bits, which vectorises best.
void addAndSubtract(const std::int16_t* __restrict a, const std::int16_t* __restrict b, int n,
                    std::int16_t* __restrict sums, std::int16_t* __restrict differences) {
    for (int i = 0; i < n; ++i) {
        const std::int16_t x = a[i];
        const std::int16_t y = b[i];
        sums[i] = static_cast<std::int16_t>((x & y) + ((x ^ y) >> 1));
        differences[i] = static_cast<std::int16_t>(((x ^ y) >> 1) - (~x & y));
    }
}

/// Turns complex values by angles.
void turn(std::int16_t* __restrict re, std::int16_t* __restrict im,
          const std::int16_t* __restrict cosines, const std::int16_t* __restrict sines, int n) {
    for (int i = 0; i < n; ++i) {
        const int x = re[i];
        const int y = im[i];
        re[i] = FixedFft::narrow((cosines[i] * x + sines[i] * y) >> 15);
        im[i] = FixedFft::narrow((cosines[i] * y - sines[i] * x) >> 15);
    }
}

/// Lets runs of values from both take turns.
void takeTurns(const std::int16_t* __restrict a, const std::int16_t* __restrict b,
               std::int16_t* __restrict out, int n, int run) {
    const auto copy = [&](auto unit) {
        constexpr int kUnit = sizeof(unit) / sizeof(std::int16_t);
        for (int i = 0; i < n; i += kUnit) {
            std::memcpy(&unit, a + i, sizeof unit);
            std::memcpy(out + 2 * i, &unit, sizeof unit);
            std::memcpy(&unit, b + i, sizeof unit);
            std::memcpy(out + 2 * i + kUnit, &unit, sizeof unit);
        }
    };
    if (run == 1) return copy(std::uint16_t());
    if (run == 2) return copy(std::uint32_t());
    if (run == 4) return copy(std::uint64_t());
    for (int i = 0; i < n; i += run) {
        std::copy_n(a + i, run, out + 2 * i);
        std::copy_n(b + i, run, out + 2 * i + run);
    }
}

/// Makes the spectrum of real samples from that of their pairs, z = x + i y. `even` has half of
/// z(k) + z(-k) as re and half of z(k) - z(-k) as im, `odd` the other way round.
void split(const Points& even, const Points& odd, const std::int16_t* __restrict cosines,
           const std::int16_t* __restrict sines, int half, ComplexFreqPoint* __restrict points) {
    for (int k = 1; k < half; ++k) {
        const int u = odd.re[k];
        const int v = odd.im[k];
        const int c = cosines[k];
        const int s = sines[k];
        points[k].re = FixedFft::narrow(even.re[k] + ((v * c - u * s) >> 15));
        points[k].im = FixedFft::narrow(even.im[k] - ((c * u + s * v) >> 15));
    }
}

/// Turns a complex value by an angle.
std::uint32_t turn(std::uint32_t x, std::uint32_t angle) {
    return joined(narrowTo16(sumOfProducts(x, angle) >> 15),
                  narrowTo16(crossDifference(angle, x) >> 15));
}

/// How far samples of this magnitude can be shifted left. Counts that in the exponent.
int headroom(int highest, int n, std::int8_t& exponent) {
    const int stages = floorLog2(static_cast<unsigned>(n / 2));
    int shift = 0;
    while (highest > 0 && highest <= 16382 && shift < stages) {
        highest *= 2;
        ++shift;
    }
    exponent = static_cast<std::int8_t>(exponent + stages - shift);
    return shift;
}

}  // namespace

std::int16_t FixedFft::transformPlain(const std::int16_t* samples, ComplexFreqPoint* points,
                                      std::int8_t& exponent, int n) {
    const Tables& tables = Tables::get(n);
    const int half = n / 2;
    int highest = 0;
    for (int i = 0; i < n; ++i) {
        const int x = samples[i];
        const int magnitude = x < 0 ? -x : x;
        highest = magnitude > highest ? magnitude : highest;
    }
    const int shift = headroom(highest, n, exponent);

    // The real values count as half as many complex ones.
    Points z;
    for (int i = 0; i < half; ++i) {
        z.re[i] = static_cast<std::int16_t>(samples[2 * i] * (1 << shift));
        z.im[i] = static_cast<std::int16_t>(samples[2 * i + 1] * (1 << shift));
    }
    // With this order every stage reads alike, and the last one leaves the spectrum in its natural
    // order.
    Points sums;
    Points differences;
    const int middle = half / 2;
    const std::int16_t* cosines = tables.stageCosines.get();
    const std::int16_t* sines = tables.stageSines.get();
    for (int run = 1; run < half; run *= 2) {
        addAndSubtract(z.re, z.re + middle, middle, sums.re, differences.re);
        addAndSubtract(z.im, z.im + middle, middle, sums.im, differences.im);
        turn(differences.re, differences.im, cosines, sines, middle);
        takeTurns(sums.re, differences.re, z.re, middle, run);
        takeTurns(sums.im, differences.im, z.im, middle, run);
        cosines += middle;
        sines += middle;
    }

    points[0] = {narrow(z.re[0] + z.im[0]), 0};
    Points mirrored;
    std::reverse_copy(z.re + 1, z.re + half, mirrored.re + 1);
    std::reverse_copy(z.im + 1, z.im + half, mirrored.im + 1);
    Points& even = sums;
    Points& odd = differences;
    addAndSubtract(z.re + 1, mirrored.re + 1, half - 1, even.re + 1, odd.re + 1);
    addAndSubtract(z.im + 1, mirrored.im + 1, half - 1, odd.im + 1, even.im + 1);
    split(even, odd, tables.cosines.get(), tables.sines.get(), half, points);
    return narrow(z.re[0] - z.im[0]);
}

std::int16_t FixedFft::transformPairs(const std::int16_t* samples, ComplexFreqPoint* points,
                                      std::int8_t& exponent, int n) {
    const Tables& tables = Tables::get(n);
    const std::uint32_t* angles = tables.angles.get();
    const int half = n / 2;
    const int middle = half / 2;

    std::uint32_t buffers[2][512];
    std::uint32_t* z = buffers[0];
    std::uint32_t* next = buffers[1];
    std::memcpy(z, samples, static_cast<std::size_t>(n) * sizeof *samples);
    std::uint32_t highest = 0;
    std::uint32_t lowest = ~0u;  // -1 less the sample.
    for (int i = 0; i < half; ++i) {
        highest = maxOfPairs(highest, z[i]);
        lowest = maxOfPairs(lowest, ~z[i]);
    }
    const int magnitude =
        std::max({lowOf(highest), highOf(highest), lowOf(lowest) + 1, highOf(lowest) + 1});
    const int shift = headroom(magnitude, n, exponent);
    for (int i = 0; i < half; ++i) {
        z[i] = lowAndHigh(z[i] << shift, (z[i] & 0xFFFF0000) << shift);
    }
    // Two stages at a time, between which no value leaves its register; of an odd number the first
    // one goes alone.
    int run = 1;
    if (floorLog2(static_cast<unsigned>(half)) % 2 == 1) {
        for (int i = 0; i < middle; ++i) {
            next[2 * i] = halfSums(z[i], z[i + middle]);
            next[2 * i + 1] = turn(halfDifferences(z[i], z[i + middle]), angles[2 * i]);
        }
        std::swap(z, next);
        run = 2;
    }
    for (; run < half; run *= 4) {
        const std::uint32_t* a = z;
        const std::uint32_t* b = z + middle / 2;
        std::uint32_t* out = next;
        for (int i = 0; i < middle / 2; i += run, out += 3 * run) {
            const std::uint32_t angleA = angles[2 * i];
            const std::uint32_t angleB = angles[2 * i + middle];
            const std::uint32_t angle = angles[4 * i];
            for (int k = run; k > 0; --k, ++a, ++b, ++out) {
                const std::uint32_t sumA = halfSums(a[0], a[middle]);
                const std::uint32_t sumB = halfSums(b[0], b[middle]);
                const std::uint32_t turnedA = turn(halfDifferences(a[0], a[middle]), angleA);
                const std::uint32_t turnedB = turn(halfDifferences(b[0], b[middle]), angleB);
                out[0] = halfSums(sumA, sumB);
                out[run] = halfSums(turnedA, turnedB);
                out[2 * run] = turn(halfDifferences(sumA, sumB), angle);
                out[3 * run] = turn(halfDifferences(turnedA, turnedB), angle);
            }
        }
        std::swap(z, next);
    }

    const int re = lowOf(z[0]);
    const int im = highOf(z[0]);
    points[0] = {narrow(re + im), 0};
    for (int k = 1; k < half; ++k) {
        const std::uint32_t sum = halfSums(z[k], z[half - k]);
        const std::uint32_t difference = halfDifferences(z[k], z[half - k]);
        const std::uint32_t odd = lowAndHigh(difference, sum);
        const std::uint32_t point =
            joined(narrowTo16(lowOf(sum) + (crossDifference(angles[k], odd) >> 15)),
                   narrowTo16(highOf(difference) - (sumOfProducts(angles[k], odd) >> 15)));
        std::memcpy(points + k, &point, sizeof point);
    }
    return narrow(re - im);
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
