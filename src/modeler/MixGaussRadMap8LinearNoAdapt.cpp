#include "modeler/MixGaussRadMap8LinearNoAdapt.h"

#include "base/Exception.h"
#include "base/IndexSetSerializer.h"
#include "base/Log.h"

namespace QEL {

namespace {

constexpr int kVersion = 1;
constexpr int kMaxWeightShift = 23;

}  // namespace

MixGaussRadMap8LinearNoAdapt::MixGaussRadMap8LinearNoAdapt(const MixGaussRadMap8Linear& model)
    : gaussians(model.gaussians),
      weightAndIvar(model.weightAndIvar),
      backoffScore(model.backoffScore),
      featureScale(model.featureScale),
      weightShift(model.weightShift),
      scoreOffset(model.scoreOffset),
      gaussSelector(model.gaussSelector) {
    mixtureBounds.pushBack(0);
    for (int m = 0; m < model.mixtures.size(); ++m) {
        const MixGauss& mixture = model.mixtures[m];
        const int first = mixture.firstGauss;
        if (first != mixtureBounds.back()) {
            QEL_THROW(Exception, "MixGaussRadMap8LinearNoAdapt: gap in gaussian array");
        }
        const bool isDisabled =
            first >= weightAndIvar.size() || weightAndIvar[first].ivarFactor == 0;
        if (mixture.gaussCount > 0) {
            if (isDisabled) *Log::getInfo() << "WARNING: found model with ivar==0\n";
            mixtureBounds.pushBack(static_cast<int>(
                std::min<long long>(static_cast<long long>(first) + mixture.gaussCount, INT_MAX)));
        } else {
            *Log::getInfo() << "disabled untrained model " << mixture.name << "\n";
            if (!isDisabled) QEL_THROW(Exception, "detected untrained gaussian with ivar!=0");
            mixtureBounds.pushBack(m + 1 < model.mixtures.size() ? model.mixtures[m + 1].firstGauss
                                                                 : first);
        }
        names.put(mixture.name);
    }
    commonEndOfConstructors();
}

MixGaussRadMap8LinearNoAdapt::MixGaussRadMap8LinearNoAdapt(
    const MixGaussRadMap8LinearNoAdapt& source, const Array<int>& models)
    : backoffScore(source.backoffScore),
      featureScale(source.featureScale),
      weightShift(source.weightShift),
      scoreOffset(source.scoreOffset) {
    Array<int> taken;
    mixtureBounds.pushBack(0);
    for (const int m : models) {
        if (m < 0 || m >= source.getModelN()) {
            QEL_THROW(IndexOutOfBoundsException, "No such mixture");
        }
        if (source.hasNames()) names.put(source.nameOf(m));
        for (int g = source.mixtureBounds[m]; g < source.mixtureBounds[m + 1]; ++g) {
            taken.pushBack(g);
            weightAndIvar.pushBack(source.weightAndIvar[g]);
        }
        mixtureBounds.pushBack(taken.size());
    }
    gaussians = GaussEuclidArray8Linear(source.gaussians, taken);
    commonEndOfConstructors();
}

/// Refuses what scoring could not index with.
void MixGaussRadMap8LinearNoAdapt::commonEndOfConstructors() {
    const int gaussN = gaussians.getGaussN();
    if (mixtureBounds.empty() || mixtureBounds[0] != 0 || mixtureBounds.back() > gaussN ||
        !std::is_sorted(mixtureBounds.begin(), mixtureBounds.end())) {
        QEL_THROW(IOException, "MixGaussRadMap8LinearNoAdapt: mixtures reach beyond the Gaussians");
    }
    if (weightAndIvar.size() != gaussN || weightShift < 0 || weightShift > kMaxWeightShift ||
        featureScale.size() > GaussEuclidArray8Linear::kMaxDimN ||
        (hasNames() && names.getSize() != getModelN())) {
        QEL_THROW(IOException, "MixGaussRadMap8LinearNoAdapt: sizes disagree");
    }
    if (gaussSelector && gaussSelector->getModelGaussN() != gaussN) {
        QEL_THROW(IOException, "Gaussian selector incompatible with GaussSet");
    }
    gaussPerModel = getModelN() > 0 ? gaussN / getModelN() : 0;
}

Ref<MixGaussRadMap8LinearNoAdapt> MixGaussRadMap8LinearNoAdapt::cloneSubset(
    const Array<int>& models) const {
    return new MixGaussRadMap8LinearNoAdapt(*this, models);
}

int MixGaussRadMap8LinearNoAdapt::indexOf(const String& mixtureName) const {
    const int i = names.getIndex(mixtureName);
    return i == names.none ? INDEXNULL : i;
}

const String& MixGaussRadMap8LinearNoAdapt::nameOf(int i) const {
    if (!hasNames()) QEL_THROW(Exception, "MixGaussRadMap8LinearNoAdapt::nameOf no names");
    return names.getKey(i);
}

void MixGaussRadMap8LinearNoAdapt::setGaussSelector(GaussSelector* selector) {
    if (selector && selector->getModelGaussN() != gaussians.getGaussN()) {
        QEL_THROW(IllegalArgumentException, "Gaussian selector incompatible with GaussSet");
    }
    gaussSelector = selector;
}

void MixGaussRadMap8LinearNoAdapt::setSpeedVsAccuracy(bool, float beam) {
    if (beam != 0.0f && gaussSelector) gaussSelector->setBeamWidth(beam);
}

void MixGaussRadMap8LinearNoAdapt::modelAccu(FeatureFrame*, int, int, ModelScore) {
    QEL_THROW(Exception, "MixGaussRadMap8LinearNoAdapt::modelAccu");
}

Ref<ModelerFeature> MixGaussRadMap8LinearNoAdapt::copy() const {
    QEL_THROW(Exception, "MixGaussRadMap8LinearNoAdapt::copy");
}

// Scoring

ModelScore MixGaussRadMap8LinearNoAdapt::scoreMixture(const unsigned char* frame, int model,
                                                      const GaussActivation* activation) const {
    const int first = mixtureBounds[model];
    const int end = mixtureBounds[model + 1];
    if (first >= weightAndIvar.size() || weightAndIvar[first].ivarFactor == 0) return WORSTSCORE;
    long long best = INT_MAX;
    bool isScored = false;
    for (int g = first; g < end; ++g) {
        if (activation && !activation->isActive(g)) continue;
        isScored = true;
        const auto [ivarFactor, weight] = weightAndIvar[g];
        best = std::min(best,
                        gaussians.distance(frame, g, static_cast<long long>(weight) << weightShift,
                                           ivarFactor, best));
    }
    if (!isScored) return backoffScore;
    const float scale = gaussians.getStepSquared() * 256.0f;
    return ModelScore::fromRaw(saturate<int>(scale * static_cast<float>(best + scoreOffset)));
}

void MixGaussRadMap8LinearNoAdapt::modelScore(FeatureFrame* frame, int, const int* models,
                                              ModelScore* costs, unsigned int count) {
    const FrameFloats x(*frame);
    if (x.size() < featureScale.size()) {
        QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    }
    float scaled[GaussEuclidArray8Linear::kMaxDimN];
    for (int d = 0; d < featureScale.size(); ++d) scaled[d] = x.data()[d] * featureScale[d];
    unsigned char codes[GaussEuclidArray8Linear::kMaxDimN];
    gaussians.prepareFeature(scaled, codes, featureScale.size());
    Ref<GaussActivation> activation;
    if (gaussSelector && gaussSelector->wouldSelectionSaveTime(
                             saturate<int>(static_cast<double>(gaussPerModel) * count))) {
        activation = gaussSelector->score(x.toVector());
    }
    for (unsigned int i = 0; i < count; ++i) {
        if (models[i] < 0 || models[i] >= getModelN()) {
            QEL_THROW(IndexOutOfBoundsException, "No such mixture");
        }
        costs[i] = scoreMixture(codes, models[i], activation.get());
    }
}

// Stored form

// version, means, weights and variances, back-off, scales, shift, offset, mixtures, selector, names
void MixGaussRadMap8LinearNoAdapt::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    gaussians.write(out);
    out->write(weightAndIvar.size());
    for (const auto& [ivarFactor, weight] : weightAndIvar) {
        out->write(ivarFactor);
        out->write(weight);
    }
    out->write(backoffScore);
    QEL::write(out, featureScale);
    out->write(weightShift);
    out->write(scoreOffset);
    QEL::write(out, mixtureBounds);
    out->writeReference(gaussSelector);
    detail::IndexSetSerializer<int, String>::write(out, names);
}

MixGaussRadMap8LinearNoAdapt::MixGaussRadMap8LinearNoAdapt(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    gaussians = GaussEuclidArray8Linear(in);
    for (int n = in->readCount(); n > 0; --n) {
        const auto ivarFactor = static_cast<unsigned char>(in->readByte());
        weightAndIvar.pushBack({ivarFactor, static_cast<unsigned char>(in->readByte())});
    }
    backoffScore = ModelScore(in->readFloat());
    read(in, featureScale);
    weightShift = in->readInt();
    scoreOffset = in->readInt();
    read(in, mixtureBounds);
    read(in, gaussSelector);
    detail::IndexSetSerializer<int, String>::read(in, names);
    commonEndOfConstructors();
}

}  // namespace QEL
