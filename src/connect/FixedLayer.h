#pragma once

#include "base/Matrix.h"

namespace QEL {

// Networks in 16.16 fixed point, with integers only: the same on every processor. Sums that leave
// the range stop at its limits.

/// Computes out = a * b^T. When b has one column more than a, that is a bias. When `out` has one
/// column more than needed, that stays 0.
void mulMT(Matrix<Fixed16>& out, const Matrix<Fixed16>& a, const Matrix<Fixed16>& b,
           bool extraColumn);
void tanh(Matrix<Fixed16>& m);
/// Turns the first row's scores into costs, -ln of the classes' probabilities. The last column is a
/// class with the score 0.
void loftmax(Matrix<Fixed16>& m);

/// The weights of a layer, in a form that multiplies quickly: `evaluate` gives what `mulMT` gives,
/// bit for bit. Serves one thread at a time.
class FixedLayer {
public:
    FixedLayer() = default;
    /// Makes a layer whose weights are all 0.
    FixedLayer(int unitN, int inputN);

    int getUnitN() const { return unitN_; }
    int getInputN() const { return inputN_; }

    /// Sets all weights from calls of `next`, unit by unit. Each unit has the weights of its inputs
    /// first, then its bias.
    template <class F>
    void fill(F next) {
        areSmall_ = true;
        for (int u = 0; u < unitN_; ++u) {
            for (int k = 0; k < inputN_; ++k) setWeight(u, k, next());
            biases_[u] = next();
        }
    }
    /// Calls f(weight) in the same order.
    template <class F>
    void forEach(F f) const {
        for (int u = 0; u < unitN_; ++u) {
            for (int k = 0; k < inputN_; ++k) f(getWeight(u, k));
            f(biases_[u]);
        }
    }

    /// Writes the sum of each unit. An input beyond `inputN` has the bias as its weight.
    void evaluate(const Fixed16* in, int n, Fixed16* out);

private:
    void setWeight(int unit, int input, Fixed16 weight);
    Fixed16 getWeight(int unit, int input) const;

    int unitN_ = 0;
    int inputN_ = 0;
    int stride_ = 0;     // The length of a row below. Zeros fill it up, which saves a further loop.
    Array<short> high_;  // Each weight is 65536 * high + low, both with a sign.
    Array<short> low_;
    Array<Fixed16> biases_;
    bool areSmall_ = true;  // All weights are so small that sums of their products fit 32 bits.
    Array<short> input_;    // The inputs of `evaluate`: first their high halves, then the low ones.
};

}  // namespace QEL
