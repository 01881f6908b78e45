#pragma once

#include "base/Matrix.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

/// A layer of a network with 16-bit weights, for inputs of 16 bits. All sums fit 32 bits, so every
/// processor gives the same. Never changes, so threads may share one.
class ShortLayer {
public:
    /// The greatest input; the least one is its opposite. With all 16 bits, weights would have to be
    /// so coarse for the sums that results were worse.
    static constexpr int kHighest = 8191;
    static constexpr int kLeastWeightBits = 7;
    /// The size of an array with room for all that is read or written.
    static constexpr int padded(int n) { return (n + 7) / 8 * 8; }

    ShortLayer() = default;
    /// From a row for each unit, its bias behind the weights. Inputs are multiples of
    /// 2^-`inputBits`. Takes the finest weights whose sums fit.
    ShortLayer(const Matrix<float>& rows, int inputBits);
    static ShortLayer read(ObjectInputStream* in);
    void write(ObjectOutputStream* out) const;

    int getUnitN() const { return unitN_; }
    int getInputN() const { return inputN_; }
    /// Sums are multiples of 2^-(this + the bits of the inputs).
    int getWeightBits() const { return weightBits_; }

    /// Writes the sum of each unit. Both arrays have `padded` sizes; what stands behind the inputs
    /// counts nothing.
    void evaluate(const short* in, int* sums) const;

private:
    ShortLayer(int unitN, int inputN, int weightBits, const Array<int>& biases,
               const Array<short>& weights);
    int placeOf(int unit, int input) const;

    int unitN_ = 0;
    int inputN_ = 0;
    int weightBits_ = kLeastWeightBits;
    Array<int> biases_;
    Array<short> weights_;  // In the order in which the processor wants them, with 0 between.
};

}  // namespace QEL
