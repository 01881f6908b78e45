#pragma once

#include <string>
#include <vector>

namespace ORV {

/// Named mixtures of Gaussians over feature vectors. Scores are costs: the negative logarithm of
/// the density, so the lowest one is the likeliest.
class MixtureModel {
public:
    /// Reads a model file. False leaves the model as it was.
    bool load(const char* path);
    // The built-in models "/sil/", "/speech/" and "/melody/(@m)" for a sampling rate.
    bool loadDefault8k();
    bool loadDefault11k();
    bool loadDefault16k();

    /// -1 for a name that isn't there.
    int getIndex(const char* name) const;
    /// The score of x by the likeliest Gaussian alone. -1 for a model that isn't there, also below.
    float calcScoreTopOne(int model, const float* x) const;
    /// The score by all Gaussians together.
    float calcScoreTopAll(int model, const float* x) const;

    int getSamplesPerSec() const { return samplesPerSec_; }
    int getDimension() const { return dimension_; }
    /// Whether the model came from a file.
    bool modelLoaded() const { return loaded_; }

private:
    struct Mixture {
        std::string name;
        std::size_t first = 0;  ///< The index of the model's first Gaussian.
        std::size_t count = 0;
    };

    bool parse(const unsigned char* data, std::size_t size);
    const Mixture* find(int model) const;
    double costBelow(double limit, std::size_t gaussian, const float* x) const;

    int samplesPerSec_ = 0;
    int dimension_ = 0;
    std::vector<Mixture> models_;
    std::vector<float> weights_;  ///< The constant cost of each Gaussian.
    // A row for each Gaussian.
    std::vector<float> means_;
    std::vector<float> precisions_;
    bool loaded_ = false;
};

}  // namespace ORV
