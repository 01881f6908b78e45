#pragma once

#include "base/IndexSet.h"
#include "base/Ref.h"

namespace QEL {

/// Numbers the histories of a hybrid machine whose states have no room for the words.
class HybridStateMapper : public IndexSetRef<RefObject, unsigned int, unsigned long long> {};

}  // namespace QEL
