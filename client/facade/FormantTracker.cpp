#include "client/facade/FormantTracker.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "base/FixedPointNumber.h"

namespace ORV {

namespace {

constexpr int kOrder = 12;
constexpr int kMaxInt16 = 32767;
constexpr double kPi = std::numbers::pi;

/// Where formants usually are, in Hz.
constexpr int _formantPoles[FormantTracker::kFormantN] = {700, 2000, 3000, 3500, 4000};

/// Real and imaginary parts apart, so that the loops over all roots can be vectorised.
struct Roots {
    double re[kOrder];
    double im[kOrder];
};

struct Candidate {
    int frequency;
    int bandwidth;
};

/// The prediction polynomial z^12 + a[0] z^11 + ... + a[11], by Levinson and Durbin.
void predict(const short* samples, int windowLength, int analysisSize, double* a) {
    double correlation[kOrder + 1] = {};
    for (int i = 0; i < windowLength; ++i) {
        const double x = samples[i];
        // What lies behind the window is silence, and there is room for it.
        for (int k = 0; k <= kOrder; ++k) correlation[k] += x * samples[i + k];
    }
    for (int k = 0; k <= kOrder; ++k) correlation[k] /= analysisSize - k;

    double error = correlation[0];
    for (int i = 0; i < kOrder; ++i) {
        double sum = correlation[i + 1];
        for (int j = 0; j < i; ++j) sum += a[j] * correlation[i - j];
        const double reflection = -sum / error;
        for (int j = 0; j < (i + 1) / 2; ++j) {
            const double left = a[j];
            const double right = a[i - 1 - j];
            a[j] = left + reflection * right;
            a[i - 1 - j] = right + reflection * left;
        }
        a[i] = reflection;
        error *= 1 - reflection * reflection;
    }
}

/// All roots at once, by Durand and Kerner: each is corrected by the polynomial's value there over
/// the product of its distances from the others. The start values lie on the unit circle, near
/// which the roots are, and none is the conjugate of another: such pairs would stay pairs, and
/// never reach two real roots.
void solve(const double* a, int maxIterationCount, Roots& z) {
    for (int k = 0; k < kOrder; ++k) {
        z.re[k] = std::cos(0.4 + k * kPi / 6);
        z.im[k] = std::sin(0.4 + k * kPi / 6);
    }
    for (int iteration = 0; iteration < maxIterationCount; ++iteration) {
        double valueRe[kOrder], valueIm[kOrder], productRe[kOrder], productIm[kOrder];
        for (int k = 0; k < kOrder; ++k) {
            valueRe[k] = productRe[k] = 1;
            valueIm[k] = productIm[k] = 0;
        }
        for (int j = 0; j < kOrder; ++j) {
            const double rootRe = z.re[j];
            const double rootIm = z.im[j];
            for (int k = 0; k < kOrder; ++k) {
                const double re = valueRe[k] * z.re[k] - valueIm[k] * z.im[k] + a[j];
                valueIm[k] = valueRe[k] * z.im[k] + valueIm[k] * z.re[k];
                valueRe[k] = re;
                const double distanceRe = z.re[k] - rootRe + (k == j ? 1 : 0);
                const double distanceIm = z.im[k] - rootIm;
                const double product = productRe[k] * distanceRe - productIm[k] * distanceIm;
                productIm[k] = productRe[k] * distanceIm + productIm[k] * distanceRe;
                productRe[k] = product;
            }
        }
        double moved = 0;
        for (int k = 0; k < kOrder; ++k) {
            const double norm = productRe[k] * productRe[k] + productIm[k] * productIm[k];
            const double re = (valueRe[k] * productRe[k] + valueIm[k] * productIm[k]) / norm;
            const double im = (valueIm[k] * productRe[k] - valueRe[k] * productIm[k]) / norm;
            z.re[k] -= re;
            z.im[k] -= im;
            moved = std::max(moved, re * re + im * im);
        }
        if (moved < 1e-24) return;
    }
}

}  // namespace

FormantTracker::FormantTracker(int samplesPerSec, int analysisSize, int maxIterationCount)
    : sampleRate(samplesPerSec),
      analysisSize(analysisSize),
      iterations(maxIterationCount),
      samples(static_cast<std::size_t>(analysisSize + kOrder)) {
    for (int i = 0; i < analysisSize; ++i) {
        window.push_back(0.54 - 0.46 * std::cos(2 * kPi * i / (analysisSize - 1)));
    }
}

std::array<int, FormantTracker::kFormantN> FormantTracker::find(const short* input,
                                                                int windowLength) {
    for (int i = 0; i < windowLength; ++i) {
        const auto k = static_cast<std::size_t>(i);
        samples[k] = static_cast<short>(input[i] * window[k]);
    }
    std::fill(samples.begin() + windowLength, samples.end(), short{0});
    double a[kOrder] = {};
    predict(samples.data(), windowLength, analysisSize, a);
    Roots z;
    solve(a, iterations, z);

    std::vector<Candidate> candidates;
    for (int k = 0; k < kOrder; ++k) {
        double angle = std::atan2(z.im[k], z.re[k]);
        if (angle < 0) angle += 2 * kPi;
        // Silence has no roots that are numbers.
        const int frequency = QEL::saturate<int>(sampleRate * angle / (2 * kPi));
        const double size = std::hypot(z.re[k], z.im[k]);
        const int bandwidth =
            size > 0 ? QEL::saturate<int>(std::abs(std::log(size)) * sampleRate / kPi) : sampleRate;
        if (frequency >= 200 && frequency <= 4500 && bandwidth <= 2000) {
            candidates.push_back({frequency, std::min(bandwidth, kMaxInt16)});
        }
    }
    std::stable_sort(
        candidates.begin(), candidates.end(),
        [](const Candidate& x, const Candidate& y) { return x.frequency < y.frequency; });
    while (candidates.size() > kFormantN) {
        candidates.erase(std::max_element(
            candidates.begin(), candidates.end(),
            [](const Candidate& x, const Candidate& y) { return x.bandwidth < y.bandwidth; }));
    }

    // The slots whose usual frequencies are farthest from all that was found stay empty.
    std::array<int, kFormantN> distances;
    for (int slot = 0; slot < kFormantN; ++slot) {
        int& distance = distances[static_cast<std::size_t>(slot)] = kMaxInt16;
        for (const Candidate& c : candidates) {
            distance = std::min(distance, std::abs(_formantPoles[slot] - c.frequency));
        }
    }
    std::array<int, kFormantN> found{};
    for (std::size_t n = candidates.size(); n < kFormantN; ++n) {
        const auto farthest = std::max_element(distances.begin(), distances.end());
        *farthest = -1;
        found[static_cast<std::size_t>(farthest - distances.begin())] = -1;
    }
    auto next = candidates.begin();
    for (int& formant : found) {
        if (formant == 0) formant = (next++)->frequency;
    }
    return found;
}

}  // namespace ORV
