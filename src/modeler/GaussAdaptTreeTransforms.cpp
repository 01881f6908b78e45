#include <algorithm>
#include <cmath>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/ProgressIndicator.h"
#include "modeler/GaussAdaptTree.h"

namespace QEL {

namespace {

/// The solution of g * x = z that is nearest to `start`. Few Gaussians leave directions open, of
/// which g has nothing but rounding noise: there the solution stays with the start.
Vector<double> solveNear(const Matrix<double>& g, const Vector<double>& z,
                         const Vector<double>& start) {
    Vector<double> rest;
    rest.add(1.0, z, -1.0, g * start);
    Matrix<double> u(g);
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

}  // namespace

/// The Gaussians of a node that have data, a row each.
struct GaussAdaptTree::Statistics {
    Array<double> masses;
    Matrix<double> sums;
    Matrix<double> means;  // With a last column of ones.
    Matrix<double> invCovs;
};

void GaussAdaptTree::checkReady() const {
    if (!acousticModel) {
        QEL_THROW(NoSuchElementException, "No underlying acoustic model available");
    }
    if (nodes.empty()) QEL_THROW(Exception, "No regression tree available - use build() first");
}

double GaussAdaptTree::getAccuMass(int first, int last) const {
    const MixGaussDiagAccu& accus = acousticModel->requireAccus();
    double mass = 0.0;
    for (int i = first; i <= last; ++i) mass += accus.getAccuMass(gaussIndices[i]);
    return mass;
}

GaussAdaptTree::Statistics GaussAdaptTree::getStatistics(const GaussAdaptTreeNode& node) const {
    const MixGaussDiagAccu& accus = acousticModel->requireAccus();
    Statistics found;
    Array<int> heard;
    for (int i = node.leftmost; i <= node.rightmost; ++i) {
        const double mass = accus.getAccuMass(gaussIndices[i]);
        if (mass == 0.0) continue;
        heard.pushBack(gaussIndices[i]);
        found.masses.pushBack(mass);
    }
    found.sums.resize(heard.size(), dimN);
    found.means.resize(heard.size(), dimN + 1);
    found.invCovs.resize(heard.size(), dimN);
    Vector<float> values;
    for (int k = 0; k < heard.size(); ++k) {
        const Vector<double> sums = accus.getAccuMean(heard[k]);
        std::copy(sums.begin(), sums.end(), found.sums.row(k));
        acousticModel->getMean(heard[k], values);
        std::copy(values.begin(), values.end(), found.means.row(k));
        found.means[k][dimN] = 1.0;
        acousticModel->getInvCov(heard[k], values);
        std::copy(values.begin(), values.end(), found.invCovs.row(k));
    }
    return found;
}

// Estimation

int GaussAdaptTree::estimate(double minCount, bool full, ProgressIndicator* progress) {
    checkReady();
    transforms.removeAllElements();
    transforms.resize(nodes.size());
    Log::getInfo()->write("Estimating MLLR transformations in regression tree nodes ...");
    int step = 0;
    if (progress) {
        const auto count = std::count_if(nodes.begin(), nodes.end(), [&](const auto& node) {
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
    return estimate(getAccuMass(nodes[0]->leftmost, nodes[0]->rightmost), full, nullptr);
}

int GaussAdaptTree::estimateNode(int i, double minCount, bool full, ProgressIndicator* progress,
                                 int step) {
    const GaussAdaptTreeNode& node = *nodes[i];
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
        const Statistics gaussians = getStatistics(node);
        transforms[i] = full ? estimateTrfFull(gaussians) : estimateTrfDiag(gaussians);
        ownN = 1;
    }
    if (progress) {
        progress->setLocalPercentDone(std::min(progress->getLocalPercentDone() + step, 100));
    }
    return leftN + ownN + rightN;
}

/// Each dimension by itself: a * mean + b.
Matrix<double> GaussAdaptTree::estimateTrfDiag(const Statistics& gaussians) const {
    Matrix<double> transform(1, 2 * dimN);
    for (int d = 0; d < dimN; ++d) {
        Matrix<double> g(2, 2);
        Vector<double> z{0.0, 0.0};
        for (int k = 0; k < gaussians.masses.size(); ++k) {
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
        g[1][0] = g[0][1];
        const Vector<double> solution = solveNear(g, z, {1.0, 0.0});
        transform[0][d] = solution[0];
        transform[0][dimN + d] = solution[1];
    }
    return transform;
}

/// Row r makes the new value of dimension r from the whole old mean and 1.
Matrix<double> GaussAdaptTree::estimateTrfFull(const Statistics& gaussians) const {
    const int n = dimN + 1;
    Matrix<double> transform(dimN, dimN ? n : 0);
    for (int r = 0; r < dimN; ++r) {
        Matrix<double> g(n, n);
        Vector<double> z(static_cast<unsigned>(n));
        for (int k = 0; k < gaussians.masses.size(); ++k) {
            const double* mean = gaussians.means.row(k);
            const double u = gaussians.masses[k] * gaussians.invCovs[k][r];
            const double w = gaussians.sums[k][r] * gaussians.invCovs[k][r];
            for (int a = 0; a < n; ++a) {
                double* row = g.row(a);
                const double t = mean[a] * u;
                for (int b = a; b < n; ++b) row[b] += mean[b] * t;
                z[a] += mean[a] * w;
            }
        }
        for (int a = 0; a < n; ++a) {
            for (int b = 0; b < a; ++b) g[a][b] = g[b][a];
        }
        Vector<double> unchanged(static_cast<unsigned>(n));
        unchanged[r] = 1.0;
        const Vector<double> solution = solveNear(g, z, unchanged);
        std::copy(solution.begin(), solution.end(), transform.row(r));
    }
    return transform;
}

// Application

bool GaussAdaptTree::apply() {
    if (nodes.empty()) {
        QEL_THROW(NoSuchElementException, "No regression tree available - use build() first");
    }
    if (transforms.empty()) {
        QEL_THROW(NoSuchElementException,
                  "No MLLR transformations available - use estimate() first");
    }
    if (!acousticModel) {
        QEL_THROW(NoSuchElementException, "No underlying acoustic model available");
    }
    checkTransforms();
    return applyNode(0);
}

/// Transforms come from files too, and a broken one would ruin the model.
void GaussAdaptTree::checkTransforms() const {
    for (const Matrix<double>& transform : transforms) {
        const Array<double>& values = transform.block();
        if (values.empty()) continue;
        const bool isFull = transform.rows() == dimN && transform.cols() == dimN + 1;
        const bool isDiag = transform.rows() == 1 && transform.cols() == 2 * dimN;
        if (!isFull && !isDiag) {
            QEL_THROW(IllegalArgumentException, "MLLR transformation for another dimensionality");
        }
        if (!std::all_of(values.begin(), values.end(), [](double x) { return std::isfinite(x); })) {
            QEL_THROW(IllegalArgumentException, "MLLR transformation is not finite");
        }
    }
}

bool GaussAdaptTree::applyNode(int i) {
    const GaussAdaptTreeNode& node = *nodes[i];
    const bool left = !node.isLeaf() && applyNode(node.leftChild);
    const bool right = !node.isLeaf() && applyNode(node.rightChild);
    if (transforms[i].block().empty()) return left || right;
    const int first = left ? nodes[node.leftChild]->rightmost + 1 : node.leftmost;
    const int last = right ? nodes[node.rightChild]->leftmost - 1 : node.rightmost;
    for (int k = first; k <= last; ++k) applyTransform(transforms[i], gaussIndices[k]);
    return true;
}

void GaussAdaptTree::applyTransform(const Matrix<double>& transform, int g) {
    Vector<float> mean;
    acousticModel->getMean(g, mean);
    Vector<float> moved(static_cast<unsigned>(dimN));
    for (int r = 0; r < dimN; ++r) {
        if (transform.rows() == dimN) {
            double sum = 0.0;
            for (int j = 0; j < dimN; ++j) sum += static_cast<double>(mean[j]) * transform[r][j];
            moved[r] = static_cast<float>(sum + transform[r][dimN]);
        } else {
            moved[r] = static_cast<float>(transform[0][dimN + r] +
                                          static_cast<double>(mean[r]) * transform[0][r]);
        }
    }
    acousticModel->setMean(g, moved);
}

void GaussAdaptTree::setTransforms(const Array<Matrix<double>>& given) {
    if (given.size() != nodes.size()) {
        QEL_THROW(Exception, "Mismatch between number of nodes and number of transformations");
    }
    transforms = given;
}

// count; for each: whether there is one, the matrix
void GaussAdaptTree::saveTransforms(ObjectOutputStream* out) const {
    if (transforms.empty()) {
        QEL_THROW(NoSuchElementException, "No transformations available");
    }
    out->write(transforms.size());
    for (const Matrix<double>& transform : transforms) {
        const bool isPresent = !transform.block().empty();
        out->write(static_cast<unsigned char>(isPresent));
        if (isPresent) QEL::write(out, transform);
    }
}

void GaussAdaptTree::loadTransforms(ObjectInputStream* in) {
    if (in->readInt() != nodes.size()) {
        QEL_THROW(Exception, "Mismatch between number of nodes and transformations");
    }
    Array<Matrix<double>> loaded;
    loaded.resize(nodes.size());
    for (Matrix<double>& transform : loaded) {
        if (in->readByte() != 0) read(in, transform);
    }
    transforms.swap(loaded);
}

}  // namespace QEL
