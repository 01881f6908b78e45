/*
 * Reads and writes N-gram models whose scores are codes on a single linear scale. Loading goes
 * from readAndConstruct, which refuses sub-models and makes an empty model, to read, which fills
 * it field by field and checks a magic number before it calls finishReading. What write emits has
 * to keep the order that read expects, since nothing else tells the fields apart.
 */
#include "lm/LmNgram8Linear.h"

#include "base/ObjectOutputStream.h"

namespace QEL {

namespace {

constexpr int kIndexWidth = 4;

}  // namespace

LmNgram8Linear::LmNgram8Linear(LmNgram16*) : NgramTree(nullptr) {
    QEL_THROW(NotImplementedException, "Function not available without _TESSARON_DEVELOPER.");
}

Ref<LanguageModel> LmNgram8Linear::readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                                    const Array<Ref<LanguageModel>>& subModels) {
    refuseSubModels(subModels);
    const Ref<LmNgram8Linear> lm(new LmNgram8Linear(vocab));
    lm->read(in, vocab);
    return lm;
}

String LmNgram8Linear::toString() const {
    return "<LmNgram8Linear logUnkClassProb=\"" + String::valueOf(logUnkClassProb.toFloat()) +
           "\"/>";
}

void LmNgram8Linear::save(IWriter*) { QEL_THROW(NotImplementedException, "LmNgram8Linear::save"); }

void LmNgram8Linear::findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found, bool) {
    if (isA(cls)) found.pushBack(this);
}

// version, index width, order, vocabulary, scale, layers, word count, unknown words, magic number,
// name
void LmNgram8Linear::read(ObjectInputStream* in, Vocab* given) {
    const int version = in->readInt();
    if (version != 1 && version != kVersion) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    // The index width is skipped, so a stored value other than kIndexWidth changes nothing here.
    in->readInt();
    orderN = in->readInt();
    readVocab(in, given);
    setScale(ModelScore(checkedLog(in->readFloat())));
    readLayers(in, {});
    modelWordCount = static_cast<unsigned int>(in->readInt());
    logUnkClassProb = ModelScore(checkedLog(in->readFloat()));
    // As a logarithm, 0 would give unknown words the probability 1, so it is replaced by the
    // negated kZeroCost.
    if (logUnkClassProb == ModelScore(0)) logUnkClassProb = -kZeroCost;
    if (in->readInt() != kMagic) {
        QEL_THROW(IllegalFormatException, "Magic mismatch at end of LmNgram-file. ");
    }
    finishReading();
    // Version 1 ends at the magic number, so only version 2 has a name to read.
    if (version == kVersion) setResourceName(in->readString());
}

void LmNgram8Linear::write(ObjectOutputStream* out, bool) const {
    out->write(kVersion);
    out->write(kIndexWidth);
    out->write(orderN);
    out->writeReference(vocab);
    out->write(getScale());
    writeLayers(out);
    out->write(modelWordCount);
    out->write(logUnkClassProb);
    out->write(kMagic);
    out->write(getResourceName());
}

}  // namespace QEL
