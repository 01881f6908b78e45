/*
 * Keeps one sum of squares per Gaussian, taken over all dimensions together, beside the common
 * masses and mean sums. Callers that think in dimensions see equal shares of it, and setting it
 * from a vector adds the entries up again. The dist functions pool the sums of each group and hand
 * them to likelihoodRatio, which compares the variance of the union with those of the parts.
 */
#include "modeler/GaussAccuPoolRad.h"

#include <cmath>
#include <numeric>

#include "base/Exception.h"
#include "base/ObjectInputStream.h"
#include "modeler/GaussPoolRad.h"

namespace QEL {

GaussAccuPoolRad::GaussAccuPoolRad(int capacity, unsigned int dimN)
    : GaussAccuPool(capacity, dimN), accuVar(static_cast<unsigned>(capacity)) {}

GaussAccuPoolRad::GaussAccuPoolRad(GaussPoolRad* pool)
    : GaussAccuPoolRad(pool->getCapacity(), pool->getDimN()) {
    add(pool->getSize());
}

void GaussAccuPoolRad::accuFrom(GaussAccuPool* source, int s, int t) {
    const auto& from = *checkedCast<GaussAccuPoolRad>(source);
    checkAddition(from, s, t);
    addGauss(t, from, s);
}

void GaussAccuPoolRad::scale(double factor) {
    GaussAccuPool::scale(factor);
    for (double& x : accuVar) x *= factor;
}

void GaussAccuPoolRad::initSingle(int g) {
    GaussAccuPool::initSingle(g);
    accuVar[g] = 0.0;
}

void GaussAccuPoolRad::incrCapacity(int n) {
    // Must precede the call to the base class, because the new length is counted from the old
    // capacity.
    accuVar.adjust(capacity + n);
    GaussAccuPool::incrCapacity(n);
}

Ref<GaussPool> GaussAccuPoolRad::createGaussPool() const {
    const Ref<GaussPool> pool(new GaussPoolRad(capacity, dimN));
    pool->add(size);
    return pool;
}

Vector<double> GaussAccuPoolRad::getAccuVar(int g) const {
    Vector<double> shares(dimN);
    std::fill(shares.begin(), shares.end(), accuVar[g] / dimN);
    return shares;
}

void GaussAccuPoolRad::setAccuVar(int g, const Vector<double>& v) {
    if (static_cast<unsigned>(v.size()) != dimN) {
        QEL_THROW(IllegalArgumentException, "Vector size mismatch");
    }
    // Only the total survives: after (1, 2, 3) is set, getAccuVar returns (2, 2, 2).
    accuVar[g] = std::accumulate(v.begin(), v.end(), 0.0);
}

double GaussAccuPoolRad::dist(int i, int j) const { return dist(Array<int>{i}, Array<int>{j}); }

double GaussAccuPoolRad::dist(const Array<int>& a, const Array<int>& b) const {
    double mass[2] = {};
    const Vector<double> sums[2] = {sumOf(a, mass[0]), sumOf(b, mass[1])};
    double squares[2] = {};
    for (const int g : a) squares[0] += accuVar[g];
    for (const int g : b) squares[1] += accuVar[g];
    return likelihoodRatio(sums[0], squares[0], mass[0], sums[1], squares[1], mass[1]);
}

double GaussAccuPoolRad::likelihoodRatio(const Vector<double>& s1, double r1, double m1,
                                         const Vector<double>& s2, double r2, double m2) const {
    // The negation refuses NaN as well as masses of zero or less, which would spoil the divisions
    // and logarithms.
    if (!(m1 > 0.0 && m2 > 0.0)) QEL_THROW(IllegalArgumentException, nullptr);
    const double dims = dimN;
    // Takes the sums as a function of the dimension, so that the union can be evaluated without
    // building a vector for it.
    const auto logVariance = [&](auto sumOfDim, double r, double m) {
        double squares = 0.0;
        for (unsigned int d = 0; d < dimN; ++d) {
            const double mean = sumOfDim(d) / m;
            squares += mean * mean;
        }
        // The mean square per dimension minus the mean of the squared means. Two dimensions, mass
        // 2, squares 20 and means 1 and 2 give 20 / 4 - 5 / 2 = 2.5. Rounding can push the
        // difference to zero or below, so it passes through soundVariance before the logarithm.
        return std::log(soundVariance(r / (m * dims) - squares / dims));
    };
    const double all = m1 + m2;
    const auto sum1 = [&](unsigned int d) { return s1[d]; };
    const auto sum2 = [&](unsigned int d) { return s2[d]; };
    const auto sum = [&](unsigned int d) { return s1[d] + s2[d]; };
    // In one dimension, two groups of mass 2 with means 1 and 3 and variance 1 have squares 4 and
    // 20. The union has variance 24 / 4 - 4 = 2, so the result is 4 * log(2) - 0, about 2.77.
    return dims * all * logVariance(sum, r1 + r2, all) -
           (dims * m1 * logVariance(sum1, r1, m1) + dims * m2 * logVariance(sum2, r2, m2));
}

// shape, common sums, squares
void GaussAccuPoolRad::write(ObjectOutputStream* out) const {
    writeShape(out);
    writeSums(out);
    QEL::write(out, accuVar);
}

Ref<GaussAccuPoolRad> GaussAccuPoolRad::readAndConstruct(ObjectInputStream* in) {
    const Ref<GaussAccuPoolRad> pool(new GaussAccuPoolRad(0, 0));
    pool->readShape(in);
    pool->readSums(in);
    // Unlike the full matrices, the squares are stored for the whole capacity, so the shape must
    // be read before them.
    read(in, pool->accuVar, pool->capacity);
    return pool;
}

void GaussAccuPoolRad::loadObjectAdd(ObjectInputStream* in) {
    const Ref<GaussAccuPoolRad> other = readLike<GaussAccuPoolRad>(in);
    addSums(*other);
    for (int g = 0; g < size; ++g) {
        // Adds the other sum in dimN equal shares: a sum of 6 in three dimensions arrives as 2 + 2
        // + 2.
        for (unsigned int d = 0; d < dimN; ++d) accuVar[g] += other->getAccuVarScalar(g, d);
    }
}

String GaussAccuPoolRad::toString(int g) const {
    const StringBuffer text = describe(g);
    text->append("AccuVar : ");
    text->append(String::valueOf(accuVar[g]));
    text->append("\n\n");
    return text;
}

void GaussAccuPoolRad::addFrame(const float* x, int g, double weight) {
    GaussAccuPool::addFrame(x, g, weight);
    for (unsigned int d = 0; d < dimN; ++d) {
        // The square is rounded to float before it is widened and weighted.
        const float square = x[d] * x[d];
        accuVar[g] += static_cast<double>(square) * weight;
    }
}

void GaussAccuPoolRad::copyGauss(int to, const GaussAccuPool& source, int g) {
    GaussAccuPool::copyGauss(to, source, g);
    // Unchecked cast: the source must be a pool of this same class.
    accuVar[to] = static_cast<const GaussAccuPoolRad&>(source).accuVar[g];
}

void GaussAccuPoolRad::addGauss(int to, const GaussAccuPool& source, int g) {
    GaussAccuPool::addGauss(to, source, g);
    accuVar[to] += static_cast<const GaussAccuPoolRad&>(source).accuVar[g];
}

}  // namespace QEL
