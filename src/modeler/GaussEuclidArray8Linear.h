#pragma once

#include "base/Array.h"
#include "base/Matrix.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Vector.h"
#include "modeler/LinearRange.h"

namespace QEL {

/// Means as codes of 8 bits, on one range for all dimensions.
class GaussEuclidArray8Linear {
public:
    static constexpr int kMaxDimN = 128;

    GaussEuclidArray8Linear() = default;
    explicit GaussEuclidArray8Linear(ObjectInputStream* in);
    /// Takes over only these Gaussians, in this order.
    GaussEuclidArray8Linear(const GaussEuclidArray8Linear& source, const Array<int>& gaussians);
    /// The quantile is the share of all values that lies outside the range of the codes.
    GaussEuclidArray8Linear(const Matrix<float>& means, float quantil);
    void write(ObjectOutputStream* out) const;

    int getDimN() const { return dimN_; }
    int getGaussN() const { return gaussN_; }
    /// One unit of distance, as the square of a feature value.
    float getStepSquared() const { return values_.step() * values_.step(); }
    Vector<float> getMean(int gauss) const;
    void setMean(int gauss, const Vector<float>& mean);

    /// Codes the first n values like means; the codes of further dimensions are 0.
    void prepareFeature(const float* x, unsigned char (&out)[kMaxDimN], int n) const;
    /// `start` plus `factor` times the distance of a coded frame. Once that reaches the limit, any
    /// number from the limit on.
    long long distance(const unsigned char* frame, int gauss, long long start, int factor,
                       long long limit) const;

    friend void swap(GaussEuclidArray8Linear& a, GaussEuclidArray8Linear& b) {
        std::swap<GaussEuclidArray8Linear>(a, b);
    }

private:
    unsigned char* codesOf(int gauss) {
        return codes_.data() + static_cast<std::ptrdiff_t>(gauss) * dimN_;
    }
    const unsigned char* codesOf(int gauss) const {
        return codes_.data() + static_cast<std::ptrdiff_t>(gauss) * dimN_;
    }
    void initGaussianStorage_();

    int dimN_ = 0;
    int gaussN_ = 0;
    Array<unsigned char> codes_;
    LinearRange<255> values_;
};

}  // namespace QEL
