#pragma once

#include "base/Matrix.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

/// A layer of a network with 16-bit weights, for inputs of 16 bits. All sums fit 32 bits, so every
/// processor gives the same. Never changes, so threads may share one.
class ShortLayer {
public:
    /// The greatest input; the least one is -8191. With the full range of 16 bits, weights would
    /// have to be so coarse that results were worse: else the sums wouldn't fit.
    static constexpr int kHighest = 8191;
    static constexpr int kLeastWeightBits = 7;
    /// The size for arrays of inputs or sums: up to there they are read or written.
    static constexpr int padded(int n) { return (n + 7) / 8 * 8; }

    ShortLayer() = default;
    /// Makes a layer from a row for each unit, with its bias behind the weights. Inputs are
    /// multiples of 2^-`inputBits`. Takes the finest steps for weights with which the sums still
    /// fit.
    ShortLayer(const Matrix<float>& rows, int inputBits);
    static ShortLayer read(ObjectInputStream* in);
    void write(ObjectOutputStream* out) const;

    int getUnitN() const { return unitN_; }
    int getInputN() const { return inputN_; }
    /// Sums are multiples of 2^-(these bits + those of the inputs).
    int getWeightBits() const { return weightBits_; }

    /// Computes the sum of each unit. Both arrays must have `padded` sizes. Values behind the
    /// inputs don't count.
    void evaluate(const short* in, int* sums) const;

private:
    ShortLayer(int unitN, int inputN, int weightBits, const Array<int>& biases,
               const Array<short>& weights);
    int placeOf(int unit, int input) const;

    int unitN_ = 0;
    int inputN_ = 0;
    int weightBits_ = kLeastWeightBits;
    Array<int> biases_;
    Array<short> weights_;  // In the order in which the processor reads them, filled up with zeros.
};

}  // namespace QEL
