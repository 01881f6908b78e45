#include "modeler/GaussPoolEuclid.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "modeler/GaussAccuPoolEuclid.h"
#include "modeler/GaussBlocks.h"

namespace QEL {

GaussPoolEuclid::GaussPoolEuclid(GaussAccuPoolEuclid* accus, double minMass)
    : GaussPoolMean(accus->capacity, accus->dimN) {
    add(accus->size);
    GaussPoolEuclid::mle(accus, minMass, floor_);
}

void GaussPoolEuclid::initSingle(int g) {
    GaussPoolMean::initSingle(g);
    norms_[g] = normFactor(g);
}

float GaussPoolEuclid::normFactor(int g) const {
    constexpr double kHalfLogPi = 0.5723649429247;
    checkGauss(g);
    return static_cast<float>(dimN_ * kHalfLogPi);
}

void GaussPoolEuclid::getInvConv(int, Vector<float>& out) const {
    out.resize(static_cast<int>(dimN_));
    std::fill(out.begin(), out.end(), 0.5f);
}

void GaussPoolEuclid::setIvar(int, const Vector<float>&) {
    QEL_THROW(Exception, "Not implemented for this GaussPool");
}

Ref<GaussAccuPool> GaussPoolEuclid::createAccus() { return new GaussAccuPoolEuclid(this); }

int GaussPoolEuclid::mapEstModel(GaussAccuPool* accus, int first, unsigned int count,
                                 double minMass, double, double tauMean, double) {
    if (tauMean < 0.0) {
        Log::getInfo()->write("GaussPoolEuclid:: no MAP adaptation. Weight is -ve");
        return 0;
    }
    const auto& from = *checkedCast<GaussAccuPoolEuclid>(accus);
    checkAccus(from, first, count);
    forgetFrame();
    int keptN = 0;
    for (unsigned int k = 0; k < count; ++k) {
        const int g = first + static_cast<int>(k);
        if (isEnough(from.accuMass[g], minMass)) {
            moveMean(g, from.accuMean[g], from.accuMass[g], tauMean);
        } else {
            ++keptN;
        }
        norms_[g] = normFactor(g);
    }
    return keptN;
}

void GaussPoolEuclid::scoreN_(const Vector<float>& x, int first, Vector<double>& out) const {
    refuseSelector();
    for (int k = 0; k < out.size(); ++k) {
        const int g = first + k;
        out[k] = squaredDistance(x.data(), means_[g], x.size()) + static_cast<double>(norms_[g]);
    }
}

ModelScore GaussPoolEuclid::score1_(const Vector<float>& x, int first, unsigned int count,
                                    unsigned short& bestIndex) const {
    refuseSelector();
    bestIndex = 0;
    if (count == 0) return scoreCeiling;
    double best = static_cast<double>(scoreCeiling.raw()) / 256;
    for (unsigned int k = 0; k < count; ++k) {
        const int g = first + static_cast<int>(k);
        const double norm = static_cast<double>(norms_[g]);
        const double budget = best - norm;
        const double distance = squaredDistance(x.data(), means_[g], x.size(), budget);
        if (!(distance < budget)) continue;
        best = distance + norm;
        bestIndex = static_cast<unsigned short>(k);
    }
    return ModelScore(best);
}

// capacity, dimension, size, norm factors, means
void GaussPoolEuclid::write(ObjectOutputStream* out) const {
    out->write(capacity_);
    out->write(dimN_);
    out->write(size_);
    writeMeans(out);
}

Ref<GaussPoolEuclid> GaussPoolEuclid::readAndConstruct(ObjectInputStream* in) {
    const int capacity = in->readCount();
    const int dimN = in->readCount();
    const int size = in->readCount();
    const Ref<GaussPoolEuclid> pool(new GaussPoolEuclid(0, 0));
    pool->readMeans(in, capacity, dimN, size);
    return pool;
}

String GaussPoolEuclid::toString(int g) const {
    const StringBuffer text = describe(g);
    text->append("\n\n");
    return text;
}

}  // namespace QEL
