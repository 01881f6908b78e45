#include "feature/FeatCrossCorr.h"

#include <algorithm>
#include <cmath>

namespace QEL {

FeatCrossCorr::FeatCrossCorr(Feature* adc, Feature* lagSource)
    : lagSource_(lagSource), adc_(checkedCast<FeatAdc>(adc)) {}

bool FeatCrossCorr::nextFrame() {
    const int want = wantedFrameX();
    if (!pull(lagSource_.get(), want)) return false;
    const auto lag = static_cast<unsigned>(std::max(frameOf(lagSource_.get(), want)[0] >> 16, 0));
    const unsigned int windowN = adc_->getDimN();
    // How many samples each further frame adds.
    const unsigned int added = std::min(adc_->getShiftN(), windowN);
    if (2 * lag > windowN) {
        const unsigned int framesAhead = (2 * lag - windowN + added - 1) / added;
        adc_->requestCacheSize(this, framesAhead + 1, framesAhead);
    }
    if (!pull(adc_.get(), want)) return false;

    const int* now = frameOf(adc_.get(), want).values();
    signal_.assign(now, now + windowN);
    for (int t = want + 1; signal_.size() < 2 * lag && pull(adc_.get(), t); ++t) {
        const int* newest = frameOf(adc_.get(), t).values() + windowN - added;
        signal_.insert(signal_.end(), newest, newest + added);
    }
    signal_.resize(std::max<std::size_t>(signal_.size(), 2 * lag));

    double a = 0.0;
    double b = 0.0;
    double c = 0.0;
    for (unsigned int i = 0; i < lag; ++i) {
        const float u = toReal(signal_[i]);
        const float w = toReal(signal_[i + lag]);
        a += static_cast<double>(u * u);
        b += static_cast<double>(u * w);
        c += static_cast<double>(w * w);
    }
    const double root = std::sqrt(a * c);
    *nextOutput(1) = root > 0.0 ? toValue(static_cast<float>(b / root)) : 0;
    return true;
}

// framing stage, source of the lag, name
void FeatCrossCorr::write(ObjectOutputStream* out) const {
    out->writeReference(adc_);
    out->writeReference(lagSource_);
    out->write(name_);
}

Ref<Feature> FeatCrossCorr::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> adc = readSource(in);
    const Ref<Feature> lagSource = readSource(in);
    const Ref<FeatCrossCorr> stage(new FeatCrossCorr(adc.get(), lagSource.get()));
    stage->name_ = in->readString();
    return stage;
}

}  // namespace QEL
