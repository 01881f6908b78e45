#include "feature/FeatCep.h"

#include "feature/FeatLog.h"
#include "feature/MelBank.h"

namespace QEL {

namespace {

constexpr int kMaxTransformSize = 1 << 22;

}  // namespace

FeatCep::FeatCep(Feature* source, unsigned int dimN)
    : SingleSourceFeature(source), dimN_(dimN), work_(source->getDimN()), cepstra_(dimN) {
    if (dimN == 0) throwException(IllegalArgumentException(nullptr));
}

bool FeatCep::nextFrame() {
    const FeatureFrame* frame = nextSourceFrame();
    if (!frame) return false;
    for (int j = 0; j < work_.size(); ++j) work_[j] = FeatLog::getLog((*frame)[j]);
    dct_.transform(work_, cepstra_);
    int* out = nextOutput(dimN_);
    for (unsigned int i = 0; i < dimN_; ++i) out[i] = toValue(cepstra_[i]);
    return true;
}

// source, dimension, name
void FeatCep::write(ObjectOutputStream* out) const {
    out->writeReference(source_);
    out->write(dimN_);
    out->write(name_);
}

Ref<Feature> FeatCep::readAndConstruct(ObjectInputStream* in) {
    const Ref<Feature> source = readSource(in);
    // Limited, since the transform needs a number for each pair of a cepstrum and a source value.
    const int sourceN = std::max(static_cast<int>(source->getDimN()), 1);
    const int dimN = in->readSize(std::min(kMaxMelBandN, kMaxTransformSize / sourceN));
    const Ref<FeatCep> cep(new FeatCep(source.get(), static_cast<unsigned>(dimN)));
    cep->name_ = in->readString();
    return cep;
}

}  // namespace QEL
