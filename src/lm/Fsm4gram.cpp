/*
 * Builds a machine over a language model and stores it as a version and a reference to that model,
 * from which reading makes a new machine.
 */
#include "lm/Fsm4gram.h"

#include "base/ObjectOutputStream.h"

namespace QEL {

namespace {

// Called within the argument of the base constructor, so that too large a vocabulary throws before
// the base is built.
LanguageModel* checked(LanguageModel* lm) {
    if (lm->vocab->getSize() >= FourGramState::kNoWord) {
        QEL_THROW(NotImplementedException,
                  "Fsm4gram over 32bit vocab only supports up to 2097150 vocab entries");
    }
    return lm;
}

}  // namespace

Fsm4gram::Fsm4gram(LanguageModel* lm)
    : FsmNgramTemplate(checked(lm), "Fsm4gram: Vocab items <s> missing.") {}

// version, model
void Fsm4gram::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(getLm(), false);
}

Ref<RefObject> Fsm4gram::readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab*) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);

    Ref<LanguageModel> lm;
    readNonNull<LanguageModel, Vocab*, const Array<Ref<LanguageModel>>&>(in, lm, input, {});
    return new Fsm4gram(lm.get());
}

}  // namespace QEL
