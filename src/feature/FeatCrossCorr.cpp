#include "feature/FeatCrossCorr.h"

#include <algorithm>
#include <cmath>

namespace QEL {

FeatCrossCorr::FeatCrossCorr(Feature* adc, Feature* lagSource)
    : lagSource(lagSource), adc(checkedCast<FeatAdc>(adc)) {}

bool FeatCrossCorr::nextFrame() {
    const int want = wantedFrameX();
    if (!pull(lagSource.get(), want)) return false;
    const auto lag = static_cast<unsigned>(std::max(frameOf(lagSource.get(), want)[0] >> 16, 0));
    const unsigned int windowN = adc->getDimN();
    const unsigned int added = std::min(adc->getShiftN(), windowN);  // By each further frame.
    if (2 * lag > windowN) {
        const unsigned int framesAhead = (2 * lag - windowN + added - 1) / added;
        adc->requestCacheSize(this, framesAhead + 1, framesAhead);
    }
    if (!pull(adc.get(), want)) return false;

    const int* now = frameOf(adc.get(), want).values();
    signal.assign(now, now + windowN);
    for (int t = want + 1; signal.size() < 2 * lag && pull(adc.get(), t); ++t) {
        const int* newest = frameOf(adc.get(), t).values() + windowN - added;
        signal.insert(signal.end(), newest, newest + added);
    }
    signal.resize(std::max<std::size_t>(signal.size(), 2 * lag));

    double a = 0.0;
    double b = 0.0;
    double c = 0.0;
    for (unsigned int i = 0; i < lag; ++i) {
        const float u = toReal(signal[i]);
        const float w = toReal(signal[i + lag]);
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
    out->writeReference(adc);
    out->writeReference(lagSource);
    out->write(name);
}

Ref<Feature> FeatCrossCorr::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> adc = readSource(in);
    const Ref<Feature> lagSource = readSource(in);
    const Ref<FeatCrossCorr> stage(new FeatCrossCorr(adc.get(), lagSource.get()));
    stage->name = in->readString();
    return stage;
}

}  // namespace QEL
