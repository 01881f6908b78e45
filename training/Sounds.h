#pragma once

#include "training/ContextTrees.h"
#include "training/Mixture.h"

namespace training {

/// A model of sounds that are no speech: cries of animals, tones of instruments, knocks, hums and
/// beeps. All are made up. Mere noise is left to the model of silence.
Mixture fitSounds(const PublicModel& source, const ContextTrees& trees);

}  // namespace training
