/*
 * Extends the mass and mean sums with a matrix of weighted products per Gaussian, and compares
 * Gaussians through the covariances derived from it. Accumulation fills only the lower triangle;
 * covarianceOf later mirrors it, and klDist combines the covariances with the inverses from
 * inverseOf. Functions that change the common sums call the base class and then do the same to
 * accuVar, so that both stay in step.
 */
#include "modeler/GaussAccuPoolFull.h"

#include <cmath>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/ObjectInputStream.h"
#include "modeler/GaussPoolFull.h"
#include "modeler/MixGaussMap.h"

namespace QEL {

GaussAccuPoolFull::GaussAccuPoolFull(int capacity, unsigned int dimN)
    : GaussAccuPool(capacity, dimN), accuVar(static_cast<unsigned>(capacity)) {}

GaussAccuPoolFull::GaussAccuPoolFull(GaussPoolFull* pool)
    : GaussAccuPoolFull(pool->getCapacity(), pool->getDimN()) {
    // An empty pool is allowed here, so add is called only when there is something to add.
    if (pool->getSize() > 0) add(pool->getSize());
}

void GaussAccuPoolFull::modelAccu(FeatureFrame* frame, int, int g, ModelScore weight) {
    checkFrame(*frame, g);
    const FrameFloats x(*frame);
    const float factor = weight.toFloat();
    for (unsigned int d = 0; d < dimN; ++d) {
        const float weighted = factor * x.data()[d];
        accuMean[g][d] += static_cast<double>(weighted);
        // Row d takes columns 0 to d, the lower triangle. With x = (1, 2) and factor 0.5, row 0
        // gains 0.5 and row 1 gains 1 and 2; the product 1 * 2 isn't stored a second time.
        double* row = accuVar[g][d];
        for (unsigned int e = 0; e <= d; ++e) {
            row[e] += static_cast<double>(x.data()[e]) * static_cast<double>(weighted);
        }
    }
    // A raw weight of 128 adds a mass of 0.5.
    accuMass[g] += weight.raw() * (1.0 / 256);
}

void GaussAccuPoolFull::accuFrom(GaussAccuPool* source, int s, int t) {
    const auto& from = *checkedCast<GaussAccuPoolFull>(source);
    checkAddition(from, s, t);
    addGauss(t, from, s);
}

void GaussAccuPoolFull::scale(double factor) {
    GaussAccuPool::scale(factor);
    for (int g = 0; g < size; ++g) {
        for (double& x : accuVar[g].block()) x *= factor;
    }
}

void GaussAccuPoolFull::initSingle(int g) {
    GaussAccuPool::initSingle(g);
    // A place gets its matrix when it comes into use; incrCapacity alone leaves the new places
    // empty.
    accuVar[g] = Matrix<double>(static_cast<int>(dimN), static_cast<int>(dimN));
}

void GaussAccuPoolFull::incrCapacity(int n) {
    // Must come before the call to the base class: the new length is counted from the old
    // capacity.
    accuVar.resize(capacity + n);
    GaussAccuPool::incrCapacity(n);
}

Ref<GaussPool> GaussAccuPoolFull::createGaussPool() const {
    const Ref<GaussPool> pool(new GaussPoolFull(capacity, dimN));
    pool->add(size);
    return pool;
}

// Divergence

Matrix<double> GaussAccuPoolFull::covarianceOf(int g, const Vector<double>& mean) const {
    Matrix<double> covariance(mean.size(), mean.size());
    for (int r = 0; r < mean.size(); ++r) {
        for (int c = 0; c <= r; ++c) {
            // The mean product minus the product of the means. With a sum of 20, a mass of 2 and a
            // mean of 3, the variance is 10 - 9 = 1. The mass must not be zero, which klDist
            // checks beforehand.
            covariance[r][c] = covariance[c][r] =
                accuVar[g][r][c] / accuMass[g] - mean[c] * mean[r];
        }
    }
    return covariance;
}

Matrix<double> GaussAccuPoolFull::inverseOf(const Matrix<double>& covariance, int g,
                                            double varFloor) const {
    const int n = covariance.rows();
    double sign = 1.0;
    Matrix<double> inverse(covariance);
    // The n-th root of the determinant is compared, not the smallest variance: independent
    // variances 4 and 0.01 give 0.2, which passes a floor of 0.1. A NaN fails the comparison and
    // leads to the diagonal fallback.
    if (std::exp(covariance.logdet(sign) / n) >= varFloor) return inverse.inv();
    *Log::getInfo() << "WARNING: Gaussian " << g << " : backing off to diagonal Gaussian";
    inverse.fill(0.0);
    // Flooring the variance limits an entry to 1 / varFloor and avoids a division by zero.
    for (int d = 0; d < n; ++d) inverse[d][d] = 1.0 / std::max(varFloor, covariance[d][d]);
    return inverse;
}

double GaussAccuPoolFull::klDist(int i, int j, double minMass, double varFloor) const {
    checkRange(i, 1);
    checkRange(j, 1);
    const int n = static_cast<int>(dimN);
    const double massI = accuMass[i];
    const double massJ = accuMass[j];
    // Also keeps zero masses out of the divisions below. Callers can't tell this 0 from the 0 of
    // two identical Gaussians.
    if (!(massI > 0.0 && massJ > 0.0) || massI < minMass || massJ < minMass || n == 0) return 0.0;
    const double floor = varFloor > 0.0 ? varFloor : soundVariance(0.0);
    Vector<double> meanI(dimN);
    Vector<double> meanJ(dimN);
    for (int d = 0; d < n; ++d) {
        meanI[d] = accuMean[i][d] / massI;
        meanJ[d] = accuMean[j][d] / massJ;
    }
    const Matrix<double> covarianceI = covarianceOf(i, meanI);
    const Matrix<double> covarianceJ = covarianceOf(j, meanJ);
    const Matrix<double> inverseI = inverseOf(covarianceI, i, floor);
    const Matrix<double> inverseJ = inverseOf(covarianceJ, j, floor);
    double sum = 0.0;
    for (int r = 0; r < n; ++r) {
        for (int c = 0; c < n; ++c) {
            // The trace part, to which the next statement adds the distance of the means. The log
            // determinants of the two directions cancel, so none appear. In one dimension with
            // equal means and variances 1 and 2, this is (0.5 - 1) * (1 - 2) = 0.5, and the result
            // is 0.25.
            sum += (inverseJ[r][c] - inverseI[r][c]) * (covarianceI[c][r] - covarianceJ[c][r]);
            sum +=
                (meanI[r] - meanJ[r]) * (inverseI[r][c] + inverseJ[r][c]) * (meanI[c] - meanJ[c]);
        }
    }
    return 0.5 * sum;
}

double GaussAccuPoolFull::dist(int, int) const { QEL_THROW(NotImplementedException, nullptr); }

double GaussAccuPoolFull::dist(const Array<int>&, const Array<int>&) const {
    QEL_THROW(NotImplementedException, nullptr);
}

// Storage and text

// shape, common sums, a matrix for each Gaussian
void GaussAccuPoolFull::write(ObjectOutputStream* out) const {
    writeShape(out);
    writeSums(out);
    for (int g = 0; g < size; ++g) QEL::write(out, accuVar[g]);
}

Ref<GaussAccuPoolFull> GaussAccuPoolFull::readAndConstruct(ObjectInputStream* in) {
    const Ref<GaussAccuPoolFull> pool(new GaussAccuPoolFull(0, 0));
    pool->readShape(in);
    pool->readSums(in);
    const int dimN = static_cast<int>(pool->dimN);
    for (int g = 0; g < pool->size; ++g) {
        Matrix<double> products;
        read(in, products, dimN, dimN);
        pool->accuVar.pushBack(std::move(products));
    }
    // Only the matrices in use are stored, so the places up to the capacity are filled up with
    // empty ones.
    pool->accuVar.resize(pool->capacity);
    return pool;
}

void GaussAccuPoolFull::loadObjectAdd(ObjectInputStream* in) {
    const Ref<GaussAccuPoolFull> other = readLike<GaussAccuPoolFull>(in);
    addSums(*other);
    for (int g = 0; g < size; ++g) accuVar[g].add(accuVar[g], other->accuVar[g]);
}

String GaussAccuPoolFull::toString(int g) const {
    StringBuffer text = describe(g);
    text->append("AccuVar : ");
    for (unsigned int d = 0; d < dimN; ++d) {
        // Prints whole rows, although the entries to the right of the diagonal carry no
        // statistics.
        appendRow(text, accuVar[g][d], dimN);
        text->append("\n");
    }
    text->append("\n");
    return text;
}

void GaussAccuPoolFull::addFrame(const float* x, int g, double weight) {
    for (unsigned int d = 0; d < dimN; ++d) {
        const double weighted = static_cast<double>(x[d]) * weight;
        accuMean[g][d] += weighted;
        double* row = accuVar[g][d];
        for (unsigned int e = 0; e <= d; ++e) row[e] += static_cast<double>(x[e]) * weighted;
    }
    accuMass[g] += weight;
}

void GaussAccuPoolFull::copyGauss(int to, const GaussAccuPool& source, int g) {
    GaussAccuPool::copyGauss(to, source, g);
    accuVar[to] = static_cast<const GaussAccuPoolFull&>(source).accuVar[g];
}

void GaussAccuPoolFull::addGauss(int to, const GaussAccuPool& source, int g) {
    GaussAccuPool::addGauss(to, source, g);
    // The cast isn't checked here. accuFrom has already verified the type of the source with
    // checkedCast.
    accuVar[to].add(accuVar[to], static_cast<const GaussAccuPoolFull&>(source).accuVar[g]);
}

}  // namespace QEL
