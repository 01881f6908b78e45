#include <benchmark/benchmark.h>
#include <dlfcn.h>
#include <floatfann.h>

#include <algorithm>
#include <cstdio>
#include <random>
#include <string>

#include "base/FileSystem.h"
#include "connect/HnnClassifier.h"
#include "connect/HnnTree.h"
#include "connect/OptimizerGD.h"
#include "training/TrainableMlp.h"

// Compares a network of the size that a net tree has at its root with that of the library FANN.

namespace QEL {
namespace {

constexpr int kInputN = 39;
constexpr int kHiddenN = 64;
constexpr int kClassN = 118;
constexpr int kPatternN = 4096;

float uniform(std::mt19937& random) {
    return static_cast<float>(random()) * (2.0f / 4294967296.0f) - 1.0f;
}

struct Patterns {
    Patterns() : inputs(kPatternN, kInputN), classes(kPatternN) {
        std::mt19937 random(1);
        for (float& x : inputs.block()) x = uniform(random);
        for (short& c : classes) c = static_cast<short>(random() % kClassN);
    }

    Matrix<float> inputs;
    Vector<short> classes;
};

/// Computes the costs of all children for a frame. The values are new each time.
void evaluate(benchmark::State& state) {
    const Patterns patterns;
    ClassifierMlp network(kClassN, kHiddenN, kInputN);
    Matrix<Fixed16> in(1, kInputN);
    Matrix<Fixed16> out;
    int t = 0;
    for (auto _ : state) {
        t = (t + 1) % kPatternN;
        for (int k = 0; k < kInputN; ++k) in[0][k] = Fixed16(patterns.inputs[t][k]);
        network.logeval(out, in);
        benchmark::DoNotOptimize(out.row(0));
    }
}
BENCHMARK(evaluate);

fann* newFann() {
    fann* network = fann_create_standard(3, kInputN, kHiddenN, kClassN);
    fann_set_activation_function_hidden(network, FANN_SIGMOID_SYMMETRIC);
    fann_set_activation_function_output(network, FANN_SIGMOID);
    return network;
}

/// FANN's library for whole numbers has functions with the same names as the other one.
struct FixedFann {
    explicit FixedFann(const std::string& file) {
        void* library = dlopen("libfixedfann.so", RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND);
        if (!library) return;
        const auto find = [&](const char* name, auto& f) {
            f = reinterpret_cast<std::remove_reference_t<decltype(f)>>(dlsym(library, name));
        };
        fann* (*load)(const char*);
        find("fann_create_from_file", load);
        find("fann_run", run);
        network = load(file.c_str());
    }

    fann* network = nullptr;
    int* (*run)(fann*, int*) = nullptr;
};

void evaluateFann(benchmark::State& state) {
    const Patterns patterns;
    fann* original = newFann();
    const std::string file = FileSystem::createTempFile("fann", "", "/tmp").utf8();
    const int pointN = fann_save_to_fixed(original, file.c_str());
    fann_destroy(original);
    const FixedFann fixed(file);
    std::remove(file.c_str());
    if (!fixed.network) return state.SkipWithError("libfixedfann doesn't load the network");
    const auto one = static_cast<float>(1 << pointN);
    int in[kInputN];
    int t = 0;
    for (auto _ : state) {
        t = (t + 1) % kPatternN;
        for (int k = 0; k < kInputN; ++k) in[k] = static_cast<int>(patterns.inputs[t][k] * one);
        benchmark::DoNotOptimize(fixed.run(fixed.network, in));
    }
}
BENCHMARK(evaluateFann);

/// Trains for an epoch, in steps of 256 patterns.
void train(benchmark::State& state) {
    const Patterns patterns;
    const Ref<OptimizerGD> optimizer(new OptimizerGD("benchmark"));
    optimizer->learner = new training::TrainableMlp(kClassN, kHiddenN, kInputN);
    optimizer->learner->getWeights(optimizer->weights);
    optimizer->reset();
    constexpr int kBatchN = 256;
    Matrix<float> inputs(kBatchN, kInputN);
    Vector<short> classes(kBatchN);
    for (auto _ : state) {
        for (int first = 0; first < kPatternN; first += kBatchN) {
            std::copy_n(patterns.inputs[first], kBatchN * kInputN, inputs.block().begin());
            std::copy_n(patterns.classes.begin() + first, kBatchN, classes.begin());
            optimizer->trainBatch(optimizer->weights, classes, inputs);
        }
    }
    state.SetItemsProcessed(state.iterations() * kPatternN);
}
BENCHMARK(train)->Unit(benchmark::kMillisecond);

void trainFann(benchmark::State& state) {
    const Patterns patterns;
    fann* network = newFann();
    fann_set_training_algorithm(network, FANN_TRAIN_BATCH);
    fann_train_data* data = fann_create_train(kPatternN, kInputN, kClassN);
    for (int t = 0; t < kPatternN; ++t) {
        std::copy_n(patterns.inputs[t], kInputN, data->input[t]);
        for (int c = 0; c < kClassN; ++c) {
            data->output[t][c] = c == patterns.classes[t] ? 1.0f : 0.0f;
        }
    }
    for (auto _ : state) fann_train_epoch(network, data);
    state.SetItemsProcessed(state.iterations() * kPatternN);
    fann_destroy_train(data);
    fann_destroy(network);
}
BENCHMARK(trainFann)->Unit(benchmark::kMillisecond);

/// Scores a frame in a tree with 484 leaves on 56 levels. Each node has the next one as a child.
void scoreDeepTree(benchmark::State& state) {
    constexpr int kLeafN = 484;
    constexpr int kLevelN = 56;
    const Ref<HnnPredictorMap> predictors(new HnnPredictorMap);
    const Ref<HnnTree> tree = HnnTree::construct(kInputN, predictors.get());
    Array<int> leaves;
    int below = INDEXNULL;
    for (int level = 0; level < kLevelN; ++level) {
        Array<String> children;
        if (below != INDEXNULL) children.pushBack(tree->nameOf(below));
        const int end = (level + 1) * kLeafN / kLevelN;
        while (leaves.size() < end) {
            const String name = "leaf" + String::valueOf(leaves.size());
            HnnLeaf::newInstance(name, INDEXNULL, tree.get());
            leaves.pushBack(tree->getIndex(name));
            children.pushBack(name);
        }
        const String name = "node" + String::valueOf(level);
        const Ref<Classifier> network(new ClassifierMlp(children.size(), 1, kInputN));
        HnnClassifier::newInstance(name, network.get(), predictors.get());
        HnnNode::newInstance(name, children, tree.get());
        below = tree->getIndex(name);
    }
    tree->setRootX(below);
    const Ref<FeatureFrame> frame(new FeatureFrame(kInputN));
    Array<ModelScore> costs(kLeafN);
    for (auto _ : state) {
        tree->modelScore(frame.get(), 0, leaves.data(), costs.data(), kLeafN);
        benchmark::DoNotOptimize(costs.data());
    }
}
BENCHMARK(scoreDeepTree);

}  // namespace
}  // namespace QEL
