/*
 * Builds a two-level tree of classifier networks out of Gaussian mixtures, with frames drawn at
 * random from the mixtures as training data. makeNetTree first groups neighbouring models by name
 * into choices and makes the leaves, then creates the networks one after another, trains them in
 * parallel with train and drawFrame, and shifts the prior of the root's last class. Predictors and
 * nodes join the tree after that, and the tree passes once through a stream before it is returned.
 * Models of one node must be adjacent in the input, and silence must come last.
 */
#include "training/NetTree.h"

#include <cmath>
#include <random>

#include "base/Random.h"
#include "connect/HnnClassifier.h"
#include "connect/OptimizerGD.h"
#include "training/RecognizerBuilder.h"
#include "training/TrainableMlp.h"

namespace training {

namespace {

using namespace QEL;

constexpr int kRootHiddenN = 64;
constexpr int kNodeHiddenN = 16;
constexpr int kRootFrameN = 600000;
constexpr int kLeafFrameN = 2000;
// The share of the root's frames that its last child gets: about 90000 of 600000.
constexpr double kSilenceFrames = 0.15;
/// Silence costs so much less than its frames say.
constexpr float kSilenceBonus = 1.5f;

/// What a node chooses among: for each child the models below it.
struct Choice {
    String name;
    // Indices into the models. A node below the root has one model for each child, while a child
    // of the root pools the models of a whole node.
    std::vector<std::vector<int>> children{};
    Array<String> childNames{};
    std::vector<double> weights{};  // By child, of its frames.
    int frameN = 0;
    Ref<HnnClassifier> predictor{};
};

std::vector<float> drawFrame(const Mixture& mixture, std::mt19937& random) {
    // The weights are taken off a random share until it is used up: with weights 0.5, 0.3 and 0.2,
    // a share of 0.6 leaves 0.1 and then -0.2, which picks the second Gaussian. The last one also
    // takes what rounding leaves over.
    double share = std::uniform_real_distribution<double>()(random);
    int g = 0;
    while (g + 1 < mixture.size() && (share -= mixture.weight(g)) > 0) ++g;
    std::vector<float> x;
    for (int d = 0; d < kDimN; ++d) {
        x.push_back(std::normal_distribution<float>(mixture.mean(g, d),
                                                    std::sqrt(mixture.variance(g, d)))(random));
    }
    return x;
}

// The generator is passed by value, so this choice draws its own sequence and threads don't share
// one.
void train(Choice& choice, const std::vector<Mixture>& models, std::mt19937 random) {
    const int childN = static_cast<int>(choice.children.size());
    Matrix<float> frames(choice.frameN, kDimN);
    Vector<short> targets(static_cast<unsigned>(choice.frameN));
    std::discrete_distribution<int> drawChild(choice.weights.begin(), choice.weights.end());
    for (int i = 0; i < choice.frameN; ++i) {
        // The child is drawn by weight and the model below it evenly, so the size of a node
        // matters through the weights alone.
        const int child = drawChild(random);
        const std::vector<int>& below = choice.children[std::size_t(child)];
        const std::vector<float> x =
            drawFrame(models[std::size_t(below[random() % below.size()])], random);
        std::copy(x.begin(), x.end(), frames[i]);
        targets[i] = static_cast<short>(child);
    }
    const Ref<Sampler> sampler(new Sampler(childN, kDimN, choice.frameN, 1));
    sampler->accu(frames, targets);
    const Ref<OptimizerGD> optimizer(new OptimizerGD(choice.name));
    choice.predictor->train(sampler.get(), optimizer.get(), false);
}

/// The same predictor, with another prior for a class.
Ref<HnnClassifier> withPrior(const HnnClassifier& predictor, int changed, float difference) {
    const Ref<RefObject> copy = build::fromStream<HnnClassifier>([&](ObjectOutputStream* out) {
        out->write(predictor.getName());
        out->writeReference(predictor.getClassifier());
        Vector<float> priors(static_cast<unsigned>(predictor.getClassN()));
        for (int c = 0; c < priors.size(); ++c) {
            priors[c] = static_cast<float>(predictor.getPrior(c)) + (c == changed ? difference : 0);
        }
        write(out, priors);
    });
    return checkedCast<HnnClassifier>(copy.get());
}

}  // namespace

Ref<HnnTree> makeNetTree(const ContextTrees& trees, const std::vector<Mixture>& models,
                         unsigned seed) {
    const Ref<HnnPredictorMap> predictors(new HnnPredictorMap);
    const Ref<HnnTree> tree = HnnTree::construct(kDimN, predictors.get());
    std::vector<Choice> choices;
    Choice root{.name = "root"};
    const int modelN = static_cast<int>(trees.models.size());
    for (int first = 0, end; first < modelN; first = end) {
        // Cuts the name at its last colon: a:b:3 becomes a:b. A name without a colon stays whole.
        const auto nodeOf = [&](int model) {
            const std::string& name = trees.models[std::size_t(model)].name;
            return name.substr(0, name.rfind(':'));
        };
        Choice node{.name = nodeOf(first).c_str()};
        for (end = first; end < modelN && nodeOf(end) == nodeOf(first); ++end) {
            const String name = trees.models[std::size_t(end)].name.c_str();
            HnnLeaf::newInstance(name, INDEXNULL, tree.get());
            node.children.push_back({end});
            node.childNames.pushBack(name);
            node.weights.push_back(1);
        }
        std::vector<int> below;
        for (int m = first; m < end; ++m) below.push_back(m);
        root.children.push_back(below);
        // In the root's frames, a node of 9 models gets three times the share of a node with one,
        // not nine times.
        root.weights.push_back(std::sqrt(end - first));
        node.frameN = kLeafFrameN * (end - first);
        // A single model needs no choice.
        root.childNames.pushBack(end - first > 1 ? node.name : node.childNames[0]);
        if (end - first > 1) choices.push_back(std::move(node));
    }
    double sum = 0;
    for (std::size_t c = 0; c + 1 < root.weights.size(); ++c) sum += root.weights[c];
    // Solves w / (sum + w) = 0.15 for the last weight: a sum of 85 gives 15.
    root.weights.back() = sum * kSilenceFrames / (1 - kSilenceFrames);
    root.frameN = kRootFrameN;
    // The root takes longest, so it begins.
    choices.insert(choices.begin(), std::move(root));

    // In order, so that two builds draw the same weights.
    const double before = Random::useSeed(seed + 1);
    for (Choice& choice : choices) {
        const bool isRoot = &choice == &choices[0];
        const Ref<Classifier> network(new TrainableMlp(
            static_cast<int>(choice.children.size()), isRoot ? kRootHiddenN : kNodeHiddenN, kDimN));
        choice.predictor = new HnnClassifier(choice.name, network.get());
    }
    Random::useSeed(before);
    parallel(static_cast<int>(choices.size()), [&](int i) {
        // A seed for each position makes the frames independent of which thread trains what.
        train(choices[std::size_t(i)], models, std::mt19937(seed + static_cast<unsigned>(i)));
    });
    Choice& top = choices[0];
    top.predictor = withPrior(*top.predictor, top.predictor->getClassN() - 1, -kSilenceBonus);
    for (const Choice& choice : choices) predictors->put(choice.predictor.get());
    // Backwards, so that the root at index 0 comes after the nodes whose names it lists. The
    // leaves exist since the grouping.
    for (std::size_t i = choices.size(); i-- > 0;) {
        HnnNode::newInstance(choices[i].name, choices[i].childNames, tree.get());
    }
    tree->setRootX(tree->getIndex(top.name));
    // Nodes get their final numbers when they are read.
    const Ref<RefObject> stored =
        build::fromStream<HnnTree>([&](ObjectOutputStream* out) { tree->write(out); });
    return checkedCast<HnnTree>(stored.get());
}

}  // namespace training
