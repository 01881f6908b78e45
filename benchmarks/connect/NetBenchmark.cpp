#include <benchmark/benchmark.h>

#include <Eigen/Dense>
#include <cstring>
#include <random>

#include "connect/FeatNet.h"
#include "feature/FeatFeatureVector.h"

// Scores a frame with a network like that of the shipped recognizer, and with one written with
// Eigen.

namespace QEL {
namespace {

constexpr int kCepstrumN = 20;
constexpr int kWindowN = 21;
constexpr int kFilterN = 8;
constexpr int kLayers[] = {kCepstrumN * kFilterN, 512, 192, 29};
constexpr int kFrameN = 1000;

/// Weights for which the values of all layers have about the same size; half of the values are 0.
Matrix<float> randomLayer(std::mt19937& random, int unitN, int inputN) {
    Matrix<float> m(unitN, inputN + 1);
    std::normal_distribution<float> normal(0, std::sqrt(2.0f / static_cast<float>(inputN)));
    for (float& x : m.block()) x = normal(random);
    return m;
}

struct Net {
    Net() {
        std::mt19937 random(1);
        for (int d = 0; d < kCepstrumN; ++d) {
            filters.push_back(randomLayer(random, kFilterN, kWindowN));
        }
        for (int i = 1; i < 4; ++i) {
            layers.push_back(randomLayer(random, kLayers[i], kLayers[i - 1]));
        }
        std::normal_distribution<float> normal;
        for (float& x : cepstra) x = normal(random);
    }

    std::vector<Matrix<float>> filters;
    std::vector<Matrix<float>> layers;
    std::vector<float> cepstra = std::vector<float>(kFrameN * kCepstrumN);
};

/// A stream that repeats its frames without end.
class Repetition : public IDsrStream {
public:
    explicit Repetition(const std::vector<float>& values) : values_(values) {}

    unsigned int available() const override { return kFrameN; }
    bool isActive() const override { return true; }
    long long getStartTime() const override { return 0; }
    unsigned int getFrameRate() const override { return 100; }
    unsigned int skipFrames(unsigned int) override { return 0; }
    using IDsrStream::read;
    bool read(float* frame) override {
        std::copy_n(&values_[position_], kCepstrumN, frame);
        position_ = (position_ + kCepstrumN) % values_.size();
        return true;
    }
    unsigned int getDimension() const override { return kCepstrumN; }

private:
    const std::vector<float>& values_;
    std::size_t position_ = 0;
};

void evaluateNet(benchmark::State& state) {
    const Net net;
    FeatNet::Layers layers;
    for (const auto& m : net.filters) layers.filters.pushBack({m, FeatNet::kSourceBits});
    for (const auto& m : net.layers) layers.hidden.pushBack({m, FeatNet::kInputBits});
    layers.last = layers.hidden.back();
    layers.hidden.removeElement(layers.hidden.end() - 1);
    const Ref<Feature> source(new FeatFeatureVector(kCepstrumN, 100));
    const Ref<FeatNet> stage(new FeatNet(source.get(), kWindowN / 2, 1, layers));
    stage->reset(Ref(new Repetition(net.cepstra)).get(), true);
    for (auto _ : state) {
        stage->nextFrame();
        benchmark::DoNotOptimize(stage->getCurrentFrame()->values());
    }
}
BENCHMARK(evaluateNet);

void evaluateNetWithEigen(benchmark::State& state) {
    using RowMajor = Eigen::Matrix<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
    const Net net;
    const auto copyOf = [](const Matrix<float>& m) {
        return RowMajor(Eigen::Map<const RowMajor>(m.block().begin(), m.rows(), m.cols()));
    };
    std::vector<RowMajor> filters;
    std::vector<RowMajor> layers;
    for (const auto& m : net.filters) filters.push_back(copyOf(m));
    for (const auto& m : net.layers) layers.push_back(copyOf(m));
    RowMajor courses = RowMajor::Zero(kCepstrumN, kWindowN);
    std::vector<Eigen::VectorXf> values;
    for (int n : kLayers) values.emplace_back(n);
    int t = 0;
    for (auto _ : state) {
        t = (t + 1) % kFrameN;
        for (int d = 0; d < kCepstrumN; ++d) {
            float* course = courses.row(d).data();
            std::memmove(course, course + 1, (kWindowN - 1) * sizeof(float));
            course[kWindowN - 1] = net.cepstra[static_cast<std::size_t>(t * kCepstrumN + d)];
            values[0].segment<kFilterN>(d * kFilterN).noalias() =
                filters[d].leftCols<kWindowN>() * courses.row(d).transpose() +
                filters[d].col(kWindowN);
        }
        for (int i = 0; i < 3; ++i) {
            const Eigen::Index n = values[i].size();
            values[i + 1] = layers[i].col(n);
            values[i + 1].noalias() += layers[i].leftCols(n) * values[i];
            if (i < 2) values[i + 1] = values[i + 1].cwiseMax(0.0f).cwiseMin(8.0f);
        }
        benchmark::DoNotOptimize(values[3].data());
    }
}
BENCHMARK(evaluateNetWithEigen);

}  // namespace
}  // namespace QEL
