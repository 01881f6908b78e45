/*
 * Adds summed squares to the pool, so that each dimension has a variance: for sum s, squares q and
 * mass m it is q/m - (s/m)^2. From these it tells how far Gaussians are apart, as a divergence in
 * klDist and as a likelihood loss in dist, which gathers each group into Sums and passes them to
 * likelihoodRatio. Overrides that resize, clear, copy, scale or add rows pair the base version
 * with the same step on accuVar, which must keep as many rows as the base arrays. addFrame instead
 * updates all its sums itself.
 */
#include "modeler/GaussAccuPoolDiag.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "base/ObjectInputStream.h"
#include "modeler/GaussPoolDiag.h"

namespace QEL {

namespace {

constexpr double kLargeMass = 1e10;

/// The sums of some Gaussians.
struct Sums {
    explicit Sums(unsigned int dimN) : s(dimN), q(dimN) {}
    void add(const double* otherS, const double* otherQ, double otherM) {
        for (int d = 0; d < s.size(); ++d) {
            s[d] += otherS[d];
            q[d] += otherQ[d];
        }
        m += otherM;
    }
    /// The sum over the dimensions of the logarithm of the variance, for all frames.
    double logVariances() const { return logVariances(s.data(), q.data(), m, s.size()); }
    // Needs m above 0, which likelihoodRatio makes sure of. Frames 1 and 3 with weight 1 give s =
    // 4, q = 10 and m = 2, so the mean is 2, the variance 5 - 4 = 1, and its logarithm adds 0.
    static double logVariances(const double* s, const double* q, double m, int dimN) {
        double sum = 0.0;
        for (int d = 0; d < dimN; ++d) {
            const double mean = s[d] / m;
            sum += std::log(soundVariance(q[d] / m - mean * mean));
        }
        return m * sum;
    }

    Vector<double> s;
    Vector<double> q;
    double m = 0.0;
};

}  // namespace

GaussAccuPoolDiag::GaussAccuPoolDiag(int capacity, unsigned int dimN)
    : GaussAccuPool(capacity, dimN), accuVar(capacity, static_cast<int>(dimN)) {}

GaussAccuPoolDiag::GaussAccuPoolDiag(GaussPoolDiag* pool)
    : GaussAccuPoolDiag(pool->getCapacity(), pool->getDimN()) {
    // add rejects counts below 1. Virtual calls made during this constructor stop at this class,
    // so a subclass with more sums has to add its Gaussians in its own constructor.
    if (pool->getSize() > 0) add(pool->getSize());
}

void GaussAccuPoolDiag::accu(const Vector<float>& pattern, int frameIndex, int first,
                             const Vector<double>& posterior) {
    GaussAccuPool::accu(pattern, frameIndex, first, posterior);
    for (int j = 0; j < posterior.size(); ++j) {
        const int g = first + j;
        // Looks at the mass after the frame was added, and at its magnitude, since negative
        // weights can take it far below 0. A NaN mass isn't logged.
        if (!(std::abs(accuMass[g]) > kLargeMass) || isNegligible(posterior[j])) continue;
        StringBuffer text;
        text->append_("GaussAccuPoolDiag::accu: large mass while updating gauss %d\nPattern: ", g);
        for (const float x : pattern) text->append_("%10.5f  ", static_cast<double>(x));
        text->append("\nposterior[]: ");
        appendRow(text, posterior.data(), static_cast<unsigned>(posterior.size()));
        text->append("\n");
        text->append(toString(g));
        *getUpoLog(LogCategory::Info, classInfo()) << text;
    }
}

void GaussAccuPoolDiag::accuFrom(GaussAccuPool* source, int s, int t) {
    const auto& from = *checkedCast<GaussAccuPoolDiag>(source);
    checkAddition(from, s, t);
    // Named with its class to avoid the virtual call: GaussAccuPoolDiagDT::accuFrom adds
    // accuGenMass after calling this, and its own addGauss would add it a second time.
    GaussAccuPoolDiag::addGauss(t, from, s);
}

void GaussAccuPoolDiag::copyRange(int first, GaussAccuPool* source, int firstSource, int n) {
    const auto& from = *checkedCast<GaussAccuPoolDiag>(source);
    // Only the row length has to agree; capacity and size may differ.
    if (from.dimN != dimN) QEL_THROW(IllegalArgumentException, "GaussAccuPool  mismatch");
    if (n < 1) return;
    checkRange(first, n);
    from.checkRange(firstSource, n);
    for (int k = 0; k < n; ++k) copyGauss(first + k, from, firstSource + k);
}

void GaussAccuPoolDiag::scale(double factor) {
    GaussAccuPool::scale(factor);
    for (double& x : accuVar.block()) x *= factor;
}

void GaussAccuPoolDiag::initSingle(int g) {
    GaussAccuPool::initSingle(g);
    std::fill_n(accuVar[g], dimN, 0.0);
}

void GaussAccuPoolDiag::incrCapacity(int n) {
    // Must come before the base call, which raises capacity. Afterwards, capacity 100 and n = 50
    // would make 200 rows here instead of 150.
    accuVar.adjust(capacity + n, static_cast<int>(dimN));
    GaussAccuPool::incrCapacity(n);
}

Vector<double> GaussAccuPoolDiag::getAccuVar(int g) const {
    Vector<double> row(dimN);
    std::copy_n(accuVar[g], dimN, row.begin());
    return row;
}

void GaussAccuPoolDiag::setAccuVar(int g, const Vector<double>& v) {
    if (static_cast<unsigned>(v.size()) != dimN) {
        QEL_THROW(IllegalArgumentException, "Matrix/Vector size mismatch");
    }
    std::copy(v.begin(), v.end(), accuVar[g]);
}

double GaussAccuPoolDiag::klDist(int i, int j, double massWeight, double bound,
                                 double minMass) const {
    const double massI = accuMass[i];
    const double massJ = accuMass[j];
    // With a joint mass below 1, the shares are taken of 1: masses 0.25 and 0.25 give shares of
    // 0.25, not 0.5.
    const double total = std::max(massI + massJ, 1.0);
    const auto entropyTerm = [&](double mass) {
        const double p = mass / total;
        // p log p tends to 0 as p does, but computing it at 0 would give NaN.
        return p > 0.0 ? std::log(p) * p : 0.0;
    };
    double sum = (entropyTerm(massI) + entropyTerm(massJ)) * massWeight;
    // Both masses must be positive before the divisions below. The negated comparisons also stop
    // NaN masses.
    if (sum >= bound || !(massI > 0.0) || !(massJ > 0.0) || massI < minMass || massJ < minMass) {
        return sum;
    }
    const double perI = 1.0 / massI;
    const double perJ = 1.0 / massJ;
    for (unsigned int d = 0; d < dimN; ++d) {
        const double meanI = accuMean[i][d] * perI;
        const double meanJ = accuMean[j][d] * perJ;
        const double varI = soundVariance(accuVar[i][d] * perI - meanI * meanI);
        const double varJ = soundVariance(accuVar[j][d] * perJ - meanJ * meanJ);
        const double meanDiff = meanI - meanJ;
        const double varDiff = varI - varJ;
        // Means 1 and 3 with variances 1 and 4 add (5 * 4 + 9) / 4 = 7.25. No dimension adds less
        // than 0, so a sum that has reached the bound can't fall below it again, and stopping
        // there is sound.
        sum += ((varJ + varI) * (meanDiff * meanDiff) + varDiff * varDiff) / (varJ * varI);
        if (sum >= bound) return sum;
    }
    return sum;
}

double GaussAccuPoolDiag::dist(int i, int j) const { return dist(Array<int>{i}, Array<int>{j}); }

// Checks all indices before summing. An empty group has mass 0, which makes the result 0.
double GaussAccuPoolDiag::dist(const Array<int>& a, const Array<int>& b) const {
    Sums sums[2] = {Sums(dimN), Sums(dimN)};
    for (const auto* group : {&a, &b}) {
        for (const int g : *group) checkRange(g, 1);
    }
    for (const int g : a) sums[0].add(accuMean[g], accuVar[g], accuMass[g]);
    for (const int g : b) sums[1].add(accuMean[g], accuVar[g], accuMass[g]);
    return likelihoodRatio(sums[0].s, sums[0].q, sums[0].m, sums[1].s, sums[1].q, sums[1].m);
}

double GaussAccuPoolDiag::likelihoodRatio(const Vector<double>& s1, const Vector<double>& q1,
                                          double m1, const Vector<double>& s2,
                                          const Vector<double>& q2, double m2) const {
    return likelihoodRatio({s1, s2}, {q1, q2}, {m1, m2});
}

// Compares the mass-weighted log variances of one joint Gaussian with those of the separate
// groups. In one dimension, s = 0, q = 2, m = 2 and s = 4, q = 10, m = 2 both have variance 1;
// together s = 4, q = 12, m = 4 have variance 2, so the result is 4 log 2, about 2.77. The factor
// 1/2 of a Gaussian log-likelihood isn't applied.
double GaussAccuPoolDiag::likelihoodRatio(const Array<Vector<double>>& s,
                                          const Array<Vector<double>>& q,
                                          const Array<double>& m) const {
    if (m.empty()) return 0.0;
    Sums all(dimN);
    double apart = 0.0;
    for (int k = 0; k < m.size(); ++k) {
        // Also protects the division by the mass in logVariances, and ends the comparison for a
        // NaN mass.
        if (!(m[k] > 0.0)) return 0.0;
        all.add(s[k].data(), q[k].data(), m[k]);
        apart += Sums::logVariances(s[k].data(), q[k].data(), m[k], static_cast<int>(dimN));
    }
    return all.logVariances() - apart;
}

// shape, common sums, squares
void GaussAccuPoolDiag::write(ObjectOutputStream* out) const {
    writeShape(out);
    writeSums(out);
    QEL::write(out, accuVar);
}

Ref<GaussAccuPoolDiag> GaussAccuPoolDiag::readAndConstruct(ObjectInputStream* in) {
    // Starts without any places; the stored shape then sets the lengths for the reads that follow,
    // in the order of write.
    const Ref<GaussAccuPoolDiag> pool(new GaussAccuPoolDiag(0, 0));
    pool->readShape(in);
    pool->readSums(in);
    read(in, pool->accuVar, pool->capacity, static_cast<int>(pool->dimN));
    return pool;
}

void GaussAccuPoolDiag::loadObjectAdd(ObjectInputStream* in) {
    // readLike throws for another shape before any sum of this pool has changed.
    addAll(*readLike<GaussAccuPoolDiag>(in));
}

void GaussAccuPoolDiag::addAll(const GaussAccuPoolDiag& other) {
    addSums(other);
    for (int g = 0; g < size; ++g) {
        for (unsigned int d = 0; d < dimN; ++d) accuVar[g][d] += other.accuVar[g][d];
    }
}

String GaussAccuPoolDiag::toString(int g) const {
    // Throws for a Gaussian not in use, before its row of accuVar is touched.
    StringBuffer text = describe(g);
    text->append("\nAccuVar : ");
    appendRow(text, accuVar[g], dimN);
    text->append("\n");
    return text;
}

void GaussAccuPoolDiag::addFrame(const float* x, int g, double weight) {
    // The base version would add such weights, so it isn't called. Larger negative weights do pass
    // and lower the sums.
    if (isNegligible(weight)) return;
    double* mean = accuMean[g];
    double* var = accuVar[g];
    for (unsigned int d = 0; d < dimN; ++d) {
        // Rounded to float before it is weighted in double. Squaring in double would change the
        // last digits of accuVar.
        const float square = x[d] * x[d];
        mean[d] += x[d] * weight;
        var[d] += square * weight;
    }
    accuMass[g] += weight;
}

void GaussAccuPoolDiag::copyGauss(int to, const GaussAccuPool& source, int g) {
    GaussAccuPool::copyGauss(to, source, g);
    // The cast is unchecked, so callers must pass a pool of this class or a subclass.
    std::copy_n(static_cast<const GaussAccuPoolDiag&>(source).accuVar[g], dimN, accuVar[to]);
}

void GaussAccuPoolDiag::addGauss(int to, const GaussAccuPool& source, int g) {
    GaussAccuPool::addGauss(to, source, g);
    const double* from = static_cast<const GaussAccuPoolDiag&>(source).accuVar[g];
    for (unsigned int d = 0; d < dimN; ++d) accuVar[to][d] += from[d];
}

Ref<GaussPool> GaussAccuPoolDiag::createGaussPool() const {
    const Ref<GaussPool> pool(new GaussPoolDiag(capacity, dimN));
    // Passes on only the number of Gaussians; the sums stay here.
    pool->add(size);
    return pool;
}

}  // namespace QEL
