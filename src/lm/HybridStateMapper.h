#pragma once

#include "base/IndexSet.h"
#include "base/Ref.h"

namespace QEL {

/// Gives numbers to the last words of a hybrid machine, for states that have no room for the words.
class HybridStateMapper : public IndexSetRef<RefObject, unsigned int, unsigned long long> {};

}  // namespace QEL
