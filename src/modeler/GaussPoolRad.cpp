#include "modeler/GaussPoolRad.h"

#include <cmath>

#include "base/Exception.h"
#include "base/Log.h"
#include "modeler/GaussAccuPoolRad.h"
#include "modeler/GaussBlocks.h"
#include "modeler/GaussPoolDiag.h"

namespace QEL {

GaussPoolRad::GaussPoolRad(int capacity, unsigned int dimN)
    : GaussPoolMean(capacity, dimN), ivars_(static_cast<unsigned>(capacity)) {}

GaussPoolRad::GaussPoolRad(GaussAccuPoolRad* accus, double minMass)
    : GaussPoolRad(accus->capacity, accus->dimN) {
    add(accus->size);
    GaussPoolRad::mle(accus, minMass, floor_);
}

GaussPoolRad::GaussPoolRad(GaussPoolDiag* pool)
    : GaussPoolRad(pool->getCapacity(), pool->getDimN()) {
    add(pool->getSize());
    Vector<float> values;
    for (int g = 0; g < size_; ++g) {
        pool->getMean_(g, values);
        setMean(g, values);
        pool->getInvConv(g, values);
        GaussPoolRad::setIvar(g, values);
    }
}

void GaussPoolRad::incrCapacity(int n) {
    ivars_.adjust(capacity_ + n);
    GaussPoolMean::incrCapacity(n);
}

void GaussPoolRad::initSingle(int g) {
    GaussPoolMean::initSingle(g);
    ivars_[g] = 0.5f;
    norms_[g] = normFactor(g);
}

float GaussPoolRad::normFactor(int g) const {
    checkGauss(g);
    const double ivar = static_cast<double>(ivars_[g]);
    if (ivar <= 0.0) return 0.0f;
    return static_cast<float>(0.5 * dimN_ * (ltp_ - std::log(2.0 * ivar)));
}

void GaussPoolRad::getInvConv(int g, Vector<float>& out) const {
    checkSlot(g);
    out.resize(static_cast<int>(dimN_));
    std::fill(out.begin(), out.end(), ivars_[g]);
}

void GaussPoolRad::setIvar(int g, const Vector<float>& v) {
    if (static_cast<unsigned>(v.size()) != dimN_) {
        QEL_THROW(IllegalArgumentException, "Vector size mismatch");
    }
    checkGauss(g);
    forgetFrame();
    float sum = 0.0f;
    for (const float x : v) sum += 1.0f / x;
    ivars_[g] = static_cast<float>(dimN_) / sum;
    norms_[g] = normFactor(g);
}

void GaussPoolRad::copyGauss(int g, const Ref<GaussPool>& source) {
    source->checkRange(g, 1);
    Vector<float> ivar;
    source->getInvConv(g, ivar);
    GaussPoolMean::copyGauss(g, source);
    setIvar(g, ivar);
}

void GaussPoolRad::copyRange(int first, GaussPool* source, int firstSource, int n) {
    copySlots(first, *checkedCast<GaussPoolRad>(source), firstSource, n);
}

void GaussPoolRad::copySlot(int to, const GaussPoolMean& source, int g) {
    GaussPoolMean::copySlot(to, source, g);
    ivars_[to] = static_cast<const GaussPoolRad&>(source).ivars_[g];
}

Ref<GaussAccuPool> GaussPoolRad::createAccus() { return new GaussAccuPoolRad(this); }

double GaussPoolRad::sigmaOf(int g, unsigned int) const {
    return std::sqrt(0.5 / static_cast<double>(ivars_[g]));
}

int GaussPoolRad::mapEstModel(GaussAccuPool* accus, int first, unsigned int count, double minMass,
                              double varFloor, double tauMean, double tauVar) {
    if (tauMean < 0.0) {
        Log::getInfo()->write("GaussPoolRad:: no MAP adaptation. Weight is -ve");
        return 0;
    }
    const auto& from = *checkedCast<GaussAccuPoolRad>(accus);
    checkAccus(from, first, count);
    forgetFrame();
    const double floor = soundFloor(varFloor);
    const double dims = dimN_;
    int keptN = 0;
    for (unsigned int k = 0; k < count; ++k) {
        const int g = first + static_cast<int>(k);
        const double mass = from.accuMass[g];
        if (!isEnough(mass, minMass)) {
            ++keptN;
            norms_[g] = normFactor(g);
            continue;
        }
        double squares = 0.0;  // The squared length of the frames' mean.
        double moved = 0.0;    // Its squared distance from the old mean.
        for (unsigned int d = 0; d < dimN_; ++d) {
            const double x =
                static_cast<double>(static_cast<float>(from.accuMean[g][d])) * (1.0 / mass);
            const double diff = x - static_cast<double>(means_[g][d]);
            squares += x * x;
            moved += diff * diff;
        }
        moveMean(g, from.accuMean[g], mass, tauMean);
        if (tauVar < 0.0 || dimN_ == 0) continue;
        const double part = tauMean * (1.0 / (mass + tauMean));
        const double scatter =
            part * (moved / dims) - squares / dims + from.accuVar[g] / (mass * dims);
        const double prior = 0.5 / static_cast<double>(ivars_[g]);
        const double variance = (tauVar * prior + mass * scatter) / (mass + tauVar);
        ivars_[g] = static_cast<float>(0.5 / (variance >= floor ? variance : floor));
        norms_[g] = normFactor(g);
    }
    return keptN;
}

void GaussPoolRad::scoreN_(const Vector<float>& x, int first, Vector<double>& out) const {
    refuseSelector();
    for (int k = 0; k < out.size(); ++k) {
        const int g = first + k;
        const double distance = squaredDistance(x.data(), means_[g], x.size());
        out[k] = static_cast<double>(norms_[g]) + distance * static_cast<double>(ivars_[g]);
    }
}

ModelScore GaussPoolRad::score1_(const Vector<float>& x, int first, unsigned int count,
                                 unsigned short& bestIndex) const {
    refuseSelector();
    bestIndex = 0;
    if (count == 0) return scoreCeiling;
    double best = static_cast<double>(scoreCeiling.raw()) / 256;
    for (unsigned int k = 0; k < count; ++k) {
        const int g = first + static_cast<int>(k);
        const double norm = static_cast<double>(norms_[g]);
        const double ivar = static_cast<double>(ivars_[g]);
        const double budget = (best - norm) / ivar;
        const double distance = squaredDistance(x.data(), means_[g], x.size(), budget);
        if (!(distance < budget)) continue;
        best = norm + distance * ivar;
        bestIndex = static_cast<unsigned short>(k);
    }
    return ModelScore(best);
}

// capacity, dimension, size, norm factors, means, inverse variances
void GaussPoolRad::write(ObjectOutputStream* out) const {
    out->write(capacity_);
    out->write(dimN_);
    out->write(size_);
    writeMeans(out);
    QEL::write(out, ivars_);
}

Ref<GaussPoolRad> GaussPoolRad::readAndConstruct(ObjectInputStream* in) {
    const int capacity = in->readCount();
    const int dimN = in->readCount();
    const int size = in->readCount();
    const Ref<GaussPoolRad> pool(new GaussPoolRad(0, 0));
    pool->readMeans(in, capacity, dimN, size);
    read(in, pool->ivars_, capacity);
    return pool;
}

String GaussPoolRad::toString(int g) const {
    const StringBuffer text = describe(g);
    text->append_("Ivar       : %f\n\n", static_cast<double>(ivars_[g]));
    return text;
}

}  // namespace QEL
