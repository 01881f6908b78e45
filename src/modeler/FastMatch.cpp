#include "modeler/FastMatch.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/ObjectInputStream.h"

namespace QEL {

FastMatch::FastMatch(ModelerFeature* detailed, ModelerFeature* fastMatch)
    : detailedModeler_(detailed), fastMatchModeler_(fastMatch) {
    modelToSlot_.resize_(detailed->getModelN(), INDEXNULL);
    reset();
}

void FastMatch::map(const String& detailedName, const String& fastMatchName) {
    const int d = detailedModeler_->indexOf(detailedName);
    if (d == INDEXNULL) {
        QEL_THROW(IllegalArgumentException,
                  String("No such model in underlying detailed Modeler object: ") + detailedName);
    }
    const int f = fastMatchModeler_->indexOf(fastMatchName);
    if (f == INDEXNULL) {
        QEL_THROW(IllegalArgumentException,
                  "No such model in underlying fast-match Modeler object");
    }
    int slot = find(slotModels_, f);
    if (slot < 0) slot = slotModels_.pushBack(f);
    if (d >= modelToSlot_.size()) modelToSlot_.resize_(d + 1, INDEXNULL);
    modelToSlot_[d] = slot;
}

void FastMatch::reset() {
    const int slotN = slotModels_.size();
    window_.resize(lookAheadN_, slotN);
    // Zeros, since the rows of frames that leave the window are subtracted from its sums.
    window_.fill(ModelScore::fromRaw(0));
    levels_.resize_(lookAheadN_, ModelScore::fromRaw(0));
    lastFrame_ = INDEXNULL;
    passages_.reset(*fastMatchModeler_, slotModels_, lookAheadN_);
    slotScores_.resize_(slotN, ModelScore::fromRaw(0));
    lookAheadCosts_.resize_(slotN, ModelScore::fromRaw(0));
    windowSums_ = Array<long long>(static_cast<unsigned>(slotN), 0LL);
}

void FastMatch::process(FeatureFrame* frame, int t) {
    const int slotN = slotModels_.size();
    if ((lastFrame_ != INDEXNULL && t != lastFrame_ + 1) || slotScores_.size() != slotN) reset();
    // Sound may come in pieces, and then this frame wasn't announced.
    if (passages_.hasOwnModels() && passages_.isExpecting()) expect(frame, t);
    if (const ModelScore* const expected = passages_.windowScoresOf(t)) {
        std::copy_n(expected, slotN, slotScores_.data());
    } else {
        fastMatchModeler_->modelScore(frame, t, slotModels_.data(), slotScores_.data(),
                                      static_cast<unsigned>(slotN));
    }
    lastFrame_ = t;
    ModelScore* row = window_[t % lookAheadN_];
    const long long worst = WORSTSCORE.raw();
    long long best = worst;
    ModelScore level = WORSTSCORE;
    for (int i = 0; i < slotN; ++i) {
        const ModelScore score = min(slotScores_[i], WORSTSCORE);
        windowSums_[i] += std::int64_t{score.raw()} - row[i].raw();
        row[i] = score;
        level = min(level, score);
        best = std::min(best, windowSums_[i]);
    }
    levels_[t % lookAheadN_] = level;
    if (!normalizeCosts_) best = 0;
    for (int i = 0; i < slotN; ++i) {
        lookAheadCosts_[i] =
            ModelScore::fromRaw(static_cast<int>(std::min(windowSums_[i] - best, worst)));
    }
}

void FastMatch::expect(FeatureFrame* frame, int t) {
    if (t <= passages_.getLastFrame() || t <= lastFrame_) return;
    if (slotScores_.size() != slotModels_.size()) reset();
    passages_.expect(fastMatchModeler_.get(), frame, t);
}

const PassageMatch& FastMatch::findPassages(int furtherN, int followingN) {
    passages_.find(window_, lastFrame_, furtherN, followingN);
    return passages_;
}

void FastMatch::setLookAheadN(int n) {
    if (n < 1) QEL_THROW(IllegalArgumentException, "lookAheadN must be >= 1");
    if (static_cast<long long>(n) * std::max(slotModels_.size(), 1) > kMaxWindow) {
        QEL_THROW(IOException, "FastMatch: impossible look-ahead");
    }
    lookAheadN_ = n;
    reset();
}

// version, both modelers, slots of the models (the number of small models for none), models of the
// slots, window, reserved, normalisation
void FastMatch::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(detailedModeler_);
    out->writeReference(fastMatchModeler_);
    Array<int> slots(modelToSlot_);
    std::replace(slots.begin(), slots.end(), INDEXNULL, fastMatchModeler_->getModelN());
    QEL::write(out, slots);
    QEL::write(out, slotModels_);
    out->write(lookAheadN_);
    out->write(0.0f);
    out->write(normalizeCosts_);
}

Ref<FastMatch> FastMatch::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    Ref<ModelerFeature> detailed;
    Ref<ModelerFeature> small;
    readNonNull(in, detailed);
    readNonNull(in, small);
    const Ref<FastMatch> match(new FastMatch(detailed.get(), small.get()));
    const int none = small->getModelN();
    read(in, match->modelToSlot_);
    read(in, match->slotModels_);
    for (int model : match->slotModels_) {
        if (model < 0 || model >= none) QEL_THROW(IOException, "FastMatch: no such model");
    }
    for (int& slot : match->modelToSlot_) {
        if (slot == none) {
            slot = INDEXNULL;
        } else if (slot < 0 || slot >= match->slotModels_.size()) {
            QEL_THROW(IOException, "FastMatch: no such slot");
        }
    }
    if (match->modelToSlot_.size() < detailed->getModelN()) {
        match->modelToSlot_.resize_(detailed->getModelN(), INDEXNULL);
    }
    match->setLookAheadN(in->readInt());
    in->readFloat();
    match->normalizeCosts_ = in->readBoolean();
    return match;
}

// in-place header, pairs of names, window, reserved, normalisation
void FastMatch::saveWithoutModelers(ObjectOutputStream* out) const {
    if (out->holds(this)) {
        QEL_THROW(IllegalStateException, "FastMatch is in the stream already");
    }
    out->writeReferenceHeader(this);
    const auto unmappedN = std::count(modelToSlot_.begin(), modelToSlot_.end(), INDEXNULL);
    out->write(modelToSlot_.size() - static_cast<int>(unmappedN));
    for (int d = 0; d < modelToSlot_.size(); ++d) {
        if (modelToSlot_[d] == INDEXNULL) continue;
        out->write(detailedModeler_->nameOf(d));
        out->write(fastMatchModeler_->nameOf(slotModels_[modelToSlot_[d]]));
    }
    out->write(lookAheadN_);
    out->write(0.0f);
    out->write(normalizeCosts_);
}

Ref<FastMatch> FastMatch::loadWithoutModelers(ObjectInputStream* in, ModelerFeature* detailed,
                                              ModelerFeature* fastMatch) {
    try {
        in->skipReferenceHeader(classInfo());
    } catch (const EOFException&) {
        throw;
    } catch (const IOException&) {
        QEL_THROW(Exception, "detected corrupt file in FastMatch::loadWithoutModelers");
    }
    const Ref<FastMatch> match(new FastMatch(detailed, fastMatch));
    for (int n = in->readCount(); n > 0; --n) {
        const String detailedName = in->readString();
        match->map(detailedName, in->readString());
    }
    match->setLookAheadN(in->readInt());
    in->readFloat();
    match->normalizeCosts_ = in->readBoolean();
    return match;
}

}  // namespace QEL
