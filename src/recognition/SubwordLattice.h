#pragma once

#include "lattice/Lattice.h"
#include "recognition/RecognizerContextConfig.h"

namespace QEL {

/// The lattice with a word for each unit of its words. Units that the dictionary lacks as words are
/// added to it.
Ref<Lattice> makeSubwordLattice(const Lattice& words, const RecognizerContextConfig& config);

}  // namespace QEL
