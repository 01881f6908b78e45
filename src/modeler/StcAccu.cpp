#include "modeler/StcAccu.h"

#include <climits>

#include "base/Log.h"
#include "modeler/StcMatrix.h"

namespace QEL {

// Blocks

Array<int> StcAccu::startsOf(const Array<int>& blockSizes) {
    Array<int> starts;
    int start = 0;
    for (const int size : blockSizes) {
        starts.pushBack(start);
        start += size;
    }
    return starts;
}

Array<int> StcAccu::readBlockSizes(ObjectInputStream* in) {
    Array<int> sizes;
    readElements(in, sizes, in->readCount());
    long long sum = 0;
    for (const int size : sizes) {
        sum += size;
        if (size < 0 || sum > INT_MAX) QEL_THROW(IOException, "Impossible size of an STC block");
    }
    return sizes;
}

StcAccu::StcAccu(const Array<int>& blockSizes) : blockStarts_(startsOf(blockSizes)) {
    for (const int size : blockSizes) {
        statistics_.pushBack(
            Array<Matrix<double>>(static_cast<unsigned>(size), Matrix<double>(size, size)));
    }
}

StcAccu::StcAccu(StcMatrix* matrix) : blockStarts_(matrix->getBlockStarts()) {
    for (const Matrix<float>& block : matrix->getBlocks()) {
        const int size = block.rows();
        statistics_.pushBack(
            Array<Matrix<double>>(static_cast<unsigned>(size), Matrix<double>(size, size)));
    }
}

int StcAccu::getDimN() const {
    return statistics_.empty() ? 0 : blockStarts_.back() + statistics_.back().size();
}

bool StcAccu::isCompatibleWith(const StcAccu* other) const {
    return blockStarts_ == other->blockStarts_ && getDimN() == other->getDimN();
}

// Statistics

void StcAccu::clear() {
    mass_ = 0.0;
    for (Array<Matrix<double>>& block : statistics_) {
        for (Matrix<double>& m : block) m.fill(0.0);
    }
}

void StcAccu::accu(const StcAccu* other) {
    if (!isCompatibleWith(other)) {
        QEL_THROW(IllegalArgumentException, "Incompatible StcAccu object");
    }
    for (int b = 0; b < statistics_.size(); ++b) {
        for (int i = 0; i < statistics_[b].size(); ++i) {
            Matrix<double>& m = statistics_[b][i];
            for (int r = 0; r < m.rows(); ++r) {
                for (int c = r; c < m.cols(); ++c) m[r][c] += other->statistics_[b][i][r][c];
            }
        }
    }
    mass_ += other->mass_;
}

void StcAccu::add(int block, const Matrix<double>& scatter, const Vector<float>& ivars) {
    for (int i = 0; i < statistics_[block].size(); ++i) {
        const double ivar = static_cast<double>(ivars[blockStarts_[block] + i]);
        Matrix<double>& m = statistics_[block][i];
        for (int r = 0; r < m.rows(); ++r) {
            double* __restrict to = m[r];
            const double* from = scatter[r];
            for (int c = r; c < m.cols(); ++c) to[c] += ivar * from[c];
        }
    }
}

// Estimation

namespace {

/// Finds the matrix A of a block, row by row. With the others fixed, row i is best when it is
/// proportional to the inverse of dimension i's statistics times its column of A's inverse. Each
/// such change leaves the determinant at 1, so that costs under several transforms stay comparable
/// without scaling the result. Rows are kept in the basis of their statistics'
/// singular vectors, where that inverse is a division.
class BlockEstimation {
public:
    /// Only the upper triangles are read.
    BlockEstimation(const Array<Matrix<double>>& statistics, double mass)
        : n_(statistics.size()), rows_(n_, n_), inverse_(n_, n_) {
        Matrix<double> unused;
        for (int i = 0; i < n_; ++i) {
            Matrix<double> basis(statistics[i]);
            for (int r = 0; r < n_; ++r) {
                for (int c = r; c < n_; ++c) basis[c][r] = basis[r][c] /= mass * 0.5;
            }
            Vector<double> weights;
            basis.svd(weights, unused);
            std::copy_n(basis[i], n_, rows_[i]);
            inverse_[i][i] = 1.0;
            bases_.pushBack(std::move(basis));
            weights_.pushBack(std::move(weights));
        }
    }

    void improve() {
        for (int i = 0; i < n_; ++i) improveRow(i);
    }

    Matrix<float> result() const {
        Matrix<float> a(n_, n_);
        for (int i = 0; i < n_; ++i) {
            for (int k = 0; k < n_; ++k) {
                double sum = 0.0;
                for (int j = 0; j < n_; ++j) sum += rows_[i][j] * bases_[i][k][j];
                a[i][k] = static_cast<float>(sum);
            }
        }
        return a;
    }

private:
    void improveRow(int i) {
        const Matrix<double>& basis = bases_[i];
        const Vector<double>& w = weights_[i];
        double* row = rows_[i];
        // Column i of the inverse, in the basis of the singular vectors.
        Vector<double> t(static_cast<unsigned>(n_));
        for (int j = 0; j < n_; ++j) {
            for (int k = 0; k < n_; ++k) t[k] += inverse_[j][i] * basis[j][k];
        }
        constexpr double kMinWeight = 1e-6;
        double rest = 1.0;
        double q = 0.0;
        double known = 0.0;
        double all = 0.0;
        for (int k = 0; k < n_; ++k) {
            all += t[k] * t[k];
            if (w[k] > kMinWeight) {
                q += t[k] * t[k] / w[k];
                known += t[k] * t[k];
            } else {
                rest -= t[k] * row[k];
            }
        }
        // The dimension never varies: what is left of its column are rounding errors.
        if (!(known > 1e-20 * all)) return;
        // The change in the basis of the singular vectors.
        Vector<double> change(static_cast<unsigned>(n_));
        for (int k = 0; k < n_; ++k) {
            if (!(w[k] > kMinWeight)) continue;
            const double improved = rest / q * t[k] / w[k];
            change[k] = improved - row[k];
            row[k] = improved;
        }
        updateInverse(i, basis * change);
    }

    /// Updates the inverse after row i of the matrix has changed by delta.
    void updateInverse(int i, const Vector<double>& delta) {
        Vector<double> products(static_cast<unsigned>(n_));
        for (int j = 0; j < n_; ++j) {
            for (int c = 0; c < n_; ++c) products[c] += delta[j] * inverse_[j][c];
        }
        const double s = 1.0 + products[i];
        for (int j = 0; j < n_; ++j) {
            const double factor = inverse_[j][i] / s;
            for (int c = 0; c < n_; ++c) inverse_[j][c] -= products[c] * factor;
        }
    }

    int n_;
    Array<Matrix<double>> bases_;
    Array<Vector<double>> weights_;  // The singular values of each dimension's statistics.
    Matrix<double> rows_;
    Matrix<double> inverse_;
};

}  // namespace

Ref<StcMatrix> StcAccu::estimate(const String& name, int iterN, double minMass) {
    const Ref<StcMatrix> result(new StcMatrix(this));
    const Ref<IWriter> log = Log::getInfo();
    if (!(mass_ > 0.0) || mass_ < minMass) {
        *log << "WARNING: " << name
             << ": not enough data accumulated (mass=" << String::valueOf(mass_) << ")\n";
        return result;
    }
    *log << "  ML update of STC matrix " << name << ", accumulated mass=" << String::valueOf(mass_)
         << "\n";
    log->flush();
    for (int b = 0; b < statistics_.size() && iterN > 0; ++b) {
        BlockEstimation block(statistics_[b], mass_);
        for (int i = 0; i < iterN; ++i) block.improve();
        result->getBlocks()[b] = block.result();
    }
    return result;
}

Ref<StcMatrix> StcAccu::estimate(int iterN, double minMass) {
    return estimate("UNKNOWN", iterN, minMass);
}

// Storage and text

// block count, sizes, mass, for each block a matrix for each of its dimensions
void StcAccu::write(ObjectOutputStream* out) const {
    out->write(statistics_.size());
    for (const auto& block : statistics_) out->write(block.size());
    out->write(mass_);
    for (const auto& block : statistics_) {
        for (const Matrix<double>& m : block) QEL::write(out, m);
    }
}

Ref<StcAccu> StcAccu::readAndConstruct(ObjectInputStream* in) {
    const Array<int> sizes = readBlockSizes(in);
    const Ref<StcAccu> accu(new StcAccu);
    accu->blockStarts_ = startsOf(sizes);
    accu->mass_ = in->readDouble();
    for (const int size : sizes) {
        Array<Matrix<double>> block;
        for (int i = 0; i < size; ++i) {
            Matrix<double> m;
            read(in, m, size, size);
            block.pushBack(std::move(m));
        }
        accu->statistics_.pushBack(std::move(block));
    }
    return accu;
}

String StcAccu::toString() const {
    StringBuffer text;
    for (int b = 0; b < statistics_.size(); ++b) {
        text->append_("blockX=%d:\n", b);
        for (const Matrix<double>& m : statistics_[b]) {
            for (int r = 0; r < m.rows(); ++r) {
                for (int c = 0; c < m.cols(); ++c) text->append_("%20.10f  ", m[r][c]);
                text->append("\n");
            }
            text->append("\n");
        }
        text->append("\n");
    }
    text->append("count=");
    text->append(String::valueOf(mass_));
    return text;
}

}  // namespace QEL
