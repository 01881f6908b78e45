/*
 * Trains a set of Gaussians to cost more than hearings of words that were right and less than
 * hearings of other sounds. fitNoiseModel clamps the features, lets fitSounds place the first
 * Gaussians on short wrong hearings, and then repeats one cycle: levelOf scores a hearing,
 * addGradient turns its error into slopes, and improve moves the parameters. Threads read the
 * shared NoiseModel while they fill gradients of their own, and the parameters change between
 * those parallel runs. The result leaves through make with its rounded precisions.
 */
#include "training/NoiseModel.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "training/Mixture.h"

namespace training {

namespace {

constexpr int kGaussN = 32;
constexpr int kStepN = 80;
/// Levels should lie so far from 0, where it is undecided.
constexpr double kMargin = 1;
constexpr double kSoftness = 0.5;
/// Frames of sounds that the Gaussians begin with. Long sounds would have most of them.
constexpr std::size_t kFirstFrameN = 60000;
constexpr int kLongFrameN = 150;
/// Roots of precisions are coded in so many steps.
constexpr float kRootStepN = 63;

/// Gaussians whose constants are free: it is no density. All parameters are in one row: constants,
/// then means and then logarithms of precisions, each by dimension and Gaussian.
class NoiseModel {
public:
    static constexpr int kParameterN = kGaussN * (1 + 2 * kDimN);
    using Gradient = std::vector<double>;

    // Starts from a fitted mixture. A cost is constant + precision * distance^2, so the factor 1/2
    // of the exponent goes into the precision: a variance of 0.5 gives 1, whose logarithm is 0.
    NoiseModel(const Mixture& first, ValueRange range)
        : range_(range), parameters_(std::size_t(kParameterN)) {
        for (int g = 0; g < kGaussN; ++g) {
            parameters_[std::size_t(g)] = first.constant(g);
            for (int d = 0; d < kDimN; ++d) {
                parameters_[meanAt(d, g)] = first.mean(g, d);
                parameters_[precisionAt(d, g)] = std::log(0.5f / first.variance(g, d));
            }
        }
        updatePrecisions();
    }

    /// How much more the words cost than this model, on average over their phones. `nearest` gets
    /// the best Gaussian of each frame.
    double levelOf(const Hearing& hearing, std::vector<int>& nearest) const {
        nearest.resize(hearing.costs.size());
        double level = 0;
        for (std::size_t t = 0; t < nearest.size(); ++t) {
            const float* const x = &hearing.features[t * kDimN];
            float costs[kGaussN];
            std::copy_n(parameters_.data(), kGaussN, costs);
            for (int d = 0; d < kDimN; ++d) {
                const float* const means = &parameters_[meanAt(d, 0)];
                const float* const precisions = &precisions_[std::size_t(d * kGaussN)];
                for (int g = 0; g < kGaussN; ++g) {
                    const float distance = x[d] - means[g];
                    costs[g] += precisions[g] * distance * distance;
                }
            }
            // The cheapest Gaussian alone gives the cost, without a sum over the others, and on a
            // tie the first wins. addGradient relies on this index.
            const float* const best = std::min_element(costs, costs + kGaussN);
            nearest[t] = static_cast<int>(best - costs);
            level += hearing.weights[t] * (hearing.costs[t] - *best);
        }
        return level;
    }

    /// Adds what the parameters do to the level, times a factor.
    void addGradient(const Hearing& hearing, const std::vector<int>& nearest, double factor,
                     Gradient& gradient) const {
        for (std::size_t t = 0; t < nearest.size(); ++t) {
            const int g = nearest[t];
            // The level subtracts the model's cost, hence the minus. `nearest` must come from
            // levelOf with the same parameters.
            const double perFrame = -factor * hearing.weights[t];
            gradient[std::size_t(g)] += perFrame;
            for (int d = 0; d < kDimN; ++d) {
                const double distance =
                    hearing.features[t * kDimN + std::size_t(d)] - parameters_[meanAt(d, g)];
                const double slope =
                    perFrame * precisions_[std::size_t(d * kGaussN + g)] * distance;
                // By the chain rule, the cost falls by 2 * precision * distance per unit of the
                // mean, and grows by precision * distance^2 per unit of the precision's logarithm.
                // The rounding of precisions is treated as if it weren't there.
                gradient[meanAt(d, g)] -= 2 * slope;
                gradient[precisionAt(d, g)] += slope * distance;
            }
        }
    }

    /// Goes a step of about this size down the gradient, in every parameter alike (Adam).
    void improve(const Gradient& gradient, double size) {
        constexpr double kKeep = 0.9;
        constexpr double kKeepSquare = 0.99;
        constexpr double kConstantsFaster = 5;
        ++stepN_;
        // The averages start at 0, and these shares make up for it: in the first step slopes_ is
        // 0.1 of the gradient and share is 0.1 too, so the step has its full size.
        const double share = 1 - std::pow(kKeep, stepN_);
        const double squareShare = 1 - std::pow(kKeepSquare, stepN_);
        for (std::size_t i = 0; i < parameters_.size(); ++i) {
            slopes_[i] += (1 - kKeep) * (gradient[i] - slopes_[i]);
            squares_[i] += (1 - kKeepSquare) * (gradient[i] * gradient[i] - squares_[i]);
            // The small term keeps a parameter without any gradient so far, such as the mean of a
            // Gaussian that was nearest to no frame, from dividing 0 by 0.
            const double step =
                size * slopes_[i] / share / (std::sqrt(squares_[i] / squareShare) + 1e-7);
            parameters_[i] -= static_cast<float>(i < kGaussN ? kConstantsFaster * step : step);
        }
        const auto means = parameters_.begin() + std::ptrdiff_t(meanAt(0, 0));
        const auto precisions = parameters_.begin() + std::ptrdiff_t(precisionAt(0, 0));
        for (auto i = means; i != precisions; ++i) {
            *i = std::clamp(*i, range_.lowest, range_.highest);
        }
        // Roots stay between 1 and 63 coding steps, so that a precision can't be rounded to 0 and
        // drop its dimension from the cost.
        for (auto i = precisions; i != parameters_.end(); ++i) {
            *i = std::clamp(*i, std::log(range_.greatestPrecision / (kRootStepN * kRootStepN)),
                            std::log(range_.greatestPrecision));
        }
        updatePrecisions();
    }

    QEL::build::GaussMixture make(const std::string& name) const {
        QEL::build::GaussMixture mixture;
        mixture.name = name;
        for (int g = 0; g < kGaussN; ++g) {
            QEL::build::Gauss& gauss = mixture.gauss.emplace_back();
            // Takes the free constant as it stands, not a probability.
            gauss.weight = parameters_[std::size_t(g)];
            for (int d = 0; d < kDimN; ++d) {
                gauss.mean.push_back(parameters_[meanAt(d, g)]);
                gauss.precision.push_back(precisions_[std::size_t(d * kGaussN + g)]);
            }
        }
        return mixture;
    }

private:
    // The constants fill the first 32 places, so meanAt(0, 5) is 37 and meanAt(2, 5) is 101.
    // precisions_ has no such offset and starts with dimension 0.
    static std::size_t meanAt(int d, int g) { return std::size_t(kGaussN * (1 + d) + g); }
    static std::size_t precisionAt(int d, int g) { return meanAt(kDimN + d, g); }
    /// As they will be coded, or the level would change with the codes.
    void updatePrecisions() {
        const float step = std::sqrt(range_.greatestPrecision) / kRootStepN;
        const auto logarithms = parameters_.begin() + std::ptrdiff_t(precisionAt(0, 0));
        std::transform(logarithms, parameters_.end(), precisions_.begin(), [step](float logarithm) {
            // Rounds the root to whole steps, so a small move of a logarithm may leave the
            // precision as it was. Such moves still add up in parameters_.
            const float root = step * std::round(std::exp(logarithm / 2) / step);
            return root * root;
        });
    }

    ValueRange range_;
    std::vector<float> parameters_;
    std::vector<float> precisions_ = std::vector<float>(std::size_t(kGaussN * kDimN));
    int stepN_ = 0;
    std::vector<double> slopes_ = std::vector<double>(std::size_t(kParameterN));
    std::vector<double> squares_ = std::vector<double>(std::size_t(kParameterN));
};

Mixture fitSounds(const std::vector<Hearing>& hearings) {
    Mixture::Frames frames;
    for (const Hearing& hearing : hearings) {
        if (hearing.isRight || hearing.frameN() > kLongFrameN) continue;
        for (std::size_t at = 0; at < hearing.features.size(); at += kDimN) {
            frames.push_back(&hearing.features[at]);
        }
    }
    // 150000 frames give every third one, 50000 in all; the result stays within kFirstFrameN.
    const std::size_t every = frames.size() / kFirstFrameN + 1;
    Mixture::Frames some;
    for (std::size_t i = 0; i < frames.size(); i += every) some.push_back(frames[i]);
    Mixture mixture;
    mixture.fit(some, kGaussN);
    return mixture;
}

}  // namespace

QEL::build::GaussMixture fitNoiseModel(const std::string& name, std::vector<Hearing> hearings,
                                       ValueRange range) {
    double rightN = 0;
    for (Hearing& hearing : hearings) {
        rightN += hearing.isRight;
        // Done before fitSounds, so that the first Gaussians see the same values as the later
        // steps do.
        for (float& x : hearing.features) x = std::clamp(x, range.lowest, range.highest);
    }
    const double soundN = static_cast<double>(hearings.size()) - rightN;
    NoiseModel noise(fitSounds(hearings), range);
    // Sums are the same on any number of processors.
    constexpr int kPartN = 16;
    std::vector<NoiseModel::Gradient> parts(kPartN);
    for (int step = 0; step < kStepN; ++step) {
        parallel(kPartN, [&](int part) {
            NoiseModel::Gradient& gradient = parts[std::size_t(part)];
            gradient.assign(std::size_t(NoiseModel::kParameterN), 0);
            std::vector<int> nearest;
            for (std::size_t i = std::size_t(part); i < hearings.size(); i += kPartN) {
                const Hearing& hearing = hearings[i];
                const double sign = hearing.isRight ? 1 : -1;
                // A right hearing should have a level of -1 or less, another one 1 or more. A
                // right one at -2 has an excess of -1 and a loss of 0.12; at 0 the excess is 1 and
                // the loss 0.88, so it pulls harder.
                const double excess = sign * noise.levelOf(hearing, nearest) + kMargin;
                const double loss = 1 / (1 + std::exp(-excess / kSoftness));
                // Gives both kinds the same total weight, however many hearings there are of each.
                const double weight = 1 / (hearing.isRight ? rightN : soundN);
                noise.addGradient(hearing, nearest, sign * weight * loss, gradient);
            }
        });
        for (int part = 1; part < kPartN; ++part) {
            std::transform(parts[0].begin(), parts[0].end(), parts[std::size_t(part)].begin(),
                           parts[0].begin(), std::plus<>());
        }
        // 53 steps of 0.02, then 27 finer ones to settle.
        noise.improve(parts[0], step < kStepN * 2 / 3 ? 0.02 : 0.006);
    }
    return noise.make(name);
}

}  // namespace training
