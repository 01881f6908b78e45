#pragma once

#include "fsm/Fsm.h"

namespace QEL {

struct WordArc {
    ModelScore cost;
    unsigned long long target;
};

/// Writes the arcs of a state that have the word into the list. They are copied, since the machine
/// may use the same iterator for its next answer.
void copyWordArcs(const Fsm& fsm, unsigned long long state, unsigned int word,
                  Array<WordArc>& arcs);

}  // namespace QEL
