#pragma once

#include <functional>

#include "hmm/Label.h"
#include "hmm/ScoreCache.h"
#include "hmm/Viterbi.h"

namespace QEL {

/// Writes a word into the label, and the states in which its frames were spoken. `aligner` makes a
/// fresh aligner for the word that begins in frame `from`. When no path fits the frames, which is
/// tried with the beam and then without one, the label gets only the word.
void alignWord(Label* label, unsigned int word, int from, int to, ModelScore beam,
               ScoreCache* cache, const std::function<Ref<Viterbi>()>& aligner);

}  // namespace QEL
