#include "client/features/MixtureModel.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <fstream>
#include <iterator>
#include <limits>

// Puts a model file into the library. The files are as train-models made them, and are found by the
// include path of the sources.
#define EMBED(name, path)                                            \
    asm(".section .rodata\n" #name ":\n.incbin \"" path "\"\n" #name \
        "End:\n.byte 0\n"                                            \
        ".previous\n");                                              \
    extern "C" __attribute__((visibility("hidden"))) const unsigned char name[], name##End[]

EMBED(orvModel8k, "client/models/8k.gmm");
EMBED(orvModel11k, "client/models/11k.gmm");
EMBED(orvModel16k, "client/models/16k.gmm");

namespace ORV {

namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();

/// Reads little-endian values. Behind the end it gives 0, which `isBeyondEnd` tells.
class Reader {
public:
    Reader(const unsigned char* data, std::size_t size) : data_(data), left_(size) {}

    std::uint32_t read(std::size_t byteCount) {
        if (!has(byteCount)) return 0;
        std::uint32_t value = 0;
        for (std::size_t i = 0; i < byteCount; ++i) value |= std::uint32_t{data_[i]} << 8 * i;
        skip(byteCount);
        return value;
    }
    std::string readText(std::size_t length) {
        if (!has(length)) return "";
        const std::string text(data_, data_ + length);
        skip(length);
        return text;
    }
    void readFloats(std::vector<float>& values, std::uint64_t count) {
        values.clear();
        values.reserve(count);
        while (values.size() < count) values.push_back(std::bit_cast<float>(read(4)));
    }

    std::size_t left() const { return left_; }
    bool isBeyondEnd() const { return beyondEnd_; }

private:
    bool has(std::size_t byteCount) {
        if (byteCount > left_) beyondEnd_ = true;
        return !beyondEnd_;
    }
    void skip(std::size_t byteCount) {
        data_ += byteCount;
        left_ -= byteCount;
    }

    const unsigned char* data_;
    std::size_t left_;
    bool beyondEnd_ = false;
};

}  // namespace

// version (not checked), sampling rate, dimension, names, Gaussian counts, weights, means,
// precisions
bool MixtureModel::parse(const unsigned char* data, std::size_t size) {
    Reader in(data, size);
    in.read(4);
    const auto samplesPerSec = static_cast<int>(in.read(2));
    const std::uint64_t dimension = in.read(2);
    std::vector<Mixture> models;
    for (std::uint32_t n = in.read(2); n > 0 && !in.isBeyondEnd(); --n) {
        const std::size_t length = in.read(2);
        models.push_back({in.readText(length), 0, 0});
    }
    std::uint64_t count = 0;
    for (Mixture& model : models) {
        model.first = static_cast<std::size_t>(count);
        model.count = in.read(2);
        count += model.count;
    }
    if (in.isBeyondEnd() || in.left() != 4 * count * (1 + 2 * dimension)) return false;

    samplesPerSec_ = samplesPerSec;
    dimension_ = static_cast<int>(dimension);
    models_ = std::move(models);
    in.readFloats(weights_, count);
    in.readFloats(means_, count * dimension);
    in.readFloats(precisions_, count * dimension);
    return true;
}

bool MixtureModel::load(const char* path) {
    std::ifstream file(path, std::ios::binary);
    // A directory can be opened, too, but not read.
    if (file.peek() == std::ifstream::traits_type::eof()) return false;
    const std::vector<char> bytes{std::istreambuf_iterator<char>(file), {}};
    if (!parse(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size())) return false;
    loaded_ = true;
    return true;
}

bool MixtureModel::loadDefault8k() {
    return parse(orvModel8k, static_cast<std::size_t>(orvModel8kEnd - orvModel8k));
}
bool MixtureModel::loadDefault11k() {
    return parse(orvModel11k, static_cast<std::size_t>(orvModel11kEnd - orvModel11k));
}
bool MixtureModel::loadDefault16k() {
    return parse(orvModel16k, static_cast<std::size_t>(orvModel16kEnd - orvModel16k));
}

int MixtureModel::getIndex(const char* name) const {
    const auto found = std::find_if(models_.begin(), models_.end(),
                                    [name](const Mixture& m) { return m.name == name; });
    return found == models_.end() ? -1 : static_cast<int>(found - models_.begin());
}

const MixtureModel::Mixture* MixtureModel::find(int model) const {
    const auto i = static_cast<std::size_t>(model);
    return model >= 0 && i < models_.size() ? &models_[i] : nullptr;
}

/// The cost of a Gaussian, or some value that isn't below the limit either.
double MixtureModel::costBelow(double limit, std::size_t gaussian, const float* x) const {
    const auto n = static_cast<std::size_t>(dimension_);
    const float* const mean = means_.data() + gaussian * n;
    const float* const precision = precisions_.data() + gaussian * n;
    const auto term = [&](std::size_t d) {
        const float difference = x[d] - mean[d];
        return static_cast<double>(precision[d] * (difference * difference));
    };
    double cost = static_cast<double>(weights_[gaussian]);
    std::size_t d = 0;
    for (; d + 4 <= n; d += 4) {
        cost += term(d);
        cost += term(d + 1);
        cost += term(d + 2);
        cost += term(d + 3);
        if (cost >= limit) return cost;
    }
    for (; d < n; ++d) cost += term(d);
    return cost;
}

float MixtureModel::calcScoreTopOne(int model, const float* x) const {
    const Mixture* const m = find(model);
    if (!m) return -1;
    double best = m->count ? kInfinity : 1e20;
    for (std::size_t g = m->first; g < m->first + m->count; ++g) {
        best = std::min(best, costBelow(best, g, x));
    }
    return static_cast<float>(best);
}

float MixtureModel::calcScoreTopAll(int model, const float* x) const {
    const Mixture* const m = find(model);
    if (!m) return -1;
    double best = 1e20;
    double sum = 0;  // Of exp(best - cost).
    for (std::size_t g = m->first; g < m->first + m->count; ++g) {
        const double cost = costBelow(kInfinity, g, x);
        if (cost < best) {
            sum = sum * std::exp(cost - best) + 1;
            best = cost;
        } else {
            sum += std::exp(best - cost);
        }
    }
    return static_cast<float>(sum > 0 ? best - std::log(sum) : best);
}

}  // namespace ORV
