/*
 * Scores a frame of features against mixtures of diagonal Gaussians, where a lower cost is a
 * better match. Each request is checked first, then the parameters are brought into scoring form,
 * and only then are the frame's floats compared with the Gaussians that the derived class hands
 * out. A mixture costs as much as its best Gaussian or a logarithmic sum over its Gaussians, and a
 * selector may narrow down which of them count. Training takes the same route, but turns the costs
 * into shares of the frame for the accumulators.
 */
#pragma once

#include "base/Exception.h"
#include "modeler/MixGaussMap.h"

namespace QEL {

/// Scores diagonal Gaussians whose parameters are floats. `Map::gaussOf(g)` tells the `weight`, the
/// `mean(d)` and the `ivar(d)` of one; a logarithmic sum is a `Sum` when it becomes a cost.
template <class Map, class Sum>
class MixGaussDiagFloat : public MixGaussMap {
public:
    using MixGaussMap::MixGaussMap;

    using ModelerFeature::modelAccu;
    using ModelerFeature::modelScore;
    void modelScore(FeatureFrame* frame, int frameIndex, const int* models, ModelScore* costs,
                    unsigned int count) override;
    // The functions that `modelScore` chooses from. They take the best Gaussian or the logarithmic
    // sum, and all Gaussians or only those that the selector chooses.
    void scoreTopOne(FeatureFrame* frame, int, const int* models, ModelScore* costs,
                     unsigned int count) {
        scoreBest(frame, models, costs, count, nullptr);
    }
    void scoreGaussSelectTopOne(FeatureFrame* frame, int, const int* models, ModelScore* costs,
                                unsigned int count) {
        scoreBest(frame, models, costs, count, gaussSelector_.get());
    }
    void scoreTopAll(FeatureFrame* frame, int, const int* models, ModelScore* costs,
                     unsigned int count) {
        scoreSums(frame, models, costs, count, nullptr);
    }
    void scoreGaussSelectTopAll(FeatureFrame* frame, int, const int* models, ModelScore* costs,
                                unsigned int count) {
        scoreSums(frame, models, costs, count, gaussSelector_.get());
    }
    // Uses every Gaussian of the mixture, whatever the selector or the top-all flag say, so that
    // each component gets a value.
    void computeGammas(FeatureFrame* frame, int frameIndex, int model,
                       Vector<double>& gammas) override;
    void modelAccu(FeatureFrame* frame, int frameIndex, int model, ModelScore weight) override;

protected:
    /// The part of a Gaussian's cost that comes from one dimension.
    template <class Gauss>
    static float term(const float* x, const Gauss& gauss, int d) {
        // With x = 3, a mean of 1 and an ivar of 0.5 the term is 2 * 2 * 0.5 = 2. No factor of 1/2
        // is applied here, so the map's scoring form must already contain it.
        const float diff = x[d] - gauss.mean(d);
        return diff * diff * gauss.ivar(d);
    }

private:
    // The cast holds only if `Map` is the very class that derives from this instance of the
    // template. It lets the inner loops reach `gaussOf` without a virtual call.
    const Map& self() const { return static_cast<const Map&>(*this); }
    double fullCost(const float* x, int g) const;
    /// The cost of a Gaussian in 16.16 format.
    int fixedCost(const float* x, int g) const;
    /// Lowers `best` to the cost of a Gaussian if that is lower.
    void partialCost(const float* x, int g, double& best) const;
    // Scores with the best Gaussian of each mixture. Without a selector, all Gaussians are looked
    // at.
    void scoreBest(FeatureFrame* frame, const int* models, ModelScore* costs, unsigned int count,
                   GaussSelector* selector);
    void scoreSums(FeatureFrame* frame, const int* models, ModelScore* costs, unsigned int count,
                   GaussSelector* selector);
    ModelScore bestGauss(const float* x, const MixGauss& mixture,
                         const GaussActivation* activation) const;
};

template <class Map, class Sum>
double MixGaussDiagFloat<Map, Sum>::fullCost(const float* x, int g) const {
    const auto gauss = self().gaussOf(g);
    double cost = static_cast<double>(gauss.weight);
    for (int d = 0; d < dimN_; ++d) cost += static_cast<double>(term(x, gauss, d));
    return cost;
}

// Gives up on a Gaussian as soon as its partial cost reaches `best`. That is right only while no
// `ivar` is negative, since then further terms can't lower the cost. The weight may be negative
// and is therefore added before the first comparison.
template <class Map, class Sum>
void MixGaussDiagFloat<Map, Sum>::partialCost(const float* x, int g, double& best) const {
    const auto gauss = self().gaussOf(g);
    const auto t = [&](int d) { return term(x, gauss, d); };
    double cost = static_cast<double>(gauss.weight);
    int d = 0;
    // With 7 dimensions this loop takes 0 to 3, the pair below takes 4 and 5, and the last step
    // takes 6. Each group is summed as floats before it is widened, so another grouping may change
    // the last bits of a cost.
    for (; d + 4 <= dimN_; d += 4) {
        if (cost >= best) return;
        cost += static_cast<double>(((t(d) + t(d + 1)) + t(d + 2)) + t(d + 3));
    }
    if (d + 1 < dimN_ && cost < best) {
        cost += static_cast<double>(t(d) + t(d + 1));
        d += 2;
    }
    // If the pair was skipped because of its cost, `d` still points at it, but the same comparison
    // then skips this step too.
    if (d < dimN_ && cost < best) cost += static_cast<double>(t(d));
    if (cost < best) best = cost;
}

template <class Map, class Sum>
ModelScore MixGaussDiagFloat<Map, Sum>::bestGauss(const float* x, const MixGauss& mixture,
                                                  const GaussActivation* activation) const {
    const int end = mixture.firstGauss + mixture.gaussCount;
    int g = mixture.firstGauss;
    while (g < end && activation && !activation->isActive(g)) ++g;
    // Reached with an empty mixture, or when the selector has left none of its Gaussians active.
    if (g == end) return backoffScore;
    // The first usable Gaussian is computed in full, which gives `partialCost` a real bound to
    // stop at.
    double best = fullCost(x, g);
    for (++g; g < end; ++g) {
        if (!activation || activation->isActive(g)) partialCost(x, g, best);
    }
    return ModelScore(static_cast<float>(best));
}

template <class Map, class Sum>
void MixGaussDiagFloat<Map, Sum>::modelScore(FeatureFrame* frame, int, const int* models,
                                             ModelScore* costs, unsigned int count) {
    // The flag is read once for each call, so all models of one call are scored by the same
    // method.
    if (topAll_.load(std::memory_order_relaxed)) {
        scoreSums(frame, models, costs, count, gaussSelector_.get());
    } else {
        scoreBest(frame, models, costs, count, gaussSelector_.get());
    }
}

template <class Map, class Sum>
void MixGaussDiagFloat<Map, Sum>::scoreBest(FeatureFrame* frame, const int* models,
                                            ModelScore* costs, unsigned int count,
                                            GaussSelector* selector) {
    checkScoring(frame, models, count);
    toScoringForm();
    const FrameFloats x(*frame);
    Ref<GaussActivation> activation;
    // Selection has a price for each frame that only pays off with enough models. With a
    // `kMaxUnselected` of 15, a call for 15 models looks at all Gaussians and one for 16 uses the
    // selector. A null activation means that all count.
    if (selector && count > Map::kMaxUnselected) activation = selector->select(x.toVector());
    for (unsigned int i = 0; i < count; ++i) {
        costs[i] = bestGauss(x.data(), map_.valueAt(models[i]), activation.get());
    }
}

template <class Map, class Sum>
void MixGaussDiagFloat<Map, Sum>::scoreSums(FeatureFrame* frame, const int* models,
                                            ModelScore* costs, unsigned int count,
                                            GaussSelector* selector) {
    checkScoring(frame, models, count);
    toScoringForm();
    const FrameFloats floats(*frame);
    const float* x = floats.data();
    Ref<GaussActivation> activation;
    if (selector) activation = selector->select(floats.toVector());
    // Fills the caller's buffer with one term for each dimension, so it needs room for `dimN_`
    // floats, and returns the weight separately.
    const auto termsOf = [&](int g, float* terms) {
        const auto gauss = self().gaussOf(g);
        const int n = dimN_;
        for (int d = 0; d < n; ++d) terms[d] = term(x, gauss, d);
        return gauss.weight;
    };
    for (unsigned int i = 0; i < count; ++i) {
        costs[i] = sumOf<Sum>(map_.valueAt(models[i]), activation.get(), termsOf);
    }
}

template <class Map, class Sum>
void MixGaussDiagFloat<Map, Sum>::computeGammas(FeatureFrame* frame, int, int model,
                                                Vector<double>& gammas) {
    checkScoring(frame, &model, 1);
    toScoringForm();
    const FrameFloats floats(*frame);
    const MixGauss& mixture = map_.valueAt(model);
    gammas.resize(mixture.gaussCount);
    for (int k = 0; k < mixture.gaussCount; ++k) {
        // The vector holds costs until `costsToPosteriors` replaces them in place.
        gammas[k] = fullCost(floats.data(), mixture.firstGauss + k);
    }
    costsToPosteriors(gammas);
}

template <class Map, class Sum>
int MixGaussDiagFloat<Map, Sum>::fixedCost(const float* x, int g) const {
    // This is 32767.0 in 16.16 format and caps the result. Each summand is saturated to an int
    // first and the sum is kept in 64 bits, so that a far outlier ends at the cap instead of
    // wrapping round.
    constexpr long long kWorst = 0x7FFF0000;
    const auto gauss = self().gaussOf(g);
    long long cost = saturate<int>(gauss.weight * 65536.0f);
    for (int d = 0; d < dimN_; ++d) {
        const float diff = x[d] - gauss.mean(d);
        cost += saturate<int>(diff * diff * 65536.0f * gauss.ivar(d));
    }
    return static_cast<int>(std::clamp<long long>(cost, INT_MIN, kWorst));
}

template <class Map, class Sum>
void MixGaussDiagFloat<Map, Sum>::modelAccu(FeatureFrame* frame, int, int model,
                                            ModelScore weight) {
    const MixGaussDiagAccu& sums = requireAccus();
    checkScoring(frame, &model, 1);
    // A sparse set may lack this mixture. Leaving here saves the scoring of a frame that would not
    // be counted.
    if (sums.getHeldMixture(model) < 0) return;
    toScoringForm();
    const FrameFloats floats(*frame);
    const MixGauss& mixture = map_.valueAt(model);
    Array<int> costs;
    for (int k = 0; k < mixture.gaussCount; ++k) {
        costs.pushBack(fixedCost(floats.data(), mixture.firstGauss + k));
    }
    // An empty mixture has no smallest element to read. The 64-bit type keeps `best - cost` below
    // from overflowing an int.
    const long long best = costs.empty() ? 0 : *std::min_element(costs.begin(), costs.end());
    double sum = 0.0;
    Array<Fixed16> posteriors;
    for (const int cost : costs) {
        // Measured from the best cost, the exponent is never positive and the best Gaussian gets
        // exactly 1, so the sum is at least 1. Costs of 65536 and 131072 give 1 and exp(-1), about
        // 0.368.
        const double posterior = std::exp(static_cast<double>(best - cost) * (1.0 / 65536.0));
        sum += posterior;
        posteriors.pushBack(Fixed16(static_cast<Sum>(posterior)));
    }
    // A raw `ModelScore` counts in 1/256, so this is the weight divided by the sum. With a raw
    // weight of 512, which is 2.0, and posteriors of 1 and 0.368 the shares become about 1.462 and
    // 0.538, which add up to the weight again.
    const double factor = weight.raw() * 0.00390625 / sum;
    for (Fixed16& p : posteriors) p = Fixed16::fromRaw(saturate<int>(factor * p.raw()));
    accumulate(*frame, model, posteriors);
}

}  // namespace QEL
