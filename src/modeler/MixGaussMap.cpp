#include "modeler/MixGaussMap.h"

#include "base/Exception.h"

namespace QEL {

int MixGaussMap::put(const String& mixtureName, const MixGauss& mixture) {
    MixGauss record(mixture);
    record.name = mixtureName;
    return map_.put(mixtureName, record);
}

void MixGaussMap::putChecked(const String& mixtureName, int firstGauss, int gaussCount) {
    if (firstGauss < 0 || gaussCount < 0 ||
        static_cast<long long>(firstGauss) + gaussCount > getGaussN()) {
        QEL_THROW(IOException, "Mixture reaches beyond the Gaussians");
    }
    put(mixtureName, {mixtureName, firstGauss, gaussCount, INDEXNULL});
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
    if (selector && selector->getModelGaussN() != getGaussN()) {
        QEL_THROW(IllegalArgumentException, "Gaussian selector incompatible with GaussSet");
    }
    gaussSelector = selector;
}

void MixGaussMap::setSpeedVsAccuracy(bool newTopAll, float beam) {
    topAll.store(newTopAll, std::memory_order_relaxed);
    if (beam != 0.0f && gaussSelector) gaussSelector->setBeamWidth(beam);
}

void MixGaussMap::gaussScore(FeatureFrame*, unsigned int, unsigned int, Array<ModelScore>&) {
    throwException(NotImplementedException(__LINE__, detail::SourcePath(__FILE__).text, nullptr));
}

void MixGaussMap::gaussScoreBackoff(FeatureFrame*, unsigned int, unsigned int, Array<ModelScore>&,
                                    ModelScore) {
    throwException(NotImplementedException(__LINE__, detail::SourcePath(__FILE__).text, nullptr));
}

void MixGaussMap::checkScoring(const FeatureFrame* frame, const int* models,
                               unsigned int count) const {
    if (frame->getValueN() < static_cast<unsigned>(dimN)) {
        QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    }
    const auto modelN = static_cast<unsigned>(map_.getSize());
    for (unsigned int i = 0; i < count; ++i) {
        if (static_cast<unsigned>(models[i]) >= modelN) {
            QEL_THROW(IndexOutOfBoundsException, "No such mixture");
        }
    }
}

String MixGaussIterator::toString() const { return "(null)"; }

bool MixGaussIterator::next() { return !isAtEnd() && setIndex(index_ + 1); }

bool MixGaussIterator::setIndex(int i) {
    index_ = i < 0 || i >= getSize() ? INDEXNULL : i;
    return !isAtEnd();
}

int MixGaussIterator::checked() const {
    if (isAtEnd()) QEL_THROW(IllegalStateException, "Iterator is Null");
    return index_;
}

}  // namespace QEL
