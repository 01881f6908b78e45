/*
 * Holds the template bodies shared by the N-gram models with score tables, and the loading
 * functions of the three concrete models. Each readAndConstruct refuses sub-models, then goes
 * through readModel to LmNgramBase::read, which reads the order, the vocabulary and the layers,
 * then the closing fields, and calls finishReading once the magic number has matched. The
 * functions for building, converting and training only throw. In a model of order 3 or more, the
 * unigrams hold length 1, the node layers the lengths between, and the leaves the full order.
 */
#include "lm/LmNgramBase.h"

#include "base/Log.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

namespace {

constexpr int kNgramBaseVersion = 2;
constexpr int kReserved = 4;
/// What older builders stored for unknown words.
constexpr ModelScore kOldZeroScore = ModelScore::fromRaw(-255744);

[[noreturn]] void throwNotInThisEdition(const char* feature) {
    QEL_THROW(NotImplementedException, String("Function not available without ") + feature + ".");
}
constexpr const char* kFull = "_TESSARON_FULL";
constexpr const char* kTrainLm = "_TESSARON_TRAIN_LM";
constexpr const char* kDeveloper = "_TESSARON_DEVELOPER";

// Works for a model class with a constructor from a vocabulary and a read(in, vocab). If read
// throws, the caller gets the exception and no half-read model.
template <class Model>
Ref<LanguageModel> readModel(ObjectInputStream* in, Vocab* vocab) {
    const Ref<Model> lm(new Model(vocab));
    lm->read(in, vocab);
    return lm;
}

}  // namespace

template <class T>
LmNgramBase<T>::LmNgramBase(Vocab* vocab, int orderN) : NgramTree<TableScores<T>>(vocab) {
    this->orderN = orderN;
    // The nodes hold the lengths 2 to orderN - 1, so order 4 needs two layers. Orders 0 to 2 need
    // none, and std::max keeps the size from going negative.
    this->nodes.resize(std::max(orderN - 2, 0));
}

// Delegates with a null vocabulary just to have a base to construct. The body then throws, so no
// object comes out.
template <class T>
LmNgramBase<T>::LmNgramBase(IReader*) : LmNgramBase(static_cast<Vocab*>(nullptr)) {
    throwNotInThisEdition(kDeveloper);
}

template <class T>
LmNgramBase<T>::LmNgramBase(LmNgramBase&, Vocab* vocab) : LmNgramBase(vocab) {
    throwNotInThisEdition(kFull);
}

template <class T>
LmNgramBase<T>::LmNgramBase(LmNgramBase&, Vocab* vocab, const Array<Array<bool>>&,
                            const Array<bool>&)
    : LmNgramBase(vocab) {
    throwNotInThisEdition(kFull);
}

template <class T>
LmNgramBase<T>::LmNgramBase(LmNgramBase& other, Array<Array<float>>&, Array<float>&)
    : LmNgramBase(other.vocab.get()) {
    throwNotInThisEdition(kTrainLm);
}

template <class T>
void LmNgramBase<T>::reIndex(LmNgramBase&, Vocab*, const Array<Array<bool>>&, const Array<bool>&) {
    throwNotInThisEdition(kFull);
}

template <class T>
int LmNgramBase<T>::findNgramUnsorted(int, const unsigned int*, int&) const {
    throwNotInThisEdition(kTrainLm);
}

template <class T>
float LmNgramBase<T>::scoreProb(const unsigned int*, int, const Array<Array<float>>&,
                                const Array<Array<float>>&, const Array<float>&) {
    throwNotInThisEdition(kTrainLm);
}

template <class T>
void LmNgramBase<T>::save(IWriter*) {
    throwNotInThisEdition(kDeveloper);
}

template <class T>
void LmNgramBase<T>::load(IReader*) {
    throwNotInThisEdition(kDeveloper);
}

template <class T>
void LmNgramBase<T>::readUnigrams(IReader*, int, SyntaxTable*) {
    throwNotInThisEdition(kDeveloper);
}

template <class T>
int LmNgramBase<T>::getNgramN(int k) const {
    // Lengths outside 1 to orderN count as 0. For order 3, k = 2 reads nodes[0] and k = 3 the
    // leaves. For order 1, the unigrams are counted and not the leaves.
    if (k < 1 || k > this->orderN) return 0;
    if (k == 1) return this->unigrams.size();
    return k == this->orderN ? this->leaves.size() : this->nodes[k - 2].size();
}

template <class T>
void LmNgramBase<T>::ensureCapacity(int orderN, const Array<int>& counts) {
    // Checked before anything is changed, so a refused call leaves the model as it was.
    if (orderN < 0 || counts.size() < orderN) {
        QEL_THROW(IllegalArgumentException, "LmNgram needs a count for each length of N-grams");
    }
    this->unigrams.resize(this->vocab->getSize());
    this->orderN = orderN;
    this->nodes.resize(std::max(orderN - 2, 0));
    // The counts start at length 1: with order 3 and counts {9, 40, 70}, nodes[0] gets room for 40
    // and the leaves for 70. The unigrams follow the vocabulary's size, not counts[0].
    for (int k = 2; k < orderN; ++k) this->nodes[k - 2].ensureCapacity(counts[k - 1]);
    if (orderN > 0) this->leaves.ensureCapacity(counts[orderN - 1]);
}

template <class T>
void LmNgramBase<T>::minimize() {
    this->unigrams.unigramCosts.minimizeCapacity();
    this->unigrams.unigramBackoffs.minimizeCapacity();
    this->unigrams.kgramIndices.minimizeCapacity();
    for (auto& layer : this->nodes) layer.minimize();
    this->leaves.wordXMap.minimize();
}

template <class T>
String LmNgramBase<T>::toElement(const char* name) const {
    return String("<") + name + " logUnkClassProb=\"" +
           String::valueOf(this->logUnkClassProb.toFloat()) + "\"/>";
}

// version, width of words (version 3), reserved, order, vocabulary, layers, word count and unknown
// words (from version 1 on), name (from version 2 on), magic number
template <class T>
void LmNgramBase<T>::read(ObjectInputStream* in, Vocab* given) {
    const int version = in->readInt();
    if (version < 0 || version > 3) {
        throwUnexpectedSerializedVersion(LanguageModel::classInfo()->name, version);
    }
    // Before version 3 no width was stored, and 2 is assumed.
    const int wordIdWidth = version == 3 ? in->readInt() : 2;
    in->readInt();
    this->orderN = in->readInt();
    this->readVocab(in, given);
    this->readLayers(in, {.wordIdWidth = wordIdWidth, .storesLogs = version == 0});
    // Version 0 stores neither of these two values, so they get defaults here. This has to come
    // after readVocab, because the size is taken from the vocabulary.
    this->modelWordCount = this->vocab->getSize();
    this->logUnkClassProb = -LanguageModel::kZeroCost;
    if (version > 0) {
        this->modelWordCount = static_cast<unsigned int>(in->readInt());
        this->logUnkClassProb = ModelScore(this->checkedLog(in->readFloat()));
        if (this->logUnkClassProb == kOldZeroScore) {
            *Log::getInfo() << "Note: correcting old ZERO_LPROB in LmNgramX\n";
            this->logUnkClassProb = -LanguageModel::kZeroCost;
        }
    }
    // The name stands before the magic number here, unlike in LmNgram8Linear, so it is held back
    // until the check has passed.
    const String name = version > 1 ? in->readString() : String();
    if (in->readInt() != kMagic) {
        QEL_THROW(IllegalFormatException, "Magic mismatch at end of LmNgram-file. ");
    }
    this->finishReading();
    if (version > 1) this->setResourceName(name);
}

// Emits version 2, whose layout has no width field, so read will take a width of 2 for the words.
template <class T>
void LmNgramBase<T>::write(ObjectOutputStream* out, bool) const {
    out->write(kNgramBaseVersion);
    out->write(kReserved);
    out->write(this->orderN);
    out->writeReference(this->vocab);
    this->writeLayers(out);
    out->write(this->modelWordCount);
    out->write(this->logUnkClassProb);
    out->write(this->getResourceName());
    out->write(kMagic);
}

// The bodies above are visible only in this file, so other files can link only to the types
// instantiated here. A further T needs its own line.
template class LmNgramBase<unsigned char>;
template class LmNgramBase<unsigned short>;
template class LmNgramBase<float>;

Ref<LanguageModel> LmNgram16::readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels) {
    refuseSubModels(subModels);
    return readModel<LmNgram16>(in, vocab);
}

Ref<LanguageModel> LmNgram32::readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                               const Array<Ref<LanguageModel>>& subModels) {
    refuseSubModels(subModels);
    return readModel<LmNgram32>(in, vocab);
}

LmNgram8::LmNgram8(LmNgram16* other) : LmNgramBase(other->vocab.get()) {
    throwNotInThisEdition(kDeveloper);
}

LmNgram8::LmNgram8(LmNgram32* other) : LmNgramBase(other->vocab.get()) {
    throwNotInThisEdition(kDeveloper);
}

Ref<LanguageModel> LmNgram8::readAndConstruct(ObjectInputStream* in, Vocab* vocab,
                                              const Array<Ref<LanguageModel>>& subModels) {
    refuseSubModels(subModels);
    return readModel<LmNgram8>(in, vocab);
}

void LmNgram8::clusterScores(int, const Array<float>&, const Array<int>&, Array<float>&,
                             Array<int>&) {
    throwNotInThisEdition(kDeveloper);
}

}  // namespace QEL
