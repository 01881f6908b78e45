#include "connect/Optimizer.h"

#include <algorithm>

#include "base/Log.h"
#include "connect/Regressor.h"
#include "connect/Sampler.h"

namespace QEL {

namespace {

int countOf(const Vector<short>& targets) { return targets.size(); }
int countOf(const Matrix<float>& targets) { return targets.rows(); }

// Throws for a negative `n`, which comes from a share above one.
void copyRows(Vector<short>& to, const Vector<short>& from, int start, int n) {
    to.resize(std::max(n, 0));
    to.extract(from, start, n);
}
void copyRows(Matrix<float>& to, const Matrix<float>& from, int start, int n) {
    to.resize(std::max(n, 0), from.cols());
    to.extract(from, start, n, from.cols());
}

}  // namespace

/// Tells whether a run still makes progress.
class Optimizer::Progress {
public:
    explicit Progress(Optimizer* optimizer) : optimizer_(optimizer) {}

    int getEpoch() const { return epochX_; }
    double getBest() const { return best_; }

    /// Takes the error after an epoch. Calls `keep` when it is the lowest so far. Calls `restore`
    /// after annealing, since the run goes on from the best weights. False when the run is over.
    template <class Keep, class Restore>
    bool goesOn(double error, Keep keep, Restore restore) {
        if (error < best_) {
            keep();
            best_ = error;
            failN_ = 0;
        } else {
            ++failN_;
        }
        if (failN_ >= optimizer_->annealN) {
            optimizer_->anneal();
            restore();
            ++annealedN_;
            const bool isTold = optimizer_->verbosityLevel >= 1;
            const String epoch = String::valueOf(epochX_);
            if (annealedN_ >= optimizer_->stopN) {
                if (isTold) optimizer_->log(" <STOPPING>   epochX=", epoch);
                return false;
            }
            if (isTold) {
                optimizer_->log(" <ANNEALING>  epochX=",
                                epoch + " annealedN=" + String::valueOf(annealedN_));
            }
            failN_ = 0;
        }
        return ++epochX_ < optimizer_->epochN;
    }

private:
    Optimizer* optimizer_;
    double best_ = 1e20;
    int epochX_ = 0;
    int failN_ = 0;
    int annealedN_ = 0;
};

void Optimizer::log(const char* text, const String& values) const {
    *Log::getInfo() << name + text + values + "\n";
}

template <class Targets, class Step>
void Optimizer::runEpoch(const Targets& targets, const Matrix<float>& inputs, Step step) const {
    const int n = inputs.rows();
    if (batchN < 1 || batchN >= n) {
        step(targets, inputs);
        return;
    }
    Targets batchTargets;
    Matrix<float> batchInputs;
    for (int start = 0; start < n;) {
        const int size = std::min(batchN, n - start);
        copyRows(batchTargets, targets, start, size);
        copyRows(batchInputs, inputs, start, size);
        step(batchTargets, batchInputs);
        start += size;
    }
}

template <class Targets>
double Optimizer::optimize_(const Targets& trainTargets, const Matrix<float>& trainInputs,
                            const Targets& valTargets, const Matrix<float>& valInputs) {
    const auto valError = [&] {
        return learner->error(weights, valTargets, valInputs) / countOf(valTargets);
    };
    learner->getWeights(weights);
    const double initial = valError();
    if (verbosityLevel >= 1) log(" <INITIAL>    error=", String::valueOf(initial));
    Progress progress(this);
    for (bool goesOn = epochN >= 1; goesOn;) {
        runEpoch(trainTargets, trainInputs, [&](const Targets& targets, const Matrix<float>& in) {
            trainBatch(weights, targets, in);
        });
        const double error = valError();
        if (verbosityLevel >= 2) {
            log(" <OPTIMIZING> epochX=",
                String::valueOf(progress.getEpoch()) + " error=" + String::valueOf(error));
        }
        goesOn = progress.goesOn(
            error, [&] { learner->setWeights(weights); }, [&] { learner->getWeights(weights); });
    }
    if (verbosityLevel >= 1) log(" <FINAL>      error=", String::valueOf(progress.getBest()));
    return progress.getBest();
}

double Optimizer::optimize(Sampler* sampler) {
    const int sampleN = sampler->currentN;
    const int valN = saturate<int>(sampleN * valP);
    const int trainN = sampleN - valN;
    if (verbosityLevel >= 1) {
        log(" <PARTITION>  sampleN=", String::valueOf(sampleN) +
                                          " trainN=" + String::valueOf(trainN) +
                                          " valN=" + String::valueOf(valN));
        Log::getInfo()->flush();
    }
    Matrix<float> trainInputs;
    Matrix<float> valInputs;
    Vector<short> trainTargets;
    Vector<short> valTargets;
    copyRows(trainInputs, sampler->patterns, 0, trainN);
    copyRows(valInputs, sampler->patterns, trainN, valN);
    copyRows(trainTargets, sampler->classes, 0, trainN);
    copyRows(valTargets, sampler->classes, trainN, valN);
    return optimize(trainTargets, trainInputs, valTargets, valInputs);
}

template <class Targets>
double Optimizer::adapt_(Learner* base, const Targets& trainTargets,
                         const Matrix<float>& trainInputs, const Targets& valTargets,
                         const Matrix<float>& valInputs) {
    checkedCast<Regressor>(learner.get());
    learner->getWeights(weights);
    Vector<float> bestWeights = weights;
    Progress progress(this);
    for (bool goesOn = epochN >= 1; goesOn;) {
        runEpoch(trainTargets, trainInputs, [&](const Targets& targets, const Matrix<float>& in) {
            adaptBatch(weights, base, targets, in);
        });
        learner->setWeights(weights);
        Matrix<float> adapted;
        learner->eval(adapted, valInputs);
        const double error = base->evalError(valTargets, adapted) / countOf(valTargets);
        if (verbosityLevel >= 2) {
            log(" <ADAPTING>   epochX=",
                String::valueOf(progress.getEpoch()) + " error=" + String::valueOf(error));
        }
        goesOn = progress.goesOn(
            error, [&] { bestWeights = weights; }, [&] { weights = bestWeights; });
    }
    learner->setWeights(bestWeights);
    return progress.getBest();
}

template double Optimizer::optimize_(const Vector<short>&, const Matrix<float>&,
                                     const Vector<short>&, const Matrix<float>&);
template double Optimizer::optimize_(const Matrix<float>&, const Matrix<float>&,
                                     const Matrix<float>&, const Matrix<float>&);
template double Optimizer::adapt_(Learner*, const Vector<short>&, const Matrix<float>&,
                                  const Vector<short>&, const Matrix<float>&);
template double Optimizer::adapt_(Learner*, const Matrix<float>&, const Matrix<float>&,
                                  const Matrix<float>&, const Matrix<float>&);

String Optimizer::settingsToString() const {
    StringBuffer text(128);
    text->append("name=\"" + name);
    text->append_("\" epochN=\"%d\" batchN=\"%d\" annealN=\"%d\" stopN=\"%d\" valP=\"", epochN,
                  batchN, annealN, stopN);
    text->append(String::valueOf(valP));
    text->append_("\" verbosityLevel=\"%d\"", verbosityLevel);
    return text;
}

}  // namespace QEL
