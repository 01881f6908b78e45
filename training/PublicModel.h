#pragma once

#include <array>
#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "training/Corpus.h"

namespace training {

/// The place of a phone in its word.
enum Place { kInside, kFirst, kLast, kOnly, kPlaceN };

inline Place placeOf(std::size_t i, std::size_t phoneN) {
    if (phoneN == 1) return kOnly;
    return i == 0 ? kFirst : i + 1 == phoneN ? kLast : kInside;
}

/// A phone with its two neighbours.
struct Triphone {
    int left;
    int phone;
    int right;
    Place place;
};

/// The means and variances of frames with all differences.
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

/// The acoustic model of Debian's package pocketsphinx-en-us, which was trained with very many
/// speakers. Its values are converted to those of our front end, without the mean of an utterance.
class PublicModel {
public:
    static constexpr int kStateN = 3;

    /// `phones` gives the phones their numbers. The last one must be silence.
    PublicModel(const std::string& directory, const std::vector<std::string>& phones);

    int getStateN() const { return stateN_; }
    int stateOf(const Triphone& t, int state) const;
    Moments momentsOf(int state) const;
    /// Draws a random frame of a state, with all differences.
    void draw(int state, std::mt19937& random, float* x) const;

    /// The mean of our cepstra in an average utterance.
    std::array<float, kCepstrumN> mean;

private:
    static constexpr int kStreamN = 3;
    static constexpr int kGaussN = 128;

    void readStates(const std::string& path, const std::vector<std::string>& phones);
    void readGaussians(const std::string& directory);
    void readWeights(const std::string& path);
    void readMean(const std::string& path);
    std::size_t keyOf(int place, int phone, int left, int right) const;
    /// The index of the Gaussian's first value.
    std::size_t gaussAt(int state, int stream, int gauss) const;
    const float* sharesOf(int state, int stream) const {
        return shares_.data() + std::size_t(state * kStreamN + stream) * kGaussN;
    }

    int phoneN_ = 0;  // How many phones the public model has.
    int stateN_ = 0;
    std::vector<int> phones_;     // For each of our phones the number in the public model.
    std::vector<int> sequences_;  // The sequence of states for each triphone, -1 for missing ones.
    std::vector<std::array<std::int16_t, kStateN>> states_;  // The states of each sequence.
    std::vector<int> codebooks_;                             // The codebook of each state.
    std::vector<float> means_;
    std::vector<float> deviations_;
    // For each Gaussian of a state's stream the weight of it and all before it.
    std::vector<float> shares_;
};

}  // namespace training
