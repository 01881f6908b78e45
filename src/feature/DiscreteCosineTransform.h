#pragma once

#include "base/Matrix.h"
#include "base/SampledFunctions.h"

namespace QEL {

class MemoryReport;

/// Turns logarithms of spectra into cepstra, or cepstra back, in vectors and in the rows of models.
/// These rows consist of blocks, and their variances are stored as 0.5 / variance. One thread uses
/// an object at a time.
class DiscreteCosineTransform {
public:
    explicit DiscreteCosineTransform(bool inverse = false) : inverse_(inverse) {}

    /// Computes as many values as `out` has room for.
    void transform(const Vector<float>& in, Vector<float>& out) const;

    // These transform a block of a model's row. They throw when the direction or a shape is wrong,
    // or when a result isn't a number.
    void mean2Cepstra(Matrix<float>& means, unsigned int row, unsigned int block,
                      const Vector<double>& logSpectrum) const;
    void mean2LogSpectrum(const Matrix<float>& means, unsigned int row, unsigned int block,
                          Vector<double>& logSpectrum) const;
    void var2LogSpectrum(const Matrix<float>& vars, unsigned int row, unsigned int block,
                         Matrix<double>& covariance) const;
    /// Not available: logs that, and sets the block to infinity.
    void var2Cepstra(Matrix<float>& vars, unsigned int row, unsigned int block,
                     const Matrix<double>& covariance) const;

    void reportMemory(const RefObject* owner, MemoryReport* report) const;

private:
    void prepare(int rows, int cols) const;
    void initialize() const;
    /// The first column of the block, whose n values must lie in the row.
    int blockStart(const Matrix<float>& model, unsigned int row, unsigned int block, int n) const;

    mutable SimpleMatrix<double> matrix_;
    bool inverse_;
};

/// The same for numbers in 16.16 format.
class IntDiscreteCosineTransform {
public:
    IntDiscreteCosineTransform(unsigned int inN, unsigned int outN) : inN_(inN), outN_(outN) {}

    void initialize(bool inverse) const;
    void transform(const Vector<Fixed16>& in, Vector<Fixed16>& out) const;

private:
    unsigned int inN_;
    unsigned int outN_;
    mutable Array<int> table_;
};

}  // namespace QEL
