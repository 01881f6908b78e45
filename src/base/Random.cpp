#include "base/Random.h"

#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <ctime>
#include <mutex>

#include "base/LimitedSums.h"

#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace QEL {

namespace {

/// The source of the seeds for all generators.
struct Seeds {
    std::mutex mutex;
    bool useSeed = false;
    int seed = 0;
    Random random{clockSeed()};

    /// Products and sums wrap at 32 bits.
    static double clockSeed() {
        const auto t = static_cast<std::uint32_t>(std::time(nullptr)) & 0x3FFFFFFF;
        const auto c = static_cast<std::uint32_t>(std::clock());
        return static_cast<double>(static_cast<std::int32_t>(t * c)) +
               static_cast<double>(static_cast<std::int32_t>(t + c));
    }
    static Seeds& get() {
        static Seeds& seeds = *new Seeds;
        return seeds;
    }
};

// All states of `addNoise` are below this number.
constexpr std::uint64_t kModulus = std::uint64_t{1} << 43;
constexpr std::uint64_t kShift = std::uint64_t{1} << 21;

#ifdef __x86_64__

#define WITH_AVX2 [[gnu::target("avx2")]]

/// The low 64 bits of four products. The shifts bring the high halves of both factors into place.
WITH_AVX2 inline __m256i product(__m256i a, __m256i b) {
    const __m256i crossed = _mm256_add_epi64(_mm256_mul_epu32(_mm256_srli_epi64(a, 32), b),
                                             _mm256_mul_epu32(a, _mm256_srli_epi64(b, 32)));
    return _mm256_add_epi64(_mm256_mul_epu32(a, b), _mm256_slli_epi64(crossed, 32));
}

/// Does a part of the work of `addNoise`: eight draws at a time, each computed from the state eight
/// draws before. Stops where a value would leave its range. Returns how many values are done.
WITH_AVX2 int addDrawsByEights(std::uint64_t& state, std::uint64_t step, int width,
                               const int* values, int n, int* out) {
    const __m256i mask = _mm256_set1_epi64x(kModulus - 1);
    const __m256i factor = _mm256_set1_epi64x(width);
    const __m256i middle = _mm256_set1_epi32(width * (65536 / 2));
    std::uint64_t first[8];
    std::uint64_t jump = 1;
    std::uint64_t next = state;
    for (std::uint64_t& s : first) {
        s = next = next * step & (kModulus - 1);
        jump = jump * step & (kModulus - 1);
    }
    const __m256i jumps = _mm256_set1_epi64x(static_cast<long long>(jump));
    const auto at = [&](int i) { return static_cast<long long>(first[i]); };
    __m256i odd = _mm256_set_epi64x(at(6), at(4), at(2), at(0));
    __m256i even = _mm256_set_epi64x(at(7), at(5), at(3), at(1));
    int i = 0;
    for (; i + 8 <= n; i += 8) {
        const __m256i draws =
            _mm256_or_si256(_mm256_srli_epi64(product(odd, factor), 27),
                            _mm256_slli_epi64(_mm256_srli_epi64(product(even, factor), 27), 32));
        __m256i noise = _mm256_sub_epi32(draws, middle);
        noise = _mm256_add_epi32(noise, _mm256_srli_epi32(noise, 31));
        const __m256i value = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(values + i));
        const __m256i sum = _mm256_add_epi32(value, noise);
        const __m256i overflow =
            _mm256_and_si256(_mm256_xor_si256(sum, value), _mm256_xor_si256(sum, noise));
        if (_mm256_movemask_ps(_mm256_castsi256_ps(overflow))) break;
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + i), sum);
        state = static_cast<std::uint64_t>(_mm256_extract_epi64(even, 3));
        odd = _mm256_and_si256(product(odd, jumps), mask);
        even = _mm256_and_si256(product(even, jumps), mask);
    }
    return i;
}

#endif

}  // namespace

Random::Random() {
    Seeds& seeds = Seeds::get();
    const std::lock_guard lock(seeds.mutex);
    if (seeds.useSeed) {
        start(seeds.seed);
        seeds.seed = static_cast<int>(uniform(0.0, 1000000000.0));
    } else {
        start(Seeds::clockSeed() + seeds.random.uniform(0.0, 100.0));
    }
}

Random::Random(double seed) { start(seed); }

void Random::start(double seed) {
    seedRegister_ = -std::llabs(saturate<long long>(seed));
    // Moves a seed that is a whole number or a short fraction: it would stay the same in each step,
    // and so would the draws.
    const auto fraction = [](double x) { return x - std::floor(x); };
    if (fraction(seed * 997.0) == fraction(seed)) seed += 0.987654321;
    seed_ = seed;
}

double Random::useSeed(double seed) {
    Seeds& seeds = Seeds::get();
    const std::lock_guard lock(seeds.mutex);
    const double before = seeds.useSeed ? static_cast<double>(seeds.seed | 1) : 0.0;
    seeds.useSeed = seed != 0.0;
    seeds.seed = saturate<int>(seed);
    return before;
}

double Random::uniform(double a, double b) {
    constexpr long long kBig = 1000000000;
    constexpr long long kSeed = 161803398;
    if (seedRegister_ < 1) {
        long long mj = (seedRegister_ + kSeed) % kBig;
        lagTable_[55] = mj;
        long long mk = 1;
        for (int i = 1; i <= 54; ++i) {
            const int ii = 21 * i % 55;
            lagTable_[ii] = mk;
            mk = mj - mk;
            if (mk < 0) mk += kBig;
            mj = lagTable_[ii];
        }
        for (int round = 0; round < 4; ++round) {
            for (int i = 1; i <= 55; ++i) {
                lagTable_[i] -= lagTable_[1 + (i + 30) % 55];
                if (lagTable_[i] < 0) lagTable_[i] += kBig;
            }
        }
        next_ = 0;
        nextLagged_ = 31;
        seedRegister_ = 1;
    }
    if (++next_ == 56) next_ = 1;
    if (++nextLagged_ == 56) nextLagged_ = 1;
    long long mj = (lagTable_[next_] - lagTable_[nextLagged_]) % kBig;
    if (mj < 0) mj += kBig;
    lagTable_[next_] = mj;
    return a + ((b - a) * 1e-9) * static_cast<double>(mj);
}

double Random::uniformFast(double a, double b) {
    const double x = seed_ * 997.0;
    // The same as `x - floor(x)`, but faster for small numbers, as they are after the first draw:
    // some processors have no instruction for `floor`.
    seed_ = x - (x >= 0.0 && x < 1e9 ? static_cast<double>(static_cast<int>(x)) : std::floor(x));
    return a + seed_ * (b - a);
}

void Random::addNoise(int width, const int* values, int n, int* out) {
    // When a draw was 512 or more before its whole part was cut off, it is a multiple of 2^-43. Its
    // product with 997 is exact then, so all later draws are such multiples, too, and integers can
    // compute the same faster. Since 997 is odd, their binary digits end in the same number of
    // zeros: either all noise has a fraction that is cut off, or none has.
    const double half = width / 2.0;
    int i = 0;
    const auto isExact = [&] {
        const double state = seed_ * static_cast<double>(kModulus);
        const double noise = seed_ * width * 65536.0;
        return seed_ >= 0.0 && seed_ < 1.0 && state == std::floor(state) &&
               noise != std::floor(noise);
    };
    for (; i < n && (width > 1000 || !isExact()); ++i) {
        out[i] = limitedSum(values[i], saturate<int>(uniformFast(-half, half) * 65536.0));
    }
    if (i == n) return;
    auto state = static_cast<std::uint64_t>(seed_ * static_cast<double>(kModulus));
    const std::uint32_t fastFactor = fastFactor_;
    const auto factor = static_cast<std::uint32_t>(width);
    const int middle = width * (65536 / 2);
#ifdef __x86_64__
    static const bool hasAvx2 = __builtin_cpu_supports("avx2");
    if (hasAvx2) i += addDrawsByEights(state, fastFactor, width, values + i, n - i, out + i);
#endif
    // The state is kept in the upper bits of two words. There it needs no mask, and the noise is
    // the word above.
    const auto upperHalf = [](std::uint64_t x) { return static_cast<std::uint32_t>(x >> 32); };
    state *= kShift;
    auto low = static_cast<std::uint32_t>(state);
    std::uint32_t high = upperHalf(state);
    const std::uint32_t highFactor = factor << 16;
    const std::uint64_t start = std::uint64_t{static_cast<std::uint32_t>(-middle)} << 32;
#pragma GCC unroll 8
    for (; i < n; ++i) {
        const std::uint64_t lowProduct = std::uint64_t{low} * fastFactor;
        low = static_cast<std::uint32_t>(lowProduct);
        high = high * fastFactor + upperHalf(lowProduct);
        const std::uint32_t carry = upperHalf(std::uint64_t{low} * highFactor);
        const auto noise = static_cast<std::int32_t>(
            upperHalf(std::uint64_t{high} * highFactor + (start | carry)));
        out[i] = limitedSum(values[i], noise + (noise < 0));
    }
    state = (std::uint64_t{high} << 32 | low) / kShift;
    seed_ = static_cast<double>(state) / static_cast<double>(kModulus);
}

double Random::gauss(double mean, double sigma) {
    double z;
    if (haveSpareGauss_) {
        z = spareGauss_;
        haveSpareGauss_ = false;
    } else {
        double x;
        double y;
        double r;
        do {
            x = uniform(-1.0, 1.0);
            y = uniform(-1.0, 1.0);
            r = y * y + x * x;
        } while (!(r < 1.0) || r == 0.0);
        const double f = std::sqrt(-2.0 * std::log(r) / r);
        spareGauss_ = x * f;
        haveSpareGauss_ = true;
        z = y * f;
    }
    return mean + z * sigma;
}

int Random::multinomial(const Vector<double>& cumulative) {
    const double u = uniform(0.0, 0.9999999999);
    for (int i = 0; i < cumulative.size(); ++i) {
        if (u < cumulative[i]) return i;
    }
    return -1;
}

unsigned int RandomInt::next() {
    return state_ =
               (multiplier_ * (state_ % quotient_) - remainder_ * (state_ / quotient_)) % modulus_;
}

float RandomInt::uniform(float a, float b) {
    return a + (static_cast<float>(next()) / static_cast<float>(modulus_)) * (b - a);
}

}  // namespace QEL
