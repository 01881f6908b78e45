/*
 * Computes the spectrum of real samples by way of a complex transform of half the length, and
 * supplies integer logarithms and a Hamming window. Two neighbouring samples make one complex
 * number. These numbers are scaled up as far as they have room, pass through log2(n / 2) stages
 * that each halve them, and are then separated into the points of the real spectrum. The stages
 * write from one buffer to the other in an order that leaves the result sorted, without a bit
 * reversal. The variant for four pairs at a time must round and limit exactly like the one for
 * single pairs, or their results differ.
 */
#include "feature/FixedFft.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

#include "base/FixedPointNumber.h"
#include "base/PairsOf16Bits.h"
#include "base/VectorVariants.h"

#ifdef __x86_64__
#include <emmintrin.h>
#endif

namespace QEL {

namespace {

/// The tables for a transform of n points.
struct Tables {
    /// Cosine and sine of 2 pi t / n as a pair, for t below n / 2.
    std::vector<std::uint32_t> angles;

    explicit Tables(int n) {
        const auto sine = [n](int t) {
            return static_cast<int>(
                std::lround(32767.0 * std::sin(2.0 * std::numbers::pi * t / n)));
        };
        // The sine a quarter turn ahead is the cosine: t = 0 gives the pair (32767, 0).
        for (int t = 0; t < n / 2; ++t) angles.push_back(pairOf(sine(t + n / 4), sine(t)));
#ifdef __x86_64__
        for (std::uint32_t angle : angles) {
            crossedAngles.push_back(pairOf(-highOf(angle), lowOf(angle)));
        }
        // The order is that in which takeStage reads: eight entries for four numbers, so n / 2
        // entries a stage. The angle is constant within a run: with run = 4, k = 5 takes entry 2 *
        // (5 - 1) = 8.
        for (int run = 1; run < n / 2; run *= 2) {
            for (int i = 0; i < n / 4; i += 4) {
                for (const auto* from : {&angles, &crossedAngles}) {
                    for (int k = i; k < i + 4; ++k) {
                        turns.push_back((*from)[static_cast<std::size_t>(2 * (k - k % run))]);
                    }
                }
            }
        }
#endif
    }

#ifdef __x86_64__
    /// The sums of products with these are the imaginary parts.
    std::vector<std::uint32_t> crossedAngles;
    /// Four angles and four crossed angles by turns, for all stages.
    std::vector<std::uint32_t> turns;
#endif

    // Builds a table at its first use and never deletes it, so it stays valid while static objects
    // are destroyed. Any length not named here gets the table for 1024, so n must be one that
    // isSupported accepts.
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

/// Turns a complex value by an angle.
std::uint32_t turn(std::uint32_t x, std::uint32_t angle) {
    // Multiplies by cosine minus i times sine, the direction of a forward transform. The tables
    // hold 32767 for 1 but the shift divides by 32768, so even angle 0 turns 1000 into 999. Two
    // products can add up to more than 16 bits, hence the narrowing.
    return joined(narrowTo16(sumOfProducts(x, angle) >> 15),
                  narrowTo16(crossDifference(angle, x) >> 15));
}

/// By how many bits samples up to `highest` can be shifted left. Takes that into account in the
/// exponent.
int headroom(int highest, int n, std::int8_t& exponent) {
    // Each stage halves the values, so the result is divided by 2 to the power of the stages, less
    // the shift made here. With n = 512 and a highest sample of 1000, five doublings reach 32000,
    // and the exponent grows by 8 - 5 = 3. Silence isn't shifted, which also keeps the loop
    // finite.
    const int stages = floorLog2(static_cast<unsigned>(n / 2));
    int shift = 0;
    while (highest > 0 && highest <= 16382 && shift < stages) {
        highest *= 2;
        ++shift;
    }
    exponent = static_cast<std::int8_t>(exponent + stages - shift);
    return shift;
}

/// Inlined for each length that is known beforehand, which takes fewer instructions.
[[gnu::always_inline]] inline std::int16_t transformWith(const std::int16_t* samples,
                                                         ComplexFreqPoint* points,
                                                         std::int8_t& exponent, int n) {
    const Tables& tables = Tables::get(n);
    const std::uint32_t* angles = tables.angles.data();
    const int half = n / 2;
    const int middle = half / 2;

    std::uint32_t buffers[2][512];
    std::uint32_t* z = buffers[0];
    std::uint32_t* next = buffers[1];
    // Even samples land in the low halves as real parts and odd ones in the high halves as
    // imaginary parts, which relies on little-endian order.
    std::memcpy(z, samples, static_cast<std::size_t>(n) * sizeof *samples);
    std::uint32_t highest = 0;
    std::uint32_t lowest = 0;
#pragma GCC unroll 8
    for (int i = 0; i < half; ++i) {
        highest = maxOfPairs(highest, z[i]);
        lowest = minOfPairs(lowest, z[i]);
    }
    // The negation is done in int, where -32768 becomes 32768 without overflow.
    const int magnitude =
        std::max({lowOf(highest), highOf(highest), -lowOf(lowest), -highOf(lowest)});
    const int shift = headroom(magnitude, n, exponent);
    // Clears bits that the shift moves from the low number into the high one.
    const std::uint32_t kept = ~(((1u << shift) - 1) << 16);
    const auto shifted = [shift, kept](std::uint32_t x) { return x << shift & kept; };
    // Does two stages at a time, so that values stay in registers between them. With an odd number
    // of stages, the first one goes alone.
    const auto takeTwoStages = [=](std::uint32_t a, std::uint32_t aMiddle, std::uint32_t b,
                                   std::uint32_t bMiddle, std::uint32_t angleA,
                                   std::uint32_t angleB, std::uint32_t angle, std::uint32_t* out,
                                   int run) {
        // The first stage pairs numbers that are `middle` apart. The second pairs its results for
        // a with those for b, just as if they had been stored in between. Halving at every step
        // keeps sums within 16 bits.
        const std::uint32_t sumA = halfSums(a, aMiddle);
        const std::uint32_t sumB = halfSums(b, bMiddle);
        const std::uint32_t turnedA = turn(halfDifferences(a, aMiddle), angleA);
        const std::uint32_t turnedB = turn(halfDifferences(b, bMiddle), angleB);
        out[0] = halfSums(sumA, sumB);
        out[run] = halfSums(turnedA, turnedB);
        out[2 * run] = turn(halfDifferences(sumA, sumB), angle);
        out[3 * run] = turn(halfDifferences(turnedA, turnedB), angle);
    };
    int run;
    // Among the supported lengths only 512 has an even number of stages, 8; 64, 256 and 1024 have
    // 5, 7 and 9.
    if (floorLog2(static_cast<unsigned>(half)) % 2 == 1) {
        for (int i = 0; i < middle; ++i) {
            const std::uint32_t a = shifted(z[i]);
            const std::uint32_t b = shifted(z[i + middle]);
            next[2 * i] = halfSums(a, b);
            next[2 * i + 1] = turn(halfDifferences(a, b), angles[2 * i]);
        }
        run = 2;
    } else {
        const std::uint32_t* a = z;
        const std::uint32_t* b = z + middle / 2;
        for (int i = 0; i < middle / 2; ++i) {
            takeTwoStages(shifted(a[i]), shifted(a[i + middle]), shifted(b[i]),
                          shifted(b[i + middle]), angles[2 * i], angles[2 * i + middle],
                          angles[4 * i], next + 4 * i, 1);
        }
        run = 4;
    }
    std::swap(z, next);
    // `run` is the length of the finished pieces and grows fourfold with each pass. For n = 64 it
    // takes the values 2 and 8, and 32 ends the loop.
    for (; run < half; run *= 4) {
        const std::uint32_t* a = z;
        const std::uint32_t* b = z + middle / 2;
        std::uint32_t* out = next;
        // The inner loop has moved `out` by one run already; the other three runs were written
        // through the offsets in takeTwoStages.
        for (int i = 0; i < middle / 2; i += run, out += 3 * run) {
            const std::uint32_t angleA = angles[2 * i];
            const std::uint32_t angleB = angles[2 * i + middle];
            const std::uint32_t angle = angles[4 * i];
            for (int k = run; k > 0; --k, ++a, ++b, ++out) {
                takeTwoStages(a[0], a[middle], b[0], b[middle], angleA, angleB, angle, out, run);
            }
        }
        std::swap(z, next);
    }

    // The first point and the one in the middle of the spectrum are both real and depend on z[0]
    // alone: they are the sum and the difference of its parts.
    const int re = lowOf(z[0]);
    const int im = highOf(z[0]);
    points[0] = {FixedFft::narrow(re + im), 0};
    // Each step makes two points at equal distances from the middle.
    for (int k = 1; k <= middle; ++k) {
        const std::uint32_t a = z[k];
        const std::uint32_t b = z[half - k];
        const std::uint32_t sum = halfSums(a, b);
        // Separates the spectra of the even and the odd samples. The even one has its real part in
        // `sum` and its imaginary part in `difference`; `odd` collects the other two halves, which
        // are turned by the angle of the point and added.
        const auto put = [&](int to, std::uint32_t difference) {
            const std::uint32_t angle = angles[to];
            const std::uint32_t odd = lowAndHigh(difference, sum);
            const std::uint32_t point =
                joined(narrowTo16(lowOf(sum) + (crossDifference(angle, odd) >> 15)),
                       narrowTo16(highOf(difference) - (sumOfProducts(angle, odd) >> 15)));
            std::memcpy(points + to, &point, sizeof point);
        };
        // The second difference isn't the first one negated, because halves round down: 3 and 2
        // give 0 one way and -1 the other. At k = middle both calls write the same point.
        put(k, halfDifferences(a, b));
        put(half - k, halfDifferences(b, a));
    }
    return FixedFft::narrow(re - im);
}

}  // namespace

std::int16_t FixedFft::transformPairs(const std::int16_t* samples, ComplexFreqPoint* points,
                                      std::int8_t& exponent, int n) {
    // The literal lets the compiler fix the loop bounds and drop the branch for an odd number of
    // stages. Both calls compute the same.
    return n == 512 ? transformWith(samples, points, exponent, 512)
                    : transformWith(samples, points, exponent, n);
}

#ifdef __x86_64__

namespace {

// The functions of PairsOf16Bits.h for four pairs at a time.

__m128i halfSums(__m128i a, __m128i b) {
    // Common bits count fully and differing bits half, so the sum never needs a 17th bit: 32767
    // and 32765 give 32765 + 1 = 32766.
    return _mm_add_epi16(_mm_and_si128(a, b), _mm_srai_epi16(_mm_xor_si128(a, b), 1));
}

__m128i halfDifferences(__m128i a, __m128i b) {
    // Rounds down as well: for 3 and -2 this is -2 - (-4) = 2.
    return _mm_sub_epi16(_mm_srai_epi16(_mm_xor_si128(a, b), 1), _mm_andnot_si128(a, b));
}

__m128i joined(__m128i low, __m128i high) {
    // Packing also limits the values to 16 bits, as narrowTo16 does for a single pair.
    const __m128i narrow = _mm_packs_epi32(low, high);
    return _mm_unpacklo_epi16(narrow, _mm_srli_si128(narrow, 8));
}

__m128i load(const std::uint32_t* from) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
}

void store(void* to, __m128i x) { _mm_storeu_si128(static_cast<__m128i*>(to), x); }

/// Computes one stage. Sums and turned differences are stored by turns, in runs of `run` numbers.
QEL_VECTOR_VARIANTS void takeStage(const std::uint32_t* z, std::uint32_t* out, int middle, int run,
                                   const std::uint32_t* turns) {
    for (int i = 0; i < middle; i += 4, turns += 8) {
        const __m128i a = load(z + i);
        const __m128i b = load(z + middle + i);
        const __m128i sum = halfSums(a, b);
        const __m128i difference = halfDifferences(a, b);
        const __m128i turned =
            joined(_mm_srai_epi32(_mm_madd_epi16(difference, load(turns)), 15),
                   _mm_srai_epi32(_mm_madd_epi16(difference, load(turns + 4)), 15));
        if (run == 1) {
            store(out + 2 * i, _mm_unpacklo_epi32(sum, turned));
            store(out + 2 * i + 4, _mm_unpackhi_epi32(sum, turned));
        } else if (run == 2) {
            store(out + 2 * i, _mm_unpacklo_epi64(sum, turned));
            store(out + 2 * i + 4, _mm_unpackhi_epi64(sum, turned));
        } else {
            // Removes the position within the run, which 2 * i counts twice. With run = 8 and i =
            // 12 the sums go to 24 - 4 = 20 and the turned differences to 28. This needs runs of
            // at least four, so shorter ones are interleaved above.
            std::uint32_t* const to = out + 2 * i - (i & (run - 1));
            store(to, sum);
            store(to + run, turned);
        }
    }
}

}  // namespace

QEL_VECTOR_VARIANTS std::int16_t FixedFft::transform(const std::int16_t* samples,
                                                     ComplexFreqPoint* points,
                                                     std::int8_t& exponent, int n) {
    const Tables& tables = Tables::get(n);
    const int half = n / 2;
    const int middle = half / 2;
    // Has room beyond the 512 numbers of the longest transform, since z[half] is written too.
    std::uint32_t buffers[2][516];
    std::uint32_t* z = buffers[0];
    std::uint32_t* next = buffers[1];
    std::memcpy(z, samples, static_cast<std::size_t>(n) * sizeof *samples);
    __m128i highest = _mm_setzero_si128();
    __m128i lowest = _mm_setzero_si128();
    for (int i = 0; i < half; i += 4) {
        highest = _mm_max_epi16(highest, load(z + i));
        lowest = _mm_min_epi16(lowest, load(z + i));
    }
    std::int16_t limits[16];
    store(limits, highest);
    store(limits + 8, lowest);
    int magnitude = 0;
    for (const int limit : limits) magnitude = std::max(magnitude, std::abs(limit));
    const __m128i shift = _mm_cvtsi32_si128(headroom(magnitude, n, exponent));
    // Shifts each 16-bit number separately, so no bits cross from the low half into the high one.
    for (int i = 0; i < half; i += 4) store(z + i, _mm_sll_epi16(load(z + i), shift));

    const std::uint32_t* turns = tables.turns.data();
    for (int run = 1; run < half; run *= 2, turns += half) {
        takeStage(z, next, middle, run, turns);
        std::swap(z, next);
    }

    const int re = lowOf(z[0]);
    const int im = highOf(z[0]);
    // The spectrum is periodic, so the mirror image of number 0 is number `half`. With this copy
    // the first step needs no special case.
    z[half] = z[0];
    const __m128i lowHalves = _mm_set1_epi32(0xFFFF);
    for (int k = 0; k < half; k += 4) {
        const __m128i x = load(z + k);
        // Loads the four mirrored numbers and reverses them: k = 0 gives those at half, half - 1,
        // half - 2 and half - 3.
        const __m128i mirrored = _mm_shuffle_epi32(load(z + half - k - 3), 0x1B);
        const __m128i sum = halfSums(x, mirrored);
        const __m128i difference = halfDifferences(x, mirrored);
        const __m128i odd =
            _mm_or_si128(_mm_and_si128(lowHalves, difference), _mm_andnot_si128(lowHalves, sum));
        const __m128i re = _mm_madd_epi16(odd, load(&tables.crossedAngles[std::size_t(k)]));
        const __m128i im = _mm_madd_epi16(odd, load(&tables.angles[std::size_t(k)]));
        // Shifting up and down again extends the sign of the low half to 32 bits.
        const __m128i evenRe = _mm_srai_epi32(_mm_slli_epi32(sum, 16), 16);
        const __m128i evenIm = _mm_srai_epi32(difference, 16);
        store(points + k, joined(_mm_add_epi32(evenRe, _mm_srai_epi32(re, 15)),
                                 _mm_sub_epi32(evenIm, _mm_srai_epi32(im, 15))));
    }
    // Must follow the loop, whose first step stores another value in points[0].
    points[0] = {narrow(re + im), 0};
    return narrow(re - im);
}

#else

std::int16_t FixedFft::transform(const std::int16_t* samples, ComplexFreqPoint* points,
                                 std::int8_t& exponent, int n) {
    return transformPairs(samples, points, exponent, n);
}

#endif

namespace {

struct LogTables {
    int mantissa[257] = {};  // 4096 * ln i.
    int exponent[63];        // 4096 * ln 2^(i - 31).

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
    // Entry 39 is the logarithm of 2^8, so 0 gives -22713. Entry 0 of the mantissas is 0.
    if (x == 0) return tables.mantissa[0] - tables.exponent[39];
    // Scales x to between 128 and 256 and corrects for that with a power of two. For x = 1000, b
    // is 10 and m is 250, which gives 22615 + 5678 = 28293. Taking the width of x - 1 keeps powers
    // of two exact: they have m = 256, the last entry.
    const int b = std::bit_width(x - 1);
    const std::uint32_t m = b < 8 ? x << (8 - b) : x >> (b - 8);
    return tables.mantissa[m] - tables.exponent[39 - b];
}

Array<short> FixedFft::hamming(int n) {
    Array<short> window(static_cast<unsigned>(n));
    for (int i = 0; i < n; ++i) {
        // Dividing by n - 1 makes both ends equal, 2621 each. A single value would divide by zero,
        // so it gets phase 0.
        const double phase = n > 1 ? 2.0 * std::numbers::pi * i / (n - 1) : 0.0;
        // Halves are rounded down.
        window[i] = static_cast<short>(std::ceil((0.54 - 0.46 * std::cos(phase)) * 32767 - 0.5));
    }
    return window;
}

}  // namespace QEL
