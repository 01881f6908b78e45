/*
 * Takes vectors through a cosine transform or its inverse, and does the same for means and
 * variances stored in the rows of a model. inverse_ sets the direction of an object, and the model
 * methods throw when it doesn't suit them. They work on one block of a row: blockStart checks the
 * indices, brings matrix_ to the block's size and returns the offset, so it has to run before the
 * matrix is read. The fixed-point class reads a table instead, which its initialize must have
 * filled.
 */
#include "feature/DiscreteCosineTransform.h"

#include <cmath>
#include <limits>
#include <numbers>

#include "base/Log.h"
#include "base/MemoryReport.h"

namespace QEL {

namespace {

// Serves for bad arguments and for sums that turn out NaN, so callers get the same exception for
// both.
void check(bool condition) {
    if (!condition) throwException(IllegalArgumentException(nullptr));
}

// Rounds to the precision of a float but keeps the type, so that later sums still run in double.
double single(double x) { return static_cast<double>(static_cast<float>(x)); }

}  // namespace

// Keeps the matrix from call to call while the size stays the same. Only the size is compared, so
// a matrix made for the other direction would not be noticed. Const methods can rewrite matrix_
// through this.
void DiscreteCosineTransform::prepare(int rows, int cols) const {
    if (matrix_.rows() == rows && matrix_.cols() == cols) return;
    matrix_.resize(rows, cols);
    initialize();
}

// The forward matrix is not scaled; the inverse makes up for it with 1 / rows and 2 / rows. For
// two values, 3 and 1 become 4 and 1.414, and the inverse gives 4 / 2 + 0.707 * 1.414 = 3 and 2 -
// 1 = 1.
void DiscreteCosineTransform::initialize() const {
    const int rows = matrix_.rows();
    const int cols = matrix_.cols();
    for (int i = 0; i < rows; ++i) {
        for (int j = 0; j < cols; ++j) {
            matrix_[i][j] =
                single(!inverse_ ? std::cos(std::numbers::pi * i * (j + 0.5) / cols)
                       : j == 0  ? 1.0 / rows
                                 : 2.0 / rows * std::cos(std::numbers::pi * j * (i + 0.5) / rows));
        }
    }
}

// A row consists of blocks of n values: with 39 columns and n = 13, block 2 starts at 26. The
// columns must divide evenly, and n > 0 is tested first because the remainder needs it.
int DiscreteCosineTransform::blockStart(const Matrix<float>& model, unsigned int row,
                                        unsigned int block, int n) const {
    check(n > 0 && model.cols() % n == 0 && block < static_cast<unsigned>(model.cols() / n) &&
          row < static_cast<unsigned>(model.rows()));
    prepare(n, n);
    return static_cast<int>(block) * n;
}

// The sizes may differ, and then the matrix isn't square. The vectors must be different ones,
// since out is written while in is still being read.
void DiscreteCosineTransform::transform(const Vector<float>& in, Vector<float>& out) const {
    prepare(out.size(), in.size());
    for (int i = 0; i < out.size(); ++i) {
        const double* factors = matrix_[i];
        double sum = 0.0;
        for (int j = 0; j < in.size(); ++j) sum += static_cast<double>(in[j]) * factors[j];
        out[i] = static_cast<float>(sum);
    }
}

void DiscreteCosineTransform::mean2Cepstra(Matrix<float>& means, unsigned int row,
                                           unsigned int block,
                                           const Vector<double>& logSpectrum) const {
    check(!inverse_);
    const int n = logSpectrum.size();
    float* cepstra = means.row(row) + blockStart(means, row, block, n);
    for (int i = 0; i < n; ++i) {
        double sum = 0.0;
        for (int j = 0; j < n; ++j) sum += matrix_[i][j] * logSpectrum[j];
        // A throw here leaves the values before i already replaced in the model.
        check(!std::isnan(sum));
        cepstra[i] = static_cast<float>(sum);
    }
}

void DiscreteCosineTransform::mean2LogSpectrum(const Matrix<float>& means, unsigned int row,
                                               unsigned int block,
                                               Vector<double>& logSpectrum) const {
    check(inverse_);
    const int n = logSpectrum.size();
    const float* cepstra = means.row(row) + blockStart(means, row, block, n);
    for (int i = 0; i < n; ++i) {
        double sum = 0.0;
        for (int j = 0; j < n; ++j) sum += matrix_[i][j] * static_cast<double>(cepstra[j]);
        check(!std::isnan(sum));
        logSpectrum[i] = single(sum);
    }
}

// Computes M * D * M^T, where M is the inverse matrix and D has the variances on its diagonal.
// Neighbouring values of the log spectrum depend on each other, so the result is a full matrix.
void DiscreteCosineTransform::var2LogSpectrum(const Matrix<float>& vars, unsigned int row,
                                              unsigned int block,
                                              Matrix<double>& covariance) const {
    constexpr double kHighest = 1e18;
    check(inverse_ && covariance.rows() == covariance.cols());
    const int n = covariance.rows();
    const float* stored = vars.row(row) + blockStart(vars, row, block, n);
    Array<double> variances;
    for (int j = 0; j < n; ++j) {
        // The model stores 0.5 / variance, so 0.125 stands for 4. A stored 0 gives infinity and a
        // NaN fails the comparison; both become kHighest, as infinite terms could cancel to NaN in
        // the sums below.
        const double variance = 0.5 / static_cast<double>(stored[j]);
        variances.pushBack(variance <= kHighest ? variance : kHighest);
    }
    for (int i = 0; i < n; ++i) {
        for (int k = 0; k < n; ++k) {
            double sum = 0.0;
            for (int j = 0; j < n; ++j) sum += matrix_[i][j] * matrix_[k][j] * variances[j];
            check(!std::isnan(sum));
            covariance[i][k] = single(sum);
        }
    }
}

void DiscreteCosineTransform::var2Cepstra(Matrix<float>& vars, unsigned int row, unsigned int block,
                                          const Matrix<double>& covariance) const {
    check(!inverse_ && covariance.rows() == covariance.cols());
    const int n = covariance.rows();
    float* stored = vars.row(row) + blockStart(vars, row, block, n);
    for (int i = 0; i < 2; ++i) *Log::getErr() << "Disabled by !_TESSARON_FULL\n";
    std::fill_n(stored, n, std::numeric_limits<float>::infinity());
}

void DiscreteCosineTransform::reportMemory(const RefObject* owner, MemoryReport* report) const {
    // Counts 8 bytes for each double and 4 more for each row: 13 * (4 + 13 * 8) = 1404 for a 13 by
    // 13 matrix.
    report->increment(owner, matrix_.rows() * (4 + matrix_.cols() * 8), 1);
}

// Fills the table output by output, the order in which transform reads it. Entries are scaled by
// 65536, the raw value of 1, and 131072 includes the factor 2 of the inverse. With 4 outputs, an
// inverse entry for j = 0 is 0.25 * 65536 = 16384.
void IntDiscreteCosineTransform::initialize(bool inverse) const {
    constexpr auto kPi = std::numbers::pi_v<float>;
    table_.resize(static_cast<int>(inN_ * outN_));
    int* entry = table_.data();
    const float share = 1.0f / static_cast<float>(outN_);
    for (unsigned int i = 0; i < outN_; ++i) {
        // The steps are rounded to float before the cosine is taken, so computing them in double
        // could change the last digits of the entries.
        const float forwardStep = kPi / static_cast<float>(inN_) * static_cast<float>(i);
        const float inverseStep = share * kPi * (static_cast<float>(i) + 0.5f);
        for (unsigned int j = 0; j < inN_; ++j) {
            const double x =
                !inverse ? std::cos((j + 0.5) * static_cast<double>(forwardStep)) * 65536.0
                : j == 0 ? static_cast<double>(share) * 65536.0
                         : std::cos(static_cast<double>(static_cast<float>(j) * inverseStep)) *
                               static_cast<double>(share) * 131072.0;
            *entry++ = saturate<int>(x);
        }
    }
}

void IntDiscreteCosineTransform::transform(const Vector<Fixed16>& in, Vector<Fixed16>& out) const {
    // The table isn't built on demand here. Comparing its size too catches a call before
    // initialize has filled it.
    if (in.size() != static_cast<int>(inN_) || out.size() != static_cast<int>(outN_) ||
        table_.size() != in.size() * out.size()) {
        QEL_THROW(IllegalArgumentException, "wrong input vector size");
    }
    const int* entry = table_.data();
    // A single pointer runs through the whole table, so each output must use up exactly inN_
    // entries.
    for (Fixed16& result : out) {
        result = Fixed16::fromRaw(0);
        for (Fixed16 x : in) result += Fixed16::fromRaw(*entry++) * x;
    }
}

}  // namespace QEL
