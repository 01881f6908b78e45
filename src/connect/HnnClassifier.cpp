#include "connect/HnnClassifier.h"

#include <cmath>
#include <cstring>

#include "base/Log.h"
#include "connect/Optimizer.h"
#include "connect/Sampler.h"

namespace QEL {

namespace {

constexpr float kLargestPrior = 1000.0f;

/// Costs of networks have 16 fraction bits, those of models 8.
ModelScore toModelScore(Fixed16 cost) { return ModelScore::fromRaw(cost.raw() >> 8); }

}  // namespace

HnnClassifier::HnnClassifier(const String& name, Classifier* classifier)
    : name_(name), posteriorA_(1, classifier->getOutputN()), classifier_(classifier) {
    const int classN = classifier->getOutputN();
    priorA_.adjust(classN, -std::log(static_cast<float>(classN)));
}

Ref<HnnClassifier> HnnClassifier::newInstance(const String& name, Classifier* classifier,
                                              HnnPredictorMap* map) {
    const Ref<HnnClassifier> predictor(new HnnClassifier(name, classifier));
    if (map->find(name)) {
        *Log::getInfo() << String("WARNING: Replacing HnnPredictor ") + name + "\n";
    }
    map->put(predictor.get());
    return predictor;
}

// name, network, priors
void HnnClassifier::write(ObjectOutputStream* out) const {
    out->write(name_);
    out->writeReference(classifier_);
    QEL::write(out, priorA_);
}

Ref<RefObject> HnnClassifier::readAndConstruct(ObjectInputStream* in) {
    const String name = in->readString();
    Ref<Classifier> classifier;
    readNonNull(in, classifier);
    const Ref<HnnClassifier> predictor(new HnnClassifier(name, classifier.get()));
    read(in, predictor->priorA_);
    for (const float prior : predictor->priorA_) {
        if (!(std::abs(prior) <= kLargestPrior)) {
            QEL_THROW(IOException, "HnnClassifier: impossible prior in " + name);
        }
    }
    return predictor;
}

int HnnClassifier::getUsableClassN() const {
    return std::min(getClassN(), classifier_->getOutputN());
}

int HnnClassifier::findRow(int t, const void* values, int n) const {
    if (frameX_ < 0 || t < frameX_ || t - frameX_ >= posteriorA_.rows()) return -1;
    const int row = t - frameX_;
    // Compares the values, too, since frame numbers begin anew with each utterance.
    const bool isKnown = n == input_.cols() &&
                         std::memcmp(values, input_[row], sizeof(Fixed16) * std::size_t(n)) == 0;
    return isKnown ? row : -1;
}

ModelScore HnnClassifier::getPosterior(FeatureFrame* frame, int t, int c) {
    int row = findRow(t, frame->values(), static_cast<int>(frame->getValueN()));
    if (row < 0) {
        computePosteriors(frame, t);
        row = 0;
    }
    return toModelScore(posteriorA_[row][c]);
}

ModelScore HnnClassifier::getPosterior(const Matrix<Fixed16>& block, int t, int c) {
    int row = block.rows() > 0 ? findRow(t, block[0], block.cols()) : -1;
    if (row < 0) {
        computePosteriors(block, t);
        row = 0;
    }
    return toModelScore(posteriorA_[row][c]);
}

void HnnClassifier::computePosteriors(FeatureFrame* frame, int t) {
    frameX_ = -1;
    const int n = static_cast<int>(frame->getValueN());
    input_.resize(1, n);
    for (int k = 0; k < n; ++k) input_[0][k] = Fixed16::fromRaw(frame->values()[k]);
    evaluate(t);
}

void HnnClassifier::computePosteriors(const Matrix<Fixed16>& block, int t) {
    frameX_ = -1;
    input_ = block;
    evaluate(t);
}

void HnnClassifier::evaluate(int t) {
    // Classifiers would take one value more for the factor of the biases.
    if (input_.cols() != classifier_->getInputN()) {
        QEL_THROW(IllegalArgumentException, "Mismatch between source matrices sizes");
    }
    classifier_->logeval(posteriorA_, input_);
    frameX_ = t;
}

double HnnClassifier::train(Sampler* sampler, Optimizer* optimizer, bool randomize) {
    const int classN = classifier_->getOutputN();
    const int n = sampler->currentN;
    if (classifier_->getInputN() != sampler->getDimN()) {
        QEL_THROW(IllegalArgumentException, "Mismatch in input dimensionality");
    }
    if (n < 10) QEL_THROW(IllegalArgumentException, "Not enough data in Sampler");
    Array<double> counts(static_cast<unsigned>(classN), 0.0);
    for (int s = 0; s < n; ++s) {
        if (s >= sampler->classes.size()) {
            QEL_THROW(IllegalArgumentException, "Illegal sample index");
        }
        const int target = sampler->classes[s];
        if (target < 0 || target >= classN) {
            QEL_THROW(IllegalArgumentException,
                      "target index out of range, sampleX=" + String::valueOf(s));
        }
        ++counts[target];
    }

    const auto log = [&](const String& text) { *Log::getInfo() << name_ + text + "\n"; };
    priorA_.resize(classN);
    String priors;
    for (int c = 0; c < classN; ++c) {
        if (counts[c] < 1.0) {
            counts[c] = 0.5;
            *Log::getInfo() << "WARNING: " + name_ +
                                   ": zero counts in classX=" + String::valueOf(c) + "\n";
        }
        priorA_[c] = static_cast<float>(std::log(counts[c] * (1.0 / n)));
        priors = priors + String::valueOf(std::exp(getPrior(c))) + " ";
    }
    log(" <PRIORS>     " + priors);
    frameX_ = -1;

    // What lies behind the stored patterns is no pattern.
    const auto logError = [&](const char* text) {
        Matrix<float> patterns(n, sampler->getDimN());
        Vector<short> classes(static_cast<unsigned>(n));
        patterns.extract(sampler->patterns, 0, n, sampler->getDimN());
        classes.extract(sampler->classes, 0, n);
        log(text + String::valueOf(classifier_->classError(classes, patterns)));
    };
    if (randomize) classifier_->randomize();
    logError(" <RAW-CLF>    cerr=");
    optimizer->learner = classifier_;
    classifier_->getWeights(optimizer->weights);
    optimizer->reset();
    const double error = optimizer->optimize(sampler);
    logError(" <FINAL-CLF>  cerr=");
    return error;
}

String HnnClassifier::toString() const {
    StringBuffer text(64);
    text->append("<HnnClassifier name=\"" + name_);
    text->append_("\" classN=\"%d\" priorA=\"", getClassN());
    const char* separator = "";
    for (const float prior : priorA_) {
        text->append(separator);
        text->append(String::valueOf(prior));
        separator = " ";
    }
    text->append("\"/>");
    return text;
}

}  // namespace QEL
