/*
 * Learns to tell phones from a window of frames, with a network of one tanh layer and a softmax.
 * fitPhoneClassifier takes examples from aligned recordings, and Learner goes through them in
 * shuffled batches: follow adds the slopes of an example to the gradients of both layers, then
 * Steps moves the weights and clears the gradients. Learner::make copies the weights into a
 * ClassifierMlp, whose order is different, and lowers the scores of frequent phones. Examples
 * point into the recordings, which must stay in place during the learning.
 */
#include "training/PhoneClassifier.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <random>

#include "connect/ClassifierMlp.h"

namespace training {

namespace {

constexpr int kPlaceN = static_cast<int>(std::size(kSeenFrames));
constexpr int kInputN = kPlaceN * kDimN;
constexpr int kHiddenN = 48;
constexpr int kRoundN = 12;
constexpr std::size_t kBatch = 512;
/// Neighbouring frames are much alike.
constexpr int kStep = 3;
/// How much the frequency of a phone speaks for it: in words, others decide about that.
constexpr float kFrequencyWeight = 0.5f;

/// A frame of a recording and the phone that it belongs to.
struct Example {
    const Utterance* recording;
    int frame;
    int phone;
};

/// Weights of a layer in the order that suits the learning: by input, then by unit. The last input
/// is always 1.
struct Layer {
    // The extra row is for the constant input. `gradients` copies the zeros of `weights`, so it
    // must be declared after it.
    Layer(int inputN, int n)
        : unitN(n), weights(static_cast<std::size_t>((inputN + 1) * n)), gradients(weights) {}

    void evaluate(const float* in, int inputN, float* out) const {
        const float* w = weights.data() + std::ptrdiff_t{inputN} * unitN;
        std::copy(w, w + unitN, out);
        w = weights.data();
        for (int i = 0; i < inputN; ++i, w += unitN) {
            for (int u = 0; u < unitN; ++u) out[u] += in[i] * w[u];
        }
    }
    void addGradient(const float* in, int inputN, const float* delta) {
        float* g = gradients.data();
        for (int i = 0; i <= inputN; ++i, g += unitN) {
            const float x = i < inputN ? in[i] : 1.0f;
            for (int u = 0; u < unitN; ++u) g[u] += x * delta[u];
        }
    }

    int unitN;
    std::vector<float> weights;
    std::vector<float> gradients;
};

/// Steps that are as long for weights with small gradients as for others.
class Steps {
public:
    explicit Steps(std::size_t n) : means_(n), squares_(n) {}

    void take(Layer& layer, float rate) {
        constexpr float kMeanShare = 0.9f;
        constexpr float kSquareShare = 0.999f;
        // These parts are 0.9 and 0.999 to the power of the steps taken. Dividing by one minus
        // them makes up for averages that start at 0: the first step then uses g and g * g
        // themselves.
        meanPart_ *= kMeanShare;
        squarePart_ *= kSquareShare;
        for (std::size_t i = 0; i < means_.size(); ++i) {
            const float g = layer.gradients[i] / static_cast<float>(kBatch);
            means_[i] = kMeanShare * means_[i] + (1 - kMeanShare) * g;
            squares_[i] = kSquareShare * squares_[i] + (1 - kSquareShare) * g * g;
            layer.weights[i] -= rate * means_[i] / (1 - meanPart_) /
                                (std::sqrt(squares_[i] / (1 - squarePart_)) + 1e-8f);
        }
        std::fill(layer.gradients.begin(), layer.gradients.end(), 0.0f);
    }

private:
    std::vector<float> means_;
    std::vector<float> squares_;
    float meanPart_ = 1;
    float squarePart_ = 1;
};

class Learner {
public:
    Learner(int phoneN, unsigned seed)
        : random_(seed),
          hidden_(kInputN, kHiddenN),
          output_(kHiddenN, phoneN),
          hiddenSteps_(hidden_.weights.size()),
          outputSteps_(output_.weights.size()),
          scores_(static_cast<std::size_t>(phoneN)) {
        const auto draw = [&](Layer& layer, int inputN) {
            std::normal_distribution<float> normal(0, 1 / std::sqrt(static_cast<float>(inputN)));
            for (float& w : layer.weights) w = normal(random_);
        };
        draw(hidden_, kInputN);
        draw(output_, kHiddenN);
    }

    void learn(std::vector<Example>& examples) {
        constexpr float kRate = 0.002f;
        for (int round = 0; round < kRoundN; ++round) {
            const float rate = kRate * (1 - static_cast<float>(round) / kRoundN);
            std::shuffle(examples.begin(), examples.end(), random_);
            // A remainder of fewer than 512 examples sits out the round; the next shuffle chooses
            // the remainder anew.
            for (std::size_t from = 0; from + kBatch <= examples.size(); from += kBatch) {
                for (std::size_t i = from; i < from + kBatch; ++i) follow(examples[i]);
                hiddenSteps_.take(hidden_, rate);
                outputSteps_.take(output_, rate);
            }
        }
    }

    /// Takes the bonuses off the phones' scores.
    QEL::Ref<QEL::Classifier> make(const std::vector<float>& bonuses) const {
        const int phoneN = output_.unitN;
        const QEL::Ref<QEL::ClassifierMlp> made(new QEL::ClassifierMlp(phoneN, kHiddenN, kInputN));
        QEL::Vector<float> weights;
        made->getWeights(weights);
        float* to = weights.begin();
        // The target goes unit by unit, with the constant input last, while Layer goes input by
        // input.
        for (int u = 0; u < kHiddenN; ++u) {
            for (int i = 0; i <= kInputN; ++i) *to++ = weightOf(hidden_, i, u);
        }
        // All scores count from that of the last class.
        const int last = phoneN - 1;
        // Taking one class's score off all of them leaves the softmax the same, so the last class
        // needs no weights.
        for (int p = 0; p < last; ++p) {
            for (int i = 0; i <= kHiddenN; ++i) {
                *to++ = weightOf(output_, i, p) - weightOf(output_, i, last);
            }
            // to[-1] is the weight of the constant input, just written. With a count of 400, and
            // 100 for the last phone, the score falls by 0.5 * log(4) = 0.69, which halves the
            // odds; a frequency weight of 1 would quarter them.
            to[-1] -= bonuses[std::size_t(p)] - bonuses[std::size_t(last)];
        }
        made->setWeights(weights);
        return made.get();
    }

private:
    static float weightOf(const Layer& layer, int input, int unit) {
        return layer.weights[static_cast<std::size_t>(input * layer.unitN + unit)];
    }

    /// Adds to the gradients what makes the phone of a frame more probable.
    void follow(const Example& example) {
        float* to = input_;
        for (int distance : kSeenFrames) {
            // Near the ends of a recording, its first or last frame is repeated for places beyond.
            const int t = std::clamp(example.frame + distance, 0, example.recording->frameN() - 1);
            to = std::copy_n(example.recording->frame(t), kDimN, to);
        }
        float units[kHiddenN];
        hidden_.evaluate(input_, kInputN, units);
        for (float& unit : units) unit = std::tanh(unit);
        output_.evaluate(units, kHiddenN, scores_.data());
        // With the best score taken off, the greatest exponential is 1, so the sum neither
        // overflows nor becomes 0.
        const float best = *std::max_element(scores_.begin(), scores_.end());
        float sum = 0;
        for (float& score : scores_) sum += score = std::exp(score - best);
        for (float& score : scores_) score /= sum;
        // This leaves probability minus target, the slope of the negative logarithm of the phone's
        // probability: 0.7, 0.2, 0.1 become 0.7, -0.8, 0.1 if the second phone is right.
        scores_[std::size_t(example.phone)] -= 1;
        output_.addGradient(units, kHiddenN, scores_.data());
        float deltas[kHiddenN];
        const float* w = output_.weights.data();
        for (int u = 0; u < kHiddenN; ++u, w += output_.unitN) {
            float delta = 0;
            for (int p = 0; p < output_.unitN; ++p) delta += w[p] * scores_[std::size_t(p)];
            deltas[u] = delta * (1 - units[u] * units[u]);
        }
        hidden_.addGradient(input_, kInputN, deltas);
    }

    std::mt19937 random_;
    Layer hidden_;
    Layer output_;
    Steps hiddenSteps_;
    Steps outputSteps_;
    float input_[kInputN] = {};
    std::vector<float> scores_;  // Of a frame's phones, then how much too probable each is.
};

}  // namespace

QEL::Ref<QEL::Classifier> fitPhoneClassifier(const std::vector<Spoken>& recordings,
                                             const Lexicon& lexicon, unsigned seed) {
    std::vector<Example> examples;
    // Counts begin at 1, so that a phone without examples has the logarithm 0 instead of minus
    // infinity.
    std::vector<float> counts(std::size_t(lexicon.phoneN()), 1.0f);
    for (const Spoken& spoken : recordings) {
        // Recordings begin at frame 0, 1 or 2, depending on how many examples came before, which
        // varies the places that are seen.
        int t = static_cast<int>(examples.size()) % kStep;
        for (const SpokenPhone& phone : spoken.phones) {
            // t runs on from phone to phone, so a phone shorter than three frames may get no
            // example. The minimum keeps t inside the recording if a phone ends later.
            for (; t < std::min(phone.ends.back(), spoken.frames.frameN()); t += kStep) {
                examples.push_back({&spoken.frames, t, phone.phone});
                ++counts[std::size_t(phone.phone)];
            }
        }
    }
    Learner learner(lexicon.phoneN(), seed);
    learner.learn(examples);
    std::vector<float> bonuses;
    for (float count : counts) bonuses.push_back(kFrequencyWeight * std::log(count));
    return learner.make(bonuses);
}

}  // namespace training
