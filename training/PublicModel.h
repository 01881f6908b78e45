#pragma once

#include <array>
#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "training/Corpus.h"

namespace training {

/// Where in its word a phone stands.
enum Place { kInside, kFirst, kLast, kOnly, kPlaceN };

inline Place placeOf(std::size_t i, std::size_t phoneN) {
    if (phoneN == 1) return kOnly;
    return i == 0 ? kFirst : i + 1 == phoneN ? kLast : kInside;
}

/// A phone with its neighbours.
struct Triphone {
    int left;
    int phone;
    int right;
    Place place;
};

/// Means and variances of some frames with all differences, or of what they stand for.
struct Moments {
    void add(const Moments& other, double weight) {
        n += weight * other.n;
        for (std::size_t d = 0; d < kWholeDimN; ++d) {
            sum[d] += weight * other.sum[d];
            square[d] += weight * other.square[d];
        }
    }
    double mean(std::size_t d) const { return sum[d] / n; }
    double variance(std::size_t d) const { return square[d] / n - mean(d) * mean(d); }

    double n = 0;
    std::array<double, kWholeDimN> sum{};
    std::array<double, kWholeDimN> square{};
};

/// The acoustic model of Debian's package pocketsphinx-en-us, which very many speakers trained. Its
/// values are converted to those of our front end, less the mean of an utterance.
class PublicModel {
public:
    static constexpr int kStateN = 3;

    /// The phones are numbered as in `phones`, the last of which is silence.
    PublicModel(const std::string& directory, const std::vector<std::string>& phones);

    int getStateN() const { return stateN_; }
    int stateOf(const Triphone& t, int state) const;
    Moments momentsOf(int state) const;
    /// Draws a frame of a state, with all differences.
    void draw(int state, std::mt19937& random, float* x) const;

    /// Our cepstra of an average utterance.
    std::array<float, kCepstrumN> mean;

private:
    static constexpr int kStreamN = 3;
    static constexpr int kGaussN = 128;

    void readStates(const std::string& path, const std::vector<std::string>& phones);
    void readGaussians(const std::string& directory);
    void readWeights(const std::string& path);
    void readMean(const std::string& path);
    std::size_t keyOf(int place, int phone, int left, int right) const;
    /// The place of the Gaussian's first value.
    std::size_t gaussAt(int state, int stream, int gauss) const;
    const float* sharesOf(int state, int stream) const {
        return shares_.data() + std::size_t(state * kStreamN + stream) * kGaussN;
    }

    int phoneN_ = 0;  // Of the public model.
    int stateN_ = 0;
    std::vector<int> phones_;     // By ours.
    std::vector<int> sequences_;  // By triphone, -1 for those that are missing.
    std::vector<std::array<std::int16_t, kStateN>> states_;  // By sequence.
    std::vector<int> codebooks_;                             // By state.
    std::vector<float> means_;
    std::vector<float> deviations_;
    std::vector<float> shares_;  // Of each Gaussian and all before it, in a state's stream.
};

}  // namespace training
