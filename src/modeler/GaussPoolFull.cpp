#include "modeler/GaussPoolFull.h"

#include <cmath>

#include "base/Exception.h"
#include "base/Log.h"
#include "modeler/GaussAccuPoolFull.h"

namespace QEL {

namespace {

constexpr int kFormatMarker = 100001;

Matrix<float> doubled(const Matrix<float>& m) {
    Matrix<float> twice(m);
    for (float& x : twice.block()) x += x;
    return twice;
}

}  // namespace

GaussPoolFull::GaussPoolFull(int capacity, unsigned int dimN)
    : GaussPoolMean(capacity, dimN),
      ivars_(static_cast<unsigned>(capacity)),
      gammas_(static_cast<unsigned>(capacity)) {}

GaussPoolFull::GaussPoolFull(GaussAccuPoolFull* accus, double minMass)
    : GaussPoolFull(accus->capacity, accus->dimN) {
    add(accus->size);
    GaussPoolFull::mle(accus, minMass, floor_);
}

// Single Gaussians

void GaussPoolFull::incrCapacity(int n) {
    ivars_.resize(capacity_ + n);
    gammas_.adjust(capacity_ + n);
    GaussPoolMean::incrCapacity(n);
}

void GaussPoolFull::initSingle(int g) {
    GaussPoolMean::initSingle(g);
    const int dimN = static_cast<int>(dimN_);
    ivars_[g] = Matrix<float>(dimN, dimN);
    for (int d = 0; d < dimN; ++d) ivars_[g][d][d] = 0.5f;
    norms_[g] = normFactor(g);
    gammas_[g] = 1.0f;
}

float GaussPoolFull::normFactor(int g) const {
    checkGauss(g);
    double sign = 1.0;
    return static_cast<float>(0.5 * (dimN_ * ltp_ - doubled(ivars_[g]).logdet(sign)));
}

void GaussPoolFull::getInvConv(int, Vector<float>&) const {
    QEL_THROW(NotImplementedException, nullptr);
}

void GaussPoolFull::setIvar(int, const Vector<float>&) {
    QEL_THROW(NotImplementedException, nullptr);
}

void GaussPoolFull::copyGauss(int, const Ref<GaussPool>&) {
    QEL_THROW(NotImplementedException, nullptr);
}

void GaussPoolFull::copyRange(int first, GaussPool* source, int firstSource, int n) {
    copySlots(first, *checkedCast<GaussPoolFull>(source), firstSource, n);
}

void GaussPoolFull::copySlot(int to, const GaussPoolMean& source, int g) {
    GaussPoolMean::copySlot(to, source, g);
    const auto& from = static_cast<const GaussPoolFull&>(source);
    ivars_[to] = from.ivars_[g];
    gammas_[to] = from.gammas_[g];
}

Ref<GaussAccuPool> GaussPoolFull::createAccus() { return new GaussAccuPoolFull(this); }

// Estimation

void GaussPoolFull::split(const Vector<unsigned short>&, unsigned int, double, double, bool) {
    QEL_THROW(NotImplementedException, nullptr);
}

int GaussPoolFull::mapEstModel(GaussAccuPool* accus, int first, unsigned int count, double minMass,
                               double varFloor, double tauMean, double tauVar) {
    if (tauMean < 0.0) {
        Log::getInfo()->write("GaussPoolFull:: no MAP adaptation. Weight is -ve");
        return 0;
    }
    const auto& from = *checkedCast<GaussAccuPoolFull>(accus);
    checkAccus(from, first, count);
    forgetFrame();
    int keptN = 0;
    int keptCovarianceN = 0;
    for (unsigned int k = 0; k < count; ++k) {
        const int g = first + static_cast<int>(k);
        const double mass = from.accuMass[g];
        if (!isEnough(mass, minMass) || mass == minMass) {
            ++keptCovarianceN;
        } else if (tauVar >= 0.0 && !adaptCovariance(g, from, soundFloor(varFloor), tauVar)) {
            *Log::getErr() << "WARNING: Trouble estimating covariance matrix for adapted Gaussian "
                           << g << " -> backing off to SI covariance\n";
        }
        if (!isEnough(mass, minMass)) {
            ++keptN;
            continue;
        }
        const double old = tauMean / (mass + tauMean);
        for (unsigned int d = 0; d < dimN_; ++d) {
            means_[g][d] = static_cast<float>(static_cast<double>(means_[g][d]) * old +
                                              (1.0 - old) / mass * from.accuMean[g][d]);
        }
    }
    if (keptN > 0) {
        *Log::getInfo() << "!!! WARNING: " << keptN
                        << " Gaussian means not adapted due to small mass\n";
    }
    if (keptCovarianceN > 0) {
        *Log::getInfo() << "!!! WARNING: " << keptCovarianceN
                        << " Gaussian covariances not adapted due to small mass\n";
    }
    return keptN;
}

bool GaussPoolFull::adaptCovariance(int g, const GaussAccuPoolFull& accus, double varFloor,
                                    double tauVar) {
    const int dimN = static_cast<int>(dimN_);
    const double mass = accus.accuMass[g];
    const double old = tauVar / (mass + tauVar);
    const double perFrame = (1.0 - old) / mass;
    Matrix<float> prior = doubled(ivars_[g]);
    prior.inv();
    const float* mean = means_[g];
    Vector<double> t(dimN_);
    for (int d = 0; d < dimN; ++d) {
        t[d] = static_cast<double>(mean[d]) * old + perFrame * accus.accuMean[g][d];
    }
    Matrix<double> covariance(dimN, dimN);
    for (int r = 0; r < dimN; ++r) {
        for (int c = 0; c <= r; ++c) {
            const float moment = prior[r][c] + mean[r] * mean[c];
            covariance[r][c] = covariance[c][r] =
                perFrame * accus.accuVar[g][r][c] - t[c] * t[r] + static_cast<double>(moment) * old;
        }
    }
    double sign = 1.0;
    if (!(std::exp(covariance.logdet(sign) / dimN) >= varFloor)) return false;
    covariance.inv();
    for (int i = 0; i < covariance.block().size(); ++i) {
        ivars_[g].block()[i] = static_cast<float>(0.5 * covariance.block()[i]);
    }
    norms_[g] = normFactor(g);
    return true;
}

// Scoring

double GaussPoolFull::costOf(const float* x, int g) const {
    const int dimN = static_cast<int>(dimN_);
    const float* mean = means_[g];
    double cost = static_cast<double>(norms_[g]);
    for (int i = 0; i < dimN; ++i) {
        const float diff = x[i] - mean[i];
        const float* row = ivars_[g][i];
        for (int j = 0; j < dimN; ++j) {
            cost += static_cast<double>(diff * row[j] * (x[j] - mean[j]));
        }
    }
    return cost;
}

void GaussPoolFull::scoreN_(const Vector<float>& x, int first, Vector<double>& out) const {
    refuseSelector();
    for (int k = 0; k < out.size(); ++k) out[k] = costOf(x.data(), first + k);
}

ModelScore GaussPoolFull::score1_(const Vector<float>& x, int first, unsigned int count,
                                  unsigned short& bestIndex) const {
    refuseSelector();
    bestIndex = 0;
    if (count == 0) return scoreCeiling;
    double best = static_cast<double>(scoreCeiling.raw()) / 256;
    for (unsigned int k = 0; k < count; ++k) {
        const double cost = costOf(x.data(), first + static_cast<int>(k));
        if (!(cost < best)) continue;
        best = cost;
        bestIndex = static_cast<unsigned short>(k);
    }
    return ModelScore(best);
}

ModelScore GaussPoolFull::scoreFrame(FeatureFrame* frame, unsigned int g) const {
    checkRange(static_cast<int>(g), 1);
    Vector<float> x(dimN_);
    for (int d = 0; d < x.size(); ++d) x[d] = static_cast<float>((*frame)[d]) * (1.0f / 65536);
    return ModelScore(costOf(x.data(), static_cast<int>(g)));
}

// Storage and text

// capacity, marker, dimension, size, norm factors, means, gammas, a matrix for each Gaussian
void GaussPoolFull::write(ObjectOutputStream* out) const {
    out->write(capacity_);
    out->write(kFormatMarker);
    out->write(dimN_);
    out->write(size_);
    writeMeans(out);
    QEL::write(out, gammas_);
    for (int g = 0; g < size_; ++g) QEL::write(out, ivars_[g]);
}

Ref<GaussPoolFull> GaussPoolFull::readAndConstruct(ObjectInputStream* in) {
    const int capacity = in->readCount();
    int dimN = in->readCount();
    // The older form has the dimension in the marker's place, and no gammas.
    const bool hasGammas = dimN >= kFormatMarker;
    if (hasGammas) dimN = in->readCount();
    const int size = in->readCount();
    const Ref<GaussPoolFull> pool(new GaussPoolFull(0, 0));
    pool->readMeans(in, capacity, dimN, size);
    if (hasGammas) {
        read(in, pool->gammas_, capacity);
    } else {
        pool->gammas_.adjust(capacity, 1.0f);
    }
    for (int g = 0; g < size; ++g) {
        Matrix<float> ivar;
        read(in, ivar, dimN, dimN);
        pool->ivars_.pushBack(std::move(ivar));
    }
    pool->ivars_.resize(capacity);
    return pool;
}

String GaussPoolFull::toString(int g) const {
    StringBuffer text = describe(g);
    text->append("Ivar matrix: ");
    text->append(ivars_[g].toString());
    text->append_("\nGamma:       %f\n", static_cast<double>(gammas_[g]));
    return text;
}

}  // namespace QEL
