#include "connect/FixedLayer.h"

#include <climits>
#include <cstring>

#include "base/SampledFunctions.h"
#include "base/VectorVariants.h"

#ifdef __ARM_FEATURE_SIMD32
#include <arm_acle.h>
#endif

namespace QEL {

namespace {

// A number x is 65536 * h + l with two signed halves, and a product x * x' >> 16 is
//     65536 * h * h' + h * l' + l * h' + (l * l' >> 16).
// Below 256.0 the sum of each term over 128 products fits 32 bits.

constexpr int kSmallLimit = 256 << 16;
constexpr int kBlock = 128;
constexpr int kPadding = 8;  // What a vector register holds.

bool isSmall(Fixed16 x) { return x.raw() > -kSmallLimit && x.raw() < kSmallLimit; }
short highHalf(Fixed16 x) {
    return static_cast<short>((static_cast<std::uint32_t>(x.raw()) + 0x8000) >> 16);
}
short lowHalf(Fixed16 x) { return static_cast<short>(x.raw()); }

#ifdef __ARM_FEATURE_SIMD32

/// Two products in one instruction.
std::int64_t multiplyBlock(const short* h, const short* l, const short* h2, const short* l2,
                           int n) {
    const auto pair = [](const short* from) {
        int16x2_t both;
        std::memcpy(&both, from, sizeof both);
        return both;
    };
    std::int32_t hh = 0;
    std::int32_t hl = 0;
    std::int32_t lh = 0;
    std::int32_t ll = 0;
    for (int k = 0; k < n; k += 2) {
        const int16x2_t highs = pair(h + k);
        const int16x2_t lows = pair(l + k);
        const int16x2_t highs2 = pair(h2 + k);
        const int16x2_t lows2 = pair(l2 + k);
        hh = __smlad(highs, highs2, hh);
        hl = __smlad(highs, lows2, hl);
        lh = __smlad(lows, highs2, lh);
        ll += static_cast<short>(lows) * static_cast<short>(lows2) >> 16;
        ll += (lows >> 16) * (lows2 >> 16) >> 16;
    }
    return std::int64_t{hh} * 65536 + hl + lh + ll;
}

#else

QEL_VECTOR_VARIANTS
std::int64_t multiplyBlock(const short* h, const short* l, const short* h2, const short* l2,
                           int n) {
    std::int32_t hh = 0;
    std::int32_t hl = 0;
    std::int32_t lh = 0;
    std::int32_t ll = 0;
    for (int k = 0; k < n; ++k) {
        hh += h[k] * h2[k];
        hl += h[k] * l2[k];
        lh += l[k] * h2[k];
        ll += static_cast<short>(l[k] * l2[k] >> 16);
    }
    return std::int64_t{hh} * 65536 + hl + lh + ll;
}

#endif

std::int64_t product(Fixed16 a, Fixed16 b) { return std::int64_t{a.raw()} * b.raw() >> 16; }

}  // namespace

void mulMT(Matrix<Fixed16>& out, const Matrix<Fixed16>& a, const Matrix<Fixed16>& b,
           bool extraColumn) {
    const int n = a.cols();
    const bool bias = b.cols() == n + 1;
    if (b.cols() != n && !bias) {
        QEL_THROW(IllegalArgumentException, "Mismatch between source matrices sizes");
    }
    out.resize(a.rows(), b.rows() + (extraColumn ? 1 : 0));
    out.fill(Fixed16::fromRaw(0));
    for (int i = 0; i < a.rows(); ++i) {
        for (int j = 0; j < b.rows(); ++j) {
            std::int64_t sum = bias ? b[j][n].raw() : 0;
            for (int k = 0; k < n; ++k) sum += product(a[i][k], b[j][k]);
            out[i][j] = Fixed16::fromRawSaturated(sum);
        }
    }
}

void tanh(Matrix<Fixed16>& m) {
    Fixed16* x = m.block().data();
    const int n = m.block().size();
    for (int i = 0; i < n; ++i) x[i] = sampledTanh(x[i]);
}

void loftmax(Matrix<Fixed16>& m) {
    if (m.rows() == 0 || m.cols() == 0) return;
    Fixed16* x = m[0];
    const int last = m.cols() - 1;
    Fixed16 highest = Fixed16::fromRaw(0);
    for (int c = 0; c < last; ++c) highest = max(highest, x[c]);
    x[last] = Fixed16::fromRaw(0);

    const std::int64_t top = highest.raw();
    std::int64_t sum = 0;
    for (int c = 0; c <= last; ++c) {
        sum += sampledExp(Fixed16::fromRawSaturated(x[c].raw() - top)).raw();
    }
    const std::int64_t all = sampledLog(Fixed16::fromRawSaturated(sum)).raw() + top;
    for (int c = 0; c <= last; ++c) x[c] = Fixed16::fromRawSaturated(all - x[c].raw());
}

FixedLayer::FixedLayer(int unitN, int inputN) : unitN_(unitN), inputN_(inputN) {
    const std::int64_t stride = (std::int64_t{inputN} + kPadding - 1) / kPadding * kPadding;
    if (stride * unitN > INT_MAX || 2 * stride > INT_MAX) {
        throwException(OutOfMemoryError("out of memory"));
    }
    stride_ = static_cast<int>(stride);
    high_ = Array<short>(static_cast<unsigned>(stride_ * unitN), 0);
    low_ = high_;
    biases_ = Array<Fixed16>(static_cast<unsigned>(unitN), Fixed16::fromRaw(0));
    input_ = Array<short>(static_cast<unsigned>(2 * stride_), 0);
}

void FixedLayer::setWeight(int unit, int input, Fixed16 weight) {
    const std::ptrdiff_t at = std::ptrdiff_t{unit} * stride_ + input;
    high_[at] = highHalf(weight);
    low_[at] = lowHalf(weight);
    areSmall_ = areSmall_ && isSmall(weight);
}

Fixed16 FixedLayer::getWeight(int unit, int input) const {
    const std::ptrdiff_t at = std::ptrdiff_t{unit} * stride_ + input;
    return Fixed16::fromRaw(static_cast<int>((static_cast<std::uint32_t>(high_[at]) << 16) +
                                             static_cast<std::uint32_t>(low_[at])));
}

void FixedLayer::evaluate(const Fixed16* in, int n, Fixed16* out) {
    short* high = input_.data();
    short* low = high + stride_;
    bool inputIsSmall = true;
    for (int k = 0; k < inputN_; ++k) {
        high[k] = highHalf(in[k]);
        low[k] = lowHalf(in[k]);
        inputIsSmall = inputIsSmall & isSmall(in[k]);
    }
    for (int u = 0; u < unitN_; ++u) {
        std::int64_t sum = n > inputN_ ? product(in[inputN_], biases_[u]) : biases_[u].raw();
        if (areSmall_ && inputIsSmall) {
            const std::ptrdiff_t row = std::ptrdiff_t{u} * stride_;
            for (int k = 0; k < stride_; k += kBlock) {
                sum += multiplyBlock(high + k, low + k, high_.data() + row + k,
                                     low_.data() + row + k, std::min(kBlock, stride_ - k));
            }
        } else {
            for (int k = 0; k < inputN_; ++k) sum += product(in[k], getWeight(u, k));
        }
        out[u] = Fixed16::fromRawSaturated(sum);
    }
}

}  // namespace QEL
