#include "training/PhonesAhead.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <stdexcept>

#include "modeler/FastMatch.h"
#include "training/Corpus.h"

namespace training {

namespace {

/// How many frames the search looks ahead in huge grammars: the window of the fast match, and the
/// frames behind it.
constexpr int kFrameN = 4 + QEL::PassageMatch::kFurthestN;
/// How many frames of the second phone count. Behind these, any phones may follow.
constexpr int kFollowingN = QEL::PassageMatch::kFollowingN;
constexpr int kStepN = 1000;
constexpr int kMomentN = 256;  // How many moments each step learns from.
// In so many of these moments the phone begins. In the others, it has begun before.
constexpr int kBeginningN = 96;
constexpr int kPartN = 16;  // A step is cut into so many parts for the processors.
/// Phones that begin last at least this many frames. With 1, large grammars lose more right words.
constexpr int kLeastFrameN = 6;
/// Costs are multiplied by this before they become probabilities.
constexpr float kScale = 0.2f / kLikelihoodScale;
/// At the beginning, Gaussians that are fitted to single frames have their costs multiplied by
/// this.
constexpr float kFirstScale = 0.6f * kLikelihoodScale;
/// The costs of the result are multiplied by this.
constexpr float kLastScale = 1.1f;
constexpr float kLeastWeight = 1e-4f;
/// Each pair of phones counts as if it had been said so many times more.
constexpr double kPriorPairN = 5;

/// Sorted by dimension, then by phone, so that all phones can be scored side by side.
using Values = std::vector<float>;

/// The phones' Gaussians. A frame costs `constants` plus the sum of (slope * (x - mean))^2.
struct Phones {
    Values slopes;
    Values means;
    Values constants;

    std::array<Values*, 3> all() { return {&slopes, &means, &constants}; }
};

/// A frame of a recording, its phone, and the phone that follows.
struct Moment {
    const float* frames;  // This frame and those behind it.
    int phone;
    int next;
};

/// Lowers the error in steps (the method "Adam"). The steps of each value depend on its earlier
/// slopes.
class Descent {
public:
    Descent(std::size_t n, float rate) : means_(n), squares_(n), rate_(rate) {}

    void step(Values& values, const Values& gradient, int number) {
        const auto t = static_cast<float>(number + 1);
        const float rate = rate_ * std::max(0.03f, 1 - t / kStepN);
        const float share = 1 - std::pow(kKept, t);
        const float squareShare = 1 - std::pow(kKeptSquare, t);
        for (std::size_t i = 0; i < values.size(); ++i) {
            means_[i] += (1 - kKept) * (gradient[i] - means_[i]);
            squares_[i] += (1 - kKeptSquare) * (gradient[i] * gradient[i] - squares_[i]);
            const float mean = means_[i] / share;
            values[i] -= rate * mean / (std::sqrt(squares_[i] / squareShare) + 1e-8f);
        }
    }

private:
    static constexpr float kKept = 0.9f;
    static constexpr float kKeptSquare = 0.999f;

    Values means_;
    Values squares_;
    float rate_;
};

class Fit {
public:
    Fit(const std::vector<SpokenFrames>& recordings, int phoneN, int dimN, ValueRange range,
        unsigned seed);

    std::vector<QEL::build::Gauss> run();

private:
    void fitToFrames();
    void listMoments();
    /// Adds the slopes that make the phones of this moment more probable than all other pairs. The
    /// first phone lasts at least `leastFrameN` frames.
    void addGradient(const Moment& moment, int leastFrameN, Phones& gradient) const;

    std::size_t at(std::size_t row, std::size_t phone) const { return row * phoneN_ + phone; }

    const std::vector<SpokenFrames>& recordings_;
    const std::size_t phoneN_;
    const std::size_t dimN_;
    const int silence_;
    std::mt19937 random_;
    Phones phones_;
    const ValueRange range_;
    std::vector<std::vector<float>> frames_;  // The frames of each recording, limited to the range.
    std::vector<Moment> beginnings_;
    std::vector<Moment> moments_;
    // For each phone and each next phone what the pair costs, since rare pairs are less probable.
    Values pairCosts_;
};

Fit::Fit(const std::vector<SpokenFrames>& recordings, int phoneN, int dimN, ValueRange range,
         unsigned seed)
    : recordings_(recordings),
      phoneN_(static_cast<std::size_t>(phoneN)),
      dimN_(static_cast<std::size_t>(dimN)),
      silence_(phoneN - 1),
      random_(seed),
      range_(range) {
    fitToFrames();
    listMoments();
    if (beginnings_.empty() || moments_.empty()) {
        throw std::runtime_error("too few recordings of people");
    }
}

void Fit::fitToFrames() {
    std::vector<double> counts(phoneN_, 1);
    std::vector<double> sums(phoneN_ * dimN_);
    std::vector<double> squares(phoneN_ * dimN_, 1);
    for (const SpokenFrames& recording : recordings_) {
        for (std::size_t t = 0; t < recording.phones.size(); ++t) {
            const auto p = static_cast<std::size_t>(recording.phones[t]);
            const float* const x = &recording.values[t * dimN_];
            ++counts[p];
            for (std::size_t d = 0; d < dimN_; ++d) {
                sums[at(d, p)] += x[d];
                squares[at(d, p)] += x[d] * x[d];
            }
        }
    }
    phones_ = {Values(sums.size()), Values(sums.size()), Values(phoneN_)};
    for (std::size_t d = 0; d < dimN_; ++d) {
        for (std::size_t p = 0; p < phoneN_; ++p) {
            const double mean = sums[at(d, p)] / counts[p];
            const double variance = squares[at(d, p)] / counts[p] - mean * mean;
            phones_.means[at(d, p)] = static_cast<float>(mean);
            phones_.slopes[at(d, p)] = static_cast<float>(std::sqrt(kFirstScale / 2 / variance));
            phones_.constants[p] += static_cast<float>(kFirstScale / 2 * std::log(variance));
        }
    }
}

void Fit::listMoments() {
    std::vector<double> pairs(phoneN_ * phoneN_, kPriorPairN);
    for (const SpokenFrames& recording : recordings_) {
        std::vector<float>& frames = frames_.emplace_back(recording.values);
        for (float& x : frames) x = std::clamp(x, range_.lowest, range_.highest);
        const std::vector<int>& said = recording.phones;
        int next = silence_;
        for (std::size_t t = said.size(); t-- > 0;) {
            const bool begins = t == 0 || said[t - 1] != said[t];
            if (said[t] != silence_ && t + kFrameN <= said.size()) {
                const Moment moment{&frames[t * dimN_], said[t], next};
                (begins ? beginnings_ : moments_).push_back(moment);
                if (begins) ++pairs[at(std::size_t(said[t]), std::size_t(next))];
            }
            if (begins) next = said[t];
        }
    }
    double sum = 0;
    for (double n : pairs) sum += n;
    for (double n : pairs) pairCosts_.push_back(static_cast<float>(-std::log(n / sum)));
}

void Fit::addGradient(const Moment& moment, int leastFrameN, Phones& gradient) const {
    const std::size_t n = phoneN_;
    // By frame and phone: how much more the frame costs than in the best phone.
    Values costs(kFrameN * n);
    std::array<std::size_t, kFrameN> best;
    for (std::size_t t = 0; t < kFrameN; ++t) {
        float* const row = &costs[t * n];
        std::copy(phones_.constants.begin(), phones_.constants.end(), row);
        for (std::size_t d = 0; d < dimN_; ++d) {
            const float x = moment.frames[t * dimN_ + d];
            const float* const means = &phones_.means[d * n];
            const float* const slopes = &phones_.slopes[d * n];
            for (std::size_t p = 0; p < n; ++p) {
                const float distance = slopes[p] * (x - means[p]);
                row[p] += distance * distance;
            }
        }
        best[t] = static_cast<std::size_t>(std::min_element(row, row + n) - row);
        const float least = row[best[t]];
        for (std::size_t p = 0; p < n; ++p) row[p] -= least;
    }
    // For each frame the sum of the costs before it.
    Values sums((kFrameN + 1) * n);
    for (std::size_t i = 0; i < costs.size(); ++i) sums[i + n] = sums[i] + costs[i];

    // For each pair of phones the lowest cost, and the frame where the second phone begins then.
    Values pairs(n * n, 1e30f);
    std::vector<int> places(n * n);
    for (int place = leastFrameN; place <= kFrameN; ++place) {
        const float* const before = &sums[std::size_t(place) * n];
        const float* const end = &sums[std::size_t(std::min(place + kFollowingN, kFrameN)) * n];
        for (std::size_t p = 0; p < n; ++p) {
            float* const lowest = &pairs[p * n];
            int* const placeOf = &places[p * n];
            for (std::size_t q = 0; q < n; ++q) {
                const float cost = before[p] + (end[q] - before[q]);
                placeOf[q] = cost < lowest[q] ? place : placeOf[q];
                lowest[q] = std::min(lowest[q], cost);
            }
        }
    }
    for (std::size_t i = 0; i < pairs.size(); ++i) pairs[i] = kScale * pairs[i] + pairCosts_[i];
    const float lowest = *std::min_element(pairs.begin(), pairs.end());
    float sum = 0;
    for (float& pair : pairs) sum += pair = std::exp(lowest - pair);

    // For each frame and phone how much its cost should rise.
    Values wishes(kFrameN * n);
    for (std::size_t p = 0; p < n; ++p) {
        for (std::size_t q = 0; q < n; ++q) {
            const bool isRight = int(p) == moment.phone && int(q) == moment.next;
            const float wish = pairs[p * n + q] / sum - (isRight ? 1.0f : 0.0f);
            if (std::abs(wish) < kLeastWeight) continue;
            const int place = places[p * n + q];
            const int end = std::min(place + kFollowingN, kFrameN);
            for (int t = 0; t < place; ++t) wishes[std::size_t(t) * n + p] += wish;
            for (int t = place; t < end; ++t) wishes[std::size_t(t) * n + q] += wish;
        }
    }
    for (std::size_t t = 0; t < kFrameN; ++t) {
        float* const row = &wishes[t * n];
        float all = 0;
        for (std::size_t p = 0; p < n; ++p) all += row[p];
        row[best[t]] -= all;
        for (std::size_t p = 0; p < n; ++p) gradient.constants[p] -= row[p];
        for (std::size_t d = 0; d < dimN_; ++d) {
            const float x = moment.frames[t * dimN_ + d];
            for (std::size_t p = 0; p < n; ++p) {
                const std::size_t i = d * n + p;
                const float slope = phones_.slopes[i];
                const float distance = x - phones_.means[i];
                gradient.slopes[i] -= 2 * row[p] * slope * distance * distance;
                gradient.means[i] += 2 * row[p] * slope * slope * distance;
            }
        }
    }
}

std::vector<QEL::build::Gauss> Fit::run() {
    std::array<Descent, 3> descents{Descent(phones_.slopes.size(), 0.004f),
                                    Descent(phones_.means.size(), 0.01f),
                                    Descent(phones_.constants.size(), 0.03f)};
    const auto draw = [&](const std::vector<Moment>& from) {
        return from[std::uniform_int_distribution<std::size_t>(0, from.size() - 1)(random_)];
    };
    const float steepest = std::sqrt(range_.greatestPrecision / kLastScale);
    for (int step = 0; step < kStepN; ++step) {
        std::vector<Moment> moments;
        for (int i = 0; i < kMomentN; ++i) {
            moments.push_back(draw(i < kBeginningN ? beginnings_ : moments_));
        }
        // The parts are added up in their order, so that the result doesn't depend on the number of
        // processors.
        const Phones zeros{Values(phones_.slopes.size()), Values(phones_.means.size()),
                           Values(phones_.constants.size())};
        std::vector<Phones> parts(kPartN, zeros);
        parallel(kPartN, [&](int part) {
            for (int i = part; i < kMomentN; i += kPartN) {
                addGradient(moments[std::size_t(i)], i < kBeginningN ? kLeastFrameN : 1,
                            parts[std::size_t(part)]);
            }
        });
        for (std::size_t v = 0; v < descents.size(); ++v) {
            Values gradient(phones_.all()[v]->size());
            for (Phones& part : parts) {
                const Values& more = *part.all()[v];
                for (std::size_t i = 0; i < gradient.size(); ++i) {
                    gradient[i] += more[i] / kMomentN;
                }
            }
            descents[v].step(*phones_.all()[v], gradient, step);
        }
        for (float& mean : phones_.means) {
            mean = std::clamp(mean, range_.lowest, range_.highest);
        }
        for (float& slope : phones_.slopes) slope = std::clamp(slope, 0.05f, steepest);
    }
    std::vector<QEL::build::Gauss> result(phoneN_);
    for (std::size_t p = 0; p < phoneN_; ++p) {
        result[p].weight = kLastScale * phones_.constants[p];
        for (std::size_t d = 0; d < dimN_; ++d) {
            const float slope = phones_.slopes[at(d, p)];
            result[p].mean.push_back(phones_.means[at(d, p)]);
            result[p].precision.push_back(kLastScale * slope * slope);
        }
    }
    return result;
}

}  // namespace

std::vector<QEL::build::Gauss> fitPhonesAhead(const std::vector<SpokenFrames>& recordings,
                                              int phoneN, int dimN, ValueRange range,
                                              unsigned seed) {
    return Fit(recordings, phoneN, dimN, range, seed).run();
}

}  // namespace training
