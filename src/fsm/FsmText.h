#pragma once

#include "fsm/Fsm.h"

namespace QEL {

inline String costText(ModelScore cost) { return String::valueOf(cost.toFloat()); }

/// The word of a label. Its number when there is no vocabulary.
inline String labelText(const Vocab* vocab, unsigned int label, const char* textForNone) {
    if (label == VOCABINDEXNULL) return textForNone;
    return vocab ? vocab->getWord(label) : String::valueOf(static_cast<int>(label));
}

}  // namespace QEL
