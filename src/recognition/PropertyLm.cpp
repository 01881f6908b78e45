/*
 * Joins the language model of a speaker with that of the parent profile by putting one into the
 * empty second place of an interpolation model inside the other, and takes it out again. The
 * property whose model was filled is the host: it remembers the interpolation and its former
 * default lambda, which undoCombine() and write() need. combine() first clears joins that no
 * longer fit, then tries its own model as host and after that the parent's. The effective weight
 * is a sentinel outside of a join and the parent's weight during it.
 */
#include "recognition/PropertyLm.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

void PropertyLm::setLm(LanguageModel* lm) {
    lm_ = lm;
    combinedLm_ = nullptr;
}

float PropertyLm::getLmInterpolationWeight() const {
    // The sentinel is assigned and not calculated, so an exact comparison of floats works.
    if (effectiveInterpolationWeight_ == kNoWeight) return interpolationWeight;
    *Log::getInfo() << "PropertyLm::getLmInterpolationWeight effective="
                    << String::valueOf(effectiveInterpolationWeight_) << " original "
                    << String::valueOf(interpolationWeight) << "\n";
    return effectiveInterpolationWeight_;
}

void PropertyLm::reset() {
    // Clearing lm_ alone would leave the other model inside the one that is given up, which others
    // may still hold.
    undoCombine();
    lm_ = nullptr;
    interpolationWeight = 1.0f;
    cacheData.removeAllElements();
}

// --- Combining

bool PropertyLm::fillSlot(PropertyLm& host, LanguageModel* model, float lambda, const char* role) {
    const Ref<IWriter> log = Log::getInfo();
    Array<Ref<LanguageModel>> found;
    host.lm_->findLmObjects(LmInterpol::classInfo(), found, true);
    *log << "PropertyLm::combine found " << found.size() << " LmInterpol objects in " << role
         << "\n";
    for (const Ref<LanguageModel>& lm : found) {
        auto* interpolation = checkedCast<LmInterpol>(lm.get());
        // An interpolation that has its second model is in use, and filling it again would push
        // that model out.
        if (interpolation->lm2) continue;
        *log << "PropertyLm:: found open slot in " << role
             << " profile, combine LMs lambda=" << String::valueOf(lambda) << "\n";
        // Comes before any change to the host, so a refused model leaves the host's record as it
        // was and the next interpolation can be tried.
        try {
            interpolation->setLm2(model);
        } catch (const Exception& e) {
            // Go on without the group's model, so that the speaker can still be served.
            *log << "PropertyLm::combine incompatible models: " << e;
            continue;
        }
        // Must be read before the new lambda is set, or emptySlot() couldn't bring the old one
        // back.
        host.savedDefaultLambda_ = interpolation->lambda;
        host.combinedLm_ = interpolation;
        interpolation->setDefaultLambda(lambda);
        return true;
    }
    return false;
}

bool PropertyLm::isCombinedWith(const PropertyLm& parent) const {
    // The weight counts too: if interpolationWeight went from 0.5 to 0.7 since the join, this is
    // false and combine() starts over.
    return combinedLm_ && effectiveInterpolationWeight_ != kNoWeight &&
           combinedLm_->lm2 == parent.lm_ && combinedLm_->lambda == interpolationWeight;
}

void PropertyLm::combine(Property* parent) {
    auto* other = dynamicCast<PropertyLm>(parent);
    // Profiles are also read while their models are in use. Models that are combined already stay
    // so, since separating them would lose words that they got meanwhile.
    if (!other || !isCombinedWith(*other)) undoCombine();
    if (!other) return;
    // Empties a slot that the parent filled as host in an earlier call, so that it can be found
    // again. It also resets the parent's effective weight.
    other->undoCombine();
    // Both models are needed, and a model can't be put into itself.
    if (!lm_ || !other->lm_ || lm_ == other->lm_) return;
    // A join that was kept above needs no new slot. Otherwise the child's model is searched first,
    // and in both directions the lambda is the child's weight.
    if (!combinedLm_ && !fillSlot(*this, other->lm_.get(), interpolationWeight, "child") &&
        !fillSlot(*other, lm_.get(), interpolationWeight, "parent")) {
        return;
    }
    // The parent was separated above, so this is its own interpolationWeight and not an effective
    // one.
    const float weight = other->getLmInterpolationWeight();
    *Log::getInfo() << "PropertyLm::combine setting effective external interpolation weight to "
                    << String::valueOf(weight) << "\n";
    effectiveInterpolationWeight_ = weight;
}

// Needs a filled slot, so callers check combinedLm_ first. It is const because it changes the
// shared model and not this object, which lets write() use it.
void PropertyLm::emptySlot() const {
    combinedLm_->setLm2(nullptr);
    combinedLm_->setDefaultLambda(savedDefaultLambda_);
    Array<float>& lambdas = combinedLm_->wordLambdas;
    std::fill(lambdas.begin(), lambdas.end(), LmInterpol::kNoLambda);
}

void PropertyLm::undoCombine() {
    effectiveInterpolationWeight_ = kNoWeight;
    // When the parent's model is the host, the record is in the parent's property, and only a call
    // on that one empties the slot.
    if (!combinedLm_) return;
    emptySlot();
    combinedLm_ = nullptr;
}

// --- Stored form

// version, name, whether there is a model, the model, weight, words
void PropertyLm::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->write(name_);
    out->write(static_cast<bool>(lm_));
    if (lm_ && combinedLm_) {
        *Log::getInfo() << "PropertyLm::write temporarily releasing combined LM.\n";
        // Created before the slot is emptied, so that it sees the filled state. The block limits
        // its life to the writing of the model.
        const LmInterpolRestorer restorer(combinedLm_.get());
        emptySlot();
        out->writeReference(lm_, false);
    } else if (lm_) {
        out->writeReference(lm_, false);
    }
    if (lm_ && combinedLm_) *Log::getInfo() << "PropertyLm::write Done.\n";
    out->write(interpolationWeight);
    out->write(cacheData.size());
    for (const String& word : cacheData) out->write(word);
}

Ref<PropertyLm> PropertyLm::readAndConstruct(ObjectInputStream* in) {
    // Only the current version is accepted; older data isn't converted.
    if (in->readByte() != kVersion) QEL_THROW(IOException, "Outdated binary format.");
    const Ref<PropertyLm> property(new PropertyLm(in->readString()));
    property->read(in);
    return property;
}

void PropertyLm::read(ObjectInputStream* in) {
    if (in->readBoolean()) {
        const Ref<Vocab> words(new VocabBase(true));
        Ref<LanguageModel> lm;
        QEL::readNonNull<LanguageModel, Vocab*, const Array<Ref<LanguageModel>>&>(in, lm,
                                                                                  words.get(), {});
        setLm(lm.get());
    }
    interpolationWeight = in->readFloat();
    QEL::read(in, cacheData);
}

String PropertyLm::toString() const {
    StringBuffer text("<PropertyLm");
    text->append_(" name=\"%s\" interpolationWeight=\"%f\" hasCacheData=\"%c\"", name_.utf8(),
                  static_cast<double>(interpolationWeight), cacheData.empty() ? 'F' : 'T');
    if (!lm_) {
        text->append(" />");
        return text;
    }
    text->append("> <args> ");
    text->append(lm_->toString());
    text->append(" </args> </PropertyLm>");
    return text;
}

bool PropertyLm::equal(const Property* other) const {
    const auto* same = dynamicCast<PropertyLm>(other);
    return same && interpolationWeight == same->interpolationWeight && lm_ == same->lm_ &&
           cacheData == same->cacheData;
}

Ref<Property> PropertyLm::copy() const {
    const Ref<PropertyLm> property(new PropertyLm(name_));
    property->lm_ = lm_;
    // The copy shares the models and the record of the filled slot, so undoCombine() on either
    // property empties the slot for both.
    property->combinedLm_ = combinedLm_;
    property->interpolationWeight = interpolationWeight;
    property->cacheData = cacheData;
    property->savedDefaultLambda_ = savedDefaultLambda_;
    property->effectiveInterpolationWeight_ = effectiveInterpolationWeight_;
    return property;
}

}  // namespace QEL
