#include <algorithm>
#include <cmath>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/ProgressIndicator.h"
#include "modeler/GaussAdaptTree.h"

namespace QEL {

/// The linear equations g * x = z for a symmetric g, of which only the upper triangle is set.
struct GaussAdaptTree::Equations {
    explicit Equations(int n) : g(n, n), z(static_cast<unsigned>(n)) {}

    /// The solution that is nearest to `start`. Few Gaussians leave directions open, of which g has
    /// nothing but rounding noise: there the solution stays with the start.
    Vector<double> solveNear(const Vector<double>& start) const {
        Matrix<double> u(g);
        for (int a = 0; a < u.rows(); ++a) {
            for (int b = 0; b < a; ++b) u[a][b] = u[b][a];
        }
        Vector<double> rest;
        rest.add(1.0, z, -1.0, u * start);
        Matrix<double> v;
        Vector<double> w;
        u.svd(w, v);
        const double limit = 1e-12 * *std::max_element(w.begin(), w.end());
        Vector<double> x(start);
        for (int j = 0; j < w.size(); ++j) {
            if (!(w[j] > limit)) continue;
            double along = 0.0;
            for (int i = 0; i < rest.size(); ++i) along += u[i][j] * rest[i];
            along /= w[j];
            for (int i = 0; i < x.size(); ++i) x[i] += v[i][j] * along;
        }
        return x;
    }

    Matrix<double> g;
    Vector<double> z;
};

/// Some Gaussians that have data, a row each. Rows of zeros fill the last block.
struct GaussAdaptTree::Statistics {
    static constexpr int kBlock = 4;
    // Small enough to stay in the cache while all equations read them.
    static constexpr int kMaxSize = 64;

    /// With `exactMass`, the Gaussians count as if each had been heard in so many frames that
    /// fitted it exactly.
    Statistics(const Model& map, const int* gauss, int n, double exactMass = 0.0)
        : rowN((n + kBlock - 1) / kBlock * kBlock),
          masses(static_cast<unsigned>(rowN)),
          sums(rowN, map.getDimN()),
          means(rowN, map.getDimN() + 1),
          invCovs(rowN, map.getDimN()) {
        Vector<float> values;
        for (int k = 0; k < n; ++k) {
            map.getMean(gauss[k], values);
            std::copy(values.begin(), values.end(), means.row(k));
            means[k][map.getDimN()] = 1.0;
            if (exactMass > 0.0) {
                masses[k] = exactMass;
                for (int d = 0; d < map.getDimN(); ++d) sums[k][d] = exactMass * means[k][d];
            } else {
                masses[k] = map.getAccuMass(gauss[k]);
                const Vector<double> sum = map.getAccuMean(gauss[k]);
                std::copy(sum.begin(), sum.end(), sums.row(k));
            }
            map.getInvCov(gauss[k], values);
            std::copy(values.begin(), values.end(), invCovs.row(k));
        }
    }

    int rowN;
    Vector<double> masses;
    Matrix<double> sums;
    Matrix<double> means;  // The means, with a last column of ones.
    Matrix<double> invCovs;
};

/// Calls f(statistics) for all Gaussians of a node that have data, in their order. Then calls it
/// for the Gaussians that hold the model in place, see `restraint`.
template <class F>
void GaussAdaptTree::forEachStatistics(const GaussAdaptTreeNode& node, F f) const {
    const auto takeAll = [&](const Array<int>& gauss, double exactMass) {
        for (int i = 0; i < gauss.size(); i += Statistics::kMaxSize) {
            const int n = std::min(gauss.size() - i, Statistics::kMaxSize);
            f(Statistics(*model_, &gauss[i], n, exactMass));
        }
    };
    Array<int> heard;
    for (int i = node.leftmost; i <= node.rightmost; ++i) {
        if (model_->getAccuMass(gaussIndices_[i]) != 0.0) heard.pushBack(gaussIndices_[i]);
    }
    takeAll(heard, 0.0);
    if (!(restraint > 0.0)) return;
    constexpr int kHoldingN = 256;  // So many Gaussians stand for all.
    const int gaussN = node.rightmost - node.leftmost + 1;
    const int n = std::min(gaussN, kHoldingN);
    Array<int> holding;
    for (long long k = 0; k < n; ++k) {
        holding.pushBack(gaussIndices_[node.leftmost + static_cast<int>(k * gaussN / n)]);
    }
    takeAll(holding, restraint * getAccuMass(node.leftmost, node.rightmost) / n);
}

void GaussAdaptTree::checkReady() const {
    requireModel();
    if (nodes_.empty()) QEL_THROW(Exception, "No regression tree available - use build() first");
}

double GaussAdaptTree::getAccuMass(int first, int last) const {
    double mass = 0.0;
    for (int i = first; i <= last; ++i) mass += model_->getAccuMass(gaussIndices_[i]);
    return mass;
}

// Estimation

int GaussAdaptTree::estimate(double minCount, bool full, ProgressIndicator* progress) {
    checkReady();
    transforms_.removeAllElements();
    transforms_.resize(nodes_.size());
    Log::getInfo()->write("Estimating MLLR transformations in regression tree nodes ...");
    int step = 0;
    if (progress) {
        const auto count = std::count_if(nodes_.begin(), nodes_.end(), [&](const auto& node) {
            return getAccuMass(node->leftmost, node->rightmost) >= minCount;
        });
        if (count > 0) step = static_cast<int>(100.0 / static_cast<double>(count) + 0.5);
    }
    const int n = estimateNode(0, minCount, full, progress, step);
    if (progress) progress->setLocalPercentDone(100);
    *Log::getInfo() << "[" << n << " trfs]\n";
    if (n == 0) {
        Log::getInfo()->write("WARNING: not enough data to estimate any transformation\n");
    }
    return n;
}

int GaussAdaptTree::estimateSingle(bool full) {
    checkReady();
    return estimate(getAccuMass(nodes_[0]->leftmost, nodes_[0]->rightmost), full, nullptr);
}

int GaussAdaptTree::estimateNode(int i, double minCount, bool full, ProgressIndicator* progress,
                                 int step) {
    const GaussAdaptTreeNode& node = *nodes_[i];
    const double mass = getAccuMass(node.leftmost, node.rightmost);
    *Log::getInfo() << " node=" << i << " gauss(" << node.leftmost << ", " << node.rightmost
                    << ") mass=" << String::valueOf(mass) << "\n";
    if (mass < minCount || mass <= 0.0) return 0;

    int leftN = 0;
    int rightN = 0;
    if (!node.isLeaf()) {
        leftN = estimateNode(node.leftChild, minCount, full, progress, step);
        rightN = estimateNode(node.rightChild, minCount, full, progress, step);
    }
    int ownN = 0;
    if (leftN == 0 || rightN == 0) {
        transforms_[i] = full ? estimateTrfFull(node) : estimateTrfDiag(node);
        ownN = 1;
    }
    if (progress) {
        progress->setLocalPercentDone(std::min(progress->getLocalPercentDone() + step, 100));
    }
    return leftN + ownN + rightN;
}

/// Estimates a transform that changes each dimension by itself, to a * mean + b.
Matrix<double> GaussAdaptTree::estimateTrfDiag(const GaussAdaptTreeNode& node) const {
    Array<Equations> equations(static_cast<unsigned>(dimN_), Equations(2));
    forEachStatistics(node, [&](const Statistics& gaussians) {
        for (int k = 0; k < gaussians.rowN; ++k) {
            for (int d = 0; d < dimN_; ++d) {
                Matrix<double>& g = equations[d].g;
                Vector<double>& z = equations[d].z;
                const double mean = gaussians.means[k][d];
                const double u = gaussians.invCovs[k][d] * gaussians.masses[k];
                const double v = u * mean;
                g[0][0] += v * mean;
                g[0][1] += v;
                g[1][1] += u;
                const double w = gaussians.invCovs[k][d] * gaussians.sums[k][d];
                z[0] += w * mean;
                z[1] += w;
            }
        }
    });
    Matrix<double> transform(1, 2 * dimN_);
    for (int d = 0; d < dimN_; ++d) {
        const Vector<double> solution = equations[d].solveNear({1.0, 0.0});
        transform[0][d] = solution[0];
        transform[0][dimN_ + d] = solution[1];
    }
    return transform;
}

/// Estimates a full transform. Its row r makes the new value of dimension r from the whole old mean
/// and 1.
Matrix<double> GaussAdaptTree::estimateTrfFull(const GaussAdaptTreeNode& node) const {
    const int n = dimN_ + 1;
    Array<Equations> equations(static_cast<unsigned>(dimN_), Equations(n));
    forEachStatistics(node, [&](const Statistics& gaussians) {
        for (int r = 0; r < dimN_; ++r) {
            for (int k = 0; k < gaussians.rowN; k += Statistics::kBlock) {
                addProducts(gaussians, r, k, equations[r]);
            }
        }
    });
    Matrix<double> transform(dimN_, dimN_ ? n : 0);
    for (int r = 0; r < dimN_; ++r) {
        Vector<double> unchanged(static_cast<unsigned>(n));
        unchanged[r] = 1.0;
        const Vector<double> solution = equations[r].solveNear(unchanged);
        std::copy(solution.begin(), solution.end(), transform.row(r));
    }
    return transform;
}

/// Adds the products of a block of Gaussians with a single walk over the matrix.
void GaussAdaptTree::addProducts(const Statistics& gaussians, int r, int k, Equations& equations) {
    static_assert(Statistics::kBlock == 4);
    const int n = equations.z.size();
    const double* m[4];
    double u[4];
    double w[4];
    for (int i = 0; i < 4; ++i) {
        m[i] = gaussians.means.row(k + i);
        u[i] = gaussians.masses[k + i] * gaussians.invCovs[k + i][r];
        w[i] = gaussians.sums[k + i][r] * gaussians.invCovs[k + i][r];
    }
    for (int a = 0; a < n; ++a) {
        const double t[4] = {m[0][a] * u[0], m[1][a] * u[1], m[2][a] * u[2], m[3][a] * u[3]};
        double* __restrict row = equations.g.row(a);
        for (int b = a; b < n; ++b) {
            row[b] = row[b] + m[0][b] * t[0] + m[1][b] * t[1] + m[2][b] * t[2] + m[3][b] * t[3];
        }
        for (int i = 0; i < 4; ++i) equations.z[a] += m[i][a] * w[i];
    }
}

// Application

bool GaussAdaptTree::apply() {
    if (nodes_.empty()) {
        QEL_THROW(NoSuchElementException, "No regression tree available - use build() first");
    }
    if (transforms_.empty()) {
        QEL_THROW(NoSuchElementException,
                  "No MLLR transformations available - use estimate() first");
    }
    requireModel();
    checkTransforms();
    return applyNode(0);
}

/// Transforms come from files too, and a broken one would ruin the model.
void GaussAdaptTree::checkTransforms() const {
    if (transforms_.size() != nodes_.size()) {
        QEL_THROW(Exception, "Mismatch between number of nodes and number of transformations");
    }
    for (const Matrix<double>& transform : transforms_) {
        const Array<double>& values = transform.block();
        if (values.empty()) continue;
        const bool isFull = transform.rows() == dimN_ && transform.cols() == dimN_ + 1;
        const bool isDiag = transform.rows() == 1 && transform.cols() == 2 * dimN_;
        if (!isFull && !isDiag) {
            QEL_THROW(IllegalArgumentException, "MLLR transformation for another dimensionality");
        }
        if (!std::all_of(values.begin(), values.end(), [](double x) { return std::isfinite(x); })) {
            QEL_THROW(IllegalArgumentException, "MLLR transformation is not finite");
        }
    }
}

bool GaussAdaptTree::applyNode(int i) {
    const GaussAdaptTreeNode& node = *nodes_[i];
    const bool left = !node.isLeaf() && applyNode(node.leftChild);
    const bool right = !node.isLeaf() && applyNode(node.rightChild);
    if (transforms_[i].block().empty()) return left || right;
    const int first = left ? nodes_[node.leftChild]->rightmost + 1 : node.leftmost;
    const int last = right ? nodes_[node.rightChild]->leftmost - 1 : node.rightmost;
    for (int k = first; k <= last; ++k) applyTransform(transforms_[i], gaussIndices_[k]);
    return true;
}

void GaussAdaptTree::applyTransform(const Matrix<double>& transform, int g) {
    Vector<float> mean;
    model_->getMean(g, mean);
    Vector<float> moved(static_cast<unsigned>(dimN_));
    for (int r = 0; r < dimN_; ++r) {
        if (transform.rows() == dimN_) {
            double sum = 0.0;
            for (int j = 0; j < dimN_; ++j) sum += static_cast<double>(mean[j]) * transform[r][j];
            moved[r] = static_cast<float>(sum + transform[r][dimN_]);
        } else {
            moved[r] = static_cast<float>(transform[0][dimN_ + r] +
                                          static_cast<double>(mean[r]) * transform[0][r]);
        }
    }
    model_->setMean(g, moved);
}

void GaussAdaptTree::setTransforms(const Array<Matrix<double>>& given) {
    if (given.size() != nodes_.size()) {
        QEL_THROW(Exception, "Mismatch between number of nodes and number of transformations");
    }
    transforms_ = given;
}

// count; for each: whether there is one, the matrix
void GaussAdaptTree::saveTransforms(ObjectOutputStream* out) const {
    if (transforms_.empty()) {
        QEL_THROW(NoSuchElementException, "No transformations available");
    }
    out->write(transforms_.size());
    for (const Matrix<double>& transform : transforms_) {
        const bool isPresent = !transform.block().empty();
        out->write(static_cast<unsigned char>(isPresent));
        if (isPresent) QEL::write(out, transform);
    }
}

void GaussAdaptTree::loadTransforms(ObjectInputStream* in) {
    if (in->readInt() != nodes_.size()) {
        QEL_THROW(Exception, "Mismatch between number of nodes and transformations");
    }
    Array<Matrix<double>> loaded;
    loaded.resize(nodes_.size());
    for (Matrix<double>& transform : loaded) {
        if (in->readByte() != 0) read(in, transform);
    }
    transforms_.swap(loaded);
}

}  // namespace QEL
