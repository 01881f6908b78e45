#include "inducer/ImmutableDict.h"

#include "base/Exception.h"

namespace QEL {

void ImmutableDict::refuse() { QEL_THROW(Exception, "ImmutableDict"); }

ImmutableDict::ImmutableDict(const Dict* source) : Dict(source->getVocab().get(), nullptr) {
    for (int d = 0; d < source->getSize(); ++d) vocabIndices_.pushBack(source->getVocabIndex(d));
}

unsigned int ImmutableDict::getVocabIndex(int d) const {
    if (static_cast<unsigned>(d) >= static_cast<unsigned>(vocabIndices_.size())) {
        throwException(NoSuchElementException(nullptr));
    }
    return vocabIndices_[d];
}

void ImmutableDict::setInstMap(AbstractInstMap* map) {
    if (map) QEL_THROW(Exception, "ImmutableDict::setInstMap disabled");
}

// common part, version, words
void ImmutableDict::write(ObjectOutputStream* out) const {
    Dict::write(out);
    out->write(kVersion);
    QEL::write(out, vocabIndices_);
}

ImmutableDict::ImmutableDict(ObjectInputStream* in) : Dict(in) {
    const signed char version = in->readByte();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    read(in, vocabIndices_);
    for (unsigned int word : vocabIndices_) {
        if (!vocab->defined(word)) QEL_THROW(IOException, "ImmutableDict: no such word");
    }
}

}  // namespace QEL
