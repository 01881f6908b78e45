#pragma once

#include "base/Array.h"
#include "base/Matrix.h"
#include "base/MemoryReport.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Vector.h"

namespace QEL {

/// Diagonal Gaussians as pairs of codes: 8 bits for each mean, on one range for all dimensions, and
/// 6 bits for each inverse sigma. A frame is coded once; its distances are then sums of integers.
class GaussDiagArray8Linear {
public:
    static constexpr int kMaxDimN = 128;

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

    float getMeanScalar(int g, int d) const {
        return meanMin + meanRange * 0.003921569f * static_cast<float>(codesOf(g)[2 * d]);
    }
    float getIsigma(int g, int d) const {
        return isigmaScale * 0.015873017f * static_cast<float>(codesOf(g)[2 * d + 1]);
    }
    /// How far a value is from the mean, in units of which the cost is the square.
    float deviation(float x, int g, int d) const {
        float u = x - meanMin;
        u -= meanRange * 0.003921569f * static_cast<float>(codesOf(g)[2 * d]);
        return u * getIsigma(g, d);
    }
    void getMean(int g, Vector<float>& out) const;
    void setMean(int g, const Vector<float>& mean);
    void getInvCov(int g, Vector<float>& out) const;
    void setInvCov(int g, const Vector<float>& ivar);

    /// Codes the frame's first values like means.
    void prepareFeature(const float* x, unsigned char (&out)[kMaxDimN]) const;

    /// The start plus the distance of a coded frame, or some number from the threshold on when that
    /// is reached.
    long long distance(const unsigned char* frame, int g, long long start,
                       long long threshold) const {
        const unsigned char* c = codesOf(g);
        long long sum = start;
        int d = 0;
        // Four terms fit 32 bits.
        for (; d + 4 <= dimN && sum < threshold; d += 4, c += 8) {
            sum += term(frame, c, d, 0) + term(frame, c, d, 1) + term(frame, c, d, 2) +
                   term(frame, c, d, 3);
        }
        for (; d < dimN && sum < threshold; ++d, c += 2) sum += term(frame, c, d, 0);
        return sum;
    }

    friend void swap(GaussDiagArray8Linear& a, GaussDiagArray8Linear& b) {
        std::swap<GaussDiagArray8Linear>(a, b);
    }

private:
    static unsigned int term(const unsigned char* frame, const unsigned char* codes, int d, int i) {
        const int x = codes[2 * i + 1] * (frame[d + i] - codes[2 * i]);
        return static_cast<unsigned int>(x * x);
    }
    const unsigned char* codesOf(int g) const {
        return codes.data() + static_cast<long>(g) * stride;
    }
    unsigned char* codesOf(int g) { return codes.data() + static_cast<long>(g) * stride; }
    unsigned char meanCode(float x) const;
    unsigned char isigmaCode(float ivar) const;
    void initGaussianStorage_();
    void commonEndOfConstructors();

    int stride = 0;  ///< Bytes of a Gaussian.
    int dimN = 0;
    int gaussN = 0;
    Array<unsigned char> codes;  ///< For each dimension the mean, then the inverse sigma.
    float meanMin = 0.0f;
    float meanMax = 1.0f;
    float meanRange = 1.0f;
    float isigmaMax = 1.0f;
    float isigmaScale = 1.0f;
    float distScale = 0.0f;
};

}  // namespace QEL
