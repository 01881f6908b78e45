#pragma once

#include "lattice/Lattice.h"
#include "recognition/RecognizerContextConfig.h"

namespace QEL {

/// Makes a lattice in which each word is replaced by its sounds. Sounds that the dictionary lacks
/// as words are added to it.
Ref<Lattice> makeSubwordLattice(const Lattice& words, const RecognizerContextConfig& config);

}  // namespace QEL
