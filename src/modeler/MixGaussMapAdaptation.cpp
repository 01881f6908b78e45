/*
 * Adapts the Gaussians of a map to collected statistics, makes them anew from these, or works
 * backwards from an adapted map to statistics that explain it. Frames go through accumulate into
 * the shared accus_, which must exist before any of the estimates runs. mapEst handles one mixture
 * after another through mapEstModel, which moves means and variances first and sets the weights
 * afterwards. mle rebuilds everything through remakeGauss. A stored weight is a cost that already
 * contains the cost of the variances, so whoever changes variances must also set the weight again.
 */
#include <cmath>
#include <limits>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/ProgressIndicator.h"
#include "modeler/MixGaussMap.h"

namespace QEL {

namespace {

constexpr double kLog2Pi = 1.8378770664093453;
constexpr double kMinWeightMass = 6.0;  // Fewer frames tell nothing about the weights of a mixture.

// The test for a positive mass matters when minCount is 0: callers divide by the mass afterwards.
bool isEnough(double mass, double minCount) { return mass > 0.0 && mass >= minCount; }

/// ln(exp(a) + exp(b)), also where the exponentials leave all ranges.
double addLogs(double a, double b) {
    // Taking the higher term out keeps the exponential between 0 and 1. Two terms of -1000 give
    // -1000 + ln 2 = -999.31, where exp(-1000) would have vanished. If both are minus infinity,
    // their difference would be not-a-number, so that value is returned directly.
    const double higher = std::max(a, b);
    return std::isfinite(higher) ? higher + std::log1p(std::exp(std::min(a, b) - higher)) : higher;
}

}  // namespace

double costOfVariances(const Vector<float>& invCovs) {
    double sum = invCovs.size() * kLog2Pi;
    // With v = 1 / (2 variance), ln(2v) is minus the logarithm of the variance. A variance of 1
    // gives v = 0.5 and adds nothing, which leaves 0.919 per dimension.
    for (const float v : invCovs) sum -= std::log(2.0 * static_cast<double>(v));
    return 0.5 * sum;
}

// Statistics

void MixGaussMap::setAccus(MixGaussDiagAccu* newAccus) {
    // Even null is refused while there are statistics; wasteAccus has to drop them first.
    if (accus_) QEL_THROW(IllegalStateException, "cannot reset accumulators");
    if (newAccus && !newAccus->isFor(*this)) {
        QEL_THROW(IllegalArgumentException, "Illegal dimensionality");
    }
    accus_ = newAccus;
}

void MixGaussMap::createAccus() {
    if (!accus_) accus_ = new MixGaussDiagAccu(this, shallAccuVars, meanQuantBitN);
}

void MixGaussMap::createAccus(const Array<int>& mixtures) {
    // Existing statistics stay as they are, even if they cover other mixtures or were made with
    // other settings.
    if (!accus_) accus_ = new MixGaussDiagAccu(this, shallAccuVars, meanQuantBitN, mixtures);
}

void MixGaussMap::clearAccus() {
    if (!accus_) {
        QEL_THROW(IllegalStateException, "No associated MixGaussDiagAccu object available");
    }
    accus_->clear();
}

void MixGaussMap::scaleAccus(float maxMass) {
    if (!accus_) {
        QEL_THROW(IllegalStateException, "No associated MixGaussDiagAccu object available");
    }
    accus_->scale(maxMass);
}

MixGaussDiagAccu& MixGaussMap::requireAccus() const {
    if (!accus_) QEL_THROW(NoSuchElementException, "No Accu object available");
    return *accus_;
}

void MixGaussMap::accumulate(const FeatureFrame& frame, int mixture,
                             const Array<Fixed16>& posteriors) {
    Array<Fixed16> values;
    values.ensureCapacity(static_cast<std::size_t>(dimN_));
    // The raw fixed-point numbers are passed on without a detour through floats. The frame must
    // have at least dimN_ values, and accus_ must be set.
    for (int d = 0; d < dimN_; ++d) values.pushBack(Fixed16::fromRaw(frame.values()[d]));
    accus_->accu(values.data(), dimN_, mixture, posteriors);
}

// Adaptation

double MixGaussMap::normOf(int g, double varFloor) const {
    Vector<float> invCovs;
    invCovs.resize(dimN_);
    for (int d = 0; d < dimN_; ++d) {
        const float v = getInvCovScalar(g, d);
        // A dimension with inverse covariance 0 would make the logarithm infinite, so it is
        // counted as if its variance were varFloor. This term is the same before and after
        // adaptation, so it cancels out when mapEstModel exchanges the old norm for the new one.
        invCovs[d] = v > 0.0f ? v : static_cast<float>(0.5 / varFloor);
    }
    return costOfVariances(invCovs);
}

bool MixGaussMap::isTrained(int g) const {
    for (int d = 0; d < dimN_; ++d) {
        if (getInvCovScalar(g, d) > 0.0f) return true;
    }
    return false;
}

double MixGaussMap::getTrainedMass(int mixture, int g) const {
    if (isTrained(g)) return accus_->getAccuMass(g);
    *Log::getInfo() << "WARNING!! found accumulation for untrained model (modelX=" << mixture
                    << " gaussX=" << g << ") --> ignored\n";
    // With a mass of 0, isEnough fails for every minCount, so the Gaussian keeps its parameters.
    return 0.0;
}

void MixGaussMap::mapEst(double minCount, double varFloor, double tauMean, double tauVar,
                         double tauWeight, ProgressIndicator* progress) {
    requireAccus();
    const int modelN = getModelN();
    const double step = modelN ? 100.0 / modelN : 100.0;
    // Progress is reported about fifty times in a large map: with 200 mixtures, at every fourth.
    // Small maps report at each mixture.
    const int every = std::max(modelN / 50, 1);
    double done = 0.0;
    int skippedN = 0;
    for (int i = 0; i < modelN; ++i) {
        skippedN += mapEstModel(i, minCount, varFloor, tauMean, tauVar, tauWeight);
        done += step;
        if (progress && i % every == 0) progress->setLocalPercentDone(static_cast<int>(done));
    }
    *Log::getInfo() << "MixGaussMap: " << skippedN
                    << " Gaussians not updated due to small accumulated mass\n";
}

// The old mean counts as tauMean further frames. Ten frames with the sum 30, an old mean of 1 and
// tauMean = 10 give (30 + 10) / 20 = 2. The mass must be positive, which mapEstModel ensures with
// isEnough.
void MixGaussMap::adaptGauss(int g, double mass, double varFloor, double tauMean, double tauVar) {
    const Vector<double> sums = accus_->getAccuMean(g);
    const double r = 1 / (mass + tauMean);
    Vector<float> means(static_cast<unsigned>(dimN_));
    for (int d = 0; d < dimN_; ++d) {
        const auto oldMean = static_cast<double>(getMeanScalar(g, d));
        means[d] = static_cast<float>((sums[d] + oldMean * tauMean) * r);
    }
    if (tauVar >= 0) {
        const Vector<double> squares = accus_->getAccuVar(g);
        const double q = 1 / mass;
        Vector<float> invCovs(static_cast<unsigned>(dimN_));
        for (int d = 0; d < dimN_; ++d) {
            const auto oldInvCov = static_cast<double>(getInvCovScalar(g, d));
            if (oldInvCov == 0.0) continue;  // This dimension doesn't count in the cost.
            const double heard = q * sums[d];
            // With few frames or through rounding, the difference can come out as zero or
            // negative, hence the floor.
            const double heardVar = std::max(squares[d] * q - heard * heard, varFloor);
            const double moved = heard - static_cast<double>(getMeanScalar(g, d));
            // The variance also grows by the distance between heard and old mean. Continuing the
            // example with both variances 1 and tauVar = 10: moved is 2, its share 4 * 0.5 = 2,
            // and the result (10 + (1 + 2) * 10) / 20 = 2.
            const double var =
                (0.5 / oldInvCov * tauVar + (heardVar + moved * moved * (r * tauMean)) * mass) *
                (1 / (mass + tauVar));
            invCovs[d] = static_cast<float>(0.5 / std::max(var, varFloor));
        }
        setInvCov(g, invCovs);
    }
    // The means are set last, because the variances above still need the old ones.
    setMean(g, means);
}

int MixGaussMap::mapEstModel(int mixture, double minCount, double varFloor, double tauMean,
                             double tauVar, double tauWeight) {
    const MixGaussDiagAccu& sums = requireAccus();
    // A negative tauMean leaves the whole mixture alone, variances and weights included.
    if (tauMean < 0) {
        Log::getInfo()->write("MixGaussDiagMap8Linear:: no adaptation. Weight -ve");
        return 0;
    }
    toScoringForm();
    if (!sums.getShallAccuVars()) tauVar = -1;
    // New variances change the norm inside each weight, so the weights are rewritten even when
    // tauWeight is negative.
    const bool changesWeights = tauVar >= 0 || tauWeight >= 0;
    const int first = getMixture(mixture).firstGauss;
    const int gaussN = getMixture(mixture).gaussCount;

    Vector<double> oldNorms(static_cast<unsigned>(gaussN));
    // The sum of the weights, which adaptation keeps. It needn't be 1: silence is preferred, and in
    // some models likelihoods count only in part. If it became 1, speakers who are heard for long
    // would lose their silence, and words would be heard in it.
    double logWhole = -std::numeric_limits<double>::infinity();
    for (int k = 0; k < gaussN && changesWeights; ++k) {
        // The norms must be taken before adaptGauss overwrites the variances. Norm minus stored
        // weight is the logarithm of the mixture weight.
        oldNorms[k] = normOf(first + k, varFloor);
        logWhole = addLogs(logWhole, oldNorms[k] - static_cast<double>(getWeight(first + k)));
    }
    double total = 0.0;
    int skippedN = 0;
    for (int k = 0; k < gaussN; ++k) {
        const double mass = getTrainedMass(mixture, first + k);
        if (isEnough(mass, minCount)) {
            adaptGauss(first + k, mass, varFloor, tauMean, tauVar);
            total += mass;
        } else {
            ++skippedN;
        }
    }
    // This needs a second pass, as total is known only after all Gaussians of the mixture have
    // been visited.
    for (int k = 0; k < gaussN && changesWeights; ++k) {
        const int g = first + k;
        const double mass = getTrainedMass(mixture, g);
        const bool isAdapted = isEnough(mass, minCount);
        const auto oldWeight = static_cast<double>(getWeight(g));
        // By default the mixture weight stays, and only the norm around it is exchanged.
        auto cost = static_cast<float>(oldWeight - oldNorms[k]);
        if (tauWeight >= 0 && isAdapted && total >= kMinWeightMass && std::isfinite(logWhole)) {
            // The old weight as a part of the whole. Take two weights of 0.5, masses 30 and 10,
            // and tauWeight = 20: the new weights are (30 + 10) / 60 = 0.667 and (10 + 10) / 60 =
            // 0.333. If the old weights summed to 0.8 instead, subtracting logWhole would scale
            // both results by 0.8.
            const double share = std::exp(oldNorms[k] - oldWeight - logWhole);
            cost = static_cast<float>(std::log(total + tauWeight) -
                                      std::log(mass + share * tauWeight) - logWhole);
        }
        const double norm = tauVar >= 0 && isAdapted ? normOf(g, varFloor) : oldNorms[k];
        setWeight(g, static_cast<float>(norm) + cost);
    }
    return skippedN;
}

void MixGaussMap::invMapEstGauss(int g, MixGaussMap* adapted, double N, double tauMean,
                                 double tauVar, double tauWeight) {
    MixGaussDiagAccu& sums = requireAccus();
    if (tauWeight >= 0) {
        QEL_THROW(NotImplementedException, "Cannot currently recreate mixture accus");
    }
    if (!hasGaussians(g, 1) || !adapted->hasGaussians(g, 1)) {
        QEL_THROW(IndexOutOfBoundsException, "No such Gaussian");
    }
    if (adapted->dimN_ != dimN_) {
        QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    }
    toScoringForm();
    adapted->toScoringForm();
    Vector<ModelScore> means(static_cast<unsigned>(dimN_));
    Vector<ModelScore> vars(static_cast<unsigned>(dimN_));
    const auto toDouble = [](float x) { return static_cast<double>(x); };
    const auto meanN = static_cast<float>(tauMean + N);
    const auto varN = static_cast<float>(tauVar + N);
    for (int d = 0; d < dimN_; ++d) {
        const float mean = getMeanScalar(g, d);
        const float var = 0.5f / getInvCovScalar(g, d);
        auto sum = static_cast<float>(toDouble(mean) * N);
        auto squares = static_cast<float>(toDouble(var) * N);
        if (N > 0) {
            const float newMean = adapted->getMeanScalar(g, d);
            const float newVar = 0.5f / adapted->getInvCovScalar(g, d);
            // Solves the formula for the mean in adaptGauss for the sum. A new mean of 2, an old
            // one of 1 and tauMean = N = 10 give 2 * 20 - 1 * 10 = 30, so heard is 3.
            sum = static_cast<float>(toDouble(newMean * meanN) - toDouble(mean) * tauMean);
            const auto heard = static_cast<float>(toDouble(sum) * (1 / N));
            const float weighted = newVar * varN - static_cast<float>(toDouble(var) * tauVar);
            const float moved = heard - mean;
            const auto spread =
                static_cast<float>(1 / toDouble(meanN) * (tauMean * N) * toDouble(moved * moved));
            // The same for the variance: with a new variance of 2, an old one of 1 and tauVar =
            // 10, weighted is 40 - 10 = 30 and spread 20, which leaves 1 per frame.
            auto square = static_cast<float>(toDouble(weighted - spread) * (1 / N));
            // The statistics hold squares around zero, and adaptGauss subtracts the squared mean
            // again, so it is added here.
            square += heard * heard;
            squares = static_cast<float>(toDouble(square) * N);
        }
        means[d] = ModelScore(toDouble(sum));
        vars[d] = ModelScore(toDouble(squares));
    }
    sums.setAccu(g, ModelScore(N), means, vars);
}

double MixGaussMap::remakeGauss(int g, double minCount, double varFloor, int& flooredN) {
    Vector<float> means(static_cast<unsigned>(dimN_));
    Vector<float> invCovs(static_cast<unsigned>(dimN_));
    // A Gaussian with too few frames keeps this tiny value and becomes almost flat. It must not be
    // 0, or the cost of the variances would be infinite.
    std::fill(invCovs.begin(), invCovs.end(), 1e-10f);
    const double mass = accus_->getAccuMass(g);
    if (isEnough(mass, minCount)) {
        const Vector<double> sums = accus_->getAccuMean(g);
        const Vector<double> squares = accus_->getAccuVar(g);
        const double q = 1 / mass;
        for (int d = 0; d < dimN_; ++d) {
            const double mean = q * sums[d];
            // Four frames with the sum 8 and squares of 20 have mean 2 and variance 5 - 4 = 1. The
            // floor is counted per dimension, so one Gaussian can add several to flooredN.
            const double var = q * squares[d] - mean * mean;
            if (var < varFloor) ++flooredN;
            means[d] = static_cast<float>(mean);
            invCovs[d] = 0.5f / static_cast<float>(std::max(var, varFloor));
        }
    }
    // Both are set even without enough data, so nothing of the old Gaussian remains, unlike in
    // mapEst.
    setMean(g, means);
    setInvCov(g, invCovs);
    return costOfVariances(invCovs);
}

void MixGaussMap::mle(double minCount, double varFloor) {
    const MixGaussDiagAccu& sums = requireAccus();
    constexpr double kNoWeight = 33.3f;  // The cost of a component without data.
    toScoringForm();
    int skippedN = 0;
    int flooredN = 0;
    for (int i = 0; i < getModelN(); ++i) {
        const MixGauss& mixture = getMixture(i);
        Vector<double> shares = sums.getAccuWeights(i);
        shares.adjust(mixture.gaussCount);
        double total = 0.0;
        for (const double share : shares) total += share;
        const double logTotal = isEnough(total, minCount) ? std::log(total) : 0.0;
        for (int k = 0; k < mixture.gaussCount; ++k) {
            const int g = mixture.firstGauss + k;
            // The mass decides about means and variances, while the share within the mixture
            // decides about the weight below.
            if (!isEnough(sums.getAccuMass(g), minCount)) ++skippedN;
            const double norm = remakeGauss(g, minCount, varFloor, flooredN);
            // Shares of 30 and 10 frames give the second Gaussian ln 40 - ln 10 = 1.386, the cost
            // of a weight of 0.25. The test keeps a share of 0 away from the logarithm.
            setWeight(g, static_cast<float>(isEnough(shares[k], minCount)
                                                ? norm + logTotal - std::log(shares[k])
                                                : logTotal + kNoWeight + norm));
        }
    }
    *Log::getErr() << skippedN << " Gaussians not updated due to small accumulated mass\n"
                   << flooredN << " Gaussian variances set to floor value\n";
}

void MixGaussMap::invMle(const Vector<double>&, double, double) {
    QEL_THROW(NotImplementedException, "Implemented but not tested in any meaningful way");
}

}  // namespace QEL
