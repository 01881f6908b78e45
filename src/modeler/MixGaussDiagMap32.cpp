/*
 * Keeps the means, inverse variances and weights of all Gaussians in float tables with one row or
 * entry for each Gaussian, and scores ranges of them directly. The tables are in one of two forms,
 * and a flag that is copied and stored with them tells which. Scoring converts them in place when
 * needed. Reading accepts several stream layouts and checks that the tables agree before the map
 * is handed out.
 */
#include "modeler/MixGaussDiagMap32.h"

#include <cmath>

#include "base/Exception.h"
#include "base/Log.h"
#include "modeler/MixtureMapContents.h"

namespace QEL {

// `parametersConverted_` keeps its default of true, so the costs and inverse variances taken over
// here count as being in scoring form already, and the first scoring leaves them alone.
MixGaussDiagMap32::MixGaussDiagMap32(MixtureMap* map, bool allGaussians)
    : MixGaussDiagFloat(map, allGaussians) {
    const MixtureMapContents contents(map, MixtureMapContents::Transforms::Ignored);
    dimN_ = contents.means.cols();
    means_ = contents.means;
    invCovs_ = contents.ivars;
    weights_ = contents.costs;
    for (const MixGauss& mixture : contents.mixtures) put(mixture.name, mixture);
}

void MixGaussDiagMap32::setRow(Matrix<float>& m, int g, const Vector<float>& v) {
    if (v.size() != m.cols()) QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    std::copy(v.begin(), v.end(), m.row(g));
}

// The flag keeps a second call from halving the inverse variances or taking logarithms again.
// Going to scoring form, an inverse variance of 4 becomes 2 and a weight of 0.5 becomes a cost of
// about 0.693. The way back restores both, apart from rounding.
void MixGaussDiagMap32::convertParameters(bool isForScoring) {
    if (parametersConverted_ == isForScoring) return;
    for (float& x : invCovs_.block()) x = isForScoring ? x * 0.5f : x + x;
    for (float& w : weights_) w = isForScoring ? -std::log(w) : std::exp(-w);
    parametersConverted_ = isForScoring;
}

void MixGaussDiagMap32::gaussScore(FeatureFrame* frame, unsigned int first, unsigned int count,
                                   Array<ModelScore>& costs) {
    checkGaussians(frame, first, count);
    convertParameters(true);
    const FrameFloats floats(*frame);
    const float* x = floats.data();
    costs.resize(static_cast<int>(count));
    for (unsigned int j = 0; j < count; ++j) {
        const int g = static_cast<int>(first + j);
        // Costs are summed in raw units of 1/256, so 2.5 counts as 640. Each summand is cut to the
        // range of an int, and the 64-bit sum is only cut once, at the end.
        long long c = saturate<int>(weights_[g] * 256.0f);
        for (int d = 0; d < dimN_; ++d) {
            const float diff = x[d] - means_[g][d];
            c += saturate<int>(diff * diff * 256.0f * invCovs_[g][d]);
        }
        costs[j] = ModelScore::fromRawSaturated(c);
    }
}

void MixGaussDiagMap32::gaussScoreBackoff(FeatureFrame* frame, unsigned int first,
                                          unsigned int count, Array<ModelScore>& costs,
                                          ModelScore beam) {
    // Without a selector the beam has no effect, and every Gaussian gets its full cost.
    if (!gaussSelector_) return gaussScore(frame, first, count, costs);
    checkGaussians(frame, first, count);
    convertParameters(true);
    const FrameFloats floats(*frame);
    const float* x = floats.data();
    costs.resize(static_cast<int>(count));
    const Ref<GaussActivation> activation = select(floats);
    long long threshold = WORSTSCORE.raw();
    for (unsigned int j = 0; j < count; ++j) {
        const int g = static_cast<int>(first + j);
        // This stays the result of a Gaussian that is not active or whose cost reaches the
        // threshold.
        costs[j] = backoffScore;
        if (!activation->isActive(g)) continue;
        const Gauss gauss = gaussOf(g);
        const auto t = [&](int d) { return term(x, gauss, d); };
        long long c = saturate<int>(weights_[g] * 256.0f);
        int d = 0;
        for (; d + 4 <= dimN_ && c < threshold; d += 4) {
            c += saturate<int>((((t(d) + t(d + 1)) + t(d + 2)) + t(d + 3)) * 256.0f);
        }
        // The loop may have stopped early, so `d` is set to where the full groups of four end. The
        // steps below do nothing in that case, since `c` has reached the threshold.
        d = dimN_ / 4 * 4;
        if (dimN_ > d + 1 && c < threshold) c += saturate<int>((t(d) + t(d + 1)) * 256.0f);
        // An odd dimension is left over after the pairs: with 7 dimensions the loop takes 0 to 3,
        // the pair 4 and 5, and this step 6.
        if (dimN_ % 2 == 1 && c < threshold) {
            const float diff = x[dimN_ - 1] - gauss.mean(dimN_ - 1);
            c += saturate<int>(gauss.ivar(dimN_ - 1) * 256.0f * (diff * diff));
        }
        if (c < threshold) {
            costs[j] = ModelScore::fromRawSaturated(c);
            threshold = std::min<long long>(c + beam.raw(), INT_MAX);
        }
    }
}

Ref<ModelerFeature> MixGaussDiagMap32::copy() const {
    const Ref<MixGaussDiagMap32> map(new MixGaussDiagMap32(static_cast<unsigned>(dimN_)));
    // The flag has to go along with the tables, or the copy would convert them twice or not at
    // all.
    map->parametersConverted_ = parametersConverted_;
    map->means_ = means_;
    map->invCovs_ = invCovs_;
    map->weights_ = weights_;
    map->topAll_ = topAll_.load();
    map->backoffScore = backoffScore;
    map_.forEach([&](int i) { map->put(map_.keyAt(i), map_.valueAt(i)); });
    map->gaussSelector_ = gaussSelector_;
    return map;
}

// version, reserved, dimension, top-all, converted, weights, means, inverse variances, mixtures
void MixGaussDiagMap32::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->write(false);
    out->write(dimN_);
    out->write(topAll_.load());
    out->write(parametersConverted_);
    QEL::write(out, weights_);
    QEL::write(out, means_);
    QEL::write(out, invCovs_);
    writeMixtures(out);
}

Ref<MixGaussDiagMap32> MixGaussDiagMap32::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    // The oldest layout has no version and starts with the dimension. A first number of 39 is
    // therefore taken as 39 dimensions, while an unknown number above 128 is refused.
    int dimN = version;
    if (version == kVersion || version == kVersionWithoutSelector) {
        if (in->readBoolean()) throwException(IllegalStateException(nullptr));
        dimN = in->readInt();
    } else if (version <= 128) {
        *Log::getInfo() << "INFO: reading MixGaussMap with old file format.\n";
    } else {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    const bool topAll = in->readBoolean();
    const bool parametersConverted = in->readBoolean();
    const Ref<MixGaussDiagMap32> map(new MixGaussDiagMap32(static_cast<unsigned>(dimN)));
    map->topAll_ = topAll;
    map->parametersConverted_ = parametersConverted;
    read(in, map->weights_);
    read(in, map->means_);
    read(in, map->invCovs_);
    const int gaussN = map->means_.rows();
    // Scoring walks through raw rows without bounds checks, so all tables must have the same
    // number of Gaussians and the stated dimension.
    if (dimN < 0 || map->means_.cols() != dimN || map->invCovs_.cols() != dimN ||
        map->invCovs_.rows() != gaussN || map->weights_.size() != gaussN) {
        QEL_THROW(IOException, "MixGaussDiagMap32: sizes disagree");
    }
    checkParameters(map->means_.block());
    checkParameters(map->invCovs_.block());
    // `checkWeight` is given costs, so weights stored as probabilities are converted for the
    // check, but stay as they are in the map.
    for (const float w : map->weights_) checkWeight(parametersConverted ? w : -std::log(w));
    map->readMixtures(in, version == kVersion);
    return map;
}

}  // namespace QEL
