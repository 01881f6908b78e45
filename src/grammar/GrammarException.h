#pragma once

#include "base/Exception.h"

namespace QEL {

/// What is wrong with a grammar's text or its definitions.
QEL_EXCEPTION(GrammarException, Exception)

[[noreturn]] void throwException(const GrammarException& e);

}  // namespace QEL
