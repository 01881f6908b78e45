/*
 * Imitates speakers of other sizes by moving resonances directly in the cepstra. The constructor
 * prepares one matrix for each step of size, and change() picks one at random and applies it to a
 * whole frame.
 */
#include "training/Tract.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace training {

namespace {

constexpr int kStepN = 8;  // The number of matrices on each side.
// Steps are ratios: 8 of them give factors from 0.85 to 1.17, and the middle matrix has factor 1.
constexpr double kStep = 0.02;

double toMel(double f) { return 1127 * std::log(1 + f / 700); }
double toHertz(double mel) { return 700 * (std::exp(mel / 1127) - 1); }

double cosine(std::size_t k, double band) {
    return std::cos(std::numbers::pi * double(k) * (band + 0.5) / kBandN);
}

/// The band from which the sound of this band comes, between the first and the last one.
double sourceOf(int band, double factor) {
    const double lowest = toMel(kLowestBand);
    const double width = (toMel(kHighestBand) - lowest) / (kBandN + 1);
    // A resonance moved up to 1100 Hz by a factor of 1.1 comes from 1000 Hz, hence the division.
    const double f = toHertz(lowest + width * (band + 1)) / factor;
    return std::clamp((toMel(f) - lowest) / width - 1, 0.0, kBandN - 1.0);
}

}  // namespace

Tract::Matrix Tract::matrixFor(double factor) {
    Matrix matrix;
    for (std::size_t to = 0; to < kCepstrumN; ++to) {
        for (std::size_t from = 0; from < kCepstrumN; ++from) {
            double sum = 0;
            for (int j = 0; j < kBandN; ++j)
                sum += cosine(to, j) * cosine(from, sourceOf(j, factor));
            // These weights undo the cosine transform, so a factor of 1 gives the identity.
            matrix[to][from] = static_cast<float>(sum * (from == 0 ? 1 : 2) / kBandN);
        }
    }
    return matrix;
}

Tract::Tract() {
    for (int i = -kStepN; i <= kStepN; ++i) matrices_.push_back(matrixFor(std::exp(kStep * i)));
}

void Tract::change(std::mt19937& random, float* x) const {
    std::normal_distribution<float> normal(kStepN, kStepN / 3.0f);
    const float at = std::clamp(normal(random), 0.0f, 2.0f * kStepN);
    const Matrix& matrix = matrices_[std::size_t(std::lround(at))];
    // One matrix suits differences too, since it is linear.
    for (float* c = x; c != x + kWholeDimN; c += kCepstrumN) {
        std::array<float, kCepstrumN> changed{};
        for (std::size_t to = 0; to < kCepstrumN; ++to) {
            for (std::size_t from = 0; from < kCepstrumN; ++from) {
                changed[to] += matrix[to][from] * c[from];
            }
        }
        std::copy(changed.begin(), changed.end(), c);
    }
}

}  // namespace training
