#include "modeler/FastMatch.h"

#include "base/Exception.h"
#include "base/ObjectInputStream.h"

namespace QEL {

namespace {

constexpr int kVersion = 1;

}  // namespace

FastMatch::FastMatch(ModelerFeature* detailed, ModelerFeature* fastMatch)
    : detailedModeler(detailed), fastMatchModeler(fastMatch) {
    modelToSlot.resize_(detailed->getModelN(), fastMatch->getModelN());
    reset();
}

void FastMatch::map(const String& detailedName, const String& fastMatchName) {
    const int d = detailedModeler->indexOf(detailedName);
    if (d == INDEXNULL) {
        QEL_THROW(IllegalArgumentException,
                  String("No such model in underlying detailed Modeler object: ") + detailedName);
    }
    const int f = fastMatchModeler->indexOf(fastMatchName);
    if (f == INDEXNULL) {
        QEL_THROW(IllegalArgumentException,
                  "No such model in underlying fast-match Modeler object");
    }
    int slot = find(slotModels, f);
    if (slot < 0) slot = slotModels.pushBack(f);
    if (d >= modelToSlot.size()) modelToSlot.resize_(d + 1, fastMatchModeler->getModelN());
    modelToSlot[d] = slot;
}

void FastMatch::reset() {
    const int slotN = slotModels.size();
    window.resize(lookAheadN, slotN);
    // Rows from before must not be taken off the new sums.
    window.fill(ModelScore::fromRaw(0));
    lastFrame = INDEXNULL;
    slotScores.resize_(slotN, ModelScore::fromRaw(0));
    lookAheadCosts.resize_(slotN, ModelScore::fromRaw(0));
    windowSums = Array<long long>(static_cast<unsigned>(slotN), 0LL);
}

void FastMatch::process(FeatureFrame* frame, int t) {
    const int slotN = slotModels.size();
    if ((lastFrame != INDEXNULL && t != lastFrame + 1) || slotScores.size() != slotN) reset();
    fastMatchModeler->modelScore(frame, t, slotModels.data(), slotScores.data(),
                                 static_cast<unsigned>(slotN));
    lastFrame = t;
    ModelScore* row = window[t % lookAheadN];
    const long long worst = WORSTSCORE.raw();
    long long best = worst;
    for (int i = 0; i < slotN; ++i) {
        const ModelScore score = min(slotScores[i], WORSTSCORE);
        windowSums[i] += score.raw() - row[i].raw();
        row[i] = score;
        best = std::min(best, windowSums[i]);
    }
    if (!normalizeCosts) best = 0;
    for (int i = 0; i < slotN; ++i) {
        lookAheadCosts[i] =
            ModelScore::fromRaw(static_cast<int>(std::min(windowSums[i] - best, worst)));
    }
}

void FastMatch::setLookAheadN(int n) {
    if (n < 1) QEL_THROW(IllegalArgumentException, "lookAheadN must be >= 1");
    if (static_cast<long long>(n) * std::max(slotModels.size(), 1) > kMaxWindow) {
        QEL_THROW(IOException, "FastMatch: impossible look-ahead");
    }
    lookAheadN = n;
    reset();
}

// version, both modelers, slots of the models, models of the slots, window, reserved, normalisation
void FastMatch::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(detailedModeler);
    out->writeReference(fastMatchModeler);
    QEL::write(out, modelToSlot);
    QEL::write(out, slotModels);
    out->write(lookAheadN);
    out->write(0.0f);
    out->write(normalizeCosts);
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
    read(in, match->modelToSlot);
    read(in, match->slotModels);
    for (int model : match->slotModels) {
        if (model < 0 || model >= none) QEL_THROW(IOException, "FastMatch: no such model");
    }
    for (int slot : match->modelToSlot) {
        if (slot != none && (slot < 0 || slot >= match->slotModels.size())) {
            QEL_THROW(IOException, "FastMatch: no such slot");
        }
    }
    if (match->modelToSlot.size() < detailed->getModelN()) {
        match->modelToSlot.resize_(detailed->getModelN(), none);
    }
    match->setLookAheadN(in->readInt());
    in->readFloat();
    match->normalizeCosts = in->readBoolean();
    return match;
}

// in-place header, pairs of names, window, reserved, normalisation
void FastMatch::saveWithoutModelers(ObjectOutputStream* out) const {
    if (out->holds(this)) {
        QEL_THROW(IllegalStateException, "FastMatch is in the stream already");
    }
    out->writeReferenceHeader(this);
    const auto isMapped = [&](int slot) { return slot >= 0 && slot < slotModels.size(); };
    out->write(static_cast<int>(std::count_if(modelToSlot.begin(), modelToSlot.end(), isMapped)));
    for (int d = 0; d < modelToSlot.size(); ++d) {
        if (!isMapped(modelToSlot[d])) continue;
        out->write(detailedModeler->nameOf(d));
        out->write(fastMatchModeler->nameOf(slotModels[modelToSlot[d]]));
    }
    out->write(lookAheadN);
    out->write(0.0f);
    out->write(normalizeCosts);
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
    match->normalizeCosts = in->readBoolean();
    return match;
}

}  // namespace QEL
