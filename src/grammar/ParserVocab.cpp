/*
 * Writes a vocabulary of tokens to a stream and rebuilds it from there, taking the fields in the
 * order in which they were written.
 */
#include "grammar/ParserVocab.h"

#include "base/IndexSetSerializer.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

namespace {

constexpr int kVocabVersion = 1;

}  // namespace

// version, whether new texts are accepted, texts
void CFGTokenVocab::write(ObjectOutputStream* out) const {
    out->write(kVocabVersion);
    out->write(acceptNew);
    detail::IndexSetSerializer<unsigned int, String>::write(out, texts);
}

Ref<RefObject> CFGTokenVocab::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    // Checked first, because the layout of what follows is known for this version only.
    if (version != kVocabVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const Ref<CFGTokenVocab> vocab(new CFGTokenVocab);
    vocab->acceptNew = in->readBoolean();
    detail::IndexSetSerializer<unsigned int, String>::read(in, vocab->texts);
    return vocab;
}

}  // namespace QEL
