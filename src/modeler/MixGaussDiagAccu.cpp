/*
 * Gathers statistics of weighted frames for Gaussian mixtures: per Gaussian a mass, a sum of
 * values and optionally a sum of squares, and per mixture its weights. accu() spreads a frame over
 * a mixture's Gaussians by their gammas, addAccu() merges two accumulators, and write() and
 * readAndConstruct() store them. Sums are integers in units of 1/256. When one would overflow, its
 * group is halved, so only ratios within a group count. Callers use the map's numbers, which
 * getHeldGauss() and getHeldMixture() turn into rows, because a sparse accumulator holds just
 * chosen mixtures.
 */
#include "modeler/MixGaussDiagAccu.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/QuantileSelector.h"
#include "base/Random.h"
#include "modeler/MixGaussMap.h"

namespace QEL {

namespace {

constexpr int kPlainBitN = 32;     // Means are stored as floats.
constexpr int kMaxSize = 1 << 24;  // The most Gaussians times dimensions that a file may have.
constexpr int kMaxDimN = 1024;
constexpr int kMaxUnusedGaussN = 100;
constexpr int kMaxProduct = 1 << 30;  // Still fits when it is added to a sum that was halved.
constexpr double kUnit = 0.00390625;  // The value of 1 in a raw sum.

/// The product of two raw sums, cut to 1/256 like all stored sums.
int product(int a, int b) {
    // Raw 384 (1.5) times raw 128 (0.5) is 49152, and dropping 8 bits leaves 192 (0.75). The shift
    // rounds down, so a tiny negative product becomes -1.
    const long long raw = static_cast<long long>(a) * b >> 8;
    // A halved sum lies between -2^30 and 2^30 - 1, so adding a product within these bounds can't
    // leave the range of an int.
    return static_cast<int>(std::clamp<long long>(raw, -kMaxProduct, kMaxProduct));
}

bool isInRange(long long raw) { return raw == static_cast<int>(raw); }

void halve(ModelScore& sum) { sum = ModelScore::fromRaw(sum.raw() / 2); }

/// Adds to sums that belong together. When one would leave its range, all are halved, since only
/// their ratios count.
template <std::size_t N>
void addTogether(const std::array<std::span<ModelScore>, N>& to,
                 const std::array<std::span<ModelScore>, N>& from) {
    // Adds in 64 bits, since the overflow test needs the true sum. A source span may be shorter,
    // as the variances of an accumulator without any are, and then counts as zeros.
    const auto sumAt = [&](std::size_t i, std::size_t k) {
        const long long more = k < from[i].size() ? from[i][k].raw() : 0;
        return to[i][k].raw() + more;
    };
    // All sums are tested before the first is written, because a divisor found halfway would leave
    // earlier ones unhalved. Half the sum of two ints fits an int again, so one halving is enough.
    int divisor = 1;
    for (std::size_t i = 0; i < N; ++i) {
        for (std::size_t k = 0; k < to[i].size(); ++k) {
            if (!isInRange(sumAt(i, k))) divisor = 2;
        }
    }
    for (std::size_t i = 0; i < N; ++i) {
        for (std::size_t k = 0; k < to[i].size(); ++k) {
            to[i][k] = ModelScore::fromRaw(static_cast<int>(sumAt(i, k) / divisor));
        }
    }
}

std::span<ModelScore> spanOf(Vector<ModelScore>& v) {
    return {v.data(), static_cast<std::size_t>(v.size())};
}

Vector<double> toDoubles(const ModelScore* sums, int n) {
    Vector<double> values;
    values.resize(n);
    for (int i = 0; i < n; ++i) values[i] = sums[i].raw() * kUnit;
    return values;
}

/// A mixture of a map. Throws unless its Gaussians exist.
const MixGauss& mixtureOf(const MixGaussMap& map, int i) {
    const MixGauss& mixture = map.getMixture(i);
    if (mixture.firstGauss < 0 || mixture.gaussCount < 0 ||
        mixture.firstGauss > map.getGaussN() - mixture.gaussCount) {
        QEL_THROW(IndexOutOfBoundsException, "Mixture reaches beyond the Gaussians");
    }
    return mixture;
}

int entryOf(const Array<int>& map, int i) { return i < 0 || i >= map.size() ? -1 : map[i]; }

}  // namespace

/// Stores means as small numbers, packed from the lowest bit on. Each Gaussian begins at a byte.
struct MixGaussDiagAccu::MeanQuantizer {
    float low;
    float high;
    // Must lie between 1 and 31, since 1u << bitN is undefined from 32 on. write() and readList()
    // see to that.
    int bitN;

    unsigned getMaxCode() const { return (1u << bitN) - 1; }
    unsigned getCode(float mean) const {
        // When low equals high, these two tests catch every ordinary mean before the division by
        // zero below.
        if (mean <= low) return 0;
        if (mean >= high) return getMaxCode();
        const float levelN = static_cast<float>(1u << bitN);
        // Cuts the range into 2^bitN equal cells. With 2 bits from 0 to 1, a mean of 0.5 gives 0.5
        // * 4 = code 2. The minimum catches a mean just below high whose product rounds up to
        // 2^bitN.
        return std::min(saturate<unsigned>((mean - low) * (1.0f / (high - low)) * levelN),
                        getMaxCode());
    }
    float getMean(unsigned code) const {
        // Code 0 gives low and the highest code gives high, up to rounding. With 2 bits from 0 to
        // 1 the step is 1/3, so code 2 comes back as about 0.67.
        const float step = (high - low) / static_cast<float>(getMaxCode());
        return low + step * static_cast<float>(code);
    }

    template <class MeanOf>
    void write(ObjectOutputStream* out, int dimN, MeanOf meanOf) const {
        // Up to 7 bits wait here when as many as 31 are added, so 32 bits wouldn't do. With 5 bits
        // and 3 dimensions, 15 bits go out as two bytes, the second with one unused bit.
        unsigned long long buffer = 0;
        int bufferedN = 0;
        for (int d = 0; d < dimN; ++d) {
            buffer |= static_cast<unsigned long long>(getCode(meanOf(d))) << bufferedN;
            for (bufferedN += bitN; bufferedN >= 8; bufferedN -= 8) {
                out->write(static_cast<unsigned char>(buffer));
                buffer >>= 8;
            }
        }
        if (bufferedN > 0) out->write(static_cast<unsigned char>(buffer));
    }
    template <class TakeMean>
    void read(ObjectInputStream* in, int dimN, TakeMean takeMean) const {
        // Fetches a byte only when the waiting bits don't suffice, so it takes as many bytes as
        // write() put out. Bits left at the end are padding and vanish with the buffer.
        unsigned long long buffer = 0;
        int bufferedN = 0;
        for (int d = 0; d < dimN; ++d) {
            for (; bufferedN < bitN; bufferedN += 8) {
                const auto byte = static_cast<unsigned char>(in->readByte());
                buffer |= static_cast<unsigned long long>(byte) << bufferedN;
            }
            takeMean(d, getMean(static_cast<unsigned>(buffer) & getMaxCode()));
            buffer >>= bitN;
            bufferedN -= bitN;
        }
    }
};

MixGaussDiagAccu::MixGaussDiagAccu(int mixtureN, int gaussN, int dimN, bool shallAccuVars,
                                   int meanQuantBitN)
    : meanQuantBitN_(meanQuantBitN) {
    Tables& sums = tables();
    sums.gaussMass = Vector<ModelScore>(static_cast<unsigned>(gaussN));
    sums.meanSums = SimpleMatrix<ModelScore>(gaussN, dimN);
    if (shallAccuVars) sums.varSums = sums.meanSums;
    sums.weightSums.resize(mixtureN);
    firstGauss_.resize(mixtureN);
}

MixGaussDiagAccu::MixGaussDiagAccu(const MixGaussMap* map, bool shallAccuVars, int meanQuantBitN)
    : MixGaussDiagAccu(map->getModelN(), map->getGaussN(), map->getDimN(), shallAccuVars,
                       meanQuantBitN) {
    for (int i = 0; i < map->getModelN(); ++i) {
        const MixGauss& mixture = mixtureOf(*map, i);
        tables().weightSums[i] = Vector<ModelScore>(static_cast<unsigned>(mixture.gaussCount));
        firstGauss_[i] = mixture.firstGauss;
    }
}

MixGaussDiagAccu::MixGaussDiagAccu(const MixGaussMap* map, bool shallAccuVars, int meanQuantBitN,
                                   const Array<int>& mixtures)
    : isSparse_(true), meanQuantBitN_(meanQuantBitN) {
    gaussIndexMap_.resize_(map->getGaussN(), -1);
    mixtureIndexMap_.resize_(map->getModelN(), -1);
    int heldN = 0;
    for (const int i : mixtures) {
        const MixGauss& mixture = mixtureOf(*map, i);
        // Held Gaussians get consecutive rows in list order. If each mixture has 3 Gaussians,
        // stored one after another, the list {2, 0} puts Gaussians 6 to 8 in rows 0 to 2 and 0 to
        // 2 in rows 3 to 5, so firstGauss_ becomes {0, 3}.
        mixtureIndexMap_[i] = firstGauss_.pushBack(heldN);
        tables().weightSums.pushBack(Vector<ModelScore>(static_cast<unsigned>(mixture.gaussCount)));
        for (int k = 0; k < mixture.gaussCount; ++k) {
            gaussIndexMap_[mixture.firstGauss + k] = heldN++;
        }
    }
    tables().gaussMass = Vector<ModelScore>(static_cast<unsigned>(heldN));
    tables().meanSums = SimpleMatrix<ModelScore>(heldN, map->getDimN());
    if (shallAccuVars) tables().varSums = tables().meanSums;
}

// Takes over the fields one by one, so a field added to the class must be added here too.
Ref<MixGaussDiagAccu> MixGaussDiagAccu::copy() const {
    const Ref<MixGaussDiagAccu> accu(new MixGaussDiagAccu(0, 0, 0, false, meanQuantBitN_));
    accu->tables_ = tables_;
    accu->firstGauss_ = firstGauss_;
    accu->isSparse_ = isSparse_;
    accu->massThreshold = massThreshold;
    accu->gaussIndexMap_ = gaussIndexMap_;
    accu->mixtureIndexMap_ = mixtureIndexMap_;
    return accu;
}

// What is held

int MixGaussDiagAccu::getHeldGauss(int gauss) const {
    // A sparse accumulator looks the row up, while a dense one uses the map's number itself. The
    // result is -1 for what isn't held, so test it before using it as an index.
    if (isSparse_) return entryOf(gaussIndexMap_, gauss);
    return gauss < 0 || gauss >= tables().gaussMass.size() ? -1 : gauss;
}

int MixGaussDiagAccu::getHeldMixture(int mixture) const {
    if (isSparse_) return entryOf(mixtureIndexMap_, mixture);
    return mixture < 0 || mixture >= getMixtureN() ? -1 : mixture;
}

bool MixGaussDiagAccu::isFor(const MixGaussMap& map) const {
    const int gaussN = isSparse_ ? gaussIndexMap_.size() : tables().gaussMass.size();
    const int mixtureN = isSparse_ ? mixtureIndexMap_.size() : getMixtureN();
    if (getDimN() != map.getDimN() || gaussN != map.getGaussN() || mixtureN != map.getModelN()) {
        return false;
    }
    for (int i = 0; i < mixtureN; ++i) {
        const int held = getHeldMixture(i);
        if (held < 0) continue;
        const MixGauss& mixture = map.getMixture(i);
        if (tables().weightSums[held].size() != mixture.gaussCount) return false;
        // In a sparse accumulator firstGauss_ counts held rows and can't be compared with the
        // map's numbers.
        if (!isSparse_ && firstGauss_[held] != mixture.firstGauss) return false;
    }
    return true;
}

// Sums

std::array<MixGaussDiagAccu::Sums, 3> MixGaussDiagAccu::sumsOf(int held) {
    // These sums must be halved together to keep means and variances in proportion to the mass.
    // Without variances the last span is empty, and loops over it do nothing.
    Tables& sums = tables();
    return {Sums{&sums.gaussMass[held], 1},
            Sums{sums.meanSums.row(held), static_cast<std::size_t>(sums.meanSums.cols())},
            Sums{sums.varSums.row(held), static_cast<std::size_t>(sums.varSums.cols())}};
}

template <class F>
void MixGaussDiagAccu::forEachSum(F f) {
    std::for_each(tables().gaussMass.begin(), tables().gaussMass.end(), f);
    std::for_each(tables().meanSums.block().begin(), tables().meanSums.block().end(), f);
    std::for_each(tables().varSums.block().begin(), tables().varSums.block().end(), f);
    for (Vector<ModelScore>& sums : tables().weightSums) std::for_each(sums.begin(), sums.end(), f);
}

void MixGaussDiagAccu::accu(const Fixed16* x, int dimN, int mixture, const Array<Fixed16>& gammas) {
    if (dimN != getDimN()) QEL_THROW(IllegalArgumentException, "Illegal dimensionality");
    const int m = getHeldMixture(mixture);
    // Frames for mixtures that aren't held are dropped without an error.
    if (m < 0) return;
    Vector<ModelScore>& weightSums = tables().weightSums[m];
    if (gammas.size() != weightSums.size()) {
        QEL_THROW(IllegalArgumentException, "Mismatch in mixture size");
    }
    for (int k = 0; k < gammas.size(); ++k) {
        // Turns a gamma into units of 1/256: raw 65536 becomes 256, which is 1. Raw values below
        // 256, negative ones included, are skipped.
        const int share = gammas[k].raw() >> 8;
        if (share <= 0) continue;
        if (!isInRange(static_cast<long long>(weightSums[k].raw()) + share)) {
            std::for_each(weightSums.begin(), weightSums.end(), halve);
        }
        weightSums[k] += ModelScore::fromRaw(share);
        addFrame(x, firstGauss_[m] + k, share);
    }
}

void MixGaussDiagAccu::addFrame(const Fixed16* x, int held, int share) {
    Tables& sums = tables();
    ModelScore* means = sums.meanSums.row(held);
    ModelScore* vars = getShallAccuVars() ? sums.varSums.row(held) : nullptr;
    // Runs the same additions twice, first to test and then to store. So no sum changes before
    // it's known whether the Gaussian must be halved, and both passes use identical values.
    const auto forEachAddition = [&](auto add) {
        add(sums.gaussMass[held], share);
        for (int d = 0; d < sums.meanSums.cols(); ++d) {
            const int value = x[d].raw() >> 8;
            // A value of 2 (raw 512) with a share of 0.5 (raw 128) adds raw 256, or 1, to the mean
            // sum. The variance sum gets that times the value, raw 512, or 2, which is the share
            // times the square.
            const int weighted = product(value, share);
            add(means[d], weighted);
            if (vars) add(vars[d], product(weighted, value));
        }
    };
    bool fits = true;
    forEachAddition([&](ModelScore sum, int more) {
        fits &= isInRange(static_cast<long long>(sum.raw()) + more);
    });
    if (!fits) {
        // One halving makes enough room, since product() limits its results for this case.
        for (const Sums& sums : sumsOf(held)) std::for_each(sums.begin(), sums.end(), halve);
    }
    forEachAddition([](ModelScore& sum, int more) { sum += ModelScore::fromRaw(more); });
}

void MixGaussDiagAccu::addAccu(MixGaussDiagAccu* other) {
    // Both must hold the same mixtures and Gaussians in the same rows, because sums are added row
    // by row. All checks come before the first change, so a mismatch leaves this accumulator as it
    // was.
    if (other->getMixtureN() != getMixtureN() ||
        other->tables().meanSums.rows() != tables().meanSums.rows() ||
        other->getDimN() != getDimN() || other->isSparse_ != isSparse_ ||
        !(other->mixtureIndexMap_ == mixtureIndexMap_) ||
        !(other->gaussIndexMap_ == gaussIndexMap_)) {
        QEL_THROW(IllegalArgumentException, "Illegal dimensionality");
    }
    for (int m = 0; m < getMixtureN(); ++m) {
        if (other->tables().weightSums[m].size() != tables().weightSums[m].size()) {
            QEL_THROW(IllegalArgumentException, "Mismatch between source vectors sizes");
        }
    }
    *Log::getInfo() << "MERGE SPARSE=" << (isSparse_ ? "true" : "false") << "\n";
    // Merged variances would lack the part of an accumulator that has mass but no variances, so
    // they are dropped before merging. One without mass adds only zeros and does no harm.
    if (other->hasMass() && !other->getShallAccuVars()) setShallAccuVars(false);
    for (int g = 0; g < tables().gaussMass.size(); ++g) addTogether(sumsOf(g), other->sumsOf(g));
    for (int m = 0; m < getMixtureN(); ++m) {
        addTogether<1>({spanOf(tables().weightSums[m])}, {spanOf(other->tables().weightSums[m])});
    }
}

void MixGaussDiagAccu::clear() {
    forEachSum([](ModelScore& sum) { sum = ModelScore{}; });
}

void MixGaussDiagAccu::clearAccu(int gauss) {
    const int held = getHeldGauss(gauss);
    if (held < 0) return;
    // The mixture's weights keep what this Gaussian's frames added to them.
    for (const Sums& sums : sumsOf(held)) std::fill(sums.begin(), sums.end(), ModelScore{});
}

void MixGaussDiagAccu::setAccu(int gauss, ModelScore mass, const Vector<ModelScore>& means,
                               const Vector<ModelScore>& vars) {
    if (means.size() != getDimN() || vars.size() != getDimN()) {
        QEL_THROW(IllegalArgumentException, "Illegal dimensionality");
    }
    const int held = getHeldGauss(gauss);
    if (held < 0) return;
    tables().gaussMass[held] = mass;
    std::copy(means.begin(), means.end(), tables().meanSums.row(held));
    if (getShallAccuVars()) std::copy(vars.begin(), vars.end(), tables().varSums.row(held));
}

void MixGaussDiagAccu::scale(float maxMass) {
    const long long total = getWideMass();
    const long long limit = std::max(saturate<int>(maxMass * 256.0f), 0);
    // Sums are only ever scaled down. A total of 0 must stop here too, as it is the divisor below.
    if (total <= 0 || limit >= total) return;
    // The factor counts in 256ths and applies to all sums, weights included. A total of 1000 and a
    // limit of 300 give 76800 * 256 / 256000 = 76, so about 297 remains. A limit below 1/256 of
    // the total gives 0 and clears everything.
    const long long factor = (limit << 8) / total;
    forEachSum([factor](ModelScore& sum) {
        sum = ModelScore::fromRaw(static_cast<int>(sum.raw() * factor >> 8));
    });
}

void MixGaussDiagAccu::scaleEach(float maxMass) {
    const long long limit = std::max(saturate<int>(maxMass * 256.0f), 0);
    for (int held = 0; held < tables().gaussMass.size(); ++held) {
        // Kept as a copy, because the loop below overwrites the mass first and still needs the old
        // value for means and variances. A mass of 400 with a limit of 100 divides each sum by 4.
        // Mixture weights aren't touched.
        const long long mass = tables().gaussMass[held].raw();
        if (mass <= limit) continue;
        for (const Sums& sums : sumsOf(held)) {
            for (ModelScore& sum : sums) {
                sum = ModelScore::fromRaw(static_cast<int>(sum.raw() * limit / mass));
            }
        }
    }
}

bool MixGaussDiagAccu::hasMass() const {
    return std::any_of(tables().gaussMass.begin(), tables().gaussMass.end(),
                       [](ModelScore mass) { return mass != ModelScore{}; });
}

long long MixGaussDiagAccu::getWideMass() const {
    long long total = 0;
    // Adds in 64 bits, as masses that each fit an int can exceed it together.
    for (const ModelScore mass : tables().gaussMass) total += mass.raw();
    return total;
}

ModelScore MixGaussDiagAccu::getTotalMass() const {
    return ModelScore::fromRawSaturated(getWideMass());
}

// Switching on works only while there is no mass, because the squares of earlier frames can't be
// recovered; otherwise it changes nothing. Switching off discards the variance sums at once.
void MixGaussDiagAccu::setShallAccuVars(bool value) {
    if (!value) {
        tables().varSums = {};
    } else if (!getShallAccuVars() && !hasMass()) {
        tables().varSums =
            SimpleMatrix<ModelScore>(tables().meanSums.rows(), tables().meanSums.cols());
    }
}

// Answers

double MixGaussDiagAccu::getAccuMass(int gauss) const {
    const int held = getHeldGauss(gauss);
    return held < 0 ? 0.0 : tables().gaussMass[held].raw() * kUnit;
}

Vector<double> MixGaussDiagAccu::getAccuMean(int gauss) const {
    const int held = getHeldGauss(gauss);
    if (held < 0) {
        QEL_THROW(IllegalArgumentException, "No accumulator available for this model");
    }
    // These are weighted sums; dividing them by getAccuMass() gives the mean.
    return toDoubles(tables().meanSums.row(held), tables().meanSums.cols());
}

void MixGaussDiagAccu::getAccuMean(int gauss, Vector<double>& out) const {
    out = getAccuMean(gauss);
}

Vector<double> MixGaussDiagAccu::getAccuVar(int gauss) const {
    const int held = getHeldGauss(gauss);
    if (held < 0) {
        QEL_THROW(IllegalArgumentException, "No accumulator available for this model");
    }
    if (!getShallAccuVars()) {
        QEL_THROW(Exception, "MixGaussDiagAccu was configured to not accu variances");
    }
    // These are sums of weighted squares around zero. A variance follows after dividing by the
    // mass and subtracting the squared mean.
    return toDoubles(tables().varSums.row(held), tables().varSums.cols());
}

void MixGaussDiagAccu::getAccuVar(int gauss, Vector<double>& out) const { out = getAccuVar(gauss); }

Vector<double> MixGaussDiagAccu::getAccuWeights(int mixture) const {
    const int held = getHeldMixture(mixture);
    // A mixture that isn't held gives an empty result, whereas a Gaussian that isn't held makes
    // getAccuMean() throw.
    if (held < 0) return {};
    return toDoubles(tables().weightSums[held].data(), tables().weightSums[held].size());
}

// Storage

Array<int> MixGaussDiagAccu::getStoredGauss() const {
    Array<int> stored;
    for (int g = 0; g < tables().gaussMass.size(); ++g) {
        // Strictly greater, so a Gaussian without mass is left out even at threshold 0. getMean()
        // relies on this, as it divides by the mass.
        if (tables().gaussMass[g] > max(massThreshold, ModelScore{})) stored.pushBack(g);
    }
    return stored;
}

ModelScore MixGaussDiagAccu::getMean(int held, int d) const {
    // The factor 256 restores the unit that the division cancels: raw 768 (3) over raw 512 (2)
    // gives 384 (1.5).
    return ModelScore::fromRawSaturated(static_cast<long long>(tables().meanSums[held][d].raw()) *
                                        256 / tables().gaussMass[held].raw());
}

/// Makes a range for codes that covers all but the outermost means of a sample.
MixGaussDiagAccu::MeanQuantizer MixGaussDiagAccu::makeQuantizer(const Array<int>& stored) const {
    constexpr int kSampleSize = 16384;
    // Must not be 0, as it divides below. write() comes here only with stored Gaussians and at
    // least one dimension.
    const unsigned valueN = static_cast<unsigned>(stored.size()) * static_cast<unsigned>(getDimN());
    const Ref<RandomInt> random(new RandomInt);
    Array<ModelScore> sample;
    for (const int g : stored) {
        for (int d = 0; d < getDimN(); ++d) {
            if (sample.size() < kSampleSize) {
                sample.pushBack(getMean(g, d));
                continue;
            }
            // Once the sample is full, a later mean replaces a random entry with a chance of 16384
            // in valueN, such as 1 in 4 for 65536 means. So the last Gaussians are represented
            // too.
            const unsigned i = random->next() % valueN;
            if (i < kSampleSize) sample[i] = getMean(g, d);
        }
    }
    const QuantileSelector<ModelScore> selector(std::move(sample));
    const float low = selector.getQuantile(0.005f).toFloat();
    const float high = selector.getQuantile(0.995f).toFloat();
    *Log::getInfo() << "quantizing means in quantile range[" << String::valueOf(low) << ", "
                    << String::valueOf(high) << "]\n";
    return {low, high, meanQuantBitN_};
}

// version, sizes, whether there are variances, whether means are quantised, sums of the
// components, first Gaussians, threshold, Gaussians above it, index maps
void MixGaussDiagAccu::write(ObjectOutputStream* out) const {
    const Array<int> stored = getStoredGauss();
    const int dimN = getDimN();
    // Without any mean there is no range for codes.
    const bool isQuantized = meanQuantBitN_ >= 1 && meanQuantBitN_ < kPlainBitN &&
                             !getShallAccuVars() && !stored.empty() && dimN > 0;
    // readAndConstruct() reads the fields in this same order, so a change of layout needs a new
    // version and a branch there.
    out->write(kVersion);
    out->write(getMixtureN());
    out->write(tables().gaussMass.size());
    out->write(dimN);
    out->write(getShallAccuVars());
    out->write(isQuantized);
    for (const Vector<ModelScore>& sums : tables().weightSums) QEL::write(out, sums);
    QEL::write(out, firstGauss_);
    out->write(massThreshold);
    out->write(stored.size());
    *Log::getInfo() << "Saving " << stored.size() << " of " << tables().gaussMass.size()
                    << " accumulators.\n";
    if (isQuantized) {
        const MeanQuantizer quantizer = makeQuantizer(stored);
        out->write(quantizer.low);
        out->write(quantizer.high);
        out->write(quantizer.bitN);
        for (const int g : stored) {
            out->write(g);
            out->write(tables().gaussMass[g]);
            // Codes hold means rather than sums, so one range can serve Gaussians of very
            // different mass.
            quantizer.write(out, dimN, [&](int d) { return getMean(g, d).toFloat(); });
        }
    } else {
        for (const int g : stored) {
            out->write(g);
            out->write(tables().gaussMass[g]);
            for (int d = 0; d < dimN; ++d) {
                out->write(tables().meanSums[g][d]);
                if (getShallAccuVars()) out->write(tables().varSums[g][d]);
            }
        }
    }
    out->write(isSparse_);
    QEL::write(out, gaussIndexMap_);
    QEL::write(out, mixtureIndexMap_);
}

Ref<MixGaussDiagAccu> MixGaussDiagAccu::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version < kOldestVersion || version > kVersion) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    const int mixtureN = in->readCount();
    const int gaussN = in->readSize(kMaxSize);
    // Limits the tables to 2^24 entries before they are allocated: 65536 Gaussians leave room for
    // 256 dimensions. The inner maximum avoids dividing by 0.
    const int dimN = in->readSize(std::min(kMaxSize / std::max(gaussN, 1), kMaxDimN));
    // Files before version 4 have no flag for variances and are taken to have them. For whole
    // tables, readTables() goes by the stored size instead.
    const bool shallAccuVars = version < 4 || in->readBoolean();
    const bool isQuantized = version >= 5 && in->readBoolean();
    Array<Vector<ModelScore>> weightSums;
    readElements(in, weightSums, mixtureN);
    // Sums of Gaussians that nobody has heard aren't stored, but take their room all the same. So
    // the mixtures, which are, must be able to use most of them.
    long long usableN = 0;
    for (const Vector<ModelScore>& sums : weightSums) usableN += sums.size();
    if (gaussN > kMaxUnusedGaussN + 4 * usableN) {
        QEL_THROW(IOException, "MixGaussDiagAccu: more Gaussians than the mixtures have");
    }
    // Begins without mixtures, whose weights and first Gaussians are put in below. Quantised lists
    // carry no variances, so no room is made for them.
    const Ref<MixGaussDiagAccu> accu(
        new MixGaussDiagAccu(0, gaussN, dimN, shallAccuVars && !isQuantized, kPlainBitN));
    accu->tables().weightSums = std::move(weightSums);
    read(in, accu->firstGauss_, mixtureN);
    const ModelScore threshold = version >= 3 ? ModelScore(in->readFloat()) : ModelScore{};
    accu->massThreshold = max(threshold, ModelScore{});
    // Older files list single Gaussians only if their threshold isn't 0, and hold whole tables
    // otherwise. The test uses the threshold as read, before a negative one is raised to 0.
    if (version >= 5 || threshold != ModelScore{}) {
        accu->readList(in, isQuantized);
    } else {
        accu->readTables(in);
    }
    accu->isSparse_ = in->readBoolean();
    read(in, accu->gaussIndexMap_);
    read(in, accu->mixtureIndexMap_);
    // Must come last, as it compares first Gaussians and index maps with the finished tables.
    accu->checkIndices();
    return accu;
}

void MixGaussDiagAccu::readList(ObjectInputStream* in, bool isQuantized) {
    const int count = in->readCount();
    MeanQuantizer quantizer{};
    if (isQuantized) {
        quantizer.low = in->readFloat();
        quantizer.high = in->readFloat();
        // Keeping the bit count lets a later write() use the same precision.
        quantizer.bitN = meanQuantBitN_ = in->readInt();
        if (quantizer.bitN < 1 || quantizer.bitN >= kPlainBitN) {
            QEL_THROW(IOException, "MixGaussDiagAccu: impossible bit count");
        }
    }
    for (int i = 0; i < count; ++i) {
        const int g = in->readInt();
        if (g < 0 || g >= tables().gaussMass.size()) {
            QEL_THROW(IOException, "MixGaussDiagAccu: no such Gaussian");
        }
        readItem(in, tables().gaussMass[g]);
        if (isQuantized) {
            // Undoes the division in getMean(): a mean of 1.5 times the raw mass 512 gives the raw
            // sum 768. The mass must therefore be read before the codes.
            const auto mass = static_cast<float>(tables().gaussMass[g].raw());
            quantizer.read(in, getDimN(), [&](int d, float mean) {
                tables().meanSums[g][d] = ModelScore::fromRaw(saturate<int>(mean * mass));
            });
            continue;
        }
        for (int d = 0; d < getDimN(); ++d) {
            readItem(in, tables().meanSums[g][d]);
            if (getShallAccuVars()) readItem(in, tables().varSums[g][d]);
        }
    }
}

void MixGaussDiagAccu::readTables(ObjectInputStream* in) {
    read(in, tables().gaussMass, tables().gaussMass.size());
    read(in, tables().meanSums, tables().meanSums.rows(), tables().meanSums.cols());
    read(in, tables().varSums);
    // The variances come with a size of their own. Afterwards they are either empty or shaped like
    // the means, as sumsOf() and addFrame() need.
    if (tables().varSums.cols() == 0) {
        tables().varSums = {};
    } else if (tables().varSums.rows() != tables().meanSums.rows() ||
               tables().varSums.cols() != tables().meanSums.cols()) {
        QEL_THROW(IOException, "MixGaussDiagAccu: sizes disagree");
    }
}

void MixGaussDiagAccu::checkIndices() const {
    for (int m = 0; m < getMixtureN(); ++m) {
        // accu() uses firstGauss_ plus k as a row without another test, so the whole mixture must
        // fit. Subtracting the size avoids an overflow in the sum.
        if (firstGauss_[m] < 0 ||
            firstGauss_[m] > tables().gaussMass.size() - tables().weightSums[m].size()) {
            QEL_THROW(IOException, "MixGaussDiagAccu: mixture reaches beyond the Gaussians");
        }
    }
    const auto check = [](const Array<int>& map, int heldN) {
        for (const int i : map) {
            // An entry of -1 marks what isn't held; anything else must be an existing row.
            if (i < -1 || i >= heldN) QEL_THROW(IOException, "MixGaussDiagAccu: no such entry");
        }
    };
    check(gaussIndexMap_, tables().gaussMass.size());
    check(mixtureIndexMap_, getMixtureN());
}

}  // namespace QEL
