/*
 * Passes each change of the exit symbol to `impl` and to this object's own `FsmNgram` part, so
 * both hold the same.
 */
#include "lm/FsmHybridBase.h"

namespace QEL {

void FsmHybridBase::setExitSymbol(unsigned int word) {
    impl->setExitSymbol(word);
    FsmNgram::setExitSymbol(word);
}

void FsmHybridBase::resetExitSymbol() {
    impl->resetExitSymbol();
    FsmNgram::resetExitSymbol();
}

void FsmHybridBase::setDefaultExitSymbol(unsigned int word) {
    impl->setDefaultExitSymbol(word);
    FsmNgram::setDefaultExitSymbol(word);
}

}  // namespace QEL
