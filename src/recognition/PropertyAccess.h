#pragma once

#include "util/Properties.h"

namespace QEL::detail {

/// The names of a set's properties of one kind, in its order.
template <class Kind>
Array<String> namesOf(const Properties* set) {
    Array<String> names;
    if (!set) return names;
    for (const String& key : set->getKeys()) {
        if (dynamicCast<Kind>(set->getProperty(key))) names.pushBack(key);
    }
    return names;
}

}  // namespace QEL::detail
