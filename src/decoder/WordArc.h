#pragma once

#include "fsm/Fsm.h"

namespace QEL {

struct WordArc {
    ModelScore cost;
    unsigned long long target;
};

/// Replaces the list by the arcs with a word. A copy, since what follows may ask the same state,
/// whose iterator is shared.
void copyWordArcs(const Fsm& fsm, unsigned long long state, unsigned int word,
                  Array<WordArc>& arcs);

}  // namespace QEL
