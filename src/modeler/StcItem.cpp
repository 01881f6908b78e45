#include "modeler/StcItem.h"

namespace QEL {

StcItem::StcItem(const String& name, StcMatrix* matrix) : name_(name), matrix_(matrix) {
    if (!matrix) QEL_THROW(NullPointerException, "StcItem needs a matrix");
}

void StcItem::setMatrix(StcMatrix* matrix) {
    matrix_ = matrix;
    cachedFrame_ = INDEXNULL;
}

const Vector<float>& StcItem::transform(const Vector<float>& x, int frameIndex) {
    const bool isKnown =
        frameIndex != INDEXNULL && frameIndex == cachedFrame_ && x.array() == input_.array();
    if (isKnown) return output_;
    cachedFrame_ = INDEXNULL;
    matrix_->apply(output_, x);
    if (frameIndex != INDEXNULL) input_ = x;
    cachedFrame_ = frameIndex;
    return output_;
}

void StcItem::inverseTrf(const Vector<float>& x, Vector<float>& y) const {
    const int dimN = matrix_->getDimN();
    if (x.size() != dimN) {
        QEL_THROW(IllegalArgumentException, "Mismatch in input dimensionality");
    }
    Matrix<float> full(dimN, dimN);
    for (int b = 0; b < matrix_->getBlocks().size(); ++b) {
        const Matrix<float>& block = matrix_->getBlocks()[b];
        const int start = matrix_->getBlockStarts()[b];
        for (int r = 0; r < block.rows(); ++r) {
            std::copy_n(block[r], block.cols(), full[start + r] + start);
        }
    }
    y = full.inv() * x;
}

// name, matrix
void StcItem::write(ObjectOutputStream* out) const {
    out->write(name_);
    out->writeReference(matrix_);
}

Ref<StcItem> StcItem::readAndConstruct(ObjectInputStream* in) {
    const String name = in->readString();
    Ref<StcMatrix> matrix;
    readNonNull(in, matrix);
    return new StcItem(name, matrix.get());
}

String StcItem::toString() const { return name_ + "\n" + matrix_->toString(); }

}  // namespace QEL
