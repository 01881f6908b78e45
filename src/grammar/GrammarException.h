#pragma once

#include "base/Exception.h"

namespace QEL {

/// A mistake in a grammar's text or in its definitions.
QEL_EXCEPTION(GrammarException, Exception)

[[noreturn]] void throwException(const GrammarException& e);

}  // namespace QEL
