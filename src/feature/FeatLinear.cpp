/*
 * Computes matrix times vector for a source frame, after adding an optional shift to the input
 * values. The constructors fix the matrix and the output size; nextFrame then builds the shifted
 * input in a buffer it reuses and writes one sum per output value. With shifts 0.5 and -1, the
 * input (1, 2) becomes (1.5, 1), and a row (2, 4) yields 7.
 */
#include "feature/FeatLinear.h"

#include "base/FileInputStream.h"

namespace QEL {

namespace {

Matrix<float> readMatrix(ObjectInputStream* in) {
    Matrix<float> matrix;
    read(in, matrix);
    return matrix;
}

}  // namespace

// Fewer rows than inputs will do without shifts, but with them each input needs its row: 13 inputs
// take a 5 x 13 matrix or a 13 x 14 one. A dimN below the row count leaves the last rows out of
// the products.
FeatLinear::FeatLinear(Feature* source, const Matrix<float>& transform, unsigned int dimN)
    : SingleSourceFeature(source), transform_(transform), dimN_(dimN) {
    const int n = static_cast<int>(source->getDimN());
    const int rows = transform.rows();
    const bool hasShifts = transform.cols() == n + 1;
    // The shift of a value stands in the row of its number.
    if (rows > n || (transform.cols() != n && !hasShifts) || (hasShifts && rows < n)) {
        QEL_THROW(IllegalArgumentException, "Mismatch in size of transformation matrix");
    }
    if (dimN == 0 || dimN > static_cast<unsigned>(rows)) {
        QEL_THROW(IllegalArgumentException, "Illegal output dimensionality");
    }
}

FeatLinear::FeatLinear(Feature* source, const String& fileName, unsigned int dimN)
    : FeatLinear(
          source,
          readMatrix(
              ObjectInputStream::construct(FileInputStream::construct(fileName).get()).get()),
          dimN) {}

bool FeatLinear::nextFrame() {
    const FeatureFrame* frame = nextSourceFrame();
    if (!frame) return false;
    const int n = static_cast<int>(frame->getValueN());
    const bool hasShifts = transform_.cols() == n + 1;
    // Checks again, since the frame's own length sets the loop bounds here and indexes both rows
    // and columns.
    if ((transform_.cols() != n && !hasShifts) || (hasShifts && transform_.rows() < n)) {
        QEL_THROW(Exception, "Illegal input vector dimensionality");
    }
    shifted_.resize(static_cast<std::size_t>(n));
    float* x = shifted_.data();
    for (int j = 0; j < n; ++j) {
        x[j] = toReal(frame->values()[j]) + (hasShifts ? transform_[j][n] : 0.0f);
    }
    int* out = nextOutput(dimN_);
    for (unsigned int i = 0; i < dimN_; ++i) {
        const float* row = transform_[i];
        double sum = 0.0;
        // Rounds each product to float before the sum in double; another order may change the last
        // bits.
        for (int j = 0; j < n; ++j) sum += static_cast<double>(x[j] * row[j]);
        out[i] = toValue(static_cast<float>(sum));
    }
    return true;
}

// source, dimension, matrix, name
void FeatLinear::write(ObjectOutputStream* out) const {
    out->writeReference(source_);
    out->write(dimN_);
    QEL::write(out, transform_);
    out->write(name_);
}

Ref<Feature> FeatLinear::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    const auto dimN = static_cast<unsigned>(in->readSize(kMaxFeatureSize));
    const Ref<FeatLinear> linear(new FeatLinear(source.get(), readMatrix(in), dimN));
    linear->name_ = in->readString();
    return linear;
}

}  // namespace QEL
