#include "grammar/GrammarException.h"

namespace QEL {

const char* GrammarException::getName() const { return "GrammarException"; }

void throwException(const GrammarException& e) { throw e; }

}  // namespace QEL
