/*
 * Scores mixtures of Gaussians in whole-number arithmetic from flat arrays. The constructors
 * flatten a trained model, pick mixtures out of another object or read a stream, and all end in
 * commonEndOfConstructors, whose checks keep later indexing within the arrays. Scoring turns a
 * frame into byte codes once, may ask a selector which Gaussians to look at, and then takes the
 * cheapest Gaussian of each requested mixture. Bounds, weights, Gaussians and selector share one
 * numbering of Gaussians, so they must change together.
 */
#include "modeler/MixGaussRadMap8LinearNoAdapt.h"

#include "base/Exception.h"
#include "base/IndexSetSerializer.h"
#include "base/Log.h"

namespace QEL {

namespace {

// The largest shift that keeps a shifted weight within int: 255 << 23 is 2139095040, while 255 <<
// 24 would exceed INT_MAX.
constexpr int kMaxWeightShift = 23;

}  // namespace

MixGaussRadMap8LinearNoAdapt::MixGaussRadMap8LinearNoAdapt(const MixGaussRadMap8Linear& model)
    : gaussians_(model.gaussians),
      weightAndIvar_(model.weightAndIvar),
      backoffScore_(model.backoffScore),
      featureScale_(model.featureScale),
      weightShift_(model.weightShift),
      scoreOffset_(model.scoreOffset),
      gaussSelector_(model.gaussSelector) {
    // Neighbours share a bound, so n mixtures need n + 1 entries. With first Gaussians 0, 4 and 6
    // and counts 4, 0 and 3, the bounds become 0, 4, 6, 9, and the untrained middle mixture keeps
    // Gaussians 4 and 5.
    mixtureBounds_.pushBack(0);
    for (int m = 0; m < model.mixtures.size(); ++m) {
        const MixGauss& mixture = model.mixtures[m];
        const int first = mixture.firstGauss;
        // A shared bound can't express a gap or an overlap, so each mixture must start where the
        // one before it ended.
        if (first != mixtureBounds_.back()) {
            QEL_THROW(Exception, "MixGaussRadMap8LinearNoAdapt: gap in gaussian array");
        }
        const bool isDisabled =
            first >= weightAndIvar_.size() || weightAndIvar_[first].ivarFactor == 0;
        if (mixture.gaussCount > 0) {
            if (isDisabled) *Log::getInfo() << "WARNING: found model with ivar==0\n";
            // Adding in long long and capping keeps a huge count from wrapping to a negative
            // bound.
            mixtureBounds_.pushBack(static_cast<int>(
                std::min<long long>(static_cast<long long>(first) + mixture.gaussCount, INT_MAX)));
        } else {
            *Log::getInfo() << "disabled untrained model " << mixture.name << "\n";
            if (!isDisabled) QEL_THROW(Exception, "detected untrained gaussian with ivar!=0");
            // An untrained mixture reaches to the start of the next one, so that the next passes
            // the gap check. The last one gets an empty range.
            mixtureBounds_.pushBack(m + 1 < model.mixtures.size() ? model.mixtures[m + 1].firstGauss
                                                                  : first);
        }
        names_.put(mixture.name);
    }
    commonEndOfConstructors();
}

MixGaussRadMap8LinearNoAdapt::MixGaussRadMap8LinearNoAdapt(
    const MixGaussRadMap8LinearNoAdapt& source, const Array<int>& models)
    : backoffScore_(source.backoffScore_),
      featureScale_(source.featureScale_),
      weightShift_(source.weightShift_),
      scoreOffset_(source.scoreOffset_) {
    // Collects Gaussian indices in the new order and copies the weights in step. From source
    // bounds 0, 4, 6, 9, models 2 and 0 take Gaussians 6, 7, 8, 0, 1, 2, 3, and the new bounds are
    // 0, 3, 7. A selector would have to match the new Gaussian count, so none is carried over.
    Array<int> taken;
    mixtureBounds_.pushBack(0);
    for (const int m : models) {
        if (m < 0 || m >= source.getModelN()) {
            QEL_THROW(IndexOutOfBoundsException, "No such mixture");
        }
        if (source.hasNames()) names_.put(source.nameOf(m));
        for (int g = source.mixtureBounds_[m]; g < source.mixtureBounds_[m + 1]; ++g) {
            taken.pushBack(g);
            weightAndIvar_.pushBack(source.weightAndIvar_[g]);
        }
        mixtureBounds_.pushBack(taken.size());
    }
    gaussians_ = GaussEuclidArray8Linear(source.gaussians_, taken);
    commonEndOfConstructors();
}

/// Throws for values with which scoring would read outside its tables.
void MixGaussRadMap8LinearNoAdapt::commonEndOfConstructors() {
    const int gaussN = gaussians_.getGaussN();
    // The test for emptiness must come first, since the others read the first and last entries.
    // Bounds that start at 0, never fall and end within the Gaussians give every mixture a valid,
    // possibly empty range.
    if (mixtureBounds_.empty() || mixtureBounds_[0] != 0 || mixtureBounds_.back() > gaussN ||
        !std::is_sorted(mixtureBounds_.begin(), mixtureBounds_.end())) {
        QEL_THROW(IOException, "MixGaussRadMap8LinearNoAdapt: mixtures reach beyond the Gaussians");
    }
    // A mixture whose name was erased keeps its place among the names.
    bool hasOtherNames = names_.getHighWater() < getModelN();
    names_.forEach([&](int i) { hasOtherNames |= i >= getModelN(); });
    // Weights are looked up by Gaussian index, so there must be exactly one entry for each. The
    // limit on the scale factors protects the fixed-size buffers in score.
    if (weightAndIvar_.size() != gaussN || weightShift_ < 0 || weightShift_ > kMaxWeightShift ||
        featureScale_.size() > GaussEuclidArray8Linear::kMaxDimN || (hasNames() && hasOtherNames)) {
        QEL_THROW(IOException, "MixGaussRadMap8LinearNoAdapt: sizes disagree");
    }
    if (gaussSelector_ && gaussSelector_->getModelGaussN() != gaussN) {
        QEL_THROW(IOException, "Gaussian selector incompatible with GaussSet");
    }
    gaussPerModel_ = getModelN() > 0 ? gaussN / getModelN() : 0;
}

Ref<MixGaussRadMap8LinearNoAdapt> MixGaussRadMap8LinearNoAdapt::cloneSubset(
    const Array<int>& models) const {
    return new MixGaussRadMap8LinearNoAdapt(*this, models);
}

int MixGaussRadMap8LinearNoAdapt::indexOf(const String& mixtureName) const {
    const int i = names_.getIndex(mixtureName);
    return i == names_.none ? INDEXNULL : i;
}

const String& MixGaussRadMap8LinearNoAdapt::nameOf(int i) const {
    if (!hasNames()) QEL_THROW(Exception, "MixGaussRadMap8LinearNoAdapt::nameOf no names");
    return names_.getKey(i);
}

void MixGaussRadMap8LinearNoAdapt::setGaussSelector(GaussSelector* selector) {
    if (selector && selector->getModelGaussN() != gaussians_.getGaussN()) {
        QEL_THROW(IllegalArgumentException, "Gaussian selector incompatible with GaussSet");
    }
    gaussSelector_ = selector;
}

// A beam of 0 leaves the width as it is, and without a selector nothing happens. The flag has no
// effect, since scoring here has no mode that sums Gaussians.
void MixGaussRadMap8LinearNoAdapt::setSpeedVsAccuracy(bool, float beam) {
    if (beam != 0.0f && gaussSelector_) gaussSelector_->setBeamWidth(beam);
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
    const int first = mixtureBounds_[model];
    const int end = mixtureBounds_[model + 1];
    // The first test covers an empty mixture at the very end, whose first index equals the number
    // of weights.
    if (first >= weightAndIvar_.size() || weightAndIvar_[first].ivarFactor == 0) return WORSTSCORE;
    long long best = INT_MAX;
    bool isScored = false;
    for (int g = first; g < end; ++g) {
        if (activation && !activation->isActive(g)) continue;
        isScored = true;
        const auto [ivarFactor, weight] = weightAndIvar_[g];
        best = std::min(
            best, gaussians_.distance(frame, g, static_cast<long long>(weight) << weightShift_,
                                      ivarFactor, best));
    }
    // Reached when the selector left none of the mixture's Gaussians active, or when its range is
    // empty.
    if (!isScored) return backoffScore_;
    const float scale = gaussians_.getStepSquared() * 256.0f;
    return ModelScore::fromRaw(saturate<int>(scale * static_cast<float>(best + scoreOffset_)));
}

void MixGaussRadMap8LinearNoAdapt::modelScore(FeatureFrame* frame, int, const int* models,
                                              ModelScore* costs, unsigned int count) {
    score(frame, models, costs, count, gaussSelector_.get());
}

void MixGaussRadMap8LinearNoAdapt::score(FeatureFrame* frame, const int* models, ModelScore* costs,
                                         unsigned int count, GaussSelector* selector) const {
    const FrameFloats x(*frame);
    if (x.size() < featureScale_.size()) {
        QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    }
    float scaled[GaussEuclidArray8Linear::kMaxDimN];
    for (int d = 0; d < featureScale_.size(); ++d) scaled[d] = x.data()[d] * featureScale_[d];
    unsigned char codes[GaussEuclidArray8Linear::kMaxDimN];
    gaussians_.prepareFeature(scaled, codes, featureScale_.size());
    Ref<GaussActivation> activation;
    // Estimates the work as the average mixture size, rounded down, times the number of requested
    // mixtures, such as 8 * 50 = 400. The product is made in double and clamped, since it could
    // exceed int. The selector gets the unscaled frame.
    if (selector && selector->wouldSelectionSaveTime(
                        saturate<int>(static_cast<double>(gaussPerModel_) * count))) {
        activation = selector->select(x.toVector());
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
    // The stream constructor must read the fields in just this order. gaussPerModel_ isn't stored,
    // because it's computed again after reading.
    out->write(kVersion);
    gaussians_.write(out);
    out->write(weightAndIvar_.size());
    for (const auto& [ivarFactor, weight] : weightAndIvar_) {
        out->write(ivarFactor);
        out->write(weight);
    }
    out->write(backoffScore_);
    QEL::write(out, featureScale_);
    out->write(weightShift_);
    out->write(scoreOffset_);
    QEL::write(out, mixtureBounds_);
    out->writeReference(gaussSelector_);
    detail::IndexSetSerializer<int, String>::write(out, names_);
}

MixGaussRadMap8LinearNoAdapt::MixGaussRadMap8LinearNoAdapt(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    gaussians_ = GaussEuclidArray8Linear(in);
    for (int n = in->readCount(); n > 0; --n) {
        const auto ivarFactor = static_cast<unsigned char>(in->readByte());
        weightAndIvar_.pushBack({ivarFactor, static_cast<unsigned char>(in->readByte())});
    }
    backoffScore_ = ModelScore(in->readFloat());
    read(in, featureScale_);
    weightShift_ = in->readInt();
    scoreOffset_ = in->readInt();
    read(in, mixtureBounds_);
    read(in, gaussSelector_);
    detail::IndexSetSerializer<int, String>::read(in, names_);
    commonEndOfConstructors();
}

}  // namespace QEL
