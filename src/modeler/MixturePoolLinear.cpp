#include "modeler/MixturePoolLinear.h"

#include <cmath>
#include <numeric>

#include "modeler/Disabled.h"
#include "modeler/MixtureAccuPoolLinear.h"

namespace QEL {

namespace {

constexpr float kFloorCost = 33.3f;

void setUniform(Vector<float>& weights) {
    std::fill(weights.begin(), weights.end(), std::log(static_cast<float>(weights.size())));
}

/// Whether there are enough frames to learn from.
bool suffices(double count, double minCount) { return count > 0.0 && count >= minCount; }

}  // namespace

Ref<MixturePool> MixturePool::copy() const { QEL_THROW(NotImplementedException, nullptr); }

MixturePoolLinear::MixturePoolLinear(MixtureAccuPoolLinear* accus, double minCount) {
    weights_.incrCapacity(accus->getCapacity());
    for (int i = 0; i < accus->getSize(); ++i) {
        MixturePoolLinear::add(static_cast<unsigned>(accus->getComponentN(i)));
    }
    MixturePoolLinear::mle(accus, minCount);
}

Ref<MixturePoolLinear> MixturePoolLinear::readAndConstruct(ObjectInputStream* in) {
    const Ref<MixturePoolLinear> pool(new MixturePoolLinear);
    pool->weights_.read(in);
    return pool;
}

// Mixtures

Ref<MixturePool> MixturePoolLinear::copy() const {
    const Ref<MixturePoolLinear> pool(new MixturePoolLinear);
    for (int i = 0; i < getSize(); ++i) pool->addVector(weights_[i]);
    return pool;
}

bool MixturePoolLinear::isCompatible(MixturePool* other) const {
    const auto* linear = dynamicCast<MixturePoolLinear>(other);
    return linear && weights_.hasShapeOf(linear->weights_);
}

int MixturePoolLinear::getComponentN(int i) const {
    weights_.check(i);
    return weights_[i].size();
}

Vector<float>& MixturePoolLinear::getAt(int i) {
    weights_.check(i);
    return weights_[i];
}

void MixturePoolLinear::initSingle(int i) {
    if (getComponentN(i) == 0) {
        QEL_THROW(IllegalStateException, "Found zero length mixture weight vector");
    }
    setUniform(weights_[i]);
}

int MixturePoolLinear::add(unsigned int n) {
    if (n == 0) QEL_THROW(IllegalStateException, "Found zero length mixture weight vector");
    Vector<float> weights(n);
    setUniform(weights);
    return weights_.add(weights);
}

Ref<MixtureAccuPool> MixturePoolLinear::createAccus() const {
    const Ref<MixtureAccuPool> accus(new MixtureAccuPoolLinear);
    accus->incrCapacity(getCapacity());
    for (int i = 0; i < getSize(); ++i) accus->add(static_cast<unsigned>(weights_[i].size()));
    return accus;
}

void MixturePoolLinear::copyWeights(int i, const Ref<MixturePool>& other) {
    if (getComponentN(i) != other->getComponentN(i)) {
        QEL_THROW(IllegalArgumentException, "cannot copy mismatched number of weights");
    }
    weights_[i] = other->getAt(i);
}

// Components

void MixturePoolLinear::split(int i, const Vector<unsigned short>& components, unsigned int n) {
    const int size = getComponentN(i);
    Vector<unsigned short> flags(static_cast<unsigned>(size));
    for (const unsigned short k : components) {
        if (k >= size) QEL_THROW(IndexOutOfBoundsException, "Illegal components of a mixture");
        flags[k] = 1;
    }
    splitByFlag(i, flags, n);
}

void MixturePoolLinear::splitByFlag(int i, const Vector<unsigned short>& flags, unsigned int n) {
    const float cost = std::log(static_cast<float>(n));
    weights_.split(i, flags, n, [&](float weight) { return weight + cost; });
}

void MixturePoolLinear::merge(int i, const Array<Pair<int, int>>& pairs) {
    const auto add = [](float a, float b) {
        const float low = std::min(a, b);
        const float gap = low - std::max(a, b);
        return static_cast<float>(static_cast<double>(low) -
                                  std::log(1.0 + std::exp(static_cast<double>(gap))));
    };
    weights_.merge(i, pairs,
                   "The 'merging to' index is referring to the gaussian that's already merged to "
                   "others",
                   add);
}

// Estimation

const Vector<double>& MixturePoolLinear::countsOf(MixtureAccuPool* accus, int i) const {
    const auto& from = *checkedCast<MixtureAccuPoolLinear>(accus);
    if (from.getSize() != getSize()) {
        QEL_THROW(IllegalArgumentException, "MixtureAccuPool/MixturePool mismatch");
    }
    const Vector<double>& counts = from.getCounts(i);
    if (counts.size() != weights_[i].size()) {
        QEL_THROW(IllegalArgumentException, "Size mismatch at Mixture #" + std::to_string(i));
    }
    return counts;
}

void MixturePoolLinear::mle(MixtureAccuPool*, double) { disabled("MixturePoolLinear::mleMixture"); }

void MixturePoolLinear::mleMixture(MixtureAccuPool* accus, int i, double minCount) {
    const Vector<double>& counts = countsOf(accus, i);
    Vector<float>& weights = weights_[i];
    const double total = std::accumulate(counts.begin(), counts.end(), 0.0);
    if (!suffices(total, minCount)) {
        setUniform(weights);
        *Log::getErr() << "!!! WARNING: index " << i
                       << ": this mixture not updated due to small mass\n";
        return;
    }
    const double logTotal = std::log(total);
    int flooredN = 0;
    for (int k = 0; k < counts.size(); ++k) {
        if (suffices(counts[k], minCount)) {
            weights[k] = static_cast<float>(logTotal - std::log(counts[k]));
        } else {
            weights[k] = kFloorCost;
            ++flooredN;
        }
    }
    if (flooredN == 0) return;
    *Log::getErr() << "!!! WARNING: index " << i << ": " << flooredN
                   << " of this mixture's coefficients not updated due to small mass\n";
}

int MixturePoolLinear::mapEstMixture(MixtureAccuPool* accus, int i, double minCount, double tau) {
    if (tau < 0.0) {
        Log::getInfo()->write("MixturePoolLinear: no adaptation. Weight is -ve");
        return 0;
    }
    const Vector<double>& counts = countsOf(accus, i);
    const double total = std::accumulate(counts.begin(), counts.end(), 0.0);
    if (!suffices(total, minCount)) return 1;
    const double logTotal = std::log(total + tau);
    Vector<float>& weights = weights_[i];
    for (int k = 0; k < counts.size(); ++k) {
        const double count = counts[k] + tau * std::exp(-static_cast<double>(weights[k]));
        if (counts[k] < minCount || !(count > 0.0)) continue;
        weights[k] = static_cast<float>(logTotal - std::log(count));
    }
    return 0;
}

// Text

String MixturePoolLinear::toString() const {
    StringBuffer text;
    text->append_("Capacity: %d\nSize: %d\n", getCapacity(), getSize());
    return text;
}

String MixturePoolLinear::toString(int i) const {
    weights_.check(i);
    StringBuffer text;
    for (const float w : weights_[i]) text->append_("%10.5f  ", static_cast<double>(w));
    return text;
}

}  // namespace QEL
