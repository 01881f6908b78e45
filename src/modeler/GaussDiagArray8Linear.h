#pragma once

#include <cmath>

#include "base/Array.h"
#include "base/Matrix.h"
#include "base/MemoryReport.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Vector.h"
#include "modeler/LinearRange.h"

#ifdef __x86_64__
#include <emmintrin.h>
#endif

namespace QEL {

/// A coded frame in the form that is compared fastest with many Gaussians.
class ScoringFrame {
public:
    static constexpr int kMaxDimN = 128;

    ScoringFrame() = default;
    ScoringFrame(const unsigned char* frameCodes, int dimN) {
        std::copy_n(frameCodes, dimN, codes);
    }

private:
    friend class GaussDiagArray8Linear;

#ifdef __x86_64__
    alignas(16) short codes[kMaxDimN] = {};
#else
    unsigned char codes[kMaxDimN] = {};
#endif
};

/// Diagonal Gaussians as pairs of codes: 8 bits for each mean, on one range for all dimensions, and
/// 6 bits for each inverse sigma. A frame is coded once; its distances are then sums of integers.
class GaussDiagArray8Linear {
public:
    static constexpr int kMaxDimN = ScoringFrame::kMaxDimN;
    static constexpr int kMaxGaussN = 1 << 22;

    GaussDiagArray8Linear() = default;
    explicit GaussDiagArray8Linear(ObjectInputStream* in);
    /// The quantiles are the parts of all values that lie outside the ranges of the codes.
    GaussDiagArray8Linear(const Matrix<float>& means, const Matrix<float>& ivars, float meanQuantil,
                          float ivarQuantil);

    void copyContentsFrom(const GaussDiagArray8Linear& src) { *this = src; }
    /// Takes over only these Gaussians, in this order.
    void copyContentsFrom(const GaussDiagArray8Linear& src, const Array<unsigned int>& rows);
    void write(ObjectOutputStream* out) const;
    void reportMemoryLocal(const RefObject* owner, MemoryReport* report) const;

    int getDimN() const { return dimN; }
    int getGaussN() const { return gaussN; }
    /// What one unit of distance costs.
    float getDistScale() const { return distScale; }

    float getMeanScalar(int g, int d) const { return meanRange.valueOf(codesOf(g)[2 * d]); }
    float getIsigma(int g, int d) const { return isigmaRange.valueOf(codesOf(g)[2 * d + 1]); }
    /// What each dimension of a frame adds to the cost.
    void squaredDeviations(const float* x, int g, float* out) const {
        const unsigned char* c = codesOf(g);
        const int n = dimN;
        const float min = meanRange.min;
        const float meanStep = meanRange.step();
        const float isigmaStep = isigmaRange.step();
        for (int d = 0; d < n; ++d) {
            const float u = x[d] - min - meanStep * static_cast<float>(c[2 * d]);
            const float e = u * (isigmaStep * static_cast<float>(c[2 * d + 1]));
            out[d] = e * e;
        }
    }
    void getMean(int g, Vector<float>& out) const;
    void setMean(int g, const Vector<float>& mean);
    void getInvCov(int g, Vector<float>& out) const;
    void setInvCov(int g, const Vector<float>& ivar);

    /// Codes the frame's first values like means.
    void prepareFeature(const float* x, unsigned char (&out)[kMaxDimN]) const;

    // Costs as distances and back. What doesn't fit becomes the nearest limit.
    int toDistance(int rawCost) const;
    /// May differ from the other in the last bit.
    Vector<int> toDistances(const Vector<float>& costs) const;
    ModelScore toCost(int distance) const {
        return ModelScore::fromRaw(
            saturate<int>(static_cast<float>(distance) * (distScale * 256.0f)));
    }

    /// The start plus the distance of a coded frame, at most 2^31 - 1. Looks no further once that
    /// reaches the threshold.
    int distance(const unsigned char* frame, int g, int start, int threshold) const {
        if (start >= threshold) return start;
        // Up to the threshold there is never more room than 32 bits hold, nor are four terms more.
        std::uint32_t room =
            static_cast<std::uint32_t>(threshold) - static_cast<std::uint32_t>(start);
        const auto beyond = [&](std::uint32_t terms) {
            return static_cast<int>(
                std::min<long long>(std::int64_t{threshold} + (terms - room), INT_MAX));
        };
        const unsigned char* c = codesOf(g);
        int d = 0;
        for (; d + 4 <= dimN; d += 4, c += 8) {
            const std::uint32_t terms = term(frame + d, c, 0) + term(frame + d, c, 1) +
                                        term(frame + d, c, 2) + term(frame + d, c, 3);
            if (terms >= room) return beyond(terms);
            room -= terms;
        }
        if (d + 2 <= dimN) {
            const std::uint32_t terms = term(frame + d, c, 0) + term(frame + d, c, 1);
            if (terms >= room) return beyond(terms);
            room -= terms;
            d += 2;
            c += 4;
        }
        if (d < dimN) {
            const std::uint32_t terms = term(frame + d, c, 0);
            if (terms >= room) return beyond(terms);
            room -= terms;
        }
        return static_cast<int>(static_cast<std::uint32_t>(threshold) - room);
    }

    /// The same number whenever that is below the threshold.
    int distance(const ScoringFrame& frame, int g, int start, int threshold) const {
#ifdef __x86_64__
        return static_cast<int>(std::min<long long>(start + fullDistance(frame, g), INT_MAX));
#else
        return distance(frame.codes, g, start, threshold);
#endif
    }

    friend void swap(GaussDiagArray8Linear& a, GaussDiagArray8Linear& b) {
        std::swap<GaussDiagArray8Linear>(a, b);
    }

private:
    static std::uint32_t term(const unsigned char* frame, const unsigned char* codes, int i) {
        const int x = codes[2 * i + 1] * (frame[i] - codes[2 * i]);
        return static_cast<std::uint32_t>(x * x);
    }
#ifdef __x86_64__
    // Eight dimensions at once: with 16 bits for each pair of codes, the mean is the low byte and
    // the inverse sigma the high one.
    long long fullDistance(const ScoringFrame& frame, int g) const {
        const unsigned char* c = codesOf(g);
        const auto terms = [&](int d, __m128i mask) {
            const __m128i pairs =
                _mm_and_si128(_mm_loadu_si128(reinterpret_cast<const __m128i*>(c + 2 * d)), mask);
            const __m128i x = _mm_load_si128(reinterpret_cast<const __m128i*>(frame.codes + d));
            const __m128i diff = _mm_sub_epi16(x, _mm_and_si128(pairs, _mm_set1_epi16(255)));
            const __m128i deviation = _mm_mullo_epi16(diff, _mm_srli_epi16(pairs, 8));
            return _mm_madd_epi16(deviation, deviation);
        };
        __m128i sums = _mm_setzero_si128();
        for (int d = 0; d < dimN;) {
            // A lane of 32 bits holds the terms of 16 dimensions.
            const int end = std::min(dimN, d + 64);
            __m128i lanes = _mm_setzero_si128();
            for (; d + 8 <= end; d += 8) {
                lanes = _mm_add_epi32(lanes, terms(d, _mm_set1_epi16(-1)));
            }
            if (d < end) {
                // Behind the last dimension stands the next Gaussian.
                const __m128i mask = _mm_cmplt_epi16(_mm_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7),
                                                     _mm_set1_epi16(static_cast<short>(end - d)));
                lanes = _mm_add_epi32(lanes, terms(d, mask));
                d = end;
            }
            sums = _mm_add_epi64(sums, _mm_srli_epi64(lanes, 32));
            sums = _mm_add_epi64(sums, _mm_and_si128(lanes, _mm_set1_epi64x(0xFFFFFFFF)));
        }
        return _mm_cvtsi128_si64(_mm_add_epi64(sums, _mm_unpackhi_epi64(sums, sums)));
    }
#endif
    const unsigned char* codesOf(int g) const {
        return codes.data() + static_cast<std::ptrdiff_t>(g) * stride;
    }
    unsigned char* codesOf(int g) { return codes.data() + static_cast<std::ptrdiff_t>(g) * stride; }
    unsigned char isigmaCode(float ivar) const { return isigmaRange.codeOf(std::sqrt(ivar)); }
    void initGaussianStorage_();
    void commonEndOfConstructors();

    int stride = 0;  ///< Bytes of a Gaussian.
    int dimN = 0;
    int gaussN = 0;
    /// For each dimension the mean, then the inverse sigma. Some spare bytes end it.
    Array<unsigned char> codes;
    LinearRange<255> meanRange;
    LinearRange<63> isigmaRange;  ///< From 0 on.
    float distScale = 0.0f;
};

}  // namespace QEL
