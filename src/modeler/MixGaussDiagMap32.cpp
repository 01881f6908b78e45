#include "modeler/MixGaussDiagMap32.h"

#include <cmath>
#include <limits>

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

namespace {

constexpr int kVersion = 123457;
constexpr int kVersionWithoutSelector = 123456;

}  // namespace

void MixGaussDiagMap32::setRow(Matrix<float>& m, int g, const Vector<float>& v) {
    if (v.size() != m.cols()) QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    std::copy(v.begin(), v.end(), m.row(g));
}

void MixGaussDiagMap32::convertParameters(bool isForScoring) {
    if (parametersConverted == isForScoring) return;
    for (float& x : invCovs.block()) x = isForScoring ? x * 0.5f : x + x;
    for (float& w : weights) w = isForScoring ? -std::log(w) : std::exp(-w);
    parametersConverted = isForScoring;
}

double MixGaussDiagMap32::fullCost(const float* x, int g) const {
    const float* mean = means.row(g);
    const float* ivar = invCovs.row(g);
    double cost = static_cast<double>(weights[g]);
    for (int d = 0; d < dimN; ++d) {
        const float diff = x[d] - mean[d];
        cost += static_cast<double>(diff * diff * ivar[d]);
    }
    return cost;
}

void MixGaussDiagMap32::partialCost(const float* x, int g, double& best) const {
    const float* mean = means.row(g);
    const float* ivar = invCovs.row(g);
    const auto term = [&](int d) {
        const float diff = x[d] - mean[d];
        return diff * diff * ivar[d];
    };
    double cost = static_cast<double>(weights[g]);
    int d = 0;
    for (; d + 4 <= dimN; d += 4) {
        if (cost >= best) return;
        cost += static_cast<double>(((term(d) + term(d + 1)) + term(d + 2)) + term(d + 3));
    }
    if (d + 1 < dimN && cost < best) {
        cost += static_cast<double>(term(d) + term(d + 1));
        d += 2;
    }
    if (d < dimN && cost < best) cost += static_cast<double>(term(d));
    if (cost < best) best = cost;
}

ModelScore MixGaussDiagMap32::bestGauss(const float* x, const MixGauss& mixture,
                                        const GaussActivation* activation) const {
    const int end = mixture.firstGauss + mixture.gaussCount;
    int g = mixture.firstGauss;
    while (g < end && activation && !activation->isActive(g)) ++g;
    if (g == end) return backoffScore;
    double best = fullCost(x, g);
    for (++g; g < end; ++g) {
        if (!activation || activation->isActive(g)) partialCost(x, g, best);
    }
    return ModelScore(static_cast<float>(best));
}

void MixGaussDiagMap32::modelScore(FeatureFrame* frame, int, const int* models, ModelScore* costs,
                                   unsigned int count) {
    checkScoring(frame, models, count);
    convertParameters(true);
    const FrameFloats floats(*frame);
    const float* x = floats.data();
    Ref<GaussActivation> activation;
    if (gaussSelector) activation = select(floats);
    const bool all = topAll.load(std::memory_order_relaxed);
    const auto termsOf = [&](int g, float* terms) {
        const float* mean = means.row(g);
        const float* ivar = invCovs.row(g);
        for (int d = 0; d < dimN; ++d) terms[d] = (x[d] - mean[d]) * (x[d] - mean[d]) * ivar[d];
        return weights[g];
    };
    for (unsigned int i = 0; i < count; ++i) {
        const MixGauss& mixture = map_.valueAt(models[i]);
        costs[i] = all ? sumOf(mixture, activation.get(), termsOf)
                       : bestGauss(x, mixture, activation.get());
    }
}

void MixGaussDiagMap32::computeGammas(FeatureFrame* frame, int, int model, Vector<double>& gammas) {
    checkScoring(frame, &model, 1);
    convertParameters(true);
    const FrameFloats floats(*frame);
    const MixGauss& mixture = map_.valueAt(model);
    gammas.resize(mixture.gaussCount);
    for (int k = 0; k < mixture.gaussCount; ++k) {
        gammas[k] = fullCost(floats.data(), mixture.firstGauss + k);
    }
    costsToPosteriors(gammas);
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
        long long c = saturate<int>(weights[g] * 256.0f);
        for (int d = 0; d < dimN; ++d) {
            const float diff = x[d] - means[g][d];
            c += saturate<int>(diff * diff * 256.0f * invCovs[g][d]);
        }
        costs[j] = ModelScore::fromRawSaturated(c);
    }
}

void MixGaussDiagMap32::gaussScoreBackoff(FeatureFrame* frame, unsigned int first,
                                          unsigned int count, Array<ModelScore>& costs,
                                          ModelScore beam) {
    if (!gaussSelector) return gaussScore(frame, first, count, costs);
    checkGaussians(frame, first, count);
    convertParameters(true);
    const FrameFloats floats(*frame);
    const float* x = floats.data();
    costs.resize(static_cast<int>(count));
    const Ref<GaussActivation> activation = select(floats);
    long long threshold = WORSTSCORE.raw();
    for (unsigned int j = 0; j < count; ++j) {
        const int g = static_cast<int>(first + j);
        costs[j] = backoffScore;
        if (!activation->isActive(g)) continue;
        const float* mean = means.row(g);
        const float* ivar = invCovs.row(g);
        const auto term = [&](int d) {
            const float diff = x[d] - mean[d];
            return diff * diff * ivar[d];
        };
        long long c = saturate<int>(weights[g] * 256.0f);
        int d = 0;
        for (; d + 4 <= dimN && c < threshold; d += 4) {
            c += saturate<int>((((term(d) + term(d + 1)) + term(d + 2)) + term(d + 3)) * 256.0f);
        }
        d = dimN / 4 * 4;
        if (dimN > d + 1 && c < threshold) c += saturate<int>((term(d) + term(d + 1)) * 256.0f);
        if (dimN % 2 == 1 && c < threshold) {
            const float diff = x[dimN - 1] - mean[dimN - 1];
            c += saturate<int>(ivar[dimN - 1] * 256.0f * (diff * diff));
        }
        if (c < threshold) {
            costs[j] = ModelScore::fromRawSaturated(c);
            threshold = c + beam.raw();
        }
    }
}

int MixGaussDiagMap32::fixedCost(const float* x, int g) const {
    constexpr long long kWorst = 0x7FFF0000;
    long long cost = saturate<int>(weights[g] * 65536.0f);
    for (int d = 0; d < dimN; ++d) {
        const float diff = x[d] - means[g][d];
        cost += saturate<int>(diff * diff * 65536.0f * invCovs[g][d]);
    }
    return static_cast<int>(std::clamp<long long>(cost, INT_MIN, kWorst));
}

void MixGaussDiagMap32::modelAccu(FeatureFrame* frame, int, int model, ModelScore weight) {
    const MixGaussDiagAccu& sums = requireAccus();
    checkScoring(frame, &model, 1);
    if (sums.getHeldMixture(model) < 0) return;
    convertParameters(true);
    const FrameFloats floats(*frame);
    const MixGauss& mixture = map_.valueAt(model);
    Array<int> costs;
    for (int k = 0; k < mixture.gaussCount; ++k) {
        costs.pushBack(fixedCost(floats.data(), mixture.firstGauss + k));
    }
    const long long best = costs.empty() ? 0 : *std::min_element(costs.begin(), costs.end());
    double sum = 0.0;
    Array<Fixed16> posteriors;
    for (const int cost : costs) {
        const double posterior = std::exp(static_cast<double>(best - cost) * (1.0 / 65536.0));
        sum += posterior;
        posteriors.pushBack(Fixed16(static_cast<float>(posterior)));
    }
    const double factor = weight.raw() * 0.00390625 / sum;
    for (Fixed16& p : posteriors) p = Fixed16::fromRaw(saturate<int>(factor * p.raw()));
    accumulate(*frame, model, posteriors);
}

Ref<ModelerFeature> MixGaussDiagMap32::copy() const {
    const Ref<MixGaussDiagMap32> map(new MixGaussDiagMap32(static_cast<unsigned>(dimN)));
    map->parametersConverted = parametersConverted;
    map->means = means;
    map->invCovs = invCovs;
    map->weights = weights;
    map->topAll = topAll.load();
    map->backoffScore = backoffScore;
    map_.forEach([&](int i) { map->put(map_.keyAt(i), map_.valueAt(i)); });
    map->gaussSelector = gaussSelector;
    return map;
}

// version, reserved, dimension, top-all, converted, weights, means, inverse variances, mixtures
void MixGaussDiagMap32::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->write(false);
    out->write(dimN);
    out->write(topAll.load());
    out->write(parametersConverted);
    QEL::write(out, weights);
    QEL::write(out, means);
    QEL::write(out, invCovs);
    writeMixtures(out);
}

Ref<MixGaussDiagMap32> MixGaussDiagMap32::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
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
    map->topAll = topAll;
    map->parametersConverted = parametersConverted;
    read(in, map->weights);
    read(in, map->means);
    read(in, map->invCovs);
    const int gaussN = map->means.rows();
    if (dimN < 0 || map->means.cols() != dimN || map->invCovs.cols() != dimN ||
        map->invCovs.rows() != gaussN || map->weights.size() != gaussN) {
        QEL_THROW(IOException, "MixGaussDiagMap32: sizes disagree");
    }
    const auto isFinite = [](float x) { return std::isfinite(x); };
    if (!std::all_of(map->means.block().begin(), map->means.block().end(), isFinite) ||
        !std::all_of(map->invCovs.block().begin(), map->invCovs.block().end(), isFinite)) {
        QEL_THROW(IOException, "MixGaussDiagMap32: a Gaussian is not finite");
    }
    for (float w : map->weights) {
        // As a cost, minus infinity and not-a-number would be the best of all.
        const float cost = parametersConverted ? w : -std::log(w);
        if (!(cost > -std::numeric_limits<float>::infinity())) {
            QEL_THROW(IOException, "MixGaussDiagMap32: impossible weight");
        }
    }
    map->readMixtures(in, version == kVersion);
    return map;
}

}  // namespace QEL
