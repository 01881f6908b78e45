/*
 * Keeps what maps of diagonal Gaussian mixtures have in common: named ranges into a table of
 * Gaussians that derived classes provide, an optional selector, and the checks that scoring relies
 * on. Loading needs the Gaussians to be there first, because the ranges and the selector are
 * compared with getGaussN(). The range forms of gaussScore and gaussScoreBackoff throw here. The
 * list form of gaussScore calls the range form once per Gaussian, so a derived class that
 * overrides the range form gets both.
 */
#include "modeler/MixGaussMap.h"

#include <algorithm>
#include <limits>

#include "base/Exception.h"

namespace QEL {

// Frame values are integers in units of 1/65536, so a raw 98304 becomes 1.5. The seven zeros let a
// loop that takes eight floats at a time start at the last value and still stay inside the buffer.
// They have to be written, because the array on the stack starts without defined contents.
FrameFloats::FrameFloats(const FeatureFrame& frame)
    : CallBuffer(static_cast<int>(frame.getValueN()) + 7),
      size_(static_cast<int>(frame.getValueN())) {
    float* out = CallBuffer::data();
    std::fill_n(out + size_, 7, 0.0f);
    const int* values = frame.values();
    for (int d = 0; d < size_; ++d) out[d] = static_cast<float>(values[d]) * (1.0f / 65536.0f);
}

Vector<float> FrameFloats::toVector() const {
    Vector<float> values;
    values.resize(size_);
    std::copy_n(data(), size_, values.begin());
    return values;
}

int MixGaussMap::put(const String& mixtureName, const MixGauss& mixture) {
    // The copy takes the key as its name, so nameOf(i) and getMixture(i).name agree even if the
    // caller's record was named otherwise.
    MixGauss record(mixture);
    record.name = mixtureName;
    return map_.put(mixtureName, record);
}

// back-off, mixtures with name, first Gaussian and count, selector
void MixGaussMap::writeMixtures(ObjectOutputStream* out) const {
    out->write(backoffScore);
    out->write(getModelN());
    for (int i = 0; i < getModelN(); ++i) {
        const MixGauss& mixture = getMixture(i);
        out->write(mixture.name);
        out->write(mixture.firstGauss);
        out->write(mixture.gaussCount);
    }
    out->writeReference(gaussSelector_);
}

void MixGaussMap::readMixtures(ObjectInputStream* in, bool hasSelector) {
    backoffScore = ModelScore(in->readFloat());
    for (int n = in->readCount(); n > 0; --n) {
        const String mixtureName = in->readString();
        const int firstGauss = in->readInt();
        const int gaussCount = in->readInt();
        if (!hasGaussians(firstGauss, gaussCount)) {
            QEL_THROW(IOException, "Mixture reaches beyond the Gaussians");
        }
        put(mixtureName, {mixtureName, firstGauss, gaussCount, INDEXNULL});
    }
    if (!hasSelector) return;
    Ref<GaussSelector> selector;
    read(in, selector);
    // A null selector passes and leaves the map without one.
    if (selector && selector->getModelGaussN() != getGaussN()) {
        QEL_THROW(IOException, "Gaussian selector incompatible with GaussSet");
    }
    gaussSelector_ = selector;
}

void MixGaussMap::checkParameters(const Array<float>& values) {
    if (!std::all_of(values.begin(), values.end(), [](float x) { return std::isfinite(x); })) {
        QEL_THROW(IOException, "MixGaussMap: a Gaussian is not finite");
    }
}

void MixGaussMap::checkWeight(float cost) {
    // The comparison is negated so that not-a-number fails too, as it compares false with
    // everything. Plus infinity passes: such a Gaussian just never has the best cost.
    if (!(cost > -std::numeric_limits<float>::infinity())) {
        QEL_THROW(IOException, "MixGaussMap: impossible weight");
    }
}

int MixGaussMap::indexOf(const String& mixtureName) const {
    const int i = map_.getIndex(mixtureName);
    return i == map_.none ? INDEXNULL : i;
}

Ref<MixGaussIterator> MixGaussMap::begin() const { return new MixGaussIterator(this, 0); }

Ref<MixGaussIterator> MixGaussMap::find(int i) const { return new MixGaussIterator(this, i); }

Ref<MixGaussIterator> MixGaussMap::find(const String& mixtureName) const {
    return new MixGaussIterator(this, indexOf(mixtureName));
}

void MixGaussMap::attachGaussSelector(GaussSelector* selector) {
    // The check comes before the assignment, so a refused selector leaves the earlier one in
    // place.
    if (selector && selector->getModelGaussN() != getGaussN()) {
        QEL_THROW(IllegalArgumentException, "Gaussian selector incompatible with GaussSet");
    }
    gaussSelector_ = selector;
}

void MixGaussMap::setSpeedVsAccuracy(bool newTopAll, float beam) {
    // Relaxed order is enough for a flag that publishes no other data. A beam of 0 keeps the
    // present width.
    topAll_.store(newTopAll, std::memory_order_relaxed);
    if (beam != 0.0f && gaussSelector_) gaussSelector_->setBeamWidth(beam);
}

void MixGaussMap::gaussScore(FeatureFrame*, unsigned int, unsigned int, Array<ModelScore>&) {
    throwException(NotImplementedException(__LINE__, detail::SourcePath(__FILE__).text, nullptr));
}

void MixGaussMap::gaussScore(FeatureFrame* frame, const Array<unsigned int>& gauss,
                             Array<ModelScore>& costs) {
    Array<ModelScore> cost;
    costs.resize(0);
    for (const unsigned int g : gauss) {
        gaussScore(frame, g, 1, cost);
        // The costs keep the order of the list, and a Gaussian listed twice is scored twice.
        costs.pushBack(cost[0]);
    }
}

void MixGaussMap::gaussScoreBackoff(FeatureFrame*, unsigned int, unsigned int, Array<ModelScore>&,
                                    ModelScore) {
    throwException(NotImplementedException(__LINE__, detail::SourcePath(__FILE__).text, nullptr));
}

Ref<ModelerFeature> MixGaussMap::constructTrainingModeler() {
    QEL_THROW(Exception, "constructTrainingModeler is disabled");
}

void MixGaussMap::checkScoring(const FeatureFrame* frame, const int* models,
                               unsigned int count) const {
    if (frame->getValueN() < static_cast<unsigned>(dimN_)) {
        QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    }
    const auto modelN = static_cast<unsigned>(map_.getSize());
    for (unsigned int i = 0; i < count; ++i) {
        // As unsigned, -1 becomes 4294967295, so one comparison refuses negative indices as well
        // as those past the end.
        if (static_cast<unsigned>(models[i]) >= modelN) {
            QEL_THROW(IndexOutOfBoundsException, "No such mixture");
        }
    }
}

void MixGaussMap::checkGaussians(const FeatureFrame* frame, unsigned int first,
                                 unsigned int count) const {
    checkScoring(frame, nullptr, 0);
    // The sum is made in 64 bits. In 32 bits, first = 4294967295 with count = 1 would wrap to 0
    // and pass.
    if (static_cast<unsigned long long>(first) + count > static_cast<unsigned>(getGaussN())) {
        QEL_THROW(IndexOutOfBoundsException, "No such Gaussian");
    }
}

Ref<GaussActivation> MixGaussMap::select(const FrameFloats& x) const {
    return gaussSelector_->select(x.toVector());
}

// Subtracting the lowest cost keeps the exponentials in range: exp(-1000) alone would be 0. Costs
// 1000 and 1001 become 1 and 0.368, then 0.731 and 0.269 after division by their sum.
void MixGaussMap::costsToPosteriors(Vector<double>& costs) {
    double best = 1e20;
    for (const double cost : costs) best = std::min(best, cost);
    double sum = 0.0;
    for (double& cost : costs) sum += cost = std::exp(best - cost);
    const double factor = 1.0 / sum;
    for (double& cost : costs) cost *= factor;
}

int MixGaussIterator::checked() const {
    if (isNull()) QEL_THROW(IllegalStateException, "Iterator is Null");
    return getIndex();
}

}  // namespace QEL
