/*
 * Applies a block-diagonal matrix to frames and to the means of Gaussians, and chains two such
 * matrices. blockStarts_ holds the first dimension of each block and blocks_ the square matrices
 * in the same order; apply pairs them by index, so they must change together. The layout comes
 * from a StcAccu, another matrix or stored sizes, and transformWith accepts only a matrix of the
 * same layout.
 */
#include "modeler/StcMatrix.h"

#include "modeler/GaussPoolDiag.h"
#include "modeler/StcAccu.h"

namespace QEL {

namespace {

Matrix<float> identity(int n) {
    Matrix<float> m(n, n);
    for (int d = 0; d < n; ++d) m[d][d] = 1.0f;
    return m;
}

}  // namespace

StcMatrix::StcMatrix(StcAccu* accu) : blockStarts_(accu->getBlockStarts()) {
    for (const auto& block : accu->getStatistics()) blocks_.pushBack(identity(block.size()));
}

StcMatrix::StcMatrix(StcMatrix* other)
    : blockStarts_(other->blockStarts_), blocks_(other->blocks_) {}

int StcMatrix::getDimN() const {
    // With blocks of 13, 13 and 4 the starts are 0, 13 and 26, which gives 26 + 4 = 30.
    return blocks_.empty() ? 0 : blockStarts_.back() + blocks_.back().rows();
}

bool StcMatrix::isCompatibleWith(const StcMatrix* other) const {
    // Equal starts say nothing about the size of the last block; the dimension count settles it.
    // Starts 0 and 13 fit 26 dimensions as well as 39.
    return blockStarts_ == other->blockStarts_ && getDimN() == other->getDimN();
}

void StcMatrix::apply(Vector<float>& out, const Vector<float>& in) const {
    if (in.size() < getDimN()) {
        QEL_THROW(IllegalArgumentException, "Mismatch in input dimensionality");
    }
    // Each row reads the whole block of the input, so writing over it would spoil the rows that
    // follow. applyTo relies on this copy.
    if (&out == &in) return apply(out, Vector<float>(in));
    out.resize(in.size());
    std::fill(out.begin(), out.end(), 0.0f);
    for (int b = 0; b < blocks_.size(); ++b) {
        const Matrix<float>& block = blocks_[b];
        const float* x = in.data() + blockStarts_[b];
        for (int r = 0; r < block.rows(); ++r) {
            const float* row = block[r];
            double sum = 0.0;
            for (int c = 0; c < block.cols(); ++c) sum += static_cast<double>(row[c] * x[c]);
            out[blockStarts_[b] + r] = static_cast<float>(sum);
        }
    }
}

void StcMatrix::applyTo(GaussPoolDiag* pool, int g) const {
    if (static_cast<int>(pool->getDimN()) != getDimN()) {
        QEL_THROW(Exception, "Mismatch in feature dimensionality");
    }
    pool->checkRange(g, 1);
    Vector<float> mean;
    pool->getMean_(g, mean);
    apply(mean, mean);
    pool->setMean(g, mean);
}

void StcMatrix::transformWith(const StcMatrix* other) {
    if (!isCompatibleWith(other)) {
        QEL_THROW(IllegalArgumentException, "Mismatch in size of STC matrices");
    }
    for (int b = 0; b < blocks_.size(); ++b) {
        const Matrix<float>& first = blocks_[b];
        const Matrix<float>& second = other->blocks_[b];
        const int n = first.rows();
        Matrix<float> product(n, n);
        for (int r = 0; r < n; ++r) {
            for (int c = 0; c < n; ++c) {
                double sum = 0.0;
                // Second times first, because first acts on the frame before second. If first has
                // the rows (1 1) and (0 1), and second (2 0) and (0 1), the top row becomes (2 2);
                // the other order would give (2 1).
                for (int k = 0; k < n; ++k) sum += static_cast<double>(second[r][k] * first[k][c]);
                product[r][c] = static_cast<float>(sum);
            }
        }
        blocks_[b] = product;
    }
}

// block count, sizes, matrices
void StcMatrix::write(ObjectOutputStream* out) const {
    out->write(blocks_.size());
    for (const Matrix<float>& block : blocks_) out->write(block.rows());
    for (const Matrix<float>& block : blocks_) QEL::write(out, block);
}

Ref<StcMatrix> StcMatrix::readAndConstruct(ObjectInputStream* in) {
    // Only the sizes are stored. The starts are rebuilt from them, and they also fix the shape of
    // each matrix that follows.
    const Array<int> sizes = StcAccu::readBlockSizes(in);
    const Ref<StcMatrix> matrix(new StcMatrix);
    matrix->blockStarts_ = StcAccu::startsOf(sizes);
    for (const int size : sizes) {
        Matrix<float> block;
        read(in, block, size, size);
        matrix->blocks_.pushBack(std::move(block));
    }
    return matrix;
}

String StcMatrix::toString() const {
    StringBuffer text;
    for (const Matrix<float>& block : blocks_) {
        text->append(block.toString());
        text->append("\n");
    }
    return text;
}

}  // namespace QEL
